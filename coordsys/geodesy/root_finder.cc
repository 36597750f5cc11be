#include "coordsys/geodesy/root_finder.h"

#include <utility>

#include "coordsys/geodesy/math.h"

namespace tabrinx {
namespace {

constexpr double kSmallestStep = KX_TOLERANCE * kHalfPi;
// Brent's method needs at most about the square of the passes of bisection.
constexpr int kMaxPasses = 48 * 48;

struct Sample {
  double x;
  double y;
};

// From `best` to where x, taken as a polynomial in y through the samples, has y = 0: the secant,
// and the quadratic term where there are three different samples.
double InterpolatedStep(Sample best, Sample previous, Sample opposite) {
  const double slope = (previous.x - best.x) / (previous.y - best.y);
  if (kx_double_eq(previous.x, opposite.x)) return -best.y * slope;
  const double nextSlope = (opposite.x - previous.x) / (opposite.y - previous.y);
  return -best.y * (slope - previous.y * (nextSlope - slope) / (opposite.y - best.y));
}

}  // namespace

double kx_root_brent(void* context, kx_root_fn function) {
  const auto sample = [=](double x) { return Sample{x, function(x, context)}; };
  Sample previous = sample(0);
  Sample best = sample(kHalfPi);
  Sample opposite = previous;  // the root lies between this and `best`

  for (int pass = 0; pass < kMaxPasses; ++pass) {
    const double lastStep = std::fabs(best.x - previous.x);
    if (std::fabs(best.y) > std::fabs(opposite.y)) {
      std::swap(best, opposite);
      previous = opposite;
    }
    const double toMiddle = (opposite.x - best.x) / 2;
    if (std::fabs(toMiddle) <= kSmallestStep || IsNearZero(best.y)) break;

    double step = toMiddle;
    if (lastStep >= kSmallestStep && std::fabs(previous.y) > std::fabs(best.y)) {
      // Trusted within the nearer three quarters of the bracket, and while the steps shrink fast.
      const double proposed = InterpolatedStep(best, previous, opposite);
      const double share = proposed / toMiddle;
      if (share >= 0 && share < 1.5 && 2 * std::fabs(proposed) < lastStep) step = proposed;
    }
    if (std::fabs(step) < kSmallestStep) step = std::copysign(kSmallestStep, toMiddle);

    previous = std::exchange(best, sample(best.x + step));
    if ((best.y > 0) == (opposite.y > 0)) opposite = previous;
  }
  return best.x;
}

}  // namespace tabrinx
