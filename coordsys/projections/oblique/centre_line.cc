#include "coordsys/projections/oblique/centre_line.h"

namespace tabrinx {
namespace {

// No line has an azimuth at a pole, so a defining latitude keeps a metre away.
double OffPole(double lat) {
  constexpr double kInset = 2e-7;
  return IsPole(lat) ? SignOf(lat) * (kHalfPi - kInset) : lat;
}

// The secant of the centre's latitude on the sphere.
double SecantOfCentre(const GaussianSphere& sphere) {
  return std::hypot(1.0, sphere.centre_tangent());
}

// A line due east has its natural origin a quarter turn from the centre, unless it is the equator.
// So a centre that only rounding keeps off the equator must count as on it.
GaussianSphere SphereOf(const MapParameters& p) {
  const double lat = OffPole(p[KX_SLOT_LATITUDE_OF_CENTER]);
  GaussianSphere sphere(p.a, p.e2, lat);
  if (kx_double_eq(SecantOfCentre(sphere), 1)) sphere.CentreOnEquator(lat);
  return sphere;
}

// The same line headed north, or east where it has no northward end.
SinCos Northward(double azimuth) {
  const SinCos direction = SinCos::Exact(azimuth);
  if (direction.cos == 0) return {1, 0};
  return direction.cos > 0 ? direction : SinCos{-direction.sin, -direction.cos};
}

}  // namespace

CentreLine CentreLine::ByAzimuth(const MapParameters& p) {
  double centreLongitude = p[KX_SLOT_LONGITUDE_OF_CENTER];
  double azimuth = p[KX_SLOT_AZIMUTH];
  // At a pole the azimuth names the meridian that is the line.
  if (const double lat = p[KX_SLOT_LATITUDE_OF_CENTER]; IsPole(lat)) {
    centreLongitude = lat > 0 ? azimuth + kPi : azimuth;
    azimuth = 0;
  }

  CentreLine line = {.sphere = SphereOf(p), .azimuth = Northward(azimuth)};
  // The right triangle of the natural origin, the centre and its foot on the equator.
  const double tangent = line.sphere.centre_tangent();
  const double alongEquator =
      kx_atan2(line.azimuth.cos * SecantOfCentre(line.sphere), tangent * line.azimuth.sin);
  line.originLongitude =
      kx_angle_normalize(centreLongitude - alongEquator / line.sphere.exponent());
  line.skew = SinCos::Towards(line.azimuth.sin, std::hypot(tangent, line.azimuth.cos));
  line.centreArc = kx_atan2(line.azimuth.cos, tangent);
  return line;
}

CentreLine CentreLine::ByTwoPoints(const MapParameters& p) {
  LonLat first = {p[KX_SLOT_LONGITUDE_OF_1ST_POINT], p[KX_SLOT_STANDARD_PARALLEL_1]};
  LonLat second = {p[KX_SLOT_LONGITUDE_OF_2ND_POINT], p[KX_SLOT_STANDARD_PARALLEL_2]};
  if (IsPole(first.lat)) first.lon = second.lon;
  if (IsPole(second.lat)) second.lon = first.lon;
  second.lon = kx_angle_normalize_near(second.lon, first.lon);

  CentreLine line = {.sphere = SphereOf(p)};
  if (kx_double_eq(first.lon, second.lon) && kx_double_eq(first.lat, second.lat)) return line;

  const double exponent = line.sphere.exponent();
  const double psi1 = line.sphere.IsometricOf(OffPole(first.lat));
  const double psi2 = line.sphere.IsometricOf(OffPole(second.lat));
  const double middle = (first.lon + second.lon) / 2;
  if (IsNearZero(psi1) && IsNearZero(psi2)) {
    line.originLongitude = kx_angle_normalize(middle);
    line.skew = line.azimuth = {1, 0};
    return line;
  }

  const double halfSpan = exponent * (first.lon - second.lon) / 2;
  const double offset =
      std::atan(std::tan(halfSpan) * std::tanh((psi1 + psi2) / 2) / std::tanh((psi1 - psi2) / 2));
  const double origin = middle - offset / exponent;
  // A point on the equator is the natural origin itself and tells no direction.
  const bool byFirst = std::fabs(psi1) >= std::fabs(psi2);
  const double east = std::sin(exponent * ((byFirst ? first : second).lon - origin));
  const double north = std::sinh(byFirst ? psi1 : psi2);
  line.skew = SinCos::Towards(east * SignOf(north), std::fabs(north));

  const double sine = SecantOfCentre(line.sphere) * line.skew.sin;
  if (std::fabs(sine) > 1 && !kx_double_eq(std::fabs(sine), 1)) return line;
  line.azimuth = SinCos::Exact(ClampedAsin(sine));
  line.originLongitude = kx_angle_normalize(origin);
  line.centreArc = kx_atan2(line.azimuth.cos, line.sphere.centre_tangent());
  return line;
}

}  // namespace tabrinx
