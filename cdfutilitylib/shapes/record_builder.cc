/*
 * Encodes shapes as binary shape records, one after another in a single pool, with an entry of
 * start and length for each. Begin empties the builder, Append adds one row, and Finish copies the
 * result into a column. Append sends a shape to one of three writers, and the order of their
 * writes is the record's layout. The type word at the front tells a reader which optional arrays
 * follow, so it must agree with what is written after it. A shape without content becomes an entry
 * of length 0, which Finish marks as null.
 */
#include "cdfutilitylib/shapes/record_builder.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"
#include "system/planar/shape_layout.h"

namespace tabrinx::cdf {
namespace {

// A record lies in the builder's pool, which grows by doubling, and then in that of the column.
constexpr size_t kCopiesOfRecord = 3;

// `general` is combined with flag bits, while each code in `basic` already implies its Z and M.
struct TypeFamily {
  uint32_t general;
  std::array<uint32_t, 4> basic;  // plain, with Z, with M, with both
};

TypeFamily FamilyOf(GeometryType type) {
  switch (type) {
    case GeometryType::kPoint:
      return {kShapeGeneralPoint, {kShapePoint, kShapePointZ, kShapePointM, kShapePointZM}};
    case GeometryType::kMultipoint:
      return {kShapeGeneralMultipoint,
              {kShapeMultipoint, kShapeMultipointZ, kShapeMultipointM, kShapeMultipointZM}};
    case GeometryType::kPolyline:
      return {kShapeGeneralPolyline,
              {kShapePolyline, kShapePolylineZ, kShapePolylineM, kShapePolylineZM}};
    case GeometryType::kPolygon:
      return {kShapeGeneralPolygon,
              {kShapePolygon, kShapePolygonZ, kShapePolygonM, kShapePolygonZM}};
    // There are no basic codes here, and the Z flag is fixed because WriteMultiPatch refuses a
    // shape without Zs.
    case GeometryType::kMultiPatch:
      return {kShapeGeneralMultiPatch | kShapeHasZs, {}};
    default:
      return {kShapeNull, {}};
  }
}

// Of the values that are not NaN.
class RangeFinder {
 public:
  // NaN fails both comparisons and so is skipped. The tests are independent because the first
  // value has to set both limits.
  void Include(double value) {
    if (value < m_min) m_min = value;
    if (value > m_max) m_max = value;
  }
  // Before any value is included the minimum is above the maximum, and both ends are reported as
  // NaN.
  double Min() const { return m_min <= m_max ? m_min : NaNDouble; }
  double Max() const { return m_min <= m_max ? m_max : NaNDouble; }

