#pragma once

#include "system/spatialreference.h"
#include "system/unknown.h"

namespace tabrinx {

// The factory of spatial references and units. Its products do not need it. Reference-counted; one
// thread at a time.
class SpatialReferenceEnvironment final : public Implements<ISpatialReferenceFactory> {
 public:
  TABRINX_CLASS_WITH_ID(SpatialReferenceEnvironment,
                        GuidConstant(u"{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"));

  explicit SpatialReferenceEnvironment(IUnknown* outer = nullptr) : Implements(outer) {}

  HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference,
                                 int32_t* reserved = nullptr) override;
  HRESULT CreateUnit(int32_t, IUnit**) override { return E_NOTIMPL; }
  HRESULT CreateProjectedCoordinateSystem(int32_t, IProjectedCoordinateSystem**) override {
    return E_NOTIMPL;
  }
  HRESULT CreateGeographicCoordinateSystem(int32_t, IGeographicCoordinateSystem**) override {
    return E_NOTIMPL;
  }
};

}  // namespace tabrinx
