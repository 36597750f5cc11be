// The horizon builders for maps of the whole world.

#include "coordsys/horizons/builders.h"
#include "coordsys/horizons/part.h"
#include "coordsys/objects/parameter.h"

namespace tabrinx {
namespace {

// Counts steps, not points: AddParallel() turns n steps into n + 1 points.
constexpr int kConicPoints = kParallelPoints - 1;
constexpr double kConicStep = 0.25 * kRadiansPerDegree;
// Just short of 180 degrees, so that the two sides of the seam keep different longitudes.
constexpr double kConicSeam = kPi - 2e-9;

// Equal steps of latitude.
struct Run {
  int count;
  double degrees;
};

// The points of a seam strictly between its poles, at a finer step near both.
void AddSeam(RingBuilder& ring, LonLat pole, Run polar, Run middle) {
  // Steps lead from the starting pole to the other one: southward (negative) from the north pole,
  // northward from the south pole.
  const double away = -SignOf(pole.lat) * kRadiansPerDegree;
  LonLat last = ring.AddSteps(pole, polar.count, {0, away * polar.degrees});
  last = ring.AddSteps(last, middle.count, {0, away * middle.degrees});
  // One step fewer, because the last one would land on the far pole. With 10 steps of 0.1 degrees
  // at the ends and 178 degrees between them, the seam stops at 1 + 178 + 0.9 = 179.9 degrees from
  // its start.
  ring.AddSteps(last, polar.count - 1, {0, away * polar.degrees});
}

// A whole parallel from the seam on one side to that on the other, `count` steps of `step` radians.
void AddParallel(RingBuilder& ring, LonLat seam, int count, double step) {
  const double side = SignOf(seam.lon);
  ring.Add(seam);
  // The inner points are counted from exactly 180 degrees and not from `seam`, so the margin does
  // not shift them. From the east with 1440 steps of 0.25 degrees they run from 179.75 to -179.75,
  // and the two seam points complete the row.
  ring.AddSteps({side * kPi, seam.lat}, count - 1, {-side * step, 0});
  ring.Add({-seam.lon, seam.lat});
}

// `side` is the sign of the pole at the cone's tip.
kx_horizon* ConeWithPoleAsArc(double side) {
  // The pole at `side` is drawn as a line, so the ring is two whole parallels run in opposite
  // directions: one on the far pole, one just short of the near pole. Either sign of `side` gives
  // the same direction of turning. The 3 extra points are the second end of each parallel and the
  // closing point.
  constexpr double kSeam = kPi - 2e-13;
  constexpr double kNearPole = kHalfPi - 2e-6;
  RingBuilder ring(2 * kConicPoints + 3);
  AddWholeParallel(ring, {side * kSeam, -side * kHalfPi});
  AddWholeParallel(ring, {-side * kSeam, side * kNearPole});
  ring.Close();
  return ring.Finish();
}

// Here the pole at `side` is a single point, so one parallel along the far pole and the tip are
// enough. The 3 extra points are the parallel's second end, the tip and the closing point.
kx_horizon* ConeWithPoleAsTip(double side) {
  RingBuilder ring(kConicPoints + 3);
  AddWholeParallel(ring, {side * kConicSeam, -side * kHalfPi});
  ring.Add({0, side * kHalfPi});
  ring.Close();
  return ring.Finish();
}

}  // namespace

// The box runs once around the globe from the seam opposite the central meridian. Meridian 0 gives
// -180 to 180, 90 gives -90 to 270, and -90 gives -270 to 90, each drawn in by the margin.
kx_horizon* NewWorldBox(double meridian, double south, double north, double margin) {
  const double centre = kx_angle_normalize(meridian);
  const double seam = centre > 0 ? centre - kPi : centre + kPi;
  // A seam within the margin of 0, as for a central meridian of 180, counts as the western edge
  // even when rounding left it slightly positive. The box is then about 0 to 360 rather than -360
  // to 0, and wraps on the east only.
  const bool seamAtGreenwich = std::fabs(seam) <= margin;
  const bool seamIsWest = seamAtGreenwich || seam < 0;
  return NewBoxHorizon({(seamIsWest ? seam : seam - kTwoPi) + margin, south},
                       {(seamIsWest ? seam + kTwoPi : seam) - margin, north},
                       seamAtGreenwich ? KX_WRAP_EAST : KX_WRAP_BOTH);
}

void AddWholeParallel(RingBuilder& ring, LonLat seam) {
  AddParallel(ring, seam, kConicPoints, kConicStep);
}

kx_horizon* kx_horizon_world(const double*, double* values) {
  constexpr double kMargin = 2e-7;
  return NewWorldBox(values[KX_SLOT_CENTRAL_MERIDIAN], -kHalfPi, kHalfPi, kMargin);
}

kx_horizon* kx_horizon_conic_pcs(const double*, double* values) {
  const double first = values[KX_SLOT_STANDARD_PARALLEL_1];
  const double second = values[KX_SLOT_STANDARD_PARALLEL_2];
  if (kx_double_eq(first, second) && IsPole(first)) {
    // A plane: the cap around the pole that reaches the other.
    return kx_horizon_cap_pcs(1, 0, 0, first, kPi, kConicStep / kRadiansPerDegree);
  }
  // Parallels that mirror each other, such as 30 and -30, or both 0, turn the cone into a
  // cylinder, whose horizon is a plain box. Testing `first` alone is enough for the pole, as
  // `second` is then the opposite pole.
  if (kx_double_eq(first, -second)) {
    if (IsPole(first)) return nullptr;
    return NewBoxHorizon({-kConicSeam, -kHalfPi}, {kConicSeam, kHalfPi}, KX_WRAP_NONE);
  }
  // The standard parallel farther from the equator decides which pole is at the tip: 30 and 60
  // give north, -60 and 20 give south. Mirrored parallels have returned above, so a tie here means
  // equal parallels and either will do.
  const double side = SignOf(std::fabs(first) <= std::fabs(second) ? second : first);
  return IsPole(first) || IsPole(second) ? ConeWithPoleAsTip(side) : ConeWithPoleAsArc(side);
}

// Each pole enters the ring once, at longitude 0, followed by the seam leading away from it. The
// middle run covers 178 degrees because a degree at either end is taken in steps of 0.1. With 178
// middle steps the ring has 2 * 178 + 40 + 1 = 397 points.
kx_horizon* kx_horizon_world_pcs(double step, double margin) {
  constexpr Run kLastDegree = {10, 0.1};
  const std::optional<int> count = StepCount(178, step);
  if (!count) return nullptr;
  RingBuilder ring(2 * *count + 4 * kLastDegree.count + 1);
  for (const double side : {-1, 1}) {
    ring.Add({0, side * kHalfPi});
    AddSeam(ring, {side * (kPi - margin), side * kHalfPi}, kLastDegree, {*count, step});
  }
  ring.Close();
  return ring.Finish();
}

// For maps that draw the poles as lines, so both ends of each seam are added as corners. `flatLat`
// is in degrees, and its sign does not matter.
kx_horizon* kx_horizon_world_flat_pcs(double step, double poleStep, double flatLat, double margin) {
  const std::optional<int> half = StepCount(std::fabs(flatLat), step);
  const std::optional<int> polar = StepCount(90 - std::fabs(flatLat), poleStep);
  if (!half || !polar) return nullptr;
  RingBuilder ring(4 * (*half + *polar) + 5);
  for (const double side : {-1, 1}) {
    const LonLat corner = {side * (kPi - margin), side * kHalfPi};
    ring.Add(corner);
    // The fine steps reach from the pole to `flatLat`, the middle run crosses the equator to the
    // mirrored latitude, hence twice `half`, and fine steps finish the seam.
    AddSeam(ring, corner, {*polar, poleStep}, {2 * *half, step});
    ring.Add({corner.lon, -corner.lat});
  }
  ring.Close();
  return ring.Finish();
}

kx_horizon* kx_horizon_rect_pcs(double step, double margin) {
  const std::optional<int> high = StepCount(180, step);
  const std::optional<int> wide = StepCount(360, step);
  // At least one step of latitude is needed, since each side below takes one fewer than `high`.
  if (!high || !wide || *high < 1) return nullptr;
  const double radians = step * kRadiansPerDegree;
  const LonLat southWest = {margin - kPi, -kHalfPi};
  RingBuilder ring(2 * (*high + *wide) + 1);
  ring.Add(southWest);
  for (const double side : {-1, 1}) {
    const LonLat corner = {side * (kPi - margin), side * kHalfPi};
    ring.AddSteps(corner, *high - 1, {0, -side * radians});
    // The first pass goes up the west side and along the north, the second down the east side and
    // back along the south. That last parallel ends on `southWest`, so the ring is closed without
    // Close().
    AddParallel(ring, {corner.lon, -corner.lat}, *wide, radians);
  }
  return ring.Finish();
}

}  // namespace tabrinx
