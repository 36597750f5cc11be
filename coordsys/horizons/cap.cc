// The horizon builders for a cap: all within an angle of a centre.

#include <algorithm>

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/horizons/builders.h"
#include "coordsys/horizons/part.h"

namespace tabrinx {
namespace {

constexpr int kFewestPoints = 4;

// Where the poles lie for a cap, or for the rest of the globe when the cap is the larger part.
enum class CapShape {
  kAroundPole,
  kEquatorialHemisphere,
  kClearOfPoles,
  kTouchingPole,
  kHoldingPole
};

// The latitude at which the centre of a cap must lie for its boundary to meet a pole.
double TouchingLatitude(double radius) { return std::fabs(kHalfPi - radius); }

CapShape ShapeOf(double lat0, double radius) {
  if (IsPole(lat0)) return CapShape::kAroundPole;
  if (kx_double_eq(radius, kHalfPi) && IsNearZero(lat0)) return CapShape::kEquatorialHemisphere;
  if (kx_double_eq(std::fabs(lat0), TouchingLatitude(radius))) return CapShape::kTouchingPole;
  return std::fabs(lat0) < TouchingLatitude(radius) ? CapShape::kClearOfPoles
                                                    : CapShape::kHoldingPole;
}

std::optional<int> PointsPerTurn(double step) {
  const std::optional<int> count = StepCount(360, step);
  return count >= kFewestPoints ? count : std::nullopt;
}

// The boundary of a cap of at most a hemisphere, clockwise at equal steps of azimuth.
struct Boundary {
  LonLat At(int index, double firstAzimuth) const {
    LonLat point;
    kx_geodesic_direct(a, e2, centre.lon, centre.lat, distance, index * step + firstAzimuth,
                       &point.lon, &point.lat);
    return point;
  }

  // With the longitude on the centre's side of the antimeridian.
  LonLat UnwrappedAt(int index, double firstAzimuth) const {
    LonLat point = At(index, firstAzimuth);
    const double offset = point.lon - centre.lon;
    if (std::fabs(offset) > kPi) point.lon -= std::copysign(kTwoPi, offset);
    return point;
  }

