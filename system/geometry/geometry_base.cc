/*
 * Answers what depends only on the geometry type and the spatial reference, and rewrites calls
 * phrased in modifiers as calls with export flags. GetShapeSizeForModifiers and
 * ExportShapeForModifiers both go through ExportFlagsFromModifiers, so they ask for the same flags
 * before the derived class takes over in GetShapeSizeEx and ExportShapeEx. The type is fixed at
 * construction, so an object takes the same branch on it for its whole life.
 */
#include "system/geometry/geometry_base.h"

#include "system/objects/answer.h"

namespace tabrinx {

// With modifiers 0 a polygon gets 16+32+4+64+128+256+512 = 1012, and a multipatch 1010, because
// its curve flag is 2 instead of 4. The 16 among them makes a multipatch answer E_INVALIDARG, so
// its callers must pass kShapeHasZs.
uint32_t ExportFlagsFromModifiers(uint32_t modifiers, GeometryType type) {
  const bool poly = type == GeometryType::kPolyline || type == GeometryType::kPolygon;
  const std::pair<uint32_t, ShapeExportFlag> flagOfModifier[] = {
      {kShapeHasZs, kExportWithoutZs},
      {kShapeHasMs, kExportWithoutMs},
      {kShapeHasCurves, poly ? kExportCurvesAsLines : kExportWithoutCurves},
      {kShapeHasIDs, kExportWithoutIDs},
      {kShapeHasTextures, kExportWithoutTextures},
      {kShapeHasNormals, kExportWithoutNormals},
      {kShapeHasMaterials, kExportWithoutMaterials},
  };
  uint32_t flags = 0;
  for (const auto& [modifier, flag] : flagOfModifier) {
    if (!(modifiers & modifier)) flags |= flag;
  }
  return flags;
}

HRESULT GeometryBase::GetDimension(GeometryDimension* dimension) {
  switch (m_geometryType) {
    case GeometryType::kPoint:
    case GeometryType::kMultipoint:
      return StoreResult(dimension, GeometryDimension::kPoints);
    case GeometryType::kPolyline:
      return StoreResult(dimension, GeometryDimension::kLines);
    default:
      return StoreResult(dimension, GeometryDimension::kAreas);
  }
}

HRESULT GeometryBase::GetSpatialReference(ISpatialReference** reference) {
  return m_spatialReference.CopyTo(reference);
}

HRESULT GeometryBase::PutSpatialReference(ISpatialReference* reference) {
  // A scan sets the same one for every row.
  if (reference != m_spatialReference.Get()) m_spatialReference = reference;
  return S_OK;
}

HRESULT GeometryBase::GetShapeSizeForModifiers(uint32_t modifiers, uint32_t* size) {
  return GetShapeSizeEx(ExportFlagsFromModifiers(modifiers, m_geometryType), size);
}

HRESULT GeometryBase::ExportShapeForModifiers(uint32_t modifiers, VARIANT_BOOL modify,
                                              uint32_t* size, uint8_t* bytes) {
  uint32_t flags = ExportFlagsFromModifiers(modifiers, m_geometryType);
  if (!modify) flags |= kExportUnmodified;
  return ExportShapeEx(flags, size, bytes);
}

HRESULT GeometryBase::QueryShapeType(uint32_t* basicType, uint32_t* modifiers) {
  // Polylines and polygons refuse before the pointers are checked. A multipoint or an envelope
  // answers S_OK but leaves both outputs as they were.
  if (IsPoly()) return E_NOTIMPL;
  if (!basicType || !modifiers) return E_POINTER;
  if (m_geometryType == GeometryType::kMultiPatch) {
    *basicType = kShapeGeneralMultiPatch;
    *modifiers = kShapeHasZs;
  }
  return m_geometryType == GeometryType::kPoint ? E_NOTIMPL : S_OK;
}

HRESULT GeometryBase::Reserved(void* argument) {
  const bool checksArgument = IsPoly() || m_geometryType == GeometryType::kPoint;
  return checksArgument && !argument ? E_POINTER : E_NOTIMPL;
}

HRESULT GeometryBase::Reserved(uint32_t, void* argument) {
  if (!IsPoly() && !argument) return E_POINTER;
  const bool accepted =
      m_geometryType == GeometryType::kMultipoint || m_geometryType == GeometryType::kEnvelope;
  return accepted ? S_OK : E_NOTIMPL;
}

// Identity is the same object, so a clone with equal bytes is not identical.
HRESULT GeometryBase::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  if (!other || !identical) return E_POINTER;
  return VerdictAndOptionalFlag(identical, other == this);
}

// The cast gives null for a null `other` and for a cloneable object that is no geometry.
GeometryBase* GeometryBase::OfSameType(IClone* other) const {
  auto* geometry = dynamic_cast<GeometryBase*>(other);
  return geometry && geometry->m_geometryType == m_geometryType ? geometry : nullptr;
}

}  // namespace tabrinx
