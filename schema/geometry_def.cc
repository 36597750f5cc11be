/*
 * Holds the description of a geometry column and serves it through getters and setters that return
 * HRESULTs. Grid sizes live in a vector whose length is the number of levels, so a level has to
 * exist, for instance through put_GridCount, before put_GridSize can fill it. Copying and
 * comparing fetch the spatial reference through the public getter, while the implementation flag
 * is carried over by Clone alone.
 */
#include "schema/geometry_def.h"

#include <algorithm>
#include <new>

#include "system/objects/error_manager.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

GeometryDef::GeometryDef(IUnknown* outer) : SchemaObject(outer) {}
GeometryDef::~GeometryDef() = default;

HRESULT GeometryDef::get_AvgNumPoints(int32_t* count) { return StoreResult(count, m_avgNumPoints); }
HRESULT GeometryDef::get_GeometryType(GeometryType* type) { return StoreResult(type, Type()); }
HRESULT GeometryDef::get_HasZ(VARIANT_BOOL* hasZ) { return StoreResult(hasZ, m_hasZ); }
HRESULT GeometryDef::get_HasM(VARIANT_BOOL* hasM) { return StoreResult(hasM, m_hasM); }
HRESULT GeometryDef::get_ImplFlag(VARIANT_BOOL* flag) { return StoreResult(flag, m_implFlag); }

HRESULT GeometryDef::get_GridCount(int32_t* count) {
  return StoreResult(count, static_cast<int32_t>(m_gridSizes.size()));
}

HRESULT GeometryDef::get_GridSize(int32_t level, double* size) {
  return HasLevel(level) ? StoreResult(size, m_gridSizes[level]) : E_INVALIDARG;
}

HRESULT GeometryDef::get_SpatialReference(ISpatialReference** reference) {
  // A null out parameter skips this branch and is left to CopyTo, so a bad call does not record a
  // missing reference.
  if (reference != nullptr && m_spatialReference == nullptr) {
    return ReportInterfaceError(kErrNoSpatialReference, IGeometryDef::kIID);
  }
  return m_spatialReference.CopyTo(reference);
}

HRESULT GeometryDef::put_GeometryType(GeometryType type) { return Write(m_geometryType, type); }
HRESULT GeometryDef::put_HasZ(VARIANT_BOOL hasZ) { return Write(m_hasZ, hasZ); }
HRESULT GeometryDef::put_HasM(VARIANT_BOOL hasM) { return Write(m_hasM, hasM); }

HRESULT GeometryDef::put_AvgNumPoints(int32_t count) {
  // A negative count is stored as 0, which CopyFrom reads as no count.
  return Write(m_avgNumPoints, std::max(count, 0));
}

HRESULT GeometryDef::put_GridSize(int32_t level, double size) {
  return HasLevel(level) ? Write(m_gridSizes[level], size) : E_INVALIDARG;
}

HRESULT GeometryDef::put_GridCount(int32_t count) try {
  // Clearing first makes resize build every level anew: sizes {5, 10} with a count of 3 become {0,
  // 0, 0}, not {5, 10, 0}. A negative count gives no levels.
  m_gridSizes.clear();
  m_gridSizes.resize(std::max(count, 0));
  // The vector is changed in place here, without Write, so the mark is set by hand.
  m_isDirty = true;
  return S_OK;
} catch (const std::bad_alloc&) {
  return E_OUTOFMEMORY;
}

HRESULT GeometryDef::putref_SpatialReference(ISpatialReference* reference) {
  return Write(m_spatialReference, reference);
}

HRESULT GeometryDef::put_ImplFlag(VARIANT_BOOL flag) {
  m_implFlag = flag;
  return S_OK;
}

HRESULT GeometryDef::Clone(IClone** copy) {
  RETURN_IF_FAILED(SchemaObject::Clone(copy));
  // CopyFrom leaves this flag out, so the clone would otherwise keep the VARIANT_TRUE it starts
  // with.
  static_cast<GeometryDef*>(*copy)->m_implFlag = m_implFlag;
  return S_OK;
}

HRESULT GeometryDef::Load(IStream* stream) { return stream != nullptr ? E_NOTIMPL : E_POINTER; }
HRESULT GeometryDef::Save(IStream* stream, bool) {
  return stream != nullptr ? E_NOTIMPL : E_POINTER;
}

HRESULT GeometryDef::CopyFrom(GeometryDef& source) {
  if (source.m_avgNumPoints != 0) m_avgNumPoints = source.m_avgNumPoints;
  if (!source.m_gridSizes.empty()) m_gridSizes = source.m_gridSizes;
  m_hasZ = source.m_hasZ;
  m_hasM = source.m_hasM;
  m_geometryType = source.m_geometryType;
  // Unlike the point count and the grids, a reference that the source lacks is not skipped: null
  // is passed on to Write.
  return Write(m_spatialReference, source.AskForSpatialReference());
}

HRESULT GeometryDef::CompareWith(GeometryDef& other) {
  return Verdict(m_avgNumPoints == other.m_avgNumPoints && m_hasZ == other.m_hasZ &&
                 m_hasM == other.m_hasM && m_geometryType == other.m_geometryType &&
                 m_gridSizes == other.m_gridSizes &&
                 ObjectsAreEqual(AskForSpatialReference(), other.AskForSpatialReference()));
}

InterfacePtr<ISpatialReference> GeometryDef::AskForSpatialReference() {
  InterfacePtr<ISpatialReference> reference;
  // The result is dropped on purpose: on failure the pointer stays null, which is what both
  // callers work with.
  get_SpatialReference(&reference);
  return reference;
}

bool GeometryDef::HasLevel(int32_t level) const {
  return level >= 0 && level < std::ssize(m_gridSizes);
}

}  // namespace tabrinx
