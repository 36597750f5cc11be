/*
 * Writes a column of shape records as one chunk. Each record is parsed and checked, a grid is
 * chosen from all points of the block, and the flags that steer decoding go out first. A block
 * without points then takes a short form of its own. Otherwise all values are gathered in streams
 * before a bit of them is written, since the headers come before the values. The point coder and
 * the modifier compressor add to the same turns as the counts and curves, so the order of the
 * calls for a shape is the order in which a decoder must read.
 */
#include "cdfutilitylib/encoders/shapes/shape_compressor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "cdfutilitylib/encoders/chunk_parts.h"
#include "cdfutilitylib/encoders/shapes/coordinate_codes.h"
#include "cdfutilitylib/encoders/shapes/grid_step.h"
#include "cdfutilitylib/encoders/shapes/modifier_compressor.h"
#include "cdfutilitylib/encoders/shapes/point_coder.h"
#include "cdfutilitylib/encoders/shapes/shape_wrapper.h"

namespace tabrinx::cdf {
namespace {

// A step that differs from the resolution by less than this share is not worth its residuals.
constexpr double kLeastStepDifference = 0.01;

// Returns nothing if the plain resolution serves as the step.
std::optional<double> FindOwnStep(std::span<const ShapeWrapper> shapes, double resolution) {
  std::vector<double> xs;
  std::vector<double> ys;
  for (const ShapeWrapper& shape : shapes) {
    for (uint32_t i = 0; i < shape.PointCount(); ++i) {
      const WKSPoint point = shape.Point(i);
      // Steps can be counted only between finite coordinates, so this holds for exact chunks too.
      if (!std::isfinite(point.x) || !std::isfinite(point.y)) ThrowError(kBeyondGrid);
      xs.push_back(point.x);
      ys.push_back(point.y);
    }
  }
  const double step = FindGridStep(std::move(xs), std::move(ys), resolution);
  // At a resolution of 0.001, a step of 0.001005 differs by about 0.5 percent and is dropped,
  // while one of 0.3048 is kept.
  if (std::abs(step - resolution) / step >= kLeastStepDifference) return step;
  return std::nullopt;
}

void WriteStart(const PointGrid& grid, bool allEmpty, CdfWrtBitStream* writer) {
  writer->WriteUint32(kChunkMarker);
  writer->WriteBit(grid.ownStep.has_value());
  writer->WriteBit(grid.exact);
  writer->WriteBit(allEmpty);
}

void WriteEmptyShapes(std::span<const ShapeWrapper> shapes, CdfWrtBitStream* writer) {
  // If all are null, a single 0 bit is the whole body, without even the count. A null shape
  // followed by an empty one gives a 1, the padding, the count 2, and the bits 0 and 1.
  const bool allNull = std::ranges::all_of(shapes, &ShapeWrapper::IsNull);
  writer->WriteBit(!allNull);
  if (allNull) return;
  writer->AlignToByte();
  writer->WriteUint32(static_cast<uint32_t>(shapes.size()));
  for (const ShapeWrapper& shape : shapes) writer->WriteBit(!shape.IsNull());
}

// The streams of one chunk in which some shape has points.
template <typename T>
class CodedShapes {
 public:
  CodedShapes(std::span<const ShapeWrapper> shapes, const PointGrid& grid, double zResolution)
      : m_grid(grid),
        m_points(grid, &m_streams, &m_turns),
        m_modifiers(shapes, zResolution, grid.exact, &m_turns) {
    AddWord(kShapeCountStream, shapes.size());
    for (const ShapeWrapper& shape : shapes) AddShape(shape);
    // Repeated points put nulls in these three streams. The null codes are reserved once all
    // values are known and before any header is written.
    for (const ShapeStream stream : {kFirstPointStream, kSecondPointStream, kAlongStream}) {
      ReserveNullCode(&m_streams[stream]);
    }
  }
  // The coders hold references to the streams and turns of this object, and a copy's coders would
  // still point to the original's.
  CodedShapes(const CodedShapes&) = delete;
  CodedShapes& operator=(const CodedShapes&) = delete;

  void Write(CdfWrtBitStream* writer) {
    // Relies on the order of the enum: the streams before the residuals have a header in every
    // such chunk, the last two only on their flags.
    for (int stream = 0; stream < kResidualStream; ++stream) m_streams[stream].WriteHeader(writer);
    if (m_grid.ownStep) m_streams[kResidualStream].WriteHeader(writer);
    if (m_grid.exact) m_streams[kCorrectionStream].WriteHeader(writer);
    m_modifiers.WriteHeaders(writer);
    writer->AlignToByte();

    if (m_grid.ownStep) writer->WriteUint64(std::bit_cast<uint64_t>(*m_grid.ownStep));
    // Tells how many residuals and corrections follow, two of each for a point, as they come
    // before the counts of the shapes.
    writer->WriteUint32(m_pointCount);
    // Without a step of its own, or without exactness, the stream in question has been given no
    // values.
    m_streams[kResidualStream].EncodeRemainingValues(writer);
    m_streams[kCorrectionStream].EncodeRemainingValues(writer);
    m_turns.Write(writer);
  }

