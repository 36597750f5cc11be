// The basic lengths of an ellipsoid of revolution with semi-major axis `a` and squared
// eccentricity `e2`. Angles are radians, lengths in the unit of `a`.
#pragma once

namespace tabrinx {

// sqrt(1 - e2 sin²(lat)), the term common to the radii of curvature.
double kx_radius_w(double e2, double lat);
double kx_radius_meridian(double a, double e2, double lat);
double kx_radius_prime_vertical(double a, double e2, double lat);

// Of the spheres with the ellipsoid's surface area, and with its meridian's length.
double kx_radius_authalic(double a, double e2);
double kx_radius_rectifying(double a, double e2);

// Along a meridian from the equator to `lat`, negative in the south; and to a pole.
double kx_meridian_arc(double a, double e2, double lat);
double kx_quarter_meridian(double a, double e2);

// X points to longitude 0 and Y to longitude pi/2 on the equator, Z to the north pole.
void kx_geog_to_geocentric(double a, double e2, double lat, double lon, double h, double* x,
                           double* y, double* z);
// Two passes of Bowring's formula: good to 1e-12 radians up to 10,000 km above the Earth.
void kx_geocentric_to_geog(double a, double e2, double x, double y, double z, double* lat,
                           double* lon, double* h);

}  // namespace tabrinx
