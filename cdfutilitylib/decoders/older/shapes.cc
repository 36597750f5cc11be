/*
 * Decodes a chunk of multipoints, lines, polygons or multipatches. Read takes the flags and
 * headers, then has ReadRecord append the parts, curves and points of each record to lists for the
 * whole block, while a Record keeps only how many elements are its own. Z, M and ids follow all
 * records, so BuildRecords can cut the lists into shapes only after they are read. Every count in
 * a Record must therefore match what was appended for it, or all later records shift.
 */
#include "cdfutilitylib/decoders/older/shapes.h"

#include <algorithm>
#include <bit>

namespace tabrinx::cdf {
namespace {

constexpr uint64_t kRawPointBits = 128;

double ReadRawDouble(CdfRdBitStream& bits) { return std::bit_cast<double>(bits.ReadBits64(64)); }

WKSPoint ReadRawPoint(CdfRdBitStream& bits) {
  const double x = ReadRawDouble(bits);
  const double y = ReadRawDouble(bits);
  return {x, y};
}

// Appends `count` elements and returns them. The list grows by doubling.
template <class T>
std::span<T> Extend(std::vector<T>& list, size_t count, SizeBudget& budget) {
  budget.Take(count, 2 * sizeof(T));
  // This may move the list, so a span returned earlier for the same list is no longer valid.
  list.resize(list.size() + count);
  return std::span(list).last(count);
}

}  // namespace

template <class Int>
void ShapeDecompressor9x0<Int>::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  if (!m_block.ReadFlags(bits)) return;
  ReadHeader(bits);

  Lists lists;
  budget.Take(column->recordCount, sizeof(Record) + kBytesForMarks);
  lists.records.reserve(column->recordCount);
  GeometryType type = m_fieldType;
  for (const uint8_t marks : m_block.ReadMarks(column->recordCount)) {
    Record& record = lists.records.emplace_back();
    if (marks & kMarkNull) continue;
    if (marks & kMarkMultiPatch) type = GeometryType::kMultiPatch;
    record.type = type;
    // A multipatch takes a Z for each point even if the block has none. ReadValues then fills in
    // NaN and reads nothing for them.
    record.marks = type == GeometryType::kMultiPatch ? marks | kMarkZ : marks;
    ReadRecord(bits, budget, &record, &lists);
  }

  // Counts just what TakeValues will later take. A null or empty record has 0 points and adds
  // nothing, whatever its marks.
  const auto countOf = [&](ShapeMark mark, size_t bytesEach) {
    size_t count = 0;
    for (const Record& record : lists.records) count += record.marks & mark ? record.points : 0;
    budget.Take(count, bytesEach);
    return count;
  };
  m_block.ReadValues(countOf(kMarkZ, sizeof(double)), countOf(kMarkM, sizeof(double)),
                     countOf(kMarkIDs, sizeof(int32_t)));
  BuildRecords(lists, budget, column);
}

template <class Int>
void ShapeDecompressor9x0<Int>::ReadHeader(CdfRdBitStream& bits) {
  // These two flags must be known before InitMarks and ReadMarks, which go by the marks of the
  // block. The width is set only here, but a record can have the mark of curves only if the block
  // has it.
  if (m_block.ReadFlag(bits, kMarkCurves)) m_curveTypeBits = bits.ReadWidth();
  m_block.ReadFlag(bits, kMarkMultiPatch);
  bits.Skip(2);
  m_isSinglePart = bits.ReadBit();
  m_xy.ReadBases(bits);
  // The length of a var is known only by reading it, so an unused one cannot be skipped by a fixed
  // number of bits.
  bits.ReadVarUint();
  if (!m_isSinglePart) bits.ReadVarUint();

  m_block.InitMarks(bits);
  m_xy.Init(bits);
  if (!m_isSinglePart) m_partCounts.Init(bits);
  m_partSizes.Init(bits);
  m_block.InitValues(bits);
  if (m_block.Has(kMarkMultiPatch)) m_partTypes.Init(bits);
  bits.AlignToByte();
}

template <class Int>
void ShapeDecompressor9x0<Int>::ReadRecord(CdfRdBitStream& bits, SizeBudget& budget, Record* record,
                                           Lists* lists) {
  const uint32_t partCount = m_isSinglePart ? 1 : m_partCounts.NextCount();
  uint32_t tailBytes = 0;
  if (record->marks & kMarkMultiPatch) {
    m_partTypes.Require(partCount);
    // Counted even if the record proves empty below, since its types are in the list by then and
    // BuildRecords has to take them off. The size of the tail is kept only once the record has
    // points, because only then are its bytes read.
    record->partTypes = partCount;
    for (uint32_t& type : Extend(lists->partTypes, partCount, budget)) {
      type = static_cast<uint32_t>(m_partTypes.Next());
    }
    tailBytes = bits.ReadWord32();
  }
  ReadPartEnds(partCount, budget, record, lists);
  if (record->points == 0) return;

  if (record->marks & kMarkCurves) record->curves = bits.ReadVarUint();
  record->tailBytes = tailBytes;
  budget.Take(tailBytes, 2);
  bits.AppendBytes(tailBytes, &lists->tails);

  // A curve brings one point or two.
  const uint64_t mostRawPoints = std::min<uint64_t>(uint64_t{2} * record->curves, record->points);
  // The counts are tested against the stream before the lists grow. With 10 points and 3 curves,
  // at least 3 raw points must follow; at most 6 points are raw, so at least 4 are coded.
  bits.Require(record->curves * kRawPointBits);
  m_xy.Require(record->points - mostRawPoints);
  const std::span<Curve> curves = Extend(lists->curves, record->curves, budget);
  const std::span<WKSPoint> points = Extend(lists->points, record->points, budget);
  ReadCurves(bits, curves, points);
  ReadCodedPoints(curves, points);
}

