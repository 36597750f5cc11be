/*
 * Decodes one block of shapes whose counts, curve words, coordinates and other values lie
 * interleaved in a single bit stream. Read sets up the streams from their headers in the order of
 * the chunk, then has ReadShape decode one record at a time for the builder. Each value must be
 * taken in its place, even for a shape that turns out null, or whatever follows is read from the
 * wrong bits. The buffers belong to the decoder and are reused, so a shape has to be appended
 * before the next one is read.
 */
#include "cdfutilitylib/decoders/geometry/shapes.h"

#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/geometry/coordinates.h"
#include "cdfutilitylib/decoders/geometry/modifiers.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/shapes/record_builder.h"

namespace tabrinx::cdf {
namespace {

void CheckRecordCount(uint32_t stored, const Column& column) {
  if (stored != static_cast<uint32_t>(column.recordCount)) {
    ThrowError("a geometry chunk does not have the record count of its block");
  }
}

// Empty shapes read as null, so the bits that tell them apart are only passed over.
void ReadBlockWithoutPoints(CdfRdBitStream& bits, const Column& column) {
  const bool hasEmptyShapes = bits.ReadBit();
  if (!hasEmptyShapes) return;
  // With 10 records, the aligned part is 32 bits of count and 10 bits of flags.
  bits.AlignToByte();
  CheckRecordCount(bits.ReadWord32(), column);
  bits.Skip(column.recordCount);
}

// Despite its name, for all five kinds of shapes.
template <class Int>
class CDFPolylineDecompressor final : public BitStreamDecompressor {
 public:
  CDFPolylineDecompressor(GeometryType type, const TableInfo& table)
      : m_type(type), m_coordinates(table.xyResolution), m_modifiers(table.zResolution) {}

 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override {
    const bool hasResiduals = bits.ReadBit();
    const bool isExact = bits.ReadBit();
    const bool hasNoPoints = bits.ReadBit();
    // Such a block has no stream headers, so this must return before any Init; the column gets no
    // values here.
    if (hasNoPoints) return ReadBlockWithoutPoints(bits, *column);

    m_coordinates.InitCodes(bits);
    // The order of this list is the order of the headers in the chunk.
    for (auto* stream : {&m_recordCounts, &m_partCounts, &m_pointCounts, &m_curveWords}) {
      stream->Init(bits);
    }
    // The two flags say which of these headers exist. This has to stay between the curve words and
    // the modifiers, whose headers come next.
    m_coordinates.InitCorrections(hasResiduals, isExact);
    m_modifiers.Init(bits, isExact);
    bits.AlignToByte();
    m_coordinates.ReadPrologue(budget);
    CheckRecordCount(m_recordCounts.NextCount(), *column);

    m_builder.Begin();
    for (int32_t record = 0; record < column->recordCount; ++record) {
      m_builder.Append(ReadShape(budget), budget);
    }
    m_builder.Finish(column);
  }

  // Valid until the next call.
  ShapeContent ReadShape(SizeBudget& budget) {
    // These counts are interleaved per record, so their order is fixed. The point count is the
    // total of the shape; the sizes of its parts come later from the same stream.
    const uint32_t partCount = m_partCounts.NextCount();
    const uint32_t pointCount = m_pointCounts.NextCount();
    const uint32_t curveCount = m_curveWords.NextCount();
    const uint32_t curveBytes = curveCount != 0 ? m_curveWords.NextCount() : 0;
    // The size of a multipatch's tail stands between the counts and the curves, and is there for a
    // record without points too.
    m_modifiers.BeginRecord();
    // Comes before the test for points, because the words of the curves must be consumed even if
    // the shape is dropped.
    ReadCurves(curveCount, curveBytes, budget);
    if (pointCount == 0) return {};

    // The counts come from the chunk, so they are charged before the buffers grow to fit them.
    m_coordinates.ClaimPoints(pointCount);
    budget.Take(pointCount, sizeof(WKSPoint));
    budget.Take(partCount, sizeof(uint32_t));
    ShapeContent shape;
    m_modifiers.DecodeRecord(partCount, pointCount, budget, &shape);
    ReadPartEnds(partCount, pointCount);
    m_points.resize(pointCount);
    uint32_t start = 0;
    // With 10 points and the ends 4, 7 and 10, the parts read are points 0 to 3, 4 to 6 and 7 to
    // 9.
    for (const uint32_t end : m_partEnds) {
      m_coordinates.ReadPart(std::span(m_points).subspan(start, end - start));
      start = end;
    }

    shape.type = m_type;
    shape.points = m_points;
    // For a record without parts, m_partEnds still has the one end that the loop above needed; the
    // shape is given none.
    shape.partEnds = std::span(m_partEnds).first(partCount);
    shape.curves = m_curves;
    return shape;
  }

  // The words of a curve and its parameters come from different decoders but alternate in the
  // bits, so each curve is read completely before the next.
  void ReadCurves(uint32_t count, uint32_t bytesLeft, SizeBudget& budget) {
    m_curves.clear();
    budget.Take(count, sizeof(Curve));
    for (uint32_t i = 0; i < count; ++i) {
      Curve& curve = m_curves.emplace_back();
      curve.start = m_curveWords.NextCount();
      curve.type = static_cast<uint32_t>(m_curveWords.Next());
      // Start and type are set by now, before the size is asked for. Testing ahead of the
      // subtraction keeps the unsigned bytesLeft from wrapping.
      if (curve.RecordSize() > bytesLeft) ThrowError("the curves of a shape pass their size");
      bytesLeft -= curve.RecordSize();
      for (size_t k = 0; k < curve.ParameterCount(); ++k) {
        curve.parameters[k] = m_coordinates.ReadCurveParameter();
      }
      if (curve.HasBits()) curve.bits = static_cast<uint32_t>(m_curveWords.Next());
    }
  }

  // Without parts, all points are read as one.
  void ReadPartEnds(uint32_t partCount, uint32_t pointCount) {
    // The size of the last part is not stored, as it follows from the total. For 3 parts and 10
    // points, the sizes 4 and 3 give the ends 4, 7 and 10.
    m_partEnds.clear();
    uint32_t end = 0;
    for (uint32_t part = 1; part < partCount; ++part) {
      end += m_pointCounts.NextCount();
      if (end > pointCount) ThrowError("the parts of a shape have more points than the shape");
      m_partEnds.push_back(end);
    }
    m_partEnds.push_back(pointCount);
  }

  const GeometryType m_type;
  CoordinateDecoder<Int> m_coordinates;
  CDFModifierDecompressor<Int> m_modifiers;
  ValueStream<Int> m_recordCounts;
  ValueStream<Int> m_partCounts;
  ValueStream<Int> m_pointCounts;
  ValueStream<Int> m_curveWords;
  ShapeColumnBuilder m_builder;

  // Of the present record.
  std::vector<WKSPoint> m_points;
  std::vector<uint32_t> m_partEnds;
  std::vector<Curve> m_curves;
};

}  // namespace

// The width picked here holds for the counts and curve words as well as the coordinates, since the
// class has one Int for all of them.
std::unique_ptr<ICDFDecompressor> CreateGeometryDecompressor(const TableInfo& table,
                                                             const field_info_t& field) {
  const GeometryType type = ShapeTypeToGeometryType(field.shapeType);
  if (field.hasWideCoordinates) {
    return std::make_unique<CDFPolylineDecompressor<int64_t>>(type, table);
  }
  return std::make_unique<CDFPolylineDecompressor<int32_t>>(type, table);
}

}  // namespace tabrinx::cdf
