#pragma once

#include <span>
#include <vector>

#include "schema/schema_object.h"

namespace tabrinx {

// Describes the geometry column of a table. A copy shares the spatial reference with its source,
// and keeps its own point count and grids where the source has none.
class GeometryDef final : public SchemaObject<GeometryDef, IGeometryDefEdit, IGeometryDefImpl> {
 public:
  TABRINX_CLASS(GeometryDef);
  explicit GeometryDef(IUnknown* outer = nullptr);

  // Engine code reads through these.
  GeometryType Type() const { return m_geometryType; }
  bool HasZ() const { return m_hasZ != VARIANT_FALSE; }
  bool HasM() const { return m_hasM != VARIANT_FALSE; }
  int32_t AvgNumPoints() const { return m_avgNumPoints; }
  // The cell size of each level of the spatial index.
  std::span<const double> GridSizes() const { return m_gridSizes; }
  void SetGridSizes(std::span<const double> sizes) {
    Write(m_gridSizes, std::vector(sizes.begin(), sizes.end()));
  }
  // May be null; no reference is added and no error recorded.
  ISpatialReference* GetSpatialReference() const { return m_spatialReference.Get(); }

  HRESULT get_AvgNumPoints(int32_t* count) override;
  HRESULT get_GeometryType(GeometryType* type) override;
  HRESULT get_GridSize(int32_t level, double* size) override;
  HRESULT get_GridCount(int32_t* count) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT get_HasZ(VARIANT_BOOL* hasZ) override;
  HRESULT get_HasM(VARIANT_BOOL* hasM) override;

  HRESULT put_AvgNumPoints(int32_t count) override;
  HRESULT put_GeometryType(GeometryType type) override;
  HRESULT put_GridSize(int32_t level, double size) override;
  HRESULT put_GridCount(int32_t count) override;
  HRESULT putref_SpatialReference(ISpatialReference* reference) override;
  HRESULT put_HasZ(VARIANT_BOOL hasZ) override;
  HRESULT put_HasM(VARIANT_BOOL hasM) override;

  HRESULT get_ImplFlag(VARIANT_BOOL* flag) override;
  HRESULT put_ImplFlag(VARIANT_BOOL flag) override;

  HRESULT Clone(IClone** copy) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;

 private:
  ~GeometryDef() override;
  HRESULT CopyFrom(GeometryDef& source) override;
  HRESULT CompareWith(GeometryDef& other) override;
  // Like any other reader, copying and comparing leave an error record when there is none.
  InterfacePtr<ISpatialReference> AskForSpatialReference();
  bool HasLevel(int32_t level) const;

  int32_t m_avgNumPoints = 0;
  std::vector<double> m_gridSizes;
  GeometryType m_geometryType = GeometryType::kNull;
  InterfacePtr<ISpatialReference> m_spatialReference;
  VARIANT_BOOL m_hasZ = VARIANT_FALSE;
  VARIANT_BOOL m_hasM = VARIANT_FALSE;
  VARIANT_BOOL m_implFlag = VARIANT_TRUE;
};

}  // namespace tabrinx