// A multipoint can have points and no parts.
template <class Int>
void ShapeDecompressor9x0<Int>::ReadPartEnds(uint32_t partCount, SizeBudget& budget, Record* record,
                                             Lists* lists) {
  // This size is read even when there are no parts; it is then the number of points of a
  // multipoint. On 0 the record keeps its zero counts.
  uint32_t end = m_partSizes.NextCount();
  if (end == 0) return;
  if (partCount > 0) {
    m_partSizes.Require(partCount - 1);
    const std::span<uint32_t> ends = Extend(lists->partEnds, partCount, budget);
    ends[0] = end;
    // Turns sizes into running ends: 4, 3 and 5 points give the ends 4, 7 and 12. The sum is
    // tested after each addition, before it is stored.
    for (uint32_t& partEnd : ends.subspan(1)) {
      end += m_partSizes.NextCount();
      if (end > INT32_MAX) ThrowError("a shape has too many points");
      partEnd = end;
    }
  }
  record->parts = partCount;
  record->points = end;
}

template <class Int>
void ShapeDecompressor9x0<Int>::ReadCurves(CdfRdBitStream& bits, std::span<Curve> curves,
                                           std::span<WKSPoint> points) {
  for (Curve& curve : curves) curve.type = bits.ReadBits(m_curveTypeBits);

  // A curve needs a point after its first, so the highest start is the size less 2: for 6 points
  // that is 4, which takes 3 bits. Up to 3 points the width is 1, which also keeps the subtraction
  // from wrapping for a single point.
  const unsigned indexBits = points.size() <= 3 ? 1 : std::bit_width(points.size() - 2);
  // Starting at -1 makes a first curve at index 0 count as unconnected, so it reads its own start
  // point.
  int64_t previousEnd = -1;
  for (Curve& curve : curves) {
    curve.start = bits.ReadBits(indexBits);
    if (curve.start >= points.size() - 1) ThrowError("a curve lies outside its shape");
    if (curve.start < previousEnd) ThrowError("the curves of a shape are out of order");
    // A curve that begins where the last one ended shares that point, which is already in place.
    if (curve.start != previousEnd) points[curve.start] = ReadRawPoint(bits);
    previousEnd = curve.start + 1;
    points[previousEnd] = ReadRawPoint(bits);
    for (size_t i = 0; i < curve.ParameterCount(); ++i) curve.parameters[i] = ReadRawDouble(bits);
    if (curve.HasBits()) curve.bits = bits.ReadWord32();
  }
}

template <class Int>
void ShapeDecompressor9x0<Int>::ReadCodedPoints(std::span<const Curve> curves,
                                                std::span<WKSPoint> points) {
  // Fills the gaps that ReadCurves left. With 6 points and curves at 1 and 2, the curves have
  // brought points 1, 2 and 3, so 0, 4 and 5 are read here. At the second curve, next is already 3
  // and nothing is read. Each coded point counts from the coded one before it, not from a curve's
  // point.
  size_t next = 0;
  const auto readUpTo = [&](size_t end) {
    for (; next < end; ++next) points[next] = m_xy.Next(/*becomesBase=*/true);
  };
  for (const Curve& curve : curves) {
    readUpTo(curve.start);
    next = curve.start + 2;
  }
  readUpTo(points.size());
}

template <class Int>
void ShapeDecompressor9x0<Int>::BuildRecords(const Lists& lists, SizeBudget& budget,
                                             Column* column) {
  // These spans shrink from the front as the records take their shares, so the records must be
  // visited in the order in which they were read.
  std::span<const WKSPoint> points = lists.points;
  std::span<const uint32_t> partEnds = lists.partEnds;
  std::span<const uint32_t> partTypes = lists.partTypes;
  std::span<const Curve> curves = lists.curves;
  std::span<const uint8_t> tails = lists.tails;

  m_builder.Begin();
  for (const Record& record : lists.records) {
    ShapeContent shape;
    shape.type = record.type;
    shape.points = TakeFirst(points, record.points);
    shape.partEnds = TakeFirst(partEnds, record.parts);
    shape.partTypes = TakeFirst(partTypes, record.partTypes);
    shape.curves = TakeFirst(curves, record.curves);
    shape.tail = TakeFirst(tails, record.tailBytes);
    m_block.TakeValues(record.marks, &shape);
    m_builder.Append(shape, budget);
  }
  m_builder.Finish(column);
}

template class ShapeDecompressor9x0<int32_t>;
template class ShapeDecompressor9x0<int64_t>;

}  // namespace tabrinx::cdf
