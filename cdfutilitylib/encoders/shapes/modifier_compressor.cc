/*
 * Splits the Z and M values, point ids and multipatch extras of shapes into integer streams, whose
 * values take turns with those of the points and curves in one shared sequence. The constructor
 * scans the whole block to settle which kinds of value are present. Those flags then decide what
 * is added for a shape, and the same flags go out as the first bits of the headers. Sizes and
 * values must be added shape by shape in the order of decoding, and the headers come last.
 */
#include "cdfutilitylib/encoders/shapes/modifier_compressor.h"

#include <cmath>

#include "cdfutilitylib/encoders/shapes/coordinate_codes.h"
#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// M is cut toward zero: 1.2345 becomes 1234, and -1.2345 becomes -1234.
constexpr double kMScale = 1000;

}  // namespace

template <typename T>
CDFModifierCompressor<T>::CDFModifierCompressor(std::span<const ShapeWrapper> shapes,
                                                double zResolution, bool exact,
                                                InterleavedValues* turns)
    : m_zResolution(zResolution), m_exact(exact), m_turns(*turns) {
  // Presence must be known before the first value is added. If only the third shape has Z, the
  // first two must already have given nulls for theirs.
  for (const ShapeWrapper& shape : shapes) {
    m_hasPatches |= shape.Type() == GeometryType::kMultiPatch;
    m_z.isPresent |= !shape.Zs().empty();
    m_m.isPresent |= !shape.Ms().empty();
    m_hasIds |= !shape.Ids().empty();
  }
}

template <typename T>
void CDFModifierCompressor<T>::AddSize(const ShapeWrapper& shape) {
  // A shape without points still gives the size of its three count words.
  if (m_hasPatches) m_turns.AddWord(&m_patchCounts, static_cast<uint32_t>(shape.Tail().ByteSize()));
}

template <typename T>
void CDFModifierCompressor<T>::AddShape(const ShapeWrapper& shape) {
  if (m_hasPatches) AddPatchExtras(shape);
  if (m_z.isPresent) AddValues(Axis::kZ, shape.Zs(), shape.PointCount());
  if (m_m.isPresent) AddValues(Axis::kM, shape.Ms(), shape.PointCount());
  if (!shape.Ids().empty()) {
    AddWords(&m_ids, shape.Ids());
  } else if (m_hasIds) {
    for (uint32_t i = 0; i < shape.PointCount(); ++i) m_turns.AddNull(&m_ids);
  }
}

template <typename T>
void CDFModifierCompressor<T>::AddWords(StreamEncoder<T>* stream, std::span<const uint8_t> words) {
  // The reader must end exactly on a word, so the length has to be a multiple of four bytes.
  ByteReader reader(words);
  while (reader.Remaining() != 0) m_turns.AddWord(stream, reader.Read<uint32_t>());
}

template <typename T>
void CDFModifierCompressor<T>::AddPatchExtras(const ShapeWrapper& shape) {
  for (uint32_t part = 0; part < shape.PartCount(); ++part) {
    m_turns.AddWord(&m_partTypes, shape.PartType(part));
  }
  // Counts, the texture dimension, the part starts and the compression share one stream with the
  // tail sizes, so the order of these calls is part of the format.
  const ShapeWrapper::PatchTail& tail = shape.Tail();
  m_turns.AddWord(&m_patchCounts, tail.normalCount);
  m_turns.AddBytes(tail.normals);

  m_turns.AddWord(&m_patchCounts, tail.textureCount);
  if (tail.textureCount != 0) {
    m_turns.AddWord(&m_patchCounts, tail.textureDimension);
    AddWords(&m_patchCounts, tail.texturePartStarts);
    m_turns.AddBytes(tail.textureCoordinates);
  }

  m_turns.AddWord(&m_patchCounts, tail.materialCount);
  if (tail.materialCount != 0) {
    m_turns.AddWord(&m_patchCounts, tail.materialCompression);
    AddWords(&m_materialOffsets, tail.materialOffsets);
    m_turns.AddBytes(tail.materialBytes);
  }
}

template <typename T>
void CDFModifierCompressor<T>::AddValues(Axis axis, std::span<const uint8_t> values,
                                         uint32_t pointCount) {
  const bool isZ = axis == Axis::kZ;
  AxisStreams& streams = isZ ? m_z : m_m;
  const double scale = isZ ? 1 / m_zResolution : kMScale;

  // A NaN leaves its correction at 0, so an exact chunk still has one correction for each point.
  std::vector<int64_t> corrections(pointCount);
  ByteReader reader(values);
  for (int64_t& correction : corrections) {
    const double value = values.empty() ? NaNDouble : reader.Read<double>();
    if (std::isnan(value)) {
      m_turns.AddNull(&streams.codes);
      continue;
    }
    int64_t code = 0;  // The correction alone can give back any value.
    if (FitsCode<int64_t>(value * scale)) {
      code = isZ ? QuantizeToInt64(value, scale) : static_cast<int64_t>(value * scale);
    } else if (!m_exact) {
      ThrowError(kBeyondGrid);
    }
    m_turns.Add(&streams.codes, code);
    const auto steps = static_cast<double>(code);
    // The difference is taken from the value as rebuilt from the code. Z is multiplied by its
    // resolution but M divided by 1000, and a decoder must do the same arithmetic to get the same
    // bits.
    correction = BitCorrection<int64_t>(isZ ? steps * m_zResolution : steps / kMScale, value);
  }
  if (!m_exact) return;
  // Corrections wait until all codes of this axis and shape have been added.
  for (const int64_t correction : corrections) m_turns.Add(&streams.corrections, correction);
}

template <typename T>
void CDFModifierCompressor<T>::WriteHeaders(CdfWrtBitStream* writer) {
  for (const bool isPresent : {m_z.isPresent, m_m.isPresent, m_hasIds, m_hasPatches}) {
    writer->WriteBit(isPresent);
  }
  // The headers follow the order in which AddShape takes the values, not the order of the four
  // bits.
  if (m_hasPatches) {
    m_patchCounts.WriteHeader(writer);
    m_partTypes.WriteHeader(writer);
    m_materialOffsets.WriteHeader(writer);
  }
  for (AxisStreams* axis : {&m_z, &m_m}) {
    if (!axis->isPresent) continue;
    // The null code must have its place before the header of the stream is written.
    ReserveNullCode(&axis->codes);
    axis->codes.WriteHeader(writer);
    if (m_exact) axis->corrections.WriteHeader(writer);
  }
  if (m_hasIds) m_ids.WriteHeader(writer);
}

template class CDFModifierCompressor<int32_t>;
template class CDFModifierCompressor<int64_t>;

}  // namespace tabrinx::cdf
