// The shortest line between two points of an ellipsoid with semi-major axis `a` and squared
// eccentricity `e2`, good to some micrometres on a body of the Earth's size for any two points.
//
// The conventions of this and of every other kind of line:
// - Angles are radians and lengths in the unit of `a`. An e2 below KX_TOLERANCE means a sphere.
// - Azimuths count clockwise from north. `az12` is that at the first point; `az21`, at the second,
//   points back. Azimuths and longitudes come out in [-pi, pi].
// - At the north pole the meridian `lon` has the azimuth pi - lon, at the south pole lon.
// - Coincident points have distance and azimuths 0. Antipodes are joined over the north pole.
// - Every output pointer may be null.
// - Nothing is allocated, kept or reported. Every call returns, with NaN for input without sense.
#pragma once

namespace tabrinx {

// The inverse problem. Between opposite latitudes near the antipode two lines are equally short;
// this is the one that sets out towards the equator, or from the equator northward.
void kx_geodesic_inverse(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                         double* dist, double* az12, double* az21);

// The direct problem. A negative distance goes backwards along the same line.
void kx_geodesic_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                        double* lon2, double* lat2);

}  // namespace tabrinx
