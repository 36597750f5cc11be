#pragma once

// Bounded reading of shape buffers. All but points begin alike (little-endian, unaligned):
//
//   uint32  shape type
//   double  xmin, ymin, xmax, ymax
//   uint32  part count p                     not in a multipoint
//   uint32  point count n
//   uint32  index of each part's first point p times
//   uint32  descriptor of each part          p times, only in a multipatch
//   double  x, y                             n times
//
// What follows is in docs/formats/geometry.md.

#include <cstdint>
#include <optional>
#include <span>

#include "platform/little_endian.h"
#include "system/planar/shape_type.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

inline constexpr uint64_t kShapeWordSize = sizeof(uint32_t);
inline constexpr uint64_t kShapePointSize = 2 * sizeof(double);
inline constexpr uint64_t kShapeRangeSize = 2 * sizeof(double);
inline constexpr uint64_t kShapeBoxSize = 4 * sizeof(double);

// A Z or M block: the range, then one value a point.
constexpr uint64_t ShapeValuesSize(uint64_t pointCount) {
  return kShapeRangeSize + pointCount * sizeof(double);
}

// A checked view of that beginning. The bytes stay the caller's.
class ShapeParts {
 public:
  // Reads `shape` with the layout of `type`, whatever its shape type says. Nothing when it is too
  // short, or when the parts do not begin at point 0 and follow each other within the points.
  static std::optional<ShapeParts> Of(std::span<const uint8_t> shape, GeometryType type);

  uint32_t ShapeType() const { return m_shapeType; }
  // As it stands in the buffer, not normalized.
  const WKSEnvelope& Box() const { return m_box; }
  uint32_t PartCount() const { return m_partCount; }
  uint32_t PointCount() const { return m_pointCount; }

  // The part after the last starts at PointCount().
  uint32_t PartStart(uint32_t part) const {
    return part == m_partCount ? m_pointCount : Word(m_partStarts, part);
  }
  uint32_t PartDescriptor(uint32_t part) const { return Word(m_partDescriptors, part); }
  WKSPoint Point(uint32_t index) const {
    const uint8_t* point = m_points + index * kShapePointSize;
    return {LoadLittleEndian<double>(point), LoadLittleEndian<double>(point + sizeof(double))};
  }

  // The bytes after the points.
  std::span<const uint8_t> Rest() const { return m_rest; }

 private:
  static uint32_t Word(const uint8_t* words, uint32_t index) {
    return LoadLittleEndian<uint32_t>(words + index * kShapeWordSize);
  }

  uint32_t m_shapeType = 0;
  WKSEnvelope m_box;
  uint32_t m_partCount = 0;
  uint32_t m_pointCount = 0;
  const uint8_t* m_partStarts = nullptr;
  const uint8_t* m_partDescriptors = nullptr;
  const uint8_t* m_points = nullptr;
  std::span<const uint8_t> m_rest;
};

struct ValueRange {
  double min = NaNDouble;
  double max = NaNDouble;
};

// What a shape buffer says about its own extent. Whatever it lacks, by its type or because it is
// too short, is NaN; the XY extent is empty unless all four sides are numbers.
struct ShapeExtent {
  WKSEnvelope xy{NaNDouble};
  ValueRange z;
  ValueRange m;
};

ShapeExtent ReadPointShapeExtent(std::span<const uint8_t> shape);
ShapeExtent ReadMultipointShapeExtent(std::span<const uint8_t> shape);
ShapeExtent ReadPolyShapeExtent(std::span<const uint8_t> shape);
ShapeExtent ReadMultiPatchShapeExtent(std::span<const uint8_t> shape);
// The reader for `type`.
ShapeExtent ReadShapeExtent(std::span<const uint8_t> shape, GeometryType type);

}  // namespace tabrinx
