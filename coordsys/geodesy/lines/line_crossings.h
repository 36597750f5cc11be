// Where the geodesic that leaves a point at an azimuth meets a meridian or the equator. The
// conventions are those of coordsys/geodesy/lines/geodesic.h.
//
// The line is followed backwards when that is the way to the crossing: `azUsed` is the azimuth
// really taken, `backAz` the one at the crossing towards the start. Both are 0, like the distance,
// when the start is there already.
#pragma once

namespace tabrinx {

// Goes the shorter way round to the meridian `lon`. A line that is itself another meridian meets it
// at the pole of the start's hemisphere.
void kx_geodesic_meridian_crossing(double a, double e2, double lon1, double lat1, double az,
                                   double lon, double* lat, double* dist, double* azUsed,
                                   double* backAz);
// Goes to the nearer node.
void kx_geodesic_equator_crossing(double a, double e2, double lon1, double lat1, double az,
                                  double* lonNode, double* dist, double* azUsed, double* backAz);

inline void kx_sphere_meridian_crossing(double radius, double lon1, double lat1, double az,
                                        double lon, double* lat, double* dist, double* azUsed,
                                        double* backAz) {
  kx_geodesic_meridian_crossing(radius, 0, lon1, lat1, az, lon, lat, dist, azUsed, backAz);
}
inline void kx_sphere_equator_crossing(double radius, double lon1, double lat1, double az,
                                       double* lonNode, double* dist, double* azUsed,
                                       double* backAz) {
  kx_geodesic_equator_crossing(radius, 0, lon1, lat1, az, lonNode, dist, azUsed, backAz);
}

}  // namespace tabrinx
