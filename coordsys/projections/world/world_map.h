// What the uninterrupted maps of the whole world share: their outlines and their methods.
#pragma once

#include "coordsys/projections/frame/method.h"

namespace tabrinx {

// How far an outline stays from the antimeridian, in radians.
inline constexpr double kNarrowMargin = 2e-13;
inline constexpr double kWideMargin = 2e-9;

template <double kMargin = kNarrowMargin>
kx_horizon* PointedWorld() {
  return kx_horizon_world_pcs(0.25, kMargin);
}

template <double kMargin = kNarrowMargin>
kx_horizon* FlatWorld() {
  return kx_horizon_world_flat_pcs(0.25, 0.1, 89, kMargin);
}

// `kOutline` draws the edge of the map in longitudes and latitudes.
template <class Map, class MapsParameters, kx_horizon* (*kOutline)()>
constexpr ProjectionMethod WorldMethod(kx_properties_fn properties,
                                       kx_extent_fn extent = kx_extent_pseudocylindrical) {
  return MethodOf<Map, MapsParameters>({
      .horizon_gcs = kx_horizon_world,
      .horizon_pcs = ProjectedOutline<Map, kOutline>,
      .properties = properties,
      .extent = extent,
  });
}

// For a map whose poles are points.
template <class Map, class MapsParameters = MeridianParameters,
          kx_horizon* (*kOutline)() = PointedWorld<>>
constexpr ProjectionMethod PointedWorldMethod() {
  return WorldMethod<Map, MapsParameters, kOutline>(kFixedProperties<kWorldWithPointedPoles>);
}

// For a map whose poles are lines.
template <class Map, class MapsParameters = MeridianParameters,
          kx_horizon* (*kOutline)() = FlatWorld<>>
constexpr ProjectionMethod FlatWorldMethod() {
  return WorldMethod<Map, MapsParameters, kOutline>(kFixedProperties<kWorldWithPoleLines>);
}

using AuxiliaryParameters = WithSphereType<MeridianParameters>;
using WinkelParameters = MeridianParameters::And<Required(KX_PAR_STANDARD_PARALLEL_1)>;

}  // namespace tabrinx
