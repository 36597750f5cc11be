/*
 * Decodes a chunk of points in passes that follow the stream: the marks of all records, then x and
 * y of those that are not null, then Z, M and ids. A shape needs parts from each pass, so the
 * points wait in m_points until a last loop hands everything out in record order.
 */
#include "cdfutilitylib/decoders/older/points.h"

namespace tabrinx::cdf {

template <class Int>
void PointDecompressor9x0<Int>::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  if (!m_block.ReadFlags(bits)) return;
  const bool isAbsolute = bits.ReadBit();
  m_xy.ReadBases(bits);
  m_block.InitMarks(bits);
  m_xy.Init(bits);
  m_block.InitValues(bits);
  bits.AlignToByte();

  // The marks, the points, and their Z, M and ids.
  constexpr size_t kBytesForPoint = sizeof(WKSPoint) + 2 * sizeof(double) + sizeof(int32_t);
  budget.Take(column->recordCount, kBytesForMarks + kBytesForPoint);
  const std::vector<uint8_t> marks = m_block.ReadMarks(column->recordCount);
  m_points.clear();
  m_points.reserve(marks.size());
  for (const uint8_t recordMarks : marks) {
    if (!(recordMarks & kMarkNull)) m_points.push_back(m_xy.Next(!isAbsolute));
  }
  const auto countOf = [&](ShapeMark mark) { return m_block.Has(mark) ? m_points.size() : 0; };
  m_block.ReadValues(countOf(kMarkZ), countOf(kMarkM), countOf(kMarkIDs));

  m_builder.Begin();
  std::span<const WKSPoint> points = m_points;
  for (const uint8_t recordMarks : marks) {
    ShapeContent shape;
    shape.type = GeometryType::kPoint;
    // Tests the same mark as the loop that read the points, so each record gets its own.
    // TakeValues goes by the number of points and thus gives a null record nothing.
    shape.points = TakeFirst(points, recordMarks & kMarkNull ? 0 : 1);
    m_block.TakeValues(m_block.BlockMarks(), &shape);
    m_builder.Append(shape, budget);
  }
  m_builder.Finish(column);
}

template class PointDecompressor9x0<int32_t>;
template class PointDecompressor9x0<int64_t>;

}  // namespace tabrinx::cdf
