// The shapes from which projections make their horizons. Each is a new list of one part, in radians
// of longitude and latitude. It is null without memory, and for a step (always in degrees) that is
// not positive or gives no usable number of points.
#pragma once

#include "coordsys/horizons/horizon.h"

namespace tabrinx {

// Geographic horizons.

// The box of the whole world around the central meridian, as a kx_horizon_fn. It stays 2e-7 short
// of the antimeridian on both sides.
kx_horizon* kx_horizon_world(const double* spheroid, double* values);

// All within the angle `radius` of a centre: a box around a pole or for a hemisphere centred on the
// equator, otherwise a ring with a point every `step` of azimuth. A ring around a pole runs over
// two turns of longitude and closes along the pole. More than a hemisphere is given as the excluded
// rest. Null for NaN.
kx_horizon* kx_horizon_cap(double a, double e2, double lon0, double lat0, double radius,
                           double step);

// Outlines, which a projection turns into its projected horizon by projecting them point by point
// with its central meridian set to 0. The seams stay `margin` radians short of the antimeridian.

// Of a cone with the two standard parallels of `values`. A box where it is a cylinder, and null
// when the parallels are the two poles.
kx_horizon* kx_horizon_conic_pcs(const double* spheroid, double* values);

// Of a cap on the sphere of radius `a`; `e2` is not used. Always a ring, clockwise around the
// centre. Where it goes around a pole that is not the centre, it starts at longitude 0 with a point
// interpolated between two of the boundary. Without points for NaN.
kx_horizon* kx_horizon_cap_pcs(double a, double e2, double lon0, double lat0, double radius,
                               double step);

// Of a world whose poles are points. Within a degree of them the step is 0.1.
kx_horizon* kx_horizon_world_pcs(double step, double margin);
// Of a world whose poles are straight lines, with `poleStep` beyond the latitude `flatLat`
// (degrees).
kx_horizon* kx_horizon_world_flat_pcs(double step, double poleStep, double flatLat, double margin);
// Of the whole rectangle of longitudes and latitudes, with points along all four sides.
kx_horizon* kx_horizon_rect_pcs(double step, double margin);

}  // namespace tabrinx
