// The angle between the north of a map's grid and true north.
#pragma once

#include "coordsys/horizons/horizon.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// In radians, at a point given as `mode` says (KX_MODE_GEOGRAPHIC or KX_MODE_PROJECTED). It is
// positive where the meridian leans west of grid north, or east for a negative `sign`.
//
// With `check`, a point outside `horizon` (if null, the system's own) gives NaN. So do an unknown
// mode, a point that cannot be converted and a pole that is not on the map.
double kx_projcs_convergence(const kx_object* projcs, int mode, double x, double y, int sign,
                             bool check, const kx_horizon* horizon);

// The same, with a positive sign, at a pole of the map that `properties` describes. The point is in
// the unit of the geographic system.
double ConvergenceAtPole(const kx_projcs& projcs, const kx_properties& properties, double lon,
                         double lat);

}  // namespace tabrinx
