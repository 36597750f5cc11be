/*
 * Converts shapes between the form that callers use and the form that rows hold, which is either a
 * compact blob on the table's grid or the shape's own bytes. The mode and the grid are taken from
 * the schema and options on construction, and the methods here only read them. Encode and Decode
 * answer with a span into the caller's scratch vector or into the input itself, so that memory has
 * to outlive the span. Blobs hold rounded boxes, which is why CandidateArea widens a search and
 * ComputeEnvelope goes back to the points.
 */
#include "storage/shapes/shape_storage.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/little_endian.h"
#include "system/planar/shape_layout.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// Without a spatial reference every number stays NaN; CandidateArea takes that as no grid, and the
// blob encoder refuses to quantize on it. Only S_OK counts as having precision, since S_FALSE is a
// success code too.
GeometryGrid GridOf(ISpatialReference* reference) {
  GeometryGrid grid;
  if (reference == nullptr) return grid;
  if (reference->HasXYPrecision(nullptr) == S_OK) {
    reference->GetXYOriginAndScale(&grid.xOrigin, &grid.yOrigin, &grid.xyScale);
  }
  if (reference->HasZPrecision(nullptr) == S_OK) {
    reference->GetZOriginAndScale(&grid.zOrigin, &grid.zScale);
  }
  if (reference->HasMPrecision(nullptr) == S_OK) {
    reference->GetMOriginAndScale(&grid.mOrigin, &grid.mScale);
  }
  return grid;
}

// Shapes that are stored as they come get no closer look than this.
bool IsPlausibleShape(std::span<const uint8_t> shape, GeometryType type) {
  ByteReader in(shape);
  if (ShapeTypeToGeometryType(in.Read<uint32_t>()) != type) return false;
  return type == GeometryType::kPoint ? in.Remaining() >= kShapePointSize
                                      : ShapeParts::Of(shape, type).has_value();
}

// Giving a scale to a spatial reference can lower it by its last bit.
bool IsSameGridNumber(double a, double b) {
  constexpr double kTolerance = 4 * std::numeric_limits<double>::epsilon();
  // The tolerance is relative to `a`, so 0 matches only 0. NaN matches nothing, not even NaN.
  return std::abs(a - b) <= kTolerance * std::abs(a);
}

}  // namespace

bool IsNullShape(std::span<const uint8_t> shape) {
  ByteReader in(shape);
  // A buffer too short for a type still yields a value from Read, so Ok has to confirm that the
  // word was there.
  return in.Read<uint32_t>() == kShapeNull && in.Ok();
}

WKSEnvelope CandidateArea(const TableSchema& schema, const WKSEnvelope& rectangle) {
  const GeometryGrid grid = GridOf(schema.spatialReference);
  if (schema.geometryType == GeometryType::kPoint || std::isnan(grid.xyScale)) return rectangle;
  // Corner, size and point are each off by up to half a step. Far from the origin, the errors of
  // the arithmetic on their way to the grid and back outweigh that.
  constexpr double kGridSteps = 2;
  constexpr double kRelativeError = 16 * std::numeric_limits<double>::epsilon();
  const auto margin = [&](double origin, double side) {
    return kGridSteps / grid.xyScale + kRelativeError * (std::abs(origin) + std::abs(side));
  };
  WKSEnvelope area = rectangle;
  // Only the lower corner moves. A stored box can end short of its points, because its width is
  // rounded separately, so boxes that end just before the rectangle have to be found too. With a
  // scale of 1000 the grid's share of the margin is 2 / 1000 = 0.002.
  area.xmin -= margin(grid.xOrigin, area.xmin);
  area.ymin -= margin(grid.yOrigin, area.ymin);
  return area;
}

ShapeStorage::ShapeStorage(const TableSchema& schema, const StorageOptions& options)
    : m_geometryType(schema.geometryType),
      m_isCompressed(options.compressedGeometry),
      m_grid(GridOf(schema.spatialReference)) {}

