/*
 * Answers what a shape type word means from a table built at compile time, with one entry for each
 * value of the low byte. An entry holds the geometry type and the modifier bits that the basic
 * type implies. The Z and M questions merge those bits with the ones in the word itself, so either
 * source is enough.
 */
#include "system/planar/shape_type.h"

#include <array>

namespace tabrinx {
namespace {

struct BasicTypeTraits {
  GeometryType geometryType = GeometryType::kNull;
  uint32_t impliedModifiers = 0;
};

constexpr auto kBasicTypes = [] {
  // Entries that no line below assigns keep the member defaults: kNull and no modifiers.
  std::array<BasicTypeTraits, kShapeBasicTypeMask + 1> types;
  const auto family = [&](GeometryType type, uint32_t general, uint32_t plain, uint32_t withZ,
                          uint32_t withM, uint32_t withBoth) {
    types[general] = {type, 0};
    types[plain] = {type, 0};
    types[withZ] = {type, kShapeHasZs};
    types[withM] = {type, kShapeHasMs};
    types[withBoth] = {type, kShapeHasZs | kShapeHasMs};
  };
  family(GeometryType::kPoint, kShapeGeneralPoint, kShapePoint, kShapePointZ, kShapePointM,
         kShapePointZM);
  family(GeometryType::kMultipoint, kShapeGeneralMultipoint, kShapeMultipoint, kShapeMultipointZ,
         kShapeMultipointM, kShapeMultipointZM);
  family(GeometryType::kPolyline, kShapeGeneralPolyline, kShapePolyline, kShapePolylineZ,
         kShapePolylineM, kShapePolylineZM);
  family(GeometryType::kPolygon, kShapeGeneralPolygon, kShapePolygon, kShapePolygonZ,
         kShapePolygonM, kShapePolygonZM);
  // For the general multipatch, M still depends on the modifier bit.
  types[kShapeGeneralMultiPatch] = {GeometryType::kMultiPatch, kShapeHasZs};
  types[kShapeMultiPatch] = {GeometryType::kMultiPatch, kShapeHasZs};
  types[kShapeMultiPatchM] = {GeometryType::kMultiPatch, kShapeHasZs | kShapeHasMs};
  return types;
}();

// The mask keeps the index inside the table for any word. kShapePolylineZ, 10, becomes 0x8000000A,
// while a general type comes back unchanged.
uint32_t WithImpliedModifiers(uint32_t shapeType) {
  return shapeType | kBasicTypes[shapeType & kShapeBasicTypeMask].impliedModifiers;
}

}  // namespace

bool ShapeTypeHasZ(uint32_t shapeType) { return WithImpliedModifiers(shapeType) & kShapeHasZs; }

bool ShapeTypeHasM(uint32_t shapeType) { return WithImpliedModifiers(shapeType) & kShapeHasMs; }

GeometryType ShapeTypeToGeometryType(uint32_t shapeType) {
  return kBasicTypes[shapeType & kShapeBasicTypeMask].geometryType;
}

}  // namespace tabrinx
