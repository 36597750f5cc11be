#pragma once

#include "schema/schema_object.h"

namespace tabrinx {

// Describes the raster column of a table. A new one is managed and has an unknown coordinate
// system. A copy shares the spatial reference with its source; how the rasters are held takes no
// part in a comparison.
class RasterDef final : public SchemaObject<RasterDef, IRasterDef2> {
 public:
  TABRINX_CLASS(RasterDef);
  explicit RasterDef(IUnknown* outer = nullptr);

  // Engine code reads through these.
  const String& Description() const { return m_description; }
  bool IsManaged() const { return !m_isByRef && !IsByFunction(); }
  bool IsByFunction() const { return m_isByFunction == VARIANT_TRUE; }
  // May be null; no reference is added.
  ISpatialReference* GetSpatialReference() const { return m_spatialReference.Get(); }

  const char16_t* GetErrorSource() const override { return u"\"qarvRasterCatalog.RasterDef\""; }

  HRESULT put_Description(const char16_t* description) override;
  HRESULT get_Description(BSTR* description) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT putref_SpatialReference(ISpatialReference* reference) override;
  HRESULT get_IsManaged(VARIANT_BOOL* managed) override;
  HRESULT put_IsManaged(VARIANT_BOOL managed) override;
  HRESULT get_AuxiliaryFlag(VARIANT_BOOL* flag) override;
  HRESULT put_AuxiliaryFlag(VARIANT_BOOL flag) override;
  HRESULT get_IsByFunction(VARIANT_BOOL* byFunction) override;
  HRESULT put_IsByFunction(VARIANT_BOOL byFunction) override;

 private:
  ~RasterDef() override;
  HRESULT CopyFrom(RasterDef& source) override;
  HRESULT CompareWith(RasterDef& other) override;

  String m_description = u"Raster Column";
  InterfacePtr<ISpatialReference> m_spatialReference;
  VARIANT_BOOL m_auxiliaryFlag = VARIANT_FALSE;
  bool m_isByRef = false;
  VARIANT_BOOL m_isByFunction = VARIANT_FALSE;
};

}  // namespace tabrinx
