// All that the file of a projection needs. To add one:
//
// 1. Write its formulas as a map (map.h).
// 2. Define its method, outside the file's unnamed namespace:
//      extern constexpr ProjectionMethod kExampleMethod = MethodOf<Example, MeridianParameters>({
//          .horizon_gcs = kx_horizon_world,
//          .horizon_pcs = ProjectedOutline<Example, ExampleOutline>,
//          .properties = kFixedProperties<kWorldWithPoleLines>,
//          .extent = kx_extent_pseudocylindrical,
//      });
// 3. Name that in the methods.def of its folder.
// 4. Give it rows in the suite of tests/coordsys/projections/projection_suite.h.
//
// cylindrical/mercator.cc is a whole example, with an auxiliary-sphere form.
#pragma once

#include "coordsys/projections/frame/conversion.h"
#include "coordsys/projections/frame/outline.h"
#include "coordsys/projections/frame/parameters.h"
#include "coordsys/projections/methods.h"

namespace tabrinx {

// `method` with the conversions of a map, and with the check and the list of its Parameters unless
// it has its own. A map that costs nothing to make says `static constexpr bool kMadePerCall = true`
// and has no constants function.
template <class Map, class MapsParameters>
constexpr ProjectionMethod MethodOf(ProjectionMethod method) {
  method.forward = kForwardOf<Map>;
  method.inverse = kInverseOf<Map>;
  if constexpr (!requires { Map::kMadePerCall; }) method.constants = ComputeConstants<Map>;
  if (!method.check) method.check = MapsParameters::Check;
  if (!method.parameter_list) method.parameter_list = MapsParameters::List;
  return method;
}

}  // namespace tabrinx