  double a;
  double e2;
  LonLat centre;
  double distance;
  double step;  // radians
  int count;
};

kx_horizon* RingClearOfPoles(const Boundary& boundary) {
  RingBuilder ring(boundary.count + 1, WrapAround(boundary.centre.lon));
  for (int i = 0; i < boundary.count; ++i) ring.Add(boundary.UnwrappedAt(i, 0));
  ring.Close();
  return ring.Finish();
}

// The pole is a line between the two meridians that touch the boundary there.
kx_horizon* RingTouchingPole(const Boundary& boundary) {
  const bool north = boundary.centre.lat > 0;
  const double pole = north ? kHalfPi : -kHalfPi;
  RingBuilder ring(boundary.count + 1, WrapAround(boundary.centre.lon));
  ring.Add({boundary.centre.lon + pole, pole});
  for (int i = 1; i < boundary.count - 1; ++i) ring.Add(boundary.UnwrappedAt(i, north ? 0 : -kPi));
  ring.Add({boundary.centre.lon - pole, pole});
  ring.Close();
  return ring.Finish();
}

// The band between the boundary and the pole from -2 pi to 2 pi, so that every longitude falls
// into it without wrapping.
kx_horizon* RingHoldingPole(const Boundary& boundary) {
  const int count = boundary.count;
  const double side = SignOf(boundary.centre.lat);
  RingBuilder once(count);
  for (int i = 0; i < count; ++i) once.Add(boundary.At(i, side > 0 ? kPi : 0));
  const OwnedHorizon turn(once.Finish());
  if (!turn) return nullptr;

  // The boundary runs west around the north pole and east around the south pole. Counted from
  // where it passes the antimeridian and unrolled over three turns, side * longitude falls
  // steadily.
  int first = 0;
  for (int i = 1; i < count; ++i) {
    if (side * PointOf(*turn, i).lon > side * PointOf(*turn, first).lon) first = i;
  }
  const auto unrolled = [&](int index) {
    const LonLat point = PointOf(*turn, (first + index) % count);
    const int turnsAhead = 1 - index / count;
    return LonLat{side * point.lon + turnsAhead * kTwoPi, point.lat};
  };

  // The second turn passes longitude 0, whose latitude both ends of the band have.
  int beyond = count;
  while (beyond < 2 * count && unrolled(beyond).lon > 0) ++beyond;
  const LonLat before = unrolled(beyond - 1);
  const LonLat after = unrolled(beyond);
  const double endLat =
      before.lat + (after.lat - before.lat) * before.lon / (before.lon - after.lon);

  RingBuilder ring(2 * count + 6);
  ring.Add({side * kTwoPi, side * kHalfPi});
  ring.Add({side * kTwoPi, endLat});
  for (int i = beyond - count; i < beyond + count; ++i) {
    const LonLat point = unrolled(i);
    if (std::fabs(point.lon) < kTwoPi) ring.Add({side * point.lon, point.lat});
  }
  ring.Add({-side * kTwoPi, endLat});
  ring.Add({-side * kTwoPi, side * kHalfPi});
  ring.Close();
  return ring.Finish();
}

kx_horizon* CapRing(double a, double e2, LonLat centre, double radius, double step) {
  const std::optional<int> count = PointsPerTurn(step);
  if (!count) return nullptr;
  const bool excluded = radius > kHalfPi;
  if (excluded) centre = {kx_angle_normalize(centre.lon + kPi), -centre.lat};
  Boundary boundary = {a, e2, centre, 0, step * kRadiansPerDegree, *count};
  kx_geodesic_inverse(a, e2, 0, TouchingLatitude(radius), 0, kHalfPi, &boundary.distance, nullptr,
                      nullptr);
  if (!std::isfinite(centre.lon + centre.lat + boundary.distance / a)) return nullptr;

  const CapShape shape = ShapeOf(centre.lat, radius);
  kx_horizon* ring = shape == CapShape::kClearOfPoles   ? RingClearOfPoles(boundary)
                     : shape == CapShape::kTouchingPole ? RingTouchingPole(boundary)
                                                        : RingHoldingPole(boundary);
  if (ring && excluded) ring->inclusive = 0;
  return ring;
}

kx_horizon* OutlineAroundPole(double side, double radius, int count, double step) {
  const LonLat start = {side * kPi, side * (kHalfPi - radius)};
  RingBuilder ring(count + 1);
  ring.Add(start);
  ring.AddSteps(start, count - 1, {-side * step, 0});
  ring.Close();
  return ring.Finish();
}

kx_horizon* OutlineOfHemisphere(double lon0, int count, double step) {
  const int half = count / 2;
  RingBuilder ring(count + 1);
  ring.Add({lon0, kHalfPi});
  ring.AddSteps({lon0 + kHalfPi, kHalfPi}, half - 1, {0, -step});
  ring.Add({lon0, -kHalfPi});
  ring.AddSteps({lon0 - kHalfPi, -kHalfPi}, count - half - 1, {0, step});
  ring.Close();
  return ring.Finish();
}

// The boundary out of a geographic ring, without the corners that only a map of longitudes and
// latitudes needs. That of an excluded region is reversed, to run the same way around the valid
// one.
kx_horizon* OutlineOfRing(const kx_horizon& cap, CapShape shape, int count) {
  int first = 0;
  int taken = count;
  if (shape == CapShape::kTouchingPole) {
    first = cap.inclusive ? 0 : 1;
    taken = count - 1;
  } else if (shape == CapShape::kHoldingPole) {
    // From longitude 0 once around; the closing edge spans the last few points of the turn.
    constexpr int kLeftOut = 3;
    first = 1;
    taken = std::min(count - kLeftOut, cap.npoints - first);
  } else if (!cap.inclusive) {
    first = 1;
  }
  RingBuilder ring(taken + 1);
  for (int i = 0; i < taken; ++i)
    ring.Add(PointOf(cap, first + (cap.inclusive ? i : taken - 1 - i)));
  ring.Close();
  return ring.Finish();
}

}  // namespace

kx_horizon* kx_horizon_cap(double a, double e2, double lon0, double lat0, double radius,
                           double step) {
  constexpr double kBeyondATurn = kTwoPi + 2e-7;
  if (std::isnan(lat0) || std::isnan(radius)) return nullptr;
  lon0 = kx_angle_normalize(lon0);
  switch (ShapeOf(lat0, radius)) {
    case CapShape::kAroundPole:
      return NewBoxHorizon({-kBeyondATurn, lat0 > 0 ? kHalfPi - radius : -kHalfPi},
                           {kBeyondATurn, lat0 > 0 ? kHalfPi : radius - kHalfPi}, KX_WRAP_NONE);
    case CapShape::kEquatorialHemisphere:
      return NewBoxHorizon({lon0 - kHalfPi, -kHalfPi}, {lon0 + kHalfPi, kHalfPi}, WrapAround(lon0));
    default:
      return CapRing(a, e2, {lon0, lat0}, radius, step);
  }
}

kx_horizon* kx_horizon_cap_pcs(double a, double, double lon0, double lat0, double radius,
                               double step) {
  const std::optional<int> count = PointsPerTurn(step);
  if (!count) return nullptr;
  if (std::isnan(lat0) || std::isnan(radius)) return RingBuilder(1).Finish();
  const CapShape shape = ShapeOf(lat0, radius);
  if (shape == CapShape::kAroundPole) {
    return OutlineAroundPole(SignOf(lat0), radius, *count, step * kRadiansPerDegree);
  }
  if (shape == CapShape::kEquatorialHemisphere) {
    return OutlineOfHemisphere(lon0, *count, step * kRadiansPerDegree);
  }
  const OwnedHorizon cap(kx_horizon_cap(a, 0, lon0, lat0, radius, step));
  return cap ? OutlineOfRing(*cap, shape, *count) : nullptr;
}

}  // namespace tabrinx