HRESULT ShapeStorage::Encode(std::span<const uint8_t> shape, std::vector<uint8_t>* scratch,
                             std::span<const uint8_t>* stored) const {
  if (m_isCompressed) {
    RETURN_IF_FAILED(Codec().Encode(shape, scratch));
    *stored = *scratch;
    return S_OK;
  }
  const WKSEnvelope box = ReadShapeExtent(shape, m_geometryType).xy;
  // A NaN or infinite side carries through into the sum, so one test covers the whole box.
  if (!IsPlausibleShape(shape, m_geometryType) || !std::isfinite(box.Width() + box.Height())) {
    return kErrRowBadValue;
  }
  *stored = shape;
  return S_OK;
}

std::u16string_view ShapeStorage::ExplainRefusal(std::span<const uint8_t> shape) const {
  if (ShapeTypeToGeometryType(ByteReader(shape).Read<uint32_t>()) != m_geometryType) {
    return u"a shape of another type";
  }
  const ShapeExtent extent = ReadShapeExtent(shape, m_geometryType);
  // Comparisons with NaN are false, so a dimension that the shape or the grid lacks does not count
  // as below the origin. The answer only makes sense for a shape that Encode has refused.
  const bool isBelowOrigin =
      m_isCompressed && (extent.xy.xmin < m_grid.xOrigin || extent.xy.ymin < m_grid.yOrigin ||
                         extent.z.min < m_grid.zOrigin || extent.m.min < m_grid.mOrigin);
  return isBelowOrigin ? u"below the false origin"
                       : u"a malformed shape, or one outside the domain";
}

HRESULT ShapeStorage::Decode(std::span<const uint8_t> stored, std::vector<uint8_t>* scratch,
                             std::span<const uint8_t>* shape) const {
  if (m_isCompressed) RETURN_IF_FAILED(Codec().Decode(stored, scratch));
  *shape = m_isCompressed ? std::span<const uint8_t>(*scratch) : stored;
  return S_OK;
}

HRESULT ShapeStorage::ReadEnvelope(std::span<const uint8_t> stored, WKSEnvelope* envelope) const {
  // Cleared first, so that the early returns below leave an empty envelope.
  envelope->SetEmpty();
  if (m_isCompressed) return Codec().ReadEnvelope(stored, envelope);
  if (IsNullShape(stored)) return S_FALSE;
  const uint64_t head = m_geometryType == GeometryType::kPoint ? kShapePointSize : kShapeBoxSize;
  if (stored.size() < kShapeWordSize + head) return E_FAIL;
  *envelope = ReadShapeExtent(stored, m_geometryType).xy.Normalize();
  return S_OK;
}

HRESULT ShapeStorage::ComputeEnvelope(std::span<const uint8_t> stored,
                                      WKSEnvelope* envelope) const {
  const HRESULT result = ReadEnvelope(stored, envelope);
  // Points and uncompressed shapes have exact extents already, and S_FALSE passes through with its
  // envelope. The rest have to be decoded in full, which costs far more than ReadEnvelope.
  if (result != S_OK || !m_isCompressed || m_geometryType == GeometryType::kPoint) return result;
  std::vector<uint8_t> shape;
  RETURN_IF_FAILED(Codec().Decode(stored, &shape));
  const std::optional<ShapeParts> parts = ShapeParts::Of(shape, m_geometryType);
  if (!parts) return E_FAIL;
  // Union only widens, so the result holds the stored box and every decoded point, even where
  // rounding left the box a step short.
  for (uint32_t i = 0; i < parts->PointCount(); ++i) envelope->Union(parts->Point(i));
  return S_OK;
}

bool ShapeStorage::CanRead(const ShapeStorage& writer) const {
  if (m_geometryType != writer.m_geometryType || m_isCompressed != writer.m_isCompressed) {
    return false;
  }
  using G = GeometryGrid;
  const auto numbers = {&G::xOrigin, &G::yOrigin, &G::xyScale, &G::zOrigin,
                        &G::zScale,  &G::mOrigin, &G::mScale};
  // Uncompressed shapes do not depend on the grid. For blobs the check is one-sided: a reader may
  // have gained a Z grid since, but one that has lost the writer's fails.
  return !m_isCompressed || std::ranges::all_of(numbers, [&](double G::*number) {
    // A dimension that the writer lacked cannot have been stored.
    return std::isnan(writer.m_grid.*number) ||
           IsSameGridNumber(m_grid.*number, writer.m_grid.*number);
  });
}

}  // namespace tabrinx
