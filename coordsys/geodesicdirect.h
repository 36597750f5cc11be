// The direct problem of the geodesic, the shortest line on an ellipsoid.
#pragma once

namespace tabrinx {

// The point that lies `distance` from (lon1, lat1) along the geodesic that starts with `azimuth`,
// clockwise from north, on the ellipsoid with semi-major axis `a` and squared eccentricity `e2`.
// Angles are radians; either output may be null. A line that leaves the north pole follows the
// meridian pi - azimuth, one that leaves the south pole the meridian `azimuth`.
void kx_geodesic_direct(double a, double e2, double lon1, double lat1, double distance,
                        double azimuth, double* lon2, double* lat2);

}  // namespace tabrinx
