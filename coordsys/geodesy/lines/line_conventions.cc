/*
 * Answers the inverse and direct problems along meridians, where the place on the line is a single
 * number, the meridian arc or the rectifying latitude. An empty result tells the caller to use its
 * general method; NaN is an answer and ends the search.
 */
#include "coordsys/geodesy/lines/line_conventions.h"

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/radii.h"

namespace tabrinx {

std::optional<LineMeasure> MeasureAlongMeridian(double a, double e2, LonLat p1, LonLat p2) {
  const double dlon = LongitudeStep(p1, p2);
  if (std::isnan(dlon + p1.lat + p2.lat)) return kNoMeasure;
  // Must come before the test for two poles, which would give half a meridian for the same pole
  // named twice.
  if (AreCoincident(p1, p2)) return LineMeasure{0, 0, 0};

  const bool pole1 = IsPole(p1.lat);
  const bool pole2 = IsPole(p2.lat);
  if (pole1 && pole2) {
    return LineMeasure{2 * kx_quarter_meridian(a, e2), TurnAtPole(p1.lat, p2.lon),
                       TurnAtPole(p2.lat, p2.lon)};
  }
  // A pole's own longitude means nothing, so the azimuth there follows from the other point.
  if (pole1 || pole2 || IsNearZero(dlon)) {
    const bool northward = p2.lat > p1.lat;
    return LineMeasure{
        std::fabs(kx_meridian_arc(a, e2, p2.lat) - kx_meridian_arc(a, e2, p1.lat)),
        pole1 ? TurnAtPole(p1.lat, p2.lon) : (northward ? 0 : kPi),
        pole2 ? TurnAtPole(p2.lat, p1.lon) : (northward ? kPi : 0),
    };
  }
  if (!IsHalfTurn(dlon)) return std::nullopt;

  // Over the nearer pole; between antipodes, over the north pole.
  const double halfMeridian = 2 * kx_quarter_meridian(a, e2);
  if (kx_double_eq(p1.lat, -p2.lat)) return LineMeasure{halfMeridian, 0, 0};
  const double fromEquator = kx_meridian_arc(a, e2, p1.lat) + kx_meridian_arc(a, e2, p2.lat);
  const double towardsPole = p1.lat + p2.lat > 0 ? 0 : kPi;
  // Both ends look towards the pole between them, so the azimuths are equal. On a sphere,
  // latitudes of 60 and 50 degrees are 180 - 110 = 70 degrees apart.
  return LineMeasure{halfMeridian - std::fabs(fromEquator), towardsPole, towardsPole};
}

std::optional<LonLat> TravelAlongMeridian(double a, double e2, LonLat start, double dist,
                                          double az) {
  double meridian = start.lon;
  bool northward = IsNearZero(az);
  // Tested before the azimuth, since at a pole every azimuth follows a meridian, and always away
  // from that pole.
  if (IsPole(start.lat)) {
    meridian = TurnAtPole(start.lat, az);
    northward = start.lat < 0;
  } else if (!IsAlongMeridian(az)) {
    return std::nullopt;
  }

  // Rectifying latitude grows evenly with distance. One and a half quarter meridians north from
  // the equator make 135 degrees, which Normalized folds to 45 on the opposite meridian.
  const double rectifying = kx_lat_geodetic_to_rectifying(e2, start.lat) +
                            (northward ? dist : -dist) / kx_quarter_meridian(a, e2) * kHalfPi;
  if (!std::isfinite(meridian + rectifying)) return kNowhere;
  // Rounding must not carry a line that ends at a pole over to the opposite meridian.
  if (IsPole(rectifying)) return LonLat{meridian, std::copysign(kHalfPi, rectifying)};
  const LonLat end = LonLat::Normalized(meridian, rectifying);
  return LonLat{end.lon, kx_lat_rectifying_to_geodetic(e2, end.lat)};
}

}  // namespace tabrinx
