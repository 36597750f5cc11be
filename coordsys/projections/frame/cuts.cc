/*
 * Draws the thin rings along the cuts of a map and joins them into one list. The path functions
 * append points along a meridian, the ring functions add the corners and the closing point, and
 * HorizonParts gathers the results. A null part makes the whole list null, so callers can add
 * parts unchecked and test only what Finish() returns.
 */
#include "coordsys/projections/frame/cuts.h"

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/geodesy/lines/line_methods.h"
#include "coordsys/horizons/part.h"

namespace tabrinx {

kx_horizon* NewValidRing(const LonLatPath& ring, int wrap) {
  RingBuilder builder(static_cast<int>(ring.size()), wrap);
  for (const LonLat point : ring) builder.Add(point);
  return builder.Finish();
}

kx_horizon* NewExcludedRing(const LonLatPath& ring, int wrap) {
  return AsExcluded(NewValidRing(ring, wrap));
}

kx_horizon* NewLine(LonLat from, LonLat to, int wrap) {
  kx_horizon* line = NewValidRing({from, to}, wrap);
  if (line) line->kind = KX_HORIZON_LINE;
  return line;
}

kx_horizon* HorizonParts::Finish() {
  if (std::ranges::count(m_parts, OwnedHorizon()) > 0) return nullptr;
  const int count = static_cast<int>(m_parts.size());
  kx_horizon* list = kx_horizon_new(count);
  for (int i = 0; list && i < count; ++i) {
    // The record is copied but its points are not: the new list takes them over, and the old part
    // must let go of them or both would own the same array.
    list[i] = *m_parts[i];
    list[i].nparts = count;
    m_parts[i]->points = nullptr;
  }
  return list;
}

int WrapOfMeridian(double lon, double margin) {
  if (std::fabs(lon) <= margin) return KX_WRAP_BOTH;
  return lon > 0 ? KX_WRAP_EAST : KX_WRAP_WEST;
}

int WrapOfPath(const LonLatPath& path) {
  // A path that has no longitude above 0 counts as western, even when all its points lie on 0.
  if (std::ranges::none_of(path, [](LonLat point) { return point.lon > 0; })) return KX_WRAP_WEST;
  const bool west = std::ranges::any_of(path, [](LonLat point) { return point.lon < 0; });
  return west ? KX_WRAP_BOTH : KX_WRAP_EAST;
}

void AppendMeridian(LonLatPath* path, double lon, double fromLat, double toLat) {
  constexpr double kStep = 0.25 * kRadiansPerDegree;
  const int steps = StepCount(std::fabs(toLat - fromLat), kStep).value_or(0);
  const double step = std::copysign(kStep, toLat - fromLat);
  // Starts at 1 and stops before the last step to leave out both ends: from 0 to 1 degree it
  // appends 0.25, 0.5 and 0.75.
  for (int i = 1; i < steps; ++i) path->push_back({lon, fromLat + i * step});
}

void AppendNotch(LonLatPath* path, double lon, double pole) {
  // The margin takes the sign of the pole. A northern notch runs down the west side and a southern
  // one up the east side, which keeps the map on the right in both.
  const double margin = std::copysign(kCutMargin, pole);
  AppendMeridian(path, lon - margin, pole, 0);
  path->push_back({lon, 0});
  AppendMeridian(path, lon + margin, 0, pole);
}

kx_horizon* NewHalfMeridianCut(double lon, double pole) {
  // A negative margin at the south pole swaps the two sides, so the ring runs clockwise in either
  // hemisphere.
  const double margin = std::copysign(kCutMargin, pole);
  LonLatPath ring = {{lon, 0}};
  AppendMeridian(&ring, lon - margin, 0, pole);
  ring.insert(ring.end(), {{lon - margin, pole}, {lon + margin, pole}});
  AppendMeridian(&ring, lon + margin, pole, 0);
  ring.push_back(ring.front());
  return NewExcludedRing(ring, WrapOfMeridian(lon, kCutMargin));
}

kx_horizon* NewMeridianCut(double lon) {
  const double west = lon - kCutMargin;
  const double east = lon + kCutMargin;
  LonLatPath ring = {{west, -kHalfPi}};
  AppendMeridian(&ring, west, -kHalfPi, kHalfPi);
  ring.insert(ring.end(), {{west, kHalfPi}, {east, kHalfPi}});
  AppendMeridian(&ring, east, kHalfPi, -kHalfPi);
  ring.insert(ring.end(), {{east, -kHalfPi}, {west, -kHalfPi}});
  return NewExcludedRing(ring, WrapOfMeridian(lon, kCutMargin));
}

LonLatPath GreatArc(LonLat from, LonLat to, int count) {
  std::vector<double> pairs(2 * count);
  const int written =
      kx_geodesic_densify(1, 0, from.lon, from.lat, to.lon, to.lat, pairs.data(), 0, count);
  // Nothing is written between points that coincide.
  LonLatPath arc(count, from);
  for (int i = 0; i < written; ++i) arc[i] = {pairs[2 * i], pairs[2 * i + 1]};
  return arc;
}

double AzimuthOfArc(LonLat from, LonLat to) {
  double azimuth;
  kx_geodesic_inverse(1, 0, from.lon, from.lat, to.lon, to.lat, nullptr, &azimuth, nullptr);
  return azimuth;
}

// The radius is 1, so `length` is also the angle in radians: pi / 2 is a quarter of a great
// circle.
LonLat EndOfArc(LonLat from, double azimuth, double length) {
  LonLat end;
  kx_geodesic_direct(1, 0, from.lon, from.lat, length, azimuth, &end.lon, &end.lat);
  return end;
}

}  // namespace tabrinx
