// The line that crosses every meridian at the same azimuth. The conventions are those of
// coordsys/geodesy/lines/geodesic.h, but that latitudes must lie in [-pi/2, pi/2] and that
// antipodes are nothing special. On a sphere it stays a rhumb line.
#pragma once

namespace tabrinx {

// Goes the shorter way round. From pole to pole the azimuths are 0 and pi.
void kx_rhumb_inverse(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                      double* dist, double* az12, double* az21);

// A line that would pass a pole ends there. One due north or south keeps `lon1` as it was passed.
void kx_rhumb_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                     double* lon2, double* lat2);

}  // namespace tabrinx
