#include "coordsys/geodesy/lines/geodesic.h"

#include <algorithm>
#include <utility>

#include "coordsys/geodesy/lines/geodesic_line.h"
#include "coordsys/geodesy/lines/great_circle.h"
#include "coordsys/geodesy/lines/line_conventions.h"

namespace tabrinx {
namespace {

// Enough for halving alone to find an azimuth to the last bit, even one that is as near to due
// east as a latitude can be to the equator.
constexpr int kMaxPasses = 200;

constexpr SinCos kNorth = {0, 1};
constexpr SinCos kEast = {1, 0};
constexpr SinCos kSouth = {0, -1};

// A geodesic of the unit ellipsoid with its directions of travel, as vectors of any length.
struct Course {
  double length;
  SinCos departure;
  SinCos arrival;
};

// The inverse problem in the one position to which mirroring and exchanging the points bring every
// pair: the first point is not north of the equator, the second is no farther from the equator and
// lies less than half a turn to the east. There the longitude at which a line reaches the second
// latitude northward rises with its start azimuth from 0 to pi, so the azimuth can be searched in a
// bracket. An iteration on the longitude would be shorter, but fails near the antipode.
class InverseProblem {
 public:
  InverseProblem(const EllipsoidShape& shape, double lat1, double lat2, double dlon)
      : m_shape(shape),
        m_lat1(ReducedLatitude(shape.axisRatio, lat1)),
        m_lat2(ReducedLatitude(shape.axisRatio, lat2)),
        m_dlon(dlon),
        m_target(SinCos::Of(dlon)),
        m_widening(std::max(0.0, (m_lat1 - m_lat2).sin * (m_lat1 + m_lat2).sin)) {}

  Course Solve() const {
    const bool onEquator = m_lat1.sin == 0;
    if (onEquator && m_dlon <= m_shape.axisRatio * kPi) return {m_dlon, kEast, kEast};

    SinCos low = onEquator ? kEast : kNorth;
    SinCos high = kSouth;
    SinCos azimuth = FirstGuess();
    double lastMiss = kPi;
    for (int pass = 1;; ++pass) {
      if (!IsBetween(low, azimuth, high)) azimuth = Middle(low, high);
      const GeodesicLine line(m_shape, m_lat1, azimuth);
      // Clairaut's relation gives the northward part of the direction at the second latitude.
      const double north = std::sqrt(Square(azimuth.cos * m_lat1.cos) + m_widening);
      const GeodesicLine::Arc arc = line.ArcTo(SinCos::Towards(m_lat2.sin, north));
      const double miss = (line.SphereLongitude(arc) - m_target).Radians() - line.LongitudeLag(arc);
      if (!(std::fabs(miss) > KX_TOLERANCE) || pass == kMaxPasses) {
        return {line.Length(arc), azimuth, {azimuth.sin * m_lat1.cos, north}};
      }

      // Newton's step, while it gains enough. Otherwise the azimuth stays an end of the bracket,
      // and the next pass takes the middle.
      (miss > 0 ? high : low) = azimuth;
      if (2 * std::fabs(miss) <= lastMiss) {
        const SinCos turned = azimuth - SinCos{miss * north / line.ReducedLength(arc), 1};
        azimuth = SinCos::Towards(turned.sin, turned.cos);
      }
      lastMiss = std::fabs(miss);
    }
  }

 private:
  // For azimuths from north over east to south, where the cotangent falls. False for NaN.
  static bool IsBetween(SinCos low, SinCos azimuth, SinCos high) {
    return azimuth.sin > 0 && (azimuth - low).sin > 0 && (high - azimuth).sin > 0;
  }

  static SinCos Middle(SinCos low, SinCos high) {
    const double east = low.sin + high.sin;
    return east == 0 ? kEast : SinCos::Towards(east, low.cos + high.cos);
  }

  // The azimuth of the great circle over a longitude step of the auxiliary sphere, with the sine of
  // its arc as length.
  SinCos SphereAzimuth(SinCos dlon) const {
    return {m_lat2.cos * dlon.sin, m_lat1.cos * m_lat2.sin - m_lat1.sin * m_lat2.cos * dlon.cos};
  }

