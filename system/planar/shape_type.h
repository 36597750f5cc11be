#pragma once

// The shape type, the first 32-bit word of every shape buffer: a basic type in the low byte and
// modifier bits at the top. The layouts behind it are in docs/formats/geometry.md.

#include <cstdint>

namespace tabrinx {

// The values are stored in table headers.
enum class GeometryType : int32_t {
  kNull = 0,
  kPoint = 1,
  kMultipoint = 2,
  kPolyline = 3,
  kPolygon = 4,
  kEnvelope = 5,
  kMultiPatch = 9,
};

enum BasicShapeType : uint32_t {
  kShapeNull = 0,
  kShapePoint = 1,
  kShapePointZ = 9,
  kShapePointZM = 11,
  kShapePointM = 21,
  kShapeMultipoint = 8,
  kShapeMultipointZ = 20,
  kShapeMultipointZM = 18,
  kShapeMultipointM = 28,
  kShapePolyline = 3,
  kShapePolylineZ = 10,
  kShapePolylineZM = 13,
  kShapePolylineM = 23,
  kShapePolygon = 5,
  kShapePolygonZ = 19,
  kShapePolygonZM = 15,
  kShapePolygonM = 25,
  kShapeMultiPatch = 32,
  kShapeMultiPatchM = 31,
  // The general types leave Z and M to the modifier bits; a multipatch always has Z.
  kShapeGeneralPolyline = 50,
  kShapeGeneralPolygon = 51,
  kShapeGeneralPoint = 52,
  kShapeGeneralMultipoint = 53,
  kShapeGeneralMultiPatch = 54,
};

inline constexpr uint32_t kShapeBasicTypeMask = 0xFF;
inline constexpr uint32_t kShapeHasZs = 0x80000000;
inline constexpr uint32_t kShapeHasMs = 0x40000000;
inline constexpr uint32_t kShapeHasCurves = 0x20000000;
inline constexpr uint32_t kShapeHasIDs = 0x10000000;
inline constexpr uint32_t kShapeHasNormals = 0x08000000;
inline constexpr uint32_t kShapeHasTextures = 0x04000000;
inline constexpr uint32_t kShapeHasMaterials = 0x01000000;

// By the basic type or by the modifier bit.
bool ShapeTypeHasZ(uint32_t shapeType);
bool ShapeTypeHasM(uint32_t shapeType);

// kNull for the null shape and for a basic type that does not exist.
GeometryType ShapeTypeToGeometryType(uint32_t shapeType);

enum CurveSegmentType : uint32_t {
  kCircularArcSegment = 1,
  kBezierSegment = 4,
  kEllipticArcSegment = 5,
};

// The bytes of a curve record after its start index and type; 0 for an unknown type.
constexpr uint32_t CurveDataSize(uint32_t curveType) {
  switch (curveType) {
    case kCircularArcSegment:
      return 2 * sizeof(double) + sizeof(uint32_t);
    case kBezierSegment:
      return 4 * sizeof(double);
    case kEllipticArcSegment:
      return 5 * sizeof(double) + sizeof(uint32_t);
    default:
      return 0;
  }
}

inline constexpr uint32_t kMaxCurveRecordSize =
    2 * sizeof(uint32_t) + CurveDataSize(kEllipticArcSegment);

}  // namespace tabrinx
