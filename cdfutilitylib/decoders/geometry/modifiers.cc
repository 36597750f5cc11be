/*
 * Decodes what a shape has besides x and y: Z, M, point ids, and the part types and tail of a
 * multipatch. Init reads the flags and stream headers of a chunk. Then each shape takes a call of
 * BeginRecord and one of DecodeRecord, in stored order, because the value streams run on from one
 * shape to the next.
 */
#include "cdfutilitylib/decoders/geometry/modifiers.h"

#include "cdfutilitylib/shapes/lattice.h"
#include "platform/little_endian.h"
#include "system/planar/shape_layout.h"

namespace tabrinx::cdf {
namespace {

// Whatever resolution the table gives for M.
constexpr double kMUnits = 1000;

}  // namespace

template <class Int>
void CDFModifierDecompressor<Int>::Init(CdfRdBitStream& bits, bool isExact) {
  m_bits = &bits;
  m_isExact = isExact;
  m_z.present = bits.ReadBit();
  m_m.present = bits.ReadBit();
  m_hasIDs = bits.ReadBit();
  m_hasExtras = bits.ReadBit();

  if (m_hasExtras) {
    for (auto* stream : {&m_countStream, &m_partTypeStream, &m_offsetStream}) stream->Init(bits);
  }
  // The headers alternate: Z's codes and corrections, then M's. Reading both codes first would mix
  // them up.
  for (Ordinates* ordinates : {&m_z, &m_m}) {
    if (!ordinates->present) continue;
    ordinates->codes.Init(bits);
    if (isExact) ordinates->corrections.Init(bits);
  }
  if (m_hasIDs) m_idStream.Init(bits);
}

// The tail's size precedes the tail's counts in the same stream, so it must be taken before
// DecodeRecord reads those.
template <class Int>
void CDFModifierDecompressor<Int>::BeginRecord() {
  if (m_hasExtras) m_tailSize = m_countStream.NextCount();
}

template <class Int>
void CDFModifierDecompressor<Int>::DecodeRecord(uint32_t partCount, uint32_t pointCount,
                                                SizeBudget& budget, ShapeContent* shape) {
  if (m_hasExtras) {
    m_partTypeStream.Require(partCount);
    m_partTypes.resize(partCount);
    for (uint32_t& type : m_partTypes) type = static_cast<uint32_t>(m_partTypeStream.Next());
    ReadTail(partCount, budget);
    shape->partTypes = m_partTypes;
    shape->tail = m_tail;
  }
  if (m_z.present) {
    budget.Take(pointCount, sizeof(double));
    ReadOrdinates(m_z, pointCount, [this](double code) { return code * m_zResolution; });
    shape->zs = m_z.values;
  }
  if (m_m.present) {
    budget.Take(pointCount, sizeof(double));
    // A code of 2500 is an M of 2.5.
    ReadOrdinates(m_m, pointCount, [](double code) { return code / kMUnits; });
    shape->ms = m_m.values;
  }
  if (m_hasIDs) {
    const bool hasAll = ReadIDs(pointCount);
    if (hasAll) shape->ids = m_ids;
  }
}

// All codes of the shape come before all its corrections, so the two loops cannot be merged. Each
// point has a correction to read, even one whose ordinate is null.
template <class Int>
template <class Scale>
void CDFModifierDecompressor<Int>::ReadOrdinates(Ordinates& ordinates, uint32_t count,
                                                 Scale scale) {
  ordinates.values.resize(count);
  for (double& value : ordinates.values) {
    const auto code = static_cast<double>(ordinates.codes.Next());
    value = ordinates.codes.LastWasNull() ? kNullOrdinate : scale(code);
  }
  if (!m_isExact) return;
  for (double& value : ordinates.values) value = AddToBits(value, ordinates.corrections.Next());
}

// False when one of them is null.
template <class Int>
bool CDFModifierDecompressor<Int>::ReadIDs(uint32_t count) {
  m_ids.resize(count);
  bool hasAll = true;
  // Goes on after a null, since leaving early would put the next shape's ids out of step. One null
  // makes DecodeRecord leave out the ids of the whole shape.
  for (int32_t& id : m_ids) {
    id = static_cast<int32_t>(m_idStream.Next());
    if (m_idStream.LastWasNull()) hasAll = false;
  }
  return hasAll;
}

// Rebuilds the tail as a run of 32-bit words and raw bytes: normals, then textures, then
// materials. Words and bytes go into the same buffer, so the order of the calls is the layout. A
// count of 0 textures or materials is written, but nothing else of that section follows.
template <class Int>
void CDFModifierDecompressor<Int>::ReadTail(uint32_t partCount, SizeBudget& budget) {
  m_tail.clear();
  ByteWriter out(&m_tail);
  // The three count words are not held against the size, which is 0 for a shape without a tail.
  uint64_t bytesLeft = m_tailSize;
  // Takes room from the budget and from the size that the record stated. With a size of 40, two
  // normals of 12 bytes each leave 16 for the rest.
  const auto claim = [&](uint64_t count, uint64_t bytesEach) {
    budget.Take(count, bytesEach);
    if (count * bytesEach > bytesLeft) ThrowError("the tail of a multipatch passes its size");
    bytesLeft -= count * bytesEach;
  };
  // Returns 64 bits so that the product of two words, such as textures * dimension, cannot
  // overflow.
  const auto copyWord = [&](ValueStream<Int>& stream) -> uint64_t {
    const auto word = static_cast<uint32_t>(stream.Next());
    out.Write<uint32_t>(word);
    return word;
  };
  const auto copyRaw = [&](uint64_t count, uint64_t bytesEach) {
    claim(count, bytesEach);
    m_bits->AppendBytes(count * bytesEach, &m_tail);
  };

  const uint64_t normals = copyWord(m_countStream);
  copyRaw(normals, 3 * sizeof(float));

  if (const uint64_t textures = copyWord(m_countStream)) {
    // The dimension and one word for each part: 4 words for 3 parts.
    claim(uint64_t{1} + partCount, kShapeWordSize);
    const uint64_t dimension = copyWord(m_countStream);
    for (uint32_t part = 0; part < partCount; ++part) copyWord(m_countStream);
    copyRaw(textures * dimension, sizeof(float));
  }

  if (const uint64_t materials = copyWord(m_countStream)) {
    // The compression type, an offset for each material and the closing length: 4 words for 2
    // materials. Claiming them first stops a damaged count before the loop runs.
    claim(1 + materials + 1, kShapeWordSize);
    copyWord(m_countStream);  // the compression type
    for (uint64_t i = 0; i < materials; ++i) copyWord(m_offsetStream);
    // The word after the last offset is the number of raw bytes that follow.
    const uint64_t length = copyWord(m_offsetStream);
    copyRaw(length, 1);
  }
}

template class CDFModifierDecompressor<int32_t>;
template class CDFModifierDecompressor<int64_t>;

}  // namespace tabrinx::cdf