  // That of the great circle whose longitude step allows for the lag, to first order.
  SinCos FirstGuess() const {
    const SinCos plain = SphereAzimuth(m_target);
    const double sinArc = std::sqrt(Square(plain.sin) + Square(plain.cos));
    const double cosArc = m_lat1.sin * m_lat2.sin + m_lat1.cos * m_lat2.cos * m_target.cos;
    const double lag =
        m_shape.flattening * m_lat1.cos * plain.sin / sinArc * std::atan2(sinArc, cosArc);
    const SinCos guess = SphereAzimuth(m_target + SinCos{lag, 1 - lag * lag / 2});
    return SinCos::Towards(guess.sin, guess.cos);
  }

  const EllipsoidShape& m_shape;
  SinCos m_lat1;  // reduced
  SinCos m_lat2;
  double m_dlon;
  SinCos m_target;
  // cos² of the second latitude less that of the first. As the sine of their difference times that
  // of their sum it is as exact beside a pole as beside the equator.
  double m_widening;
};

// For normalized points that share no meridian.
LineMeasure MeasureGeodesic(double a, double e2, LonLat p1, LonLat p2) {
  double lat1 = IsNearZero(p1.lat) ? 0 : p1.lat;
  double lat2 = IsNearZero(p2.lat) ? 0 : p2.lat;
  const bool opposite = kx_double_eq(lat1, -lat2);
  if (opposite) lat2 = -lat1;
  const double dlon = LongitudeStep(p1, p2);

  // The line back from the second point, mirrored to run eastward, has north and south exchanged.
  const bool exchanged = std::fabs(lat1) < std::fabs(lat2);
  if (exchanged) std::swap(lat1, lat2);
  const double mirror = lat1 > 0 ? -1 : 1;
  const EllipsoidShape shape(e2);
  Course course = InverseProblem(shape, mirror * lat1, mirror * lat2, std::fabs(dlon)).Solve();
  // Of two equally short lines the search finds the poleward one; the other has the azimuths
  // exchanged.
  if (exchanged || (opposite && course.departure.cos < 0)) {
    std::swap(course.departure, course.arrival);
  }

  const auto restore = [&](SinCos travel) {
    return SinCos{SignOf(dlon) * travel.sin, (exchanged ? -mirror : mirror) * travel.cos};
  };
  if (std::isnan(course.length)) return kNoMeasure;
  // The length is a difference of two integrals, whose rounding can exceed a line of nanometres.
  return {a * std::max(course.length, 0.0), restore(course.departure).Radians(),
          BackAzimuth(restore(course.arrival))};
}

LonLat TravelGeodesic(double a, double e2, LonLat start, double dist, double az) {
  const EllipsoidShape shape(e2);
  const SinCos heading = {std::sin(az), std::fabs(az) == kHalfPi ? 0 : std::cos(az)};
  const GeodesicLine line(shape, ReducedLatitude(shape.axisRatio, start.lat), heading);
  const GeodesicLine::Arc arc = line.ArcOfLength(dist / a);
  return {kx_angle_normalize(start.lon + line.Longitude(arc)), line.GeodeticLatitude(arc.end)};
}

}  // namespace

void kx_geodesic_inverse(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                         double* dist, double* az12, double* az21) {
  if (!dist && !az12 && !az21) return;
  if (IsSphere(e2)) return kx_geodesic_aux_a(a, lon1, lat1, lon2, lat2, dist, az12, az21);
  const LonLat p1 = LonLat::Normalized(lon1, lat1);
  const LonLat p2 = LonLat::Normalized(lon2, lat2);
  const std::optional<LineMeasure> meridian = MeasureAlongMeridian(a, e2, p1, p2);
  (meridian ? *meridian : MeasureGeodesic(a, e2, p1, p2)).Store(dist, az12, az21);
}

void kx_geodesic_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                        double* lon2, double* lat2) {
  if (!lon2 && !lat2) return;
  if (IsSphere(e2)) return kx_geodesic_aux_b(a, lon1, lat1, dist, az, lon2, lat2);
  const LonLat start = LonLat::Normalized(lon1, lat1);
  az = kx_angle_normalize(az);
  if (dist == 0 && !std::isnan(az)) return start.Store(lon2, lat2);
  const std::optional<LonLat> meridian = TravelAlongMeridian(a, e2, start, dist, az);
  (meridian ? *meridian : TravelGeodesic(a, e2, start, dist, az)).Store(lon2, lat2);
}

}  // namespace tabrinx
