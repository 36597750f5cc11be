/*
 * Gives the geometry classes their type, their spatial reference and the short forms of the shape
 * calls. Size, import and export without flags all end in GetShapeSizeEx, ImportShapeEx and
 * ExportShapeEx, which a derived class supplies, so a change to one of those three reaches its
 * short forms as well.
 */
#pragma once

#include "system/geometry/geometry.h"
#include "system/objects/clone.h"
#include "system/objects/unknown.h"

namespace tabrinx {

inline constexpr CLSID kGeometryEnvironmentClassId =
    GuidConstant(u"{11735DAE-816C-11D0-82F5-0000F8034032}");

// What the envelope and the geometries over a shape buffer have in common. Reference-counted; one
// thread at a time.
class GeometryBase : public Implements<IGeometry5, IRelationalOperator, IQARVShape2, IClone> {
 public:
  // All geometries name their factory as their class; GetClassObjectID tells them apart.
  const char16_t* GetClassName() const override { return u"GeometryEnvironment"; }
  CLSID ClassId() const override { return kGeometryEnvironmentClassId; }
  virtual HRESULT GetClassObjectID(CLSID* classId) const = 0;

  HRESULT GetGeometryType(GeometryType* type) override { return StoreResult(type, m_geometryType); }
  HRESULT GetDimension(GeometryDimension* dimension) override;
  HRESULT GetSpatialReference(ISpatialReference** reference) override;
  HRESULT PutSpatialReference(ISpatialReference* reference) override;
  // Refused without touching m_spatialReference, so the reference still belongs to the coordinates
  // held.
  HRESULT Project(ISpatialReference*) override { return E_NOTIMPL; }
  HRESULT ProjectWithOption(ISpatialReference*, int32_t) override { return E_NOTIMPL; }
  HRESULT ProjectWithParameters(ISpatialReference*, int32_t, IUnknown*, int32_t) override {
    return E_NOTIMPL;
  }

  // Zero asks for nothing to be left out, which even a multipatch accepts.
  HRESULT GetShapeSize(uint32_t* size) override { return GetShapeSizeEx(0, size); }
  HRESULT GetShapeSizeForModifiers(uint32_t modifiers, uint32_t* size) override;
  HRESULT ImportShape(const uint32_t* size, const uint8_t* bytes) override {
    return ImportShapeEx(0, size, bytes);
  }
  // Attaching holds for this one import; a later ImportShape copies again.
  HRESULT AttachShape(const uint32_t* size, const uint8_t* bytes) override {
    return ImportShapeEx(kImportAttach, size, bytes);
  }
  HRESULT ExportShape(uint32_t* size, uint8_t* bytes) override {
    return ExportShapeEx(0, size, bytes);
  }
  HRESULT ExportShapeForModifiers(uint32_t modifiers, VARIANT_BOOL modify, uint32_t* size,
                                  uint8_t* bytes) override;
  HRESULT QueryShapeType(uint32_t* basicType, uint32_t* modifiers) override;

  HRESULT Reserved(void* argument) override;
  HRESULT Reserved(uint32_t word, void* argument) override;

  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;

 protected:
  // `outer` is the controlling object when this one is aggregated, and null when it stands alone.
  GeometryBase(GeometryType type, IUnknown* outer) : Implements(outer), m_geometryType(type) {}

  bool IsPoly() const {
    return m_geometryType == GeometryType::kPolyline || m_geometryType == GeometryType::kPolygon;
  }
  // `other` as a geometry of this one's type, or null.
  GeometryBase* OfSameType(IClone* other) const;

  // Casts to a derived class rest on this value, so it is const and copying between geometries
  // leaves it out.
  const GeometryType m_geometryType;
  // May be null. Geometries can share one reference, so a change made inside it shows through all
  // that hold it.
  InterfacePtr<ISpatialReference> m_spatialReference;
};

}  // namespace tabrinx