 private:
  void AddWord(ShapeStream stream, uint64_t word) {
    m_turns.AddWord(&m_streams[stream], static_cast<uint32_t>(word));
  }

  void AddShape(const ShapeWrapper& shape) {
    const uint32_t partCount = shape.PartCount();
    AddWord(kPartCountStream, partCount);
    AddWord(kPointCountStream, shape.PointCount());
    AddWord(kCurveWordStream, shape.Curves().size());
    // The size shares the stream of the curve count and is there only if that count is not 0.
    if (!shape.Curves().empty()) AddWord(kCurveWordStream, CurveBlockSize(shape));
    m_modifiers.AddSize(shape);
    // The decoder stops here for a shape without points, so whatever it needs for every shape must
    // be added above.
    if (shape.IsEmpty()) return;

    for (const ShapeWrapper::Curve& curve : shape.Curves()) AddCurve(curve);
    m_modifiers.AddShape(shape);
    // The last size is left out because it is the rest of the points: 12 points in parts that
    // start at 0, 4 and 9 give 4 and 5, which leaves 3. The condition adds 1 to the part, as
    // taking 1 from a count of 0 would wrap around.
    for (uint32_t part = 0; part + 1 < partCount; ++part) {
      AddWord(kPointCountStream, shape.PartStart(part + 1) - shape.PartStart(part));
    }
    // Points and multipoints have no parts and are coded as one run.
    if (partCount == 0) m_points.AddPart(shape, 0, shape.PointCount());
    for (uint32_t part = 0; part < partCount; ++part) {
      m_points.AddPart(shape, shape.PartStart(part), shape.PartStart(part + 1));
    }
    m_pointCount += shape.PointCount();
  }

  static uint64_t CurveBlockSize(const ShapeWrapper& shape) {
    // The count word, then for each curve its start index, type and data. One curve with 20 bytes
    // of data takes 4 + 8 + 20 = 32 bytes.
    uint64_t size = kShapeWordSize;
    for (const ShapeWrapper::Curve& curve : shape.Curves()) {
      size += 2 * kShapeWordSize + curve.data.size();
    }
    return size;
  }

  // The data of every type of curve is doubles, and after them at most a word of flags.
  void AddCurve(const ShapeWrapper::Curve& curve) {
    AddWord(kCurveWordStream, curve.startIndex);
    AddWord(kCurveWordStream, curve.type);
    // Twenty bytes of data give two parameters and one word.
    ByteReader data(curve.data);
    while (data.Remaining() >= sizeof(double)) m_points.AddCurveParameter(data.Read<double>());
    if (data.Remaining() != 0) AddWord(kCurveWordStream, data.Read<uint32_t>());
  }

  PointGrid m_grid;
  // The streams and the turns must be declared before the two coders, which are given their
  // addresses during construction.
  ShapeStreams<T> m_streams;
  InterleavedValues m_turns;
  PointCoder<T> m_points;
  CDFModifierCompressor<T> m_modifiers;
  // Counts repeated points as well, since they too have residuals and corrections.
  uint32_t m_pointCount = 0;
};

}  // namespace

template <typename T>
void CDFPolylineCompressor<T>::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  std::vector<ShapeWrapper> shapes;
  // A missing record becomes a null shape, which keeps shapes and rows in step. The wrappers refer
  // to the bytes of the column and do not outlive this call.
  ForEachValue<Shapes>(column, [&](std::optional<std::span<const uint8_t>> record) {
    const ShapeWrapper& shape = shapes.emplace_back(record.value_or(std::span<const uint8_t>()));
    // The chunk does not say of what type a shape is.
    if (!shape.IsNull() && shape.Type() != m_type) ThrowError("a shape is not of its field's type");
  });

  const PointGrid grid = {m_xyResolution, FindOwnStep(shapes, m_xyResolution), m_exact};
  // Null shapes count as empty here, and only the short form tells the two apart.
  const bool allEmpty = std::ranges::all_of(shapes, &ShapeWrapper::IsEmpty);
  WriteStart(grid, allEmpty, writer);
  if (allEmpty) {
    WriteEmptyShapes(shapes, writer);
  } else {
    CodedShapes<T>(shapes, grid, m_zResolution).Write(writer);
  }
}

template class CDFPolylineCompressor<int32_t>;
template class CDFPolylineCompressor<int64_t>;

}  // namespace tabrinx::cdf
