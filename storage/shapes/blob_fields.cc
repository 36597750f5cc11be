/*
 * Moves single fields between shape buffers and blobs, with coordinates brought onto the table's
 * grid and written as variable-length integers. The encoder reads from `source` and ShapeParts
 * into a vector sized for the worst case; the decoder reads the head of a blob first and then
 * writes into the buffer given to BeginShape. Fields carry no tags, so the order of calls is the
 * format, and both directions have to keep the same one. The result counts only if Finish or Ok
 * confirms it at the end.
 */
#include "storage/shapes/blob_fields.h"

#include <algorithm>
#include <cmath>

namespace tabrinx::geometryblob {
namespace {

// Below this in magnitude, the difference of two stored values fits the signed form.
constexpr double kStoredValueLimit = 0x1p62;

// Polylines and polygons share one. The null shape passes: nobody reads behind its type.
bool HasLayoutOf(GeometryType type, uint32_t shapeType) {
  const auto layout = [](GeometryType kind) {
    return kind == GeometryType::kPolygon ? GeometryType::kPolyline : kind;
  };
  const GeometryType own = ShapeTypeToGeometryType(shapeType);
  return own == GeometryType::kNull || layout(own) == layout(type);
}

}  // namespace

// No field grows by more than a quarter: 8 bytes become at most 10, and 4 at most 5. The extra
// word is the shape size of a multipatch.
Encoder::Encoder(const GeometryGrid& grid, std::span<const uint8_t> shape,
                 std::vector<uint8_t>* blob)
    : Axes(grid), source(shape), m_blob(blob) {
  constexpr size_t kRoomForMissingFields = 64;  // Each is read as 0 and takes a field's room.
  // PutUnsigned and PutSigned move `m_out` without looking for the end, so this room has to hold
  // the longest blob. `m_out` points into the vector, which must not be resized by others before
  // Finish.
  blob->resize(shape.size() + shape.size() / 4 + kMaxVarInt32Size + kRoomForMissingFields);
  m_out = blob->data();
}

bool Encoder::Finish() {
  m_blob->resize(source.Ok() ? m_out - m_blob->data() : 0);
  return source.Ok();
}

std::optional<ShapeParts> Encoder::BeginMultiPointShape(GeometryType type) {
  const std::optional<ShapeParts> parts = ShapeParts::Of(source.Rest(), type);
  if (!parts) {
    Fail();
    return std::nullopt;
  }
  // The points are read through `parts`, while `source` goes on behind them. The new reader knows
  // nothing of a failure in the old one, so this has to come before other steps that can fail.
  source = ByteReader(parts->Rest());
  PutUnsigned(parts->ShapeType());
  PutUnsigned(parts->PointCount());
  return parts->PointCount() != 0 ? parts : std::nullopt;
}

int64_t Encoder::ToStored(double steps, const Axis& axis) {
  // NaN fails either comparison, which refuses NaN coordinates and the NaN scale of a dimension
  // without precision. The tests come before the cast, which is undefined for a double that
  // int64_t cannot hold.
  if (std::abs(steps) < kStoredValueLimit && axis.scale > 0) return static_cast<int64_t>(steps);
  Fail();
  return 0;
}

int64_t Encoder::Quantize(double value, const Axis& axis) {
  return ToStored((value - axis.origin) * axis.scale + 0.5, axis);
}

// A stored -3 decodes to three steps below the origin and has to come back as -3: floor(-3 + 0.5)
// is -3, where Quantize would cut -2.5 to -2.
int64_t Encoder::QuantizeDown(double value, const Axis& axis) {
  return ToStored(std::floor((value - axis.origin) * axis.scale + 0.5), axis);
}

// Slightly low values still pass: at 1.4 steps below the origin, -1.4 + 0.5 = -0.9 is cut to 0. At
// 2 steps below, -1.5 is cut to -1 and fails.
uint64_t Encoder::QuantizeUnsigned(double value, const Axis& axis) {
  const int64_t stored = Quantize(value, axis);
  if (stored >= 0) return stored;
  Fail();
  return 0;
}

// Width and height are measured from the exact minimum, not the rounded one, so a decoded box can
// end a step short of its decoded points. With origin 0 and scale 1, sides 0.4 and 1.6 give 0 and
// a width of trunc(1.7) = 1, while a point at 1.6 is stored as 2.
void Encoder::PutEnvelope(const WKSEnvelope& box) {
  PutUnsigned(QuantizeUnsigned(box.xmin, x));
  PutUnsigned(QuantizeUnsigned(box.ymin, y));
  PutUnsigned(QuantizeUnsigned(box.xmax, {box.xmin, x.scale}));
  PutUnsigned(QuantizeUnsigned(box.ymax, {box.ymin, y.scale}));
}

void Encoder::PutPartSizes(const ShapeParts& parts) {
  // Part starts 0, 4 and 10 are written as 4 and 6; PutHead begins at 0 again, and the last part
  // ends with the point count.
  for (uint32_t part = 1; part < parts.PartCount(); ++part) {
    PutUnsigned(parts.PartStart(part) - parts.PartStart(part - 1));
  }
}

void Encoder::PutPoints(const ShapeParts& parts, EmptyPoints emptyPoints) {
  const bool mayBeEmpty = emptyPoints == EmptyPoints::kAllowed;
  int64_t previousX = 0;
  int64_t previousY = 0;
  for (uint32_t i = 0; i < parts.PointCount(); ++i) {
    const WKSPoint point = parts.Point(i);
    const bool empty = mayBeEmpty && point.IsEmpty();
    PutDelta(empty ? kNaNValue : Quantize(point.x, x), &previousX);
    PutDelta(empty ? kNaNValue : Quantize(point.y, y), &previousY);
    // PutDelta has left the stored x in `previousX`. The decoder knows an empty point by x = -1
    // alone, so a real point that lands there is refused.
    if (mayBeEmpty && !empty && previousX == kNaNValue) Fail();
  }
}

uint32_t Encoder::CopyWord() {
  const uint32_t word = source.Read<uint32_t>();
  PutUnsigned(word);
  return word;
}

void Encoder::CopyBytes(uint64_t count) {
  m_out = std::ranges::copy(source.ReadBytes(count), m_out).out;
}

void Encoder::CopyValueArray(uint32_t count, const Axis& axis) {
  const double minimum = source.Read<double>();
  source.Skip(sizeof(double));
  if (std::isnan(minimum)) {
    source.Skip(count * sizeof(double));
    PutSigned(kAllValuesNaN);
    return;
  }
  int64_t previous = 0;
  for (uint32_t i = 0; i < count && source.Ok(); ++i) {
    const double value = source.Read<double>();
    if (std::isnan(value)) {
      PutDelta(kNaNValue, &previous);
      continue;
    }
    const int64_t stored = QuantizeDown(value, axis);
    // The first delta is the value itself, and only there does the decoder look for the mark.
    // Later a delta of -2, as from 5 to 3, is an ordinary step.
    if (i == 0 && stored == kAllValuesNaN) Fail();
    PutDelta(stored == kNaNValue ? 0 : stored, &previous);
  }
}

void Encoder::CopyValueArrays(const ShapeParts& parts) {
  if (ShapeTypeHasZ(parts.ShapeType())) CopyValueArray(parts.PointCount(), z);
  if (ShapeTypeHasM(parts.ShapeType())) CopyValueArray(parts.PointCount(), m);
}

void Encoder::CopyIds(uint32_t count) {
  for (uint32_t i = 0; i < count && source.Ok(); ++i) {
    const int32_t id = source.Read<int32_t>();
    if (id == INT32_MIN) Fail();  // It has no signed form.
    PutSigned(id);
  }
}

BlobHead Decoder::GetHead(GeometryType type) {
  BlobHead head;
  head.shapeType = GetUnsigned32();
  // Whoever gets the shape buffer goes by its type, and would take coordinates for counts.
  if (!HasLayoutOf(type, head.shapeType)) Fail();
  if (type == GeometryType::kPoint) return head;
  head.pointCount = GetUnsigned32();
  if (head.pointCount == 0) return head;

  const bool patch = type == GeometryType::kMultiPatch;
  if (patch) head.shapeSize = GetUnsigned32();
  if (type != GeometryType::kMultipoint) {
    head.partCount = GetUnsigned32();
    if (head.partCount == 0) Fail();
    if (!patch && (head.shapeType & kShapeHasCurves)) head.curveCount = GetUnsigned32();
  }
  // Each call reads one side, so the calls below must keep the blob's order. With origin -400 and
  // scale 1000, a stored 400000 gives xmin 0, and a width of 1500 then gives xmax 1.5.
  const auto side = [this](const Axis& axis) {
    return static_cast<double>(GetUnsigned64()) / axis.scale + axis.origin;
  };
  head.box.xmin = side(x);
  head.box.ymin = side(y);
  head.box.xmax = side({head.box.xmin, x.scale});
  head.box.ymax = side({head.box.ymin, y.scale});
  return head;
}

void Decoder::PutHead(const BlobHead& head, GeometryType type) {
  const bool hasParts = type != GeometryType::kMultipoint;
  Put<uint32_t>(head.shapeType);
  for (const double side : {head.box.xmin, head.box.ymin, head.box.xmax, head.box.ymax}) {
    Put<double>(side);
  }
  if (hasParts) Put<uint32_t>(head.partCount);
  Put<uint32_t>(head.pointCount);
  // Part starts only grow, so checking the last one against the point count covers them all.
  // Without parts, CopyOffsets writes nothing and returns 0.
  if (CopyOffsets(head.partCount, 0) > head.pointCount) Fail();
}

uint32_t Decoder::CopyWord() {
  const uint32_t word = GetUnsigned32();
  Put<uint32_t>(word);
  return word;
}

void Decoder::CopyBytes(uint64_t count) {
  if (count > Remaining()) return Fail();
  if (uint8_t* bytes = Reserve(count)) {
    std::copy_n(m_in, count, bytes);
    m_in += count;
  }
}

uint32_t Decoder::CopyOffsets(uint64_t count, uint32_t first) {
  uint32_t offset = first;
  for (uint64_t i = 0; i < count && m_ok; ++i) {
    // The first offset takes no size from the blob, so sizes 4 and 6 give the three offsets 0, 4
    // and 10. A sum that wrapped around could pass the check in PutHead.
    if (i != 0 && __builtin_add_overflow(offset, GetUnsigned32(), &offset)) Fail();
    Put<uint32_t>(offset);
  }
  return offset;
}

// Reading shapes spends its time here. The loop keeps off the members, which the compiler would
// have to load again after every byte that is stored.
[[gnu::flatten]] void Decoder::CopyPoints(uint32_t count, EmptyPoints emptyPoints) {
  uint8_t* out = Reserve(count * kShapePointSize);
  if (!m_ok) return;
  const Axes axes = *this;
  const uint8_t* in = m_in;
  const uint8_t* const end = m_inEnd;
  const auto addDelta = [&](int64_t* running) {
    int64_t delta = 0;
    in = ReadVarInt64(in, end, &delta);
    *running = static_cast<uint64_t>(*running) + static_cast<uint64_t>(delta);
    return in != nullptr;
  };
  int64_t storedX = 0;
  int64_t storedY = 0;
  for (uint32_t i = 0; i < count; ++i, out += kShapePointSize) {
    if (!addDelta(&storedX) || !addDelta(&storedY)) return Fail();
    const bool empty = emptyPoints == EmptyPoints::kAllowed && storedX == kNaNValue;
    StoreLittleEndian<double>(out, empty ? NaNDouble : axes.x.Decode(storedX));
    StoreLittleEndian<double>(out + sizeof(double), empty ? NaNDouble : axes.y.Decode(storedY));
  }
  m_in = in;
}

void Decoder::CopyValues(uint32_t count, const Axis& axis, bool withMarks) {
  uint8_t* range = Reserve(kShapeRangeSize);
  if (!range) return;

  bool allNaN = false;
  if (withMarks && count != 0) {
    int64_t first;
    const uint8_t* next = ReadVarInt64(m_in, m_inEnd, &first);
    // This only peeks: unless the value is the mark, `m_in` stays, and the loop reads the same
    // bytes again as the first delta.
    allNaN = next && first == kAllValuesNaN;
    if (allNaN) m_in = next;
  }

  int64_t stored = 0;
  int64_t lowest = INT64_MAX;
  int64_t highest = INT64_MIN;
  for (uint32_t i = 0; i < count && m_ok; ++i) {
    if (allNaN || (GetNext(&stored) == kNaNValue && withMarks)) {
      Put<double>(NaNDouble);
      continue;
    }
    lowest = std::min(lowest, stored);
    highest = std::max(highest, stored);
    Put<double>(axis.Decode(stored));
  }
  // The range was reserved ahead of the values and is filled last. Stored 5, NaN and 7 give 5 to
  // 7; without any number, `lowest` is still above `highest`, and both ends become NaN.
  const bool any = lowest <= highest;
  StoreLittleEndian<double>(range, any ? axis.Decode(lowest) : NaNDouble);
  StoreLittleEndian<double>(range + sizeof(double), any ? axis.Decode(highest) : NaNDouble);
}

void Decoder::CopyValueArrays(const BlobHead& head) {
  if (ShapeTypeHasZ(head.shapeType)) CopyValues(head.pointCount, z, /*withMarks=*/true);
  if (ShapeTypeHasM(head.shapeType)) CopyValues(head.pointCount, m, /*withMarks=*/true);
}

void Decoder::CopyIds(uint32_t count) {
  for (uint32_t i = 0; i < count && m_ok; ++i) Put<int32_t>(GetSigned32());
}

uint64_t PointBlocksSize(const BlobHead& head) {
  uint64_t size = head.pointCount * kShapePointSize;
  if (ShapeTypeHasZ(head.shapeType)) size += ShapeValuesSize(head.pointCount);
  if (ShapeTypeHasM(head.shapeType)) size += ShapeValuesSize(head.pointCount);
  if (head.shapeType & kShapeHasIDs) size += head.pointCount * kShapeWordSize;
  return size;
}

}  // namespace tabrinx::geometryblob
