// The valid region of the oblique Mercator projections, and its outline (see centre_line.h).

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/horizons/part.h"
#include "coordsys/projections/oblique/centre_line.h"

namespace tabrinx {
namespace {

constexpr double kDegree = kRadiansPerDegree;
constexpr double kStepInDegrees = 0.25;
constexpr int kHalfCircleSteps = 720;
constexpr int kLegSteps = 360;  // from the middle of the cut to one of its ends
constexpr int kSidePoints = 2 * kLegSteps - 1;
constexpr int kRingPoints = 2 * (kHalfCircleSteps + 1) + 2 * kSidePoints + 1;

struct Geodesic {
  double length;
  double azimuth;      // at its start
  double backAzimuth;  // at its end
};

struct Spheroid {
  Geodesic Between(LonLat from, LonLat to) const {
    Geodesic line;
    kx_geodesic_inverse(a, e2, from.lon, from.lat, to.lon, to.lat, &line.length, &line.azimuth,
                        &line.backAzimuth);
    return line;
  }

  LonLat Walk(LonLat from, double azimuth, double distance) const {
    LonLat to;
    kx_geodesic_direct(a, e2, from.lon, from.lat, distance, azimuth, &to.lon, &to.lat);
    return to;
  }

  double a;
  double e2;
};

LonLat Antipode(LonLat point) { return {kx_angle_normalize(point.lon + kPi), -point.lat}; }

// The pole of the line that is not in the south: a quarter turn from the natural origin, square to
// the line. This is Vincenty's direct formula with the arc on the auxiliary sphere given.
LonLat PoleOfLine(double e2, LonLat origin, SinCos skew) {
  const double f = 1 - std::sqrt(1 - e2);
  const SinCos square =
      skew.sin == 0 ? SinCos{1, 0} : SinCos{-SignOf(skew.sin) * skew.cos, std::fabs(skew.sin)};
  const SinCos reduced = SinCos::Of(kx_lat_geodetic_to_reduced(e2, origin.lat));
  const double sinAlpha = reduced.cos * square.sin;
  const double cos2Alpha = 1 - Square(sinAlpha);
  const double fromEquator = cos2Alpha == 0 ? 0 : ClampedAsin(reduced.sin / std::sqrt(cos2Alpha));
  const double k = f / 16 * cos2Alpha * ((4 - 3 * cos2Alpha) * f + 4);
  const double onSphere = std::atan2(square.sin, -reduced.sin * square.cos);
  const double lag = (1 - k) * f * sinAlpha * (kHalfPi - k * std::sin(2 * fromEquator));
  return {kx_angle_normalize(origin.lon + onSphere - lag),
          std::atan2(reduced.cos * square.cos, (1 - f) * std::hypot(sinAlpha, reduced.sin))};
}

// The cut from the southern pole of the line through `middle`, at longitude 0, to its northern one.
struct Cut {
  LonLat south;
  LonLat middle;
  LonLat north;
};

// The ring at the length of a degree around the cut, clockwise from its southern end.
kx_horizon* NewRingAroundCut(const Spheroid& spheroid, const Cut& cut) {
  const double margin = spheroid.Between({0, kHalfPi}, {0, kHalfPi - kDegree}).length;
  std::array<LonLat, kSidePoints> left;
  std::array<LonLat, kSidePoints> right;
  int count = 0;
  const auto addSides = [&](LonLat point, double heading) {
    left[count] = spheroid.Walk(point, heading - kHalfPi, margin);
    right[count] = spheroid.Walk(point, heading + kHalfPi, margin);
    ++count;
  };
  const auto addLeg = [&](LonLat from, LonLat to, const Geodesic& leg) {
    for (int i = 1; i < kLegSteps; ++i) {
      const LonLat point = spheroid.Walk(from, leg.azimuth, leg.length * i / kLegSteps);
      addSides(point, spheroid.Between(point, to).azimuth);
    }
  };
  const Geodesic southern = spheroid.Between(cut.south, cut.middle);
  const Geodesic northern = spheroid.Between(cut.middle, cut.north);
  addLeg(cut.south, cut.middle, southern);
  addSides(cut.middle, northern.azimuth);
  addLeg(cut.middle, cut.north, northern);

  RingBuilder ring(kRingPoints);
  const auto addHalfCircle = [&](LonLat end, double towardsMiddle) {
    for (int i = 0; i <= kHalfCircleSteps; ++i) {
      ring.Add(spheroid.Walk(end, towardsMiddle + kHalfPi + i * kStepInDegrees * kDegree, margin));
    }
  };
  addHalfCircle(cut.south, southern.azimuth);
  for (const LonLat point : left) ring.Add(point);
  addHalfCircle(cut.north, northern.backAzimuth);
  for (int i = kSidePoints - 1; i >= 0; --i) ring.Add(right[i]);
  ring.Close();
  return ring.Finish();
}

// Where the ring passes behind a geographic pole, its longitude jumps from one side to the other.
// On a map of longitudes and latitudes it has to go round along the pole instead. Adds `meridian`
// to every longitude. `northward` tells that the cut does not set out to the east.
kx_horizon* NewRingWithDetours(const kx_horizon& ring, double meridian, bool northward) {
  constexpr int kMostDetourPoints = 39;
  RingBuilder outline(ring.npoints + kMostDetourPoints);
  bool reachesEast = false;
  bool reachesWest = false;
  const auto add = [&](double lon, double lat) {
    outline.Add({lon + meridian, lat});
    reachesEast |= lon + meridian > 0;
    reachesWest |= lon + meridian < 0;
  };

  LonLat previous = PointOf(ring, 0);
  for (int i = 0; i < ring.npoints; ++i) {
    const LonLat point = PointOf(ring, i);
    const double jump = std::fabs(point.lon - previous.lon);
    // A clockwise ring jumps east around the north pole and west around the south pole.
    const double side = SignOf(point.lon);
    if (jump > kPi / 4 && side != SignOf(previous.lon) &&
        (northward || side * previous.lat > kPi / 4)) {
      const double edge = jump > 3 * kHalfPi ? kPi : kHalfPi;
      if (std::fabs(previous.lon) < edge) add(-side * edge, previous.lat);
      add(-side * edge, side * kHalfPi);
      add(side * edge, side * kHalfPi);
      if (std::fabs(point.lon) < edge) add(side * edge, previous.lat);
    }
    add(point.lon, point.lat);
    previous = point;
  }

  kx_horizon* list = outline.Finish();
  if (list) list->wrap = (reachesEast ? KX_WRAP_EAST : 0) | (reachesWest ? KX_WRAP_WEST : 0);
  return list;
}

// For a line a hair's breadth beside the equator: all but a degree around the meridian `seam`.
kx_horizon* NewBoxBesideSeam(double seam) {
  constexpr double kTop = kHalfPi - 2 * kDegree;
  const double west = seam > KX_TOLERANCE ? seam - kTwoPi : seam;
  return NewBoxHorizon({west + kDegree, -kTop}, {west + kTwoPi - kDegree, kTop},
                       IsNearZero(seam) ? KX_WRAP_EAST : KX_WRAP_BOTH);
}

}  // namespace

kx_horizon* kx_oblique_mercator_horizon(const MapParameters& p, const CentreLine& line) {
  if (!line.valid()) return nullptr;
  const LonLat origin = {line.originLongitude, line.sphere.LatitudeOfTangent(0)};
  const bool onEquator = IsNearZero(origin.lat);
  if (onEquator && IsNearZero(line.skew.cos)) {
    return NewZoneHorizon(origin.lon, {kPi - kDegree, kHalfPi - kDegree});
  }

  const Spheroid spheroid = {p.a, p.e2};
  const LonLat opposite = Antipode(origin);
  LonLat pole = PoleOfLine(p.e2, origin, line.skew);
  pole.lon = kx_angle_normalize(pole.lon - opposite.lon);
  const Cut cut = {Antipode(pole), {0, opposite.lat}, pole};
  const double heading = spheroid.Between(cut.middle, cut.north).azimuth;
  if (std::isnan(heading)) return nullptr;
  if (!onEquator && IsNearZero(heading) && std::fabs(origin.lat) <= kDegree) {
    return NewBoxBesideSeam(opposite.lon);
  }
  const OwnedHorizon ring(NewRingAroundCut(spheroid, cut));
  return ring ? AsExcluded(NewRingWithDetours(*ring, opposite.lon, heading <= kDegree)) : nullptr;
}

kx_horizon* kx_oblique_mercator_horizon_outline(const MapParameters& p, const CentreLine& line) {
  const OwnedHorizon region(kx_oblique_mercator_horizon(p, line));
  if (!region) return nullptr;
  if (region->kind == KX_HORIZON_BOX) {
    return NewBoxRing(PointOf(*region, 0), PointOf(*region, 1), kStepInDegrees);
  }
  // Backwards, and without the detours along the poles.
  RingBuilder outline(region->npoints);
  for (int i = region->npoints - 1; i > 0; --i) {
    const LonLat point = PointOf(*region, i);
    if (IsPole(point.lat) && kx_double_eq(point.lat, PointOf(*region, i - 1).lat)) {
      --i;
    } else {
      outline.Add(point);
    }
  }
  outline.Close();
  return outline.Finish();
}

}  // namespace tabrinx
