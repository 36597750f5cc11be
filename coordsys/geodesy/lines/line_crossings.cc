/*
 * Finds where the geodesic through a start point meets a given meridian or the equator. The entry
 * points normalize the longitudes and azimuth, CrossMeridian and CrossEquator settle poles,
 * meridians and the equator directly, and a GeodesicLine serves the rest. They work with a
 * semi-major axis of 1, and Store scales the length at the end. An azimuth that leads away from
 * the goal is turned round, so callers must read the one in use from azUsed. The shape is a
 * temporary that lives until Store returns, and no line may outlast it.
 */
#include "coordsys/geodesy/lines/line_crossings.h"

#include "coordsys/geodesy/lines/geodesic_line.h"
#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/geodesy/radii.h"

namespace tabrinx {
namespace {

struct Crossing {
  double coordinate;  // the one that was not given
  LineMeasure line;   // on the unit ellipsoid

  void Store(double a, double* coordinateOut, double* dist, double* azUsed, double* backAz) const {
    StoreIfWanted(coordinateOut, coordinate);
    LineMeasure{a * line.dist, line.az12, line.az21}.Store(dist, azUsed, backAz);
  }
};

// The arc over which an eastward great circle gains a longitude that is not negative.
double ArcOfLongitude(SinCos lat, SinCos heading, double dlon) {
  // The inverse of GeodesicLine::SphereLongitude. Half a turn of longitude takes half a turn of
  // arc on any great circle, so only the rest needs the arctangent. Eastward on the equator, 4
  // gives one half turn and a rest of 0.858, together 4 again. The absolute value keeps that part
  // from going negative when rounding leaves the rest just below zero.
  const double halfTurns = std::floor(dlon / kPi);
  const SinCos rest = SinCos::Of(dlon - halfTurns * kPi);
  return halfTurns * kPi + std::atan2(std::fabs(rest.sin) * lat.cos,
                                      rest.cos * heading.sin + rest.sin * lat.sin * heading.cos);
}

// For a line that is no meridian and heads the way of `dlon`. A westward one is mirrored.
Crossing FollowToMeridian(const EllipsoidShape& shape, double lat1, double az, double dlon) {
  const SinCos lat = ReducedLatitude(shape.axisRatio, lat1);
  const SinCos heading = SinCos::Exact(std::fabs(az));
  const GeodesicLine line(shape, lat, heading);
  const double target = std::fabs(dlon);
  const auto arcOf = [&](double sphereLon) {
    return line.ArcOf(ArcOfLongitude(lat, heading, sphereLon));
  };
  // The unknown is the longitude on the sphere. The slope lies between the axis ratio and 1, which
  // gives the bracket below: for an e2 of 0.36 the ratio is 0.8, and a target of 1 is reached
  // between 1 and 1.25.
  const auto excess = [&](double sphereLon) {
    const GeodesicLine::Arc arc = arcOf(sphereLon);
    return ValueAndSlope{sphereLon - line.LongitudeLag(arc) - target,
                         std::sqrt(1 - shape.e2 * Square(line.ReducedCosine(arc.end)))};
  };
  // Beside a meridian the slope changes abruptly, so only a step next to nothing proves the end.
  const GeodesicLine::Arc arc =
      arcOf(SolveRising(excess, target, target / shape.axisRatio, target, 0x1p-50));
  // Mirroring leaves latitude and length alone; az still has its sign, so only the back azimuth
  // needs one.
  return {line.GeodeticLatitude(arc.end),
          {line.Length(arc), az, SignOf(dlon) * BackAzimuth(line.Heading(arc.end))}};
}

Crossing CrossMeridian(const EllipsoidShape& shape, LonLat start, double az, double dlon) {
  if (IsNearZero(dlon) || IsPole(start.lat)) return {start.lat, {0, 0, 0}};
  // A meridian meets the others only at the poles. The one in the start's hemisphere is taken,
  // whichever way az points. As the second point is a pole, the optional holds a value.
  if (IsAlongMeridian(az)) {
    const LonLat pole = {start.lon, SignOf(start.lat) * kHalfPi};
    return {pole.lat, *MeasureAlongMeridian(1, shape.e2, start, pole)};
  }
  // The same line followed the other way: azimuth 1 with a dlon of -0.5 becomes 1 - pi.
  if (SignOf(az) != SignOf(dlon)) az = kx_angle_normalize(az + kPi);
  if (IsNearZero(start.lat) && IsQuarterTurn(az)) {
    return {0, {std::fabs(dlon), SignOf(dlon) * kHalfPi, -SignOf(dlon) * kHalfPi}};
  }
  return FollowToMeridian(shape, start.lat, az, dlon);
}

Crossing CrossEquator(const EllipsoidShape& shape, LonLat start, double az) {
  if (IsNearZero(start.lat)) return {start.lon, {0, 0, 0}};
  if (IsPole(start.lat)) {
    return {TurnAtPole(start.lat, az),
            {kx_quarter_meridian(1, shape.e2), az, start.lat > 0 ? 0 : kPi}};
  }
  if (IsAlongMeridian(az)) {
    return {start.lon, *MeasureAlongMeridian(1, shape.e2, start, {start.lon, 0})};
  }
  // Afterwards the line heads for the equator or runs due east or west, so the crossing is at most
  // a quarter turn ahead.
  if (start.lat * kx_cos_exact(az) > 0) az = kx_angle_normalize(az + kPi);
  const GeodesicLine line(shape, ReducedLatitude(shape.axisRatio, start.lat), SinCos::Exact(az));
  // The cosine of sigma tells the two crossings apart: -1 southward from a north latitude, 1
  // northward from a south one.
  const GeodesicLine::Arc arc = line.ArcTo({0, -SignOf(start.lat)});
  return {kx_angle_normalize(start.lon + line.Longitude(arc)),
          {line.Length(arc), az, BackAzimuth(line.Heading(arc.end))}};
}

}  // namespace

void kx_geodesic_meridian_crossing(double a, double e2, double lon1, double lat1, double az,
                                   double lon, double* lat, double* dist, double* azUsed,
                                   double* backAz) {
  // Normalizing the difference picks the shorter way round: from longitude 3 to -3 it is 0.283
  // eastward.
  CrossMeridian(EllipsoidShape(e2), {lon1, lat1}, kx_angle_normalize(az),
                kx_angle_normalize(lon - lon1))
      .Store(a, lat, dist, azUsed, backAz);
}

void kx_geodesic_equator_crossing(double a, double e2, double lon1, double lat1, double az,
                                  double* lonNode, double* dist, double* azUsed, double* backAz) {
  CrossEquator(EllipsoidShape(e2), {kx_angle_normalize(lon1), lat1}, kx_angle_normalize(az))
      .Store(a, lonNode, dist, azUsed, backAz);
}

}  // namespace tabrinx
