#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "system/planar/shape_layout.h"

namespace tabrinx::cdf {

// A checked view of one shape record (docs/formats/geometry.md), in which all kinds of shape look
// alike. The bytes stay the caller's. Blocks of values are given as their little-endian bytes, and
// are empty if the shape lacks them.
class ShapeWrapper {
 public:
  struct Curve {
    uint32_t startIndex = 0;
    uint32_t type = 0;
    std::span<const uint8_t> data;
  };

  // What only a multipatch has. A block whose count is 0 has nothing but that count.
  struct PatchTail {
    // As the three blocks and their counts take in a record.
    uint64_t ByteSize() const;

    uint32_t normalCount = 0;
    std::span<const uint8_t> normals;
    uint32_t textureCount = 0;
    uint32_t textureDimension = 0;
    std::span<const uint8_t> texturePartStarts;
    std::span<const uint8_t> textureCoordinates;
    uint32_t materialCount = 0;
    uint32_t materialCompression = 0;
    std::span<const uint8_t> materialOffsets;
    std::span<const uint8_t> materialBytes;
  };

  // A null shape, as is a record without bytes or of a type that does not exist.
  ShapeWrapper() = default;
  // Throws Error if the record is shorter than its counts, its parts are out of order, or a curve
  // has no point to end at.
  explicit ShapeWrapper(std::span<const uint8_t> record);

  GeometryType Type() const { return m_type; }
  bool IsNull() const { return m_type == GeometryType::kNull; }
  // A shape whose first x is NaN is empty too. An empty shape has nothing but its type.
  bool IsEmpty() const { return m_pointCount == 0; }

  uint32_t PointCount() const { return m_pointCount; }
  WKSPoint Point(uint32_t index) const {
    return m_type == GeometryType::kPoint ? m_point : m_parts.Point(index);
  }
  // 0 for points and multipoints. The part after the last starts at PointCount().
  uint32_t PartCount() const { return m_parts.PartCount(); }
  uint32_t PartStart(uint32_t part) const { return m_parts.PartStart(part); }
  uint32_t PartType(uint32_t part) const { return m_parts.PartDescriptor(part); }

  std::span<const uint8_t> Zs() const { return m_zs; }
  std::span<const uint8_t> Ms() const { return m_ms; }
  std::span<const uint8_t> Ids() const { return m_ids; }
  std::span<const Curve> Curves() const { return m_curves; }
  const PatchTail& Tail() const { return m_tail; }

 private:
  void ReadBlocks(uint32_t shapeType, ByteReader& reader);
  void ReadCurves(ByteReader& reader);
  void ReadTail(uint32_t shapeType, ByteReader& reader);

  GeometryType m_type = GeometryType::kNull;
  uint32_t m_pointCount = 0;
  WKSPoint m_point;    // of a point
  ShapeParts m_parts;  // of any other shape
  std::span<const uint8_t> m_zs;
  std::span<const uint8_t> m_ms;
  std::span<const uint8_t> m_ids;
  std::vector<Curve> m_curves;
  PatchTail m_tail;
};

}  // namespace tabrinx::cdf
