// Lines on a sphere. The conventions are those of coordsys/geodesy/lines/geodesic.h.
#pragma once

namespace tabrinx {

// The inverse problem: length and azimuths of the shorter arc between two points.
void kx_geodesic_aux_a(double radius, double lon1, double lat1, double lon2, double lat2,
                       double* dist, double* az12, double* az21);
inline constexpr auto& kx_sphere_inverse = kx_geodesic_aux_a;

// The direct problem. A line that ends at a pole keeps the longitude of its start; one from pole to
// pole ends with the longitude for which `az` is the azimuth at that end.
void kx_geodesic_aux_b(double radius, double lon1, double lat1, double dist, double az,
                       double* lon2, double* lat2);

}  // namespace tabrinx