 private:
  double m_min = InfiniteDouble;
  double m_max = -InfiniteDouble;
};

// Copies the memory as it stands, hence the check that a point has no padding. An empty span
// writes nothing, which is how absent arrays drop out of a record.
template <class T>
void WriteAll(ByteWriter& out, std::span<const T> values) {
  static_assert(sizeof(WKSPoint) == kShapePointSize);
  out.WriteBytes(values.data(), values.size_bytes());
}

void WriteBox(ByteWriter& out, std::span<const WKSPoint> points, std::span<const Curve> curves) {
  RangeFinder x;
  RangeFinder y;
  const auto include = [&](const WKSPoint& point) {
    if (point.IsEmpty()) return;
    x.Include(point.x);
    y.Include(point.y);
  };
  for (const WKSPoint& point : points) include(point);
  for (const Curve& curve : curves) {
    // A curve needs a next point: among 5 points the last valid start is 3. The subtraction relies
    // on `points` not being empty, which Append ensures.
    if (curve.start >= points.size() - 1) ThrowError("a curve lies outside its shape");
    const WKSEnvelope box = CurveBox(curve, points[curve.start], points[curve.start + 1]);
    include(box.LowerLeft());
    include(box.UpperRight());
  }
  const std::array sides = {x.Min(), y.Min(), x.Max(), y.Max()};
  // The template argument is spelled out because it cannot be deduced from an array.
  WriteAll<double>(out, sides);
}

// The counts, and what is said about each part.
void WriteParts(ByteWriter& out, const ShapeContent& shape) {
  const size_t partCount = shape.partEnds.size();
  if (partCount == 0) ThrowError("a shape has points but no parts");
  out.Write<uint32_t>(partCount);
  out.Write<uint32_t>(shape.points.size());
  // Parts are stored by their starts. The first is 0 and each later one is the end of the part
  // before, so ends {4, 9} with 9 points give 2, 9, 0, 4. The last end is left out, being the
  // point count.
  out.Write<uint32_t>(0);
  WriteAll(out, shape.partEnds.first(partCount - 1));
  if (shape.type != GeometryType::kMultiPatch) return;

  assert(shape.partTypes.empty() || shape.partTypes.size() == partCount);
  // The type words have no count of their own, so their room must be there even when no types are
  // given, or the points would be read from the wrong place.
  if (shape.partTypes.empty()) out.Extend(partCount * kShapeWordSize);
  WriteAll(out, shape.partTypes);
}

// NaN, 3, 5 is written as 3, 5 and then all three values. An empty array gets no range either.
void WriteWithRange(ByteWriter& out, std::span<const double> values) {
  if (values.empty()) return;
  RangeFinder range;
  for (const double value : values) range.Include(value);
  out.Write<double>(range.Min());
  out.Write<double>(range.Max());
  WriteAll(out, values);
}

void WriteCurves(ByteWriter& out, std::span<const Curve> curves) {
  if (curves.empty()) return;
  out.Write<uint32_t>(curves.size());
  for (const Curve& curve : curves) {
    out.Write<uint32_t>(curve.start);
    out.Write<uint32_t>(curve.type);
    // The length depends on the type: a circular arc has two doubles and the bits, 28 bytes with
    // start and type, and a Bézier curve four doubles and no bits, 40 bytes.
    WriteAll(out, std::span(curve.parameters).first(curve.ParameterCount()));
    if (curve.HasBits()) out.Write<uint32_t>(curve.bits);
  }
}

// `bytes` views either the shape's own tail or a static block of zeros, so it must not outlive the
// shape.
struct PatchTail {
  std::span<const uint8_t> bytes;
  uint32_t typeBits = 0;
};

// Finds where the three blocks end, and which of them hold anything.
PatchTail CheckPatchTail(std::span<const uint8_t> tail, uint64_t partCount) {
  // Three counts of zero, for a shape that comes without a tail. Static, since the returned view
  // refers to it.
  static constexpr std::array<uint8_t, 3 * kShapeWordSize> kNoBlocks{};
  if (tail.empty()) return {kNoBlocks};

  ByteReader in(tail);
  uint32_t typeBits = 0;
  const auto skipWords = [&](uint64_t count) {
    // The count is limited before it is multiplied, as textures times dimension times the word
    // size can overflow 64 bits. The limited skip still reaches past the end, so damage is noticed
    // by the check of Ok() below.
    in.Skip(std::min<uint64_t>(count, tail.size()) * kShapeWordSize);
  };
  if (const uint64_t normals = in.Read<uint32_t>()) {
    typeBits |= kShapeHasNormals;
    skipWords(3 * normals);
  }
  if (const uint64_t textures = in.Read<uint32_t>()) {
    typeBits |= kShapeHasTextures;
    const uint64_t dimension = in.Read<uint32_t>();
    // One word for each part comes before the texture coordinates.
    skipWords(partCount);
    skipWords(textures * dimension);
  }
  if (const uint64_t materials = in.Read<uint32_t>()) {
    typeBits |= kShapeHasMaterials;
    skipWords(1 + materials);  // the compression type, and all offsets but the last
    // The last offset is the length of the material data, counted in bytes and not in words.
    in.Skip(in.Read<uint32_t>());
  }
  if (!in.Ok()) ThrowError("the blocks of a multipatch are cut short");
  // Whatever follows the third block is dropped: 20 bytes that start with three zero counts come
  // back as 12.
  return {tail.first(tail.size() - in.Remaining()), typeBits};
}

// The flags follow from which arrays are filled. Curves are passed separately because some writers
// leave them out even if the shape has them.
uint32_t ShapeTypeOf(const ShapeContent& shape, bool hasCurves) {
  return MakeShapeType(shape.type, !shape.zs.empty(), !shape.ms.empty(), hasCurves,
                       !shape.ids.empty());
}

void WritePoint(ByteWriter& out, const ShapeContent& shape) {
  if (shape.points.size() != 1) ThrowError("a point record has several points");
  out.Write<uint32_t>(ShapeTypeOf(shape, false));
  WriteAll(out, shape.points);
  WriteAll(out, shape.zs);
  WriteAll(out, shape.ms);
  WriteAll(out, shape.ids);
}

void WriteMultipointOrLines(ByteWriter& out, const ShapeContent& shape) {
  const bool isMultipoint = shape.type == GeometryType::kMultipoint;
  // Type, box and curve block all use this one span, so a multipoint's curves are ignored
  // consistently.
  const std::span<const Curve> curves = isMultipoint ? std::span<const Curve>() : shape.curves;
  out.Write<uint32_t>(ShapeTypeOf(shape, !curves.empty()));
  WriteBox(out, shape.points, curves);
  if (isMultipoint) {
    out.Write<uint32_t>(shape.points.size());
  } else {
    WriteParts(out, shape);
  }
  WriteAll(out, shape.points);
  WriteWithRange(out, shape.zs);
  WriteWithRange(out, shape.ms);
  WriteCurves(out, curves);
  WriteAll(out, shape.ids);
}

void WriteMultiPatch(ByteWriter& out, const ShapeContent& shape) {
  if (shape.zs.empty()) ThrowError("a multipatch has no Z values");
  // The tail is examined first because its flags belong in the type word at the very front.
  const PatchTail tail = CheckPatchTail(shape.tail, shape.partEnds.size());
  out.Write<uint32_t>(ShapeTypeOf(shape, false) | tail.typeBits);
  WriteBox(out, shape.points, {});
  WriteParts(out, shape);
  WriteAll(out, shape.points);
  WriteWithRange(out, shape.zs);
  // Unlike in the other records, the counts of Ms and IDs are written even when they are 0.
  out.Write<uint32_t>(shape.ms.size());
  WriteWithRange(out, shape.ms);
  out.Write<uint32_t>(shape.ids.size());
  WriteAll(out, shape.ids);
  WriteAll(out, tail.bytes);
}

}  // namespace

uint32_t MakeShapeType(GeometryType type, bool hasZ, bool hasM, bool hasCurves, bool hasIDs) {
  const TypeFamily family = FamilyOf(type);
  if (family.general == kShapeNull) return kShapeNull;
  // Curves and IDs can be expressed only as flags on the general code. A polyline with Z and M
  // takes basic[3], but with IDs too it becomes the general polyline with three flags.
  if (type != GeometryType::kMultiPatch && !hasCurves && !hasIDs) {
    return family.basic[(hasZ ? 1 : 0) + (hasM ? 2 : 0)];
  }
  return family.general | (hasZ ? kShapeHasZs : 0) | (hasM ? kShapeHasMs : 0) |
         (hasCurves ? kShapeHasCurves : 0) | (hasIDs ? kShapeHasIDs : 0);
}

// Finish leaves the records in place, so without this the next column would begin with those of
// the last.
void ShapeColumnBuilder::Begin() {
  m_shapes.entries.clear();
  m_shapes.pool.clear();
}

void ShapeColumnBuilder::Append(const ShapeContent& shape, SizeBudget& budget) {
  const bool isEmpty = shape.type == GeometryType::kNull || shape.points.empty() ||
                       (shape.type == GeometryType::kPoint && shape.points[0].IsEmpty());
  if (isEmpty) {
    // The entry is added all the same, so that entries stay in step with the rows.
    m_shapes.entries.emplace_back();
    return;
  }

  ByteWriter out(&m_shapes.pool);
  const size_t start = out.Size();
  if (shape.type == GeometryType::kPoint) {
    WritePoint(out, shape);
  } else if (shape.type == GeometryType::kMultiPatch) {
    WriteMultiPatch(out, shape);
  } else {
    WriteMultipointOrLines(out, shape);
  }
  // The size is known only once the record is written, so the budget is charged afterwards.
  budget.Take(out.Size() - start, kCopiesOfRecord);
  m_shapes.entries.push_back(
      {static_cast<uint32_t>(start), static_cast<uint32_t>(out.Size() - start)});
}

void ShapeColumnBuilder::Finish(Column* column) const {
  const auto isNull = [](const Shapes::Entry& entry) { return entry.length == 0; };
  if (std::ranges::any_of(m_shapes.entries, isNull)) {
    // Sized first, as transform writes through the iterator and does not grow the vector. Without
    // a null, `nulls` is left as it came.
    column->nulls.resize(m_shapes.entries.size());
    std::ranges::transform(m_shapes.entries, column->nulls.begin(), isNull);
  }
  column->values = m_shapes;
}

}  // namespace tabrinx::cdf
