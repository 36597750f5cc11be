/*
 * Stores the description of a raster column, including how its rasters are held. The managed state
 * is not a member of its own: writing it sets the by-reference flag, and reading it asks
 * IsManaged. Copies share the spatial reference with their source.
 */
#include "schema/raster_def.h"

#include "system/references/unknown_coordinate_system.h"

namespace tabrinx {

RasterDef::RasterDef(IUnknown* outer)
    : SchemaObject(outer), m_spatialReference(MakeObject<UnknownCoordinateSystem>()) {}

RasterDef::~RasterDef() = default;

HRESULT RasterDef::get_Description(BSTR* description) {
  return StoreText(description, m_description);
}

HRESULT RasterDef::put_Description(const char16_t* description) {
  m_description = description;
  return S_OK;
}

HRESULT RasterDef::get_SpatialReference(ISpatialReference** reference) {
  return m_spatialReference.CopyTo(reference);
}

HRESULT RasterDef::putref_SpatialReference(ISpatialReference* reference) {
  m_spatialReference = reference;
  return S_OK;
}

HRESULT RasterDef::get_IsManaged(VARIANT_BOOL* managed) { return StoreFlag(managed, IsManaged()); }

HRESULT RasterDef::put_IsManaged(VARIANT_BOOL managed) {
  // Only VARIANT_TRUE clears the flag; a plain 1 counts as by reference.
  m_isByRef = managed != VARIANT_TRUE;
  return S_OK;
}

HRESULT RasterDef::get_AuxiliaryFlag(VARIANT_BOOL* flag) {
  return StoreResult(flag, m_auxiliaryFlag);
}

HRESULT RasterDef::put_AuxiliaryFlag(VARIANT_BOOL flag) {
  m_auxiliaryFlag = flag;
  return S_OK;
}

HRESULT RasterDef::get_IsByFunction(VARIANT_BOOL* byFunction) {
  return StoreResult(byFunction, m_isByFunction);
}

HRESULT RasterDef::put_IsByFunction(VARIANT_BOOL byFunction) {
  m_isByFunction = byFunction;
  return S_OK;
}

HRESULT RasterDef::CopyFrom(RasterDef& source) {
  m_spatialReference = source.m_spatialReference;
  m_description = source.m_description;
  m_auxiliaryFlag = source.m_auxiliaryFlag;
  // Derived from the managed state, so a source that is unmanaged only because it is by function
  // yields a copy with both flags set.
  m_isByRef = !source.IsManaged();
  m_isByFunction = source.m_isByFunction;
  return S_OK;
}

HRESULT RasterDef::CompareWith(RasterDef& other) {
  // The managed and by-function states do not count.
  return Verdict(m_auxiliaryFlag == other.m_auxiliaryFlag && m_description == other.m_description &&
                 ObjectsAreEqual(m_spatialReference, other.m_spatialReference));
}

}  // namespace tabrinx
