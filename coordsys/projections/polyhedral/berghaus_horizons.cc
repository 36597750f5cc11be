// The star tears the far hemisphere along five arcs from the centre's equator to its antipode.
// Around a pole these are meridians; around any other centre they are drawn as strips on the
// sphere.

#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/frame/outline.h"
#include "coordsys/projections/polyhedral/berghaus.h"

namespace tabrinx {
namespace {

constexpr double kArm = BerghausStar::kArmAngle;
constexpr double kHalfWidth = 50 * kCutMargin;  // of a strip

// The number of points along an arc, which bends more sharply in longitude and latitude the nearer
// the centre is to a pole.
int PointsAlong(double arc, double centreLat) {
  const double step = std::fabs(centreLat) > 85 * kRadiansPerDegree ? 0.025 : 0.1;
  return std::max(StepCount(std::fabs(arc) / kRadiansPerDegree, step).value_or(0), 1) + 1;
}

void Shift(LonLatPath* path, double lon) {
  for (LonLat& point : *path) point.lon += lon;
}

kx_horizon* NewPolarCuts(double meridian, double centre) {
  constexpr std::array kAroundNorth = {kArm / 2, -kArm / 2, 1.5 * kArm, -1.5 * kArm, kPi};
  constexpr std::array kAroundSouth = {0.0, kArm, -kArm, 2 * kArm, -2 * kArm};
  HorizonParts cuts;
  for (const double border : centre > 0 ? kAroundNorth : kAroundSouth) {
    cuts.Add(NewHalfMeridianCut(kx_angle_normalize(meridian + border), -SignOf(centre) * kHalfPi));
  }
  return cuts.Finish();
}

enum class FarEnd { kPointed, kBlunt };

// The ring along both sides of an arc, pointed at its start.
LonLatPath Strip(LonLat from, LonLat to, int count, FarEnd farEnd) {
  const LonLatPath arc = GreatArc(from, to, count);
  LonLatPath ring = {from};
  LonLatPath right = {from};
  for (int i = 1; i < (farEnd == FarEnd::kBlunt ? count : count - 1); ++i) {
    const double back = AzimuthOfArc(arc[i], arc[i - 1]);
    ring.push_back(EndOfArc(arc[i], kx_angle_normalize(back + kHalfPi), kHalfWidth));
    right.push_back(EndOfArc(arc[i], kx_angle_normalize(back - kHalfPi), kHalfWidth));
  }
  if (farEnd == FarEnd::kPointed) ring.push_back(to);
  ring.insert(ring.end(), right.rbegin(), right.rend());
  return ring;
}

// Carries the longitudes that have crossed the antimeridian on beyond it.
LonLatPath KeptOnSide(LonLatPath path, double side) {
  for (LonLat& point : path) {
    if (SignOf(point.lon) != side) point.lon += side * kTwoPi;
  }
  return path;
}

// One of the four cuts that follow no meridian.
kx_horizon* NewSlantedCut(double meridian, double centreLat, double azimuth, int count) {
  const LonLat start = EndOfArc({0, centreLat}, azimuth, kHalfPi);
  LonLatPath ring =
      KeptOnSide(Strip(start, {kPi, -centreLat}, count, FarEnd::kBlunt), SignOf(azimuth));
  Shift(&ring, meridian);
  const double middle = ring[0].lon + LongitudeStep(ring[0], ring[count - 1]) / 2;
  if (std::fabs(middle) > kPi) Shift(&ring, -std::copysign(kTwoPi, middle));

  const double side = SignOf(ring[0].lon);
  if (SignOf(ring[count + 1].lon) != side) return NewExcludedRing(ring, KX_WRAP_BOTH);
  return NewExcludedRing(ring, side > 0 ? KX_WRAP_EAST : KX_WRAP_WEST);
}

// Over two turns of longitude, so that it needs no wrap code.
kx_horizon* NewNorthPoleBand() {
  LonLatPath ring;
  for (int lon = 360; lon >= -360; --lon) {
    ring.push_back({lon * kRadiansPerDegree, kHalfPi - kCutMargin});
  }
  ring.insert(ring.end(), {{-kTwoPi, kHalfPi}, {kTwoPi, kHalfPi}, ring.front()});
  return NewExcludedRing(ring, KX_WRAP_NONE);
}

kx_horizon* NewAntipodeCircle(LonLat antipode, double shift) {
  LonLatPath ring;
  for (int degrees = 0; degrees < 360; ++degrees) {
    LonLat point = EndOfArc(antipode, kx_angle_normalize(degrees * kRadiansPerDegree), kHalfWidth);
    if (point.lon < -kHalfPi) point.lon += kTwoPi;
    ring.push_back({point.lon + shift, point.lat});
  }
  ring.push_back(ring.front());
  return NewExcludedRing(ring, WrapOfMeridian(ring[0].lon));
}

// On the sphere, where the centre has the latitude `lat`; `centre` is its geodetic one.
kx_horizon* NewObliqueCuts(double meridian, double centre, double lat) {
  const LonLat antipode = {kPi, -lat};
  const int count = PointsAlong(kHalfPi, centre);
  const int wrap = WrapOfMeridian(meridian, kCutMargin);
  const double farShift = meridian > 0 ? meridian - kTwoPi : meridian;
  // From a southern centre the cut to the north crosses the pole, and is split there.
  const bool southern = lat < 0;

  HorizonParts cuts;
  LonLatPath farSide =
      KeptOnSide(Strip({kPi, southern ? kHalfPi : kHalfPi - lat}, antipode,
                       southern ? PointsAlong(kHalfPi + lat, centre) : count, FarEnd::kBlunt),
                 1);
  Shift(&farSide, farShift);
  cuts.Add(NewExcludedRing(farSide, wrap));
  for (const double azimuth : {kArm, -kArm, 2 * kArm, -2 * kArm}) {
    cuts.Add(NewSlantedCut(meridian, lat, azimuth, count));
  }
  if (southern) {
    LonLatPath nearSide =
        Strip({0, kHalfPi + lat}, {0, kHalfPi}, PointsAlong(lat, centre), FarEnd::kPointed);
    Shift(&nearSide, meridian);
    cuts.Add(NewExcludedRing(nearSide, wrap));
    cuts.Add(NewNorthPoleBand());
  }
  cuts.Add(NewAntipodeCircle(antipode, farShift));
  return cuts.Finish();
}

// From tip to tip, clockwise on the map.
LonLatPath PolarOutline() {
  LonLatPath ring;
  for (int arm = 0; arm < 5; ++arm) {
    ring.push_back({-arm * kArm, -kHalfPi});
    AppendNotch(&ring, -(arm + 0.5) * kArm, -kHalfPi);
  }
  ring.push_back(ring.front());
  return ring;
}

// The same along the sides of the strips.
LonLatPath ObliqueOutline(const MeridianArc& sphere, int count) {
  const LonLatPath meridian = GreatArc({0, -kHalfPi}, {0, 0}, count);
  LonLatPath side;
  for (int i = 1; i < count - 1; ++i) {
    const LonLat point = EndOfArc(meridian[i], kHalfPi, kHalfWidth);
    side.push_back({point.lon, sphere.FromSphere(point.lat)});
  }
  LonLatPath ring;
  for (int arm = 0; arm < 5; ++arm) {
    const double border = kPi - arm * kArm;
    ring.push_back({border + kArm / 2, -kHalfPi});
    for (const LonLat point : side) ring.push_back({border + point.lon, point.lat});
    ring.push_back({border, 0});
    for (auto point = side.rbegin(); point != side.rend(); ++point) {
      ring.push_back({border - point->lon, point->lat});
    }
  }
  ring.push_back(ring.front());
  return ring;
}

}  // namespace

kx_horizon* BerghausRegion(const double* spheroid, double* values) {
  const double meridian = kx_angle_normalize(values[KX_SLOT_CENTRAL_MERIDIAN]);
  const double centre = values[KX_SLOT_LATITUDE_OF_ORIGIN];
  if (!std::isfinite(meridian + centre)) return nullptr;
  if (IsPole(centre)) return NewPolarCuts(meridian, centre);
  const MeridianArc sphere(spheroid[0], spheroid[1]);
  return ChangeLatitudes(NewObliqueCuts(meridian, centre, sphere.ToSphere(centre)),
                         [&sphere](double lat) { return sphere.FromSphere(lat); });
}

kx_horizon* BerghausOutline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const double centre = p[KX_SLOT_LATITUDE_OF_ORIGIN];
  const LonLatPath ring =
      IsPole(centre) ? PolarOutline()
                     : ObliqueOutline(MeridianArc(p.a, p.e2), PointsAlong(kHalfPi, centre));
  return ProjectOutline<BerghausStar>(NewValidRing(ring), AroundNorthPole(p));
}

}  // namespace tabrinx
