#pragma once

#include "system/geometry/geometry_base.h"

namespace tabrinx {

// The factory of geometry objects. It has no state, and its products do not need it.
class GeometryEnvironment final : public Implements<IGeometryFactory> {
 public:
  TABRINX_CLASS_WITH_ID(GeometryEnvironment, kGeometryEnvironmentClassId);

  explicit GeometryEnvironment(IUnknown* outer = nullptr) : Implements(outer) {}

  HRESULT CreateGeometryByType(GeometryType type, IGeometry** geometry) override;
};

}  // namespace tabrinx
