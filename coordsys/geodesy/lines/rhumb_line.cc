#include "coordsys/geodesy/lines/rhumb_line.h"

#include <algorithm>

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/geodesy/radii.h"

namespace tabrinx {
namespace {

// The northing of the Mercator map of the unit ellipsoid; about ±38 at the poles, not infinite.
double IsometricLatitude(double e2, double lat) {
  if (std::fabs(lat) > kHalfPi || IsPole(lat)) {
    return std::log(kx_tan_quarter_plus(SignOf(lat) * kHalfPi, false, false));
  }
  const double e = std::sqrt(e2);
  const double sine = std::fabs(std::sin(lat));
  const double onSphere = std::log((1 + sine) / std::cos(lat));
  return SignOf(lat) * (onSphere - e / 2 * std::log((1 + e * sine) / (1 - e * sine)));
}

// Whether the differences of the isometric latitudes and of the meridian arcs would lose more than
// three digits.
bool IsNarrowBand(double lat1, double lat2) {
  return std::fabs(lat2 - lat1) < 1e-3 * (kHalfPi - std::fabs(lat1));
}

// The band between two latitudes of the unit ellipsoid.
struct Band {
  double mercatorHeight;
  double meanRadius;  // of its parallels: its width on the ground over its height on the map
};

// By two-point Gauss quadrature, which in so narrow a band is exact to rounding.
Band NarrowBand(double e2, double lat1, double lat2) {
  const double half = (lat2 - lat1) / 2;
  double ground = 0;
  double map = 0;
  for (const double node : {1 - std::numbers::inv_sqrt3, 1 + std::numbers::inv_sqrt3}) {
    const SinCos lat = SinCos::Of(lat1 + node * half);
    const double w2 = 1 - e2 * Square(lat.sin);
    ground += 1 / (w2 * std::sqrt(w2));
    map += 1 / (w2 * lat.cos);
  }
  return {(1 - e2) * map * half, ground / map};
}

double MercatorHeight(double e2, double lat1, double lat2) {
  return IsometricLatitude(e2, lat2) - IsometricLatitude(e2, lat1);
}

Band BandBetween(double e2, double lat1, double lat2) {
  if (IsNarrowBand(lat1, lat2)) return NarrowBand(e2, lat1, lat2);
  const double height = MercatorHeight(e2, lat1, lat2);
  const double width = kx_meridian_arc(1, e2, lat2) - kx_meridian_arc(1, e2, lat1);
  return {height, std::fabs(width / height)};
}

LineMeasure MeasureRhumb(double a, double e2, LonLat p1, LonLat p2) {
  const double dlon = LongitudeStep(p1, p2);
  if (!std::isfinite(dlon + p1.lat + p2.lat) || !(e2 < 1)) return kNoMeasure;
  if (IsPole(p1.lat) && IsPole(p2.lat) && p1.lat * p2.lat < 0) {
    return {2 * kx_quarter_meridian(a, e2), p1.lat > 0 ? kPi : 0, p1.lat > 0 ? 0 : kPi};
  }
  if (IsPole(p1.lat) || IsPole(p2.lat) || IsNearZero(dlon)) {
    return *MeasureAlongMeridian(a, e2, p1, p2);
  }
  const Band band = BandBetween(e2, p1.lat, kx_double_eq(p1.lat, p2.lat) ? p1.lat : p2.lat);
  const double az = std::atan2(dlon, band.mercatorHeight);
  return {a * band.meanRadius * std::sqrt(Square(dlon) + Square(band.mercatorHeight)), az,
          kx_angle_normalize(az + kPi)};
}

// The latitude that lies an arc of the rectifying sphere north of `lat`, or the pole before it.
double LatitudeAfter(double e2, double lat, double arc) {
  const double rectifying = kx_lat_geodetic_to_rectifying(e2, lat) + arc;
  return kx_lat_rectifying_to_geodetic(e2, std::clamp(rectifying, -kHalfPi, kHalfPi));
}

// For a distance that is not negative and a normalized azimuth.
LonLat TravelRhumb(double a, double e2, LonLat start, double dist, double az) {
  const double arc = dist / kx_quarter_meridian(a, e2) * kHalfPi;
  if (!std::isfinite(start.lon + start.lat + arc + az)) return kNowhere;
  if (IsPole(start.lat)) {
    return {TurnAtPole(start.lat, az),
            LatitudeAfter(e2, start.lat, -SignOf(start.lat) * std::fmod(arc, kTwoPi))};
  }
  const SinCos heading = SinCos::Of(az);
  const double lat =
      IsQuarterTurn(az) ? start.lat : LatitudeAfter(e2, start.lat, arc * heading.cos);
  if (IsAlongMeridian(az)) return {start.lon, lat};

  const double dlon = IsNarrowBand(start.lat, lat)
                          ? dist * heading.sin / (a * NarrowBand(e2, start.lat, lat).meanRadius)
                          : heading.sin / heading.cos * MercatorHeight(e2, start.lat, lat);
  return {kx_angle_normalize(start.lon + dlon), lat};
}

}  // namespace

void kx_rhumb_inverse(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                      double* dist, double* az12, double* az21) {
  MeasureRhumb(a, IsSphere(e2) ? 0 : e2, {lon1, lat1}, {lon2, lat2}).Store(dist, az12, az21);
}

void kx_rhumb_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                     double* lon2, double* lat2) {
  az = kx_angle_normalize(dist < 0 ? az + kPi : az);
  TravelRhumb(a, IsSphere(e2) ? 0 : e2, {lon1, lat1}, std::fabs(dist), az).Store(lon2, lat2);
}

}  // namespace tabrinx
