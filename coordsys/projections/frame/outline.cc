#include "coordsys/projections/frame/outline.h"

#include "coordsys/objects/projcs.h"

namespace tabrinx {

kx_horizon* ProjectOutline(kx_horizon* outline, kx_convert_fn forward, const MapParameters& p) {
  OwnedHorizon list(outline);
  const double spheroid[] = {p.a, p.e2};
  for (kx_horizon& part : std::span(outline, outline ? outline->nparts : 0)) {
    auto values = p.values;
    if (forward(spheroid, values.data(), part.npoints, part.points, nullptr, nullptr) < 1) {
      return nullptr;
    }
    part.wrap = KX_WRAP_NONE;
  }
  return list.release();
}

MapParameters ParametersOf(const kx_projcs& projcs) {
  const ProjectionInputs inputs(projcs);
  return MapParameters(inputs.spheroid, inputs.values);
}

kx_horizon* NewRectangleOutline(XY corner) {
  constexpr double kInset = 1e-6;
  if (!std::isfinite(corner.x) || !std::isfinite(corner.y)) return nullptr;
  // A standard parallel beyond a pole mirrors the map.
  const double x = std::fabs(corner.x) - kInset;
  const double y = std::fabs(corner.y);
  return NewBoxHorizon({-x, -y}, {x, y}, KX_WRAP_NONE);
}

}  // namespace tabrinx
