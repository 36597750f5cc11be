// Lines in which a plane cuts an ellipsoid. The conventions are those of
// coordsys/geodesy/lines/geodesic.h. On a sphere both kinds are the great circle, and both inverse
// problems take the shorter arc. A direct problem of no distance gives back the start exactly as it
// was passed.
#pragma once

namespace tabrinx {

// The great ellipse: the plane goes through the centre.
void kx_great_ellipse_inverse(double a, double e2, double lon1, double lat1, double lon2,
                              double lat2, double* dist, double* az12, double* az21);
void kx_great_ellipse_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                             double* lon2, double* lat2);

// The normal section: the plane holds the vertical of the first point, so the line from the second
// point back is another.
void kx_normal_section_inverse(double a, double e2, double lon1, double lat1, double lon2,
                               double lat2, double* dist, double* az12, double* az21);
void kx_normal_section_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                              double* lon2, double* lat2);

}  // namespace tabrinx
