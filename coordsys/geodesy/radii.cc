/*
 * Computes radii and meridian lengths of an ellipsoid, and converts between geographic and
 * geocentric coordinates. The radii of curvature share the root from kx_radius_w().
 * kx_meridian_arc() and kx_quarter_meridian() use a series in the third flattening below
 * kSeriesLimit and elliptic integrals from there on; both must switch at the same limit, so that
 * the arc to a pole agrees with the quarter.
 */
#include "coordsys/geodesy/radii.h"

#include <cmath>

#include "coordsys/geodesy/angles.h"
#include "coordsys/geodesy/elliptic_functions.h"
#include "coordsys/geodesy/latitude_series.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

// The mean length of a radian of meridian, in units of a / (1 + n).
double RectifyingSeries(double n) {
  const double n2 = n * n;
  return 1 + n2 * (1.0 / 4 + n2 * (1.0 / 64 + n2 / 256));
}

// What the meridian arc has beyond its mean growth, in the same unit.
double PeriodicSeries(double n, double lat) {
  // Coefficient ck belongs to sin(2k lat) and starts at n^k; none goes beyond n^7. Each sine is 0
  // at a pole, so kx_quarter_meridian() needs only RectifyingSeries().
  const double n2 = n * n;
  const double n4 = n2 * n2;
  const double c1 = n * (-3.0 / 2 + n2 * (3.0 / 16 + n2 * (3.0 / 128 + n2 * (15.0 / 2048))));
  const double c2 = n2 * (15.0 / 16 - n2 * (15.0 / 64 + n2 * (75.0 / 2048)));
  const double c3 = n2 * n * (-35.0 / 48 + n2 * (175.0 / 768 + n2 * (245.0 / 6144)));
  const double c4 = n4 * (315.0 / 512 - n2 * (441.0 / 2048));
  const double c5 = n4 * n * (-693.0 / 1280 + n2 * (2079.0 / 10240));
  const double c6 = n4 * n2 * (1001.0 / 2048);
  const double c7 = n4 * n2 * n * (-6435.0 / 14336);
  return SumSineSeries(ToCosinePolynomial({c1, c2, c3, c4, c5, c6, c7}).data(), lat);
}

double Cube(double value) { return value * value * value; }

}  // namespace

double kx_radius_w(double e2, double lat) {
  const double sine = std::sin(lat);
  return std::sqrt(1 - e2 * sine * sine);
}

// With e2 = 0.36 the root falls from 1 at the equator to 0.8 at a pole, so this radius grows from
// 0.64 a to 0.64 a / 0.512 = 1.25 a, there equal to the prime vertical one.
double kx_radius_meridian(double a, double e2, double lat) {
  return (1 - e2) * a / Cube(kx_radius_w(e2, lat));
}

double kx_radius_prime_vertical(double a, double e2, double lat) {
  return a / kx_radius_w(e2, lat);
}

double kx_radius_authalic(double a, double e2) {
  if (e2 < KX_TOLERANCE) return a;
  // atanh, because the logarithm of (1 - e) / (1 + e) loses digits when e is small.
  const double e = std::sqrt(e2);
  return a * std::sqrt((1 + (1 - e2) * std::atanh(e) / e) / 2);
}

double kx_radius_rectifying(double a, double e2) {
  return e2 < KX_TOLERANCE ? a : a * kx_ellint_e_complete(e2) / kHalfPi;
}

double kx_meridian_arc(double a, double e2, double lat) {
  if (e2 < kSeriesLimit) {
    const double n = ThirdFlattening(e2);
    return a / (1 + n) * (RectifyingSeries(n) * lat + PeriodicSeries(n, lat));
  }
  // The subtracted term vanishes at a pole, which leaves the complete integral.
  return a *
         (kx_ellint_e_incomplete(lat, e2) - e2 * 0.5 * std::sin(2 * lat) / kx_radius_w(e2, lat));
}

double kx_quarter_meridian(double a, double e2) {
  if (e2 < kSeriesLimit) {
    const double n = ThirdFlattening(e2);
    return a / (1 + n) * RectifyingSeries(n) * kHalfPi;
  }
  return kx_ellint_e_complete(e2) * a;
}

void kx_geog_to_geocentric(double a, double e2, double lat, double lon, double h, double* x,
                           double* y, double* z) {
  lon = kx_angle_normalize(lon);
  const double radius = kx_radius_prime_vertical(a, e2, lat);
  const double fromAxis = (radius + h) * std::cos(lat);
  *x = fromAxis * kx_cos_exact(lon);
  *y = fromAxis * std::sin(lon);
  *z = ((1 - e2) * radius + h) * kx_sin_exact(lat);
}

void kx_geocentric_to_geog(double a, double e2, double x, double y, double z, double* lat,
                           double* lon, double* h) {
  const double fromAxis = kx_hypot(x, y);
  const double b = std::sqrt(1 - e2) * a;
  // On the axis any longitude fits, so 0 is chosen; the centre counts as north, at height -b.
  if (kx_double_eq(fromAxis, 0)) {
    *lon = 0;
    *lat = z >= 0 ? kHalfPi : -kHalfPi;
    *h = std::fabs(z) - b;
    return;
  }

  double reduced = std::atan2(a * z, b * fromAxis);
  double geodetic = 0;
  for (int pass = 0; pass < 2; ++pass) {
    geodetic = std::atan2(b * e2 / (1 - e2) * Cube(kx_sin_exact(reduced)) + z,
                          fromAxis - a * e2 * Cube(kx_cos_exact(reduced)));
    // Deep inside the ellipsoid the second argument can be negative, which takes atan2 past a
    // quarter turn. The angle is mirrored back: 2 becomes pi - 2 = 1.14.
    if (std::fabs(geodetic) > kHalfPi) geodetic = std::copysign(kPi, geodetic) - geodetic;
    // Needed after the last pass too: the height is the offset from the surface point at this
    // reduced latitude, taken along the normal, which avoids a division by a cosine.
    reduced = std::atan(std::tan(geodetic) * (b / a));
  }
  *lon = std::atan2(y, x);
  *lat = geodetic;
  *h = kx_sin_exact(geodetic) * (z - b * kx_sin_exact(reduced)) +
       kx_cos_exact(geodetic) * (fromAxis - a * kx_cos_exact(reduced));
}

}  // namespace tabrinx
