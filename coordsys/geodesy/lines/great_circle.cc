#include "coordsys/geodesy/lines/great_circle.h"

#include "coordsys/geodesy/lines/line_conventions.h"

namespace tabrinx {
namespace {

// Both azimuths are made of terms that stay exact for near points, so that the two describe one
// and the same circle even when the points are a millimetre apart.
LineMeasure MeasureArc(double radius, LonLat p1, LonLat p2) {
  const SinCos lat1 = SinCos::Of(p1.lat);
  const SinCos lat2 = SinCos::Of(p2.lat);
  const SinCos rise = SinCos::Of(p2.lat - p1.lat);
  const SinCos halfStep = SinCos::Of(LongitudeStep(p1, p2) / 2);
  const double sine = 2 * halfStep.sin * halfStep.cos;
  const double versine = 2 * Square(halfStep.sin);

  // The second point as seen from the first, and the direction of travel there.
  const double east = lat2.cos * sine;
  const double north = rise.sin + lat1.sin * lat2.cos * versine;
  const double up = rise.cos - lat1.cos * lat2.cos * versine;
  const SinCos arrival = {lat1.cos * sine, rise.sin - lat1.cos * lat2.sin * versine};
  return {radius * std::atan2(std::sqrt(east * east + north * north), up), std::atan2(east, north),
          BackAzimuth(arrival)};
}

}  // namespace

void kx_geodesic_aux_a(double radius, double lon1, double lat1, double lon2, double lat2,
                       double* dist, double* az12, double* az21) {
  if (!dist && !az12 && !az21) return;
  const LonLat p1 = LonLat::Normalized(lon1, lat1);
  const LonLat p2 = LonLat::Normalized(lon2, lat2);
  const std::optional<LineMeasure> meridian = MeasureAlongMeridian(radius, 0, p1, p2);
  (meridian ? *meridian : MeasureArc(radius, p1, p2)).Store(dist, az12, az21);
}

void kx_geodesic_aux_b(double radius, double lon1, double lat1, double dist, double az,
                       double* lon2, double* lat2) {
  if (!lon2 && !lat2) return;
  LonLat start = LonLat::Normalized(lon1, lat1);
  const bool fromPole = IsPole(start.lat);
  if (fromPole) start.lon = 0;
  const SinCos lat = SinCos::Exact(start.lat);
  const SinCos heading = SinCos::Exact(az);
  const SinCos arc = SinCos::Exact(dist / radius);

  // The end point, with x in the plane of the start's meridian.
  const double x = lat.cos * arc.cos - lat.sin * arc.sin * heading.cos;
  const double y = arc.sin * heading.sin;
  const double z = lat.sin * arc.cos + lat.cos * arc.sin * heading.cos;
  LonLat end = {start.lon, std::atan2(z, std::sqrt(x * x + y * y))};
  if (!IsPole(end.lat)) {
    end.lon = kx_angle_normalize(start.lon + std::atan2(y, x));
  } else if (fromPole && start.lat * end.lat < 0) {
    end.lon = TurnAtPole(end.lat, az);
  }
  end.Store(lon2, lat2);
}

}  // namespace tabrinx
