// The step is a common divisor of the gaps between neighbouring coordinates, each of which is known
// only to within the tolerance. Counts of steps are doubles here, so that none can overflow.

#include "cdfutilitylib/encoders/shapes/grid_step.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>

namespace tabrinx::cdf {
namespace {

constexpr size_t kSampleSize = 100;
constexpr int kMaxExponentDifference = 6;
constexpr uint64_t kMaxQuotientDifference = 10;
constexpr double kMaxDenominator = 0x1p31;
// A gap of more than this many times step / tolerance steps cannot be counted reliably.
constexpr double kReliableCountFactor = 10;
// A gap that misses the grid by less than this share of a step may fit a slightly different one.
constexpr double kNearMissDivisor = 10;
constexpr double kSpanSlack = 0.1;

double StepsIn(double value, double step) { return std::floor(value / step + 0.5); }
double Excess(double value, double step) { return value - StepsIn(value, step) * step; }
double GridError(double value, double step) { return std::abs(Excess(value, step)); }

struct Fraction {
  uint64_t numerator;
  uint64_t denominator;

  friend bool operator==(const Fraction&, const Fraction&) = default;
};

// Nothing if the two are too far apart in size.
std::optional<Fraction> ExactFraction(double numerator, double denominator) {
  if (!(numerator > 0 && denominator > 0) || std::isinf(numerator + denominator)) return {};
  const int numeratorExponent = std::ilogb(numerator);
  const int denominatorExponent = std::ilogb(denominator);
  if (std::abs(numeratorExponent - denominatorExponent) > kMaxExponentDifference) return {};
  const int shift =
      std::numeric_limits<double>::digits - 1 - std::min(numeratorExponent, denominatorExponent);
  return Fraction{static_cast<uint64_t>(std::ldexp(numerator, shift)),
                  static_cast<uint64_t>(std::ldexp(denominator, shift))};
}

// Two lengths as p and q times a common step.
struct Ratio {
  double StepOf(double smaller, double larger) const { return (smaller + larger) / (p + q); }

  double p;
  double q;
};

// Expands the bounds of smaller / larger into continued fractions for as long as they agree.
std::optional<Ratio> FindRatio(double smaller, double larger, double tolerance) {
  if (larger - smaller <= 2 * tolerance) return Ratio{1, 1};
  std::optional<Fraction> a = ExactFraction(smaller - tolerance, larger + tolerance);
  std::optional<Fraction> b = ExactFraction(smaller + tolerance, larger - tolerance);
  if (!a || !b) return {};
  if (*a == *b) return Ratio{1, 1};

  Ratio before = {0, 1};
  Ratio last = {1, 0};
  while (a->denominator != 0 && b->denominator != 0 && last.q < kMaxDenominator) {
    const auto [low, high] =
        std::minmax({a->numerator / a->denominator, b->numerator / b->denominator});
    if (low > 0 && high - low > kMaxQuotientDifference) return {};
    const auto quotient = static_cast<double>(low);
    const Ratio next = {quotient * last.p + before.p, quotient * last.q + before.q};
    before = last;
    last = next;
    if (low != high) break;
    a = Fraction{a->denominator, a->numerator % a->denominator};
    b = Fraction{b->denominator, b->numerator % b->denominator};
  }

  if (tolerance > last.StepOf(smaller, larger)) return last;
  const auto errorOf = [&](const Ratio& ratio) {
    const double step = ratio.StepOf(smaller, larger);
    return GridError(smaller, step) + GridError(larger, step);
  };
  const Ratio finer = {last.p + before.p, last.q + before.q};
  return errorOf(finer) < errorOf(last) ? finer : last;
}

// Shifts `step` so that the last gap, which misses its grid, shares the error with another one.
double FitStep(std::span<const double> gaps, double step) {
  const double lastCount = StepsIn(gaps.back(), step);
  const double lastExcess = Excess(gaps.back(), step);
  double shift = lastExcess / lastCount;
  for (const double gap : gaps.first(gaps.size() - 1)) {
    const double shared = (lastExcess + Excess(gap, step)) / (lastCount + StepsIn(gap, step));
    shift = lastExcess > 0 ? std::min(shift, shared) : std::max(shift, shared);
  }
  return step + shift;
}

// The gaps of ascending `values` that differ from 0 and from each other, ascending.
std::vector<double> DistinctGaps(std::span<const double> values, double tolerance) {
  std::vector<double> gaps;
  for (size_t i = 1; i < values.size(); ++i) gaps.push_back(values[i] - values[i - 1]);
  std::ranges::sort(gaps);
  std::vector<double> distinct;
  for (const double gap : gaps) {
    if (gap > (distinct.empty() ? 0 : distinct.back()) + tolerance) distinct.push_back(gap);
  }
  return distinct;
}

// The mean step of the lengths that were counted so far.
struct StepEstimate {
  double Step() const { return length / count; }
  void Add(double moreLength, double moreSteps) {
    length += moreLength;
    count += moreSteps;
  }

  double length;
  double count;
};

// The number of steps in the last of `gaps`, if it lies on the grid or on one close to it.
std::optional<double> CountOnGrid(std::span<const double> gaps, double step, double tolerance) {
  const double error = GridError(gaps.back(), step);
  if (error >= 2 * tolerance && error < step / kNearMissDivisor) step = FitStep(gaps, step);
  if (GridError(gaps.back(), step) < 2 * tolerance) return StepsIn(gaps.back(), step);
  return {};
}

// `estimate` was made of the first two gaps; each further one confirms it or makes it finer.
std::optional<double> FollowGaps(std::span<const double> gaps, StepEstimate estimate,
                                 double tolerance) {
  size_t next = 2;
  for (; next < gaps.size(); ++next) {
    const double gap = gaps[next];
    const double step = estimate.Step();
    if (StepsIn(gap, step) > kReliableCountFactor * step / tolerance) break;
    if (const std::optional<double> count = CountOnGrid(gaps.first(next + 1), step, tolerance)) {
      estimate.Add(gap, *count);
      continue;
    }

    const std::optional<Ratio> ofGaps = FindRatio(gaps[next - 1], gap, tolerance);
    if (!ofGaps) break;
    const double otherStep = ofGaps->StepOf(gaps[next - 1], gap);
    if (tolerance >= otherStep) return {};
    const auto [smaller, larger] = std::minmax(step, otherStep);
    const std::optional<Ratio> ofSteps = FindRatio(smaller, larger, tolerance);
    if (!ofSteps) break;
    const double commonStep = ofSteps->StepOf(smaller, larger);
    estimate.count *= StepsIn(step, commonStep);
    estimate.Add(gap, StepsIn(gap, commonStep));
  }
  for (const double gap : gaps.subspan(next)) estimate.Add(gap, StepsIn(gap, estimate.Step()));
  return estimate.Step();
}

std::optional<double> DetectGridStep(std::span<const double> all, double tolerance) {
  std::vector<double> values(all.begin(), all.begin() + std::min(all.size(), kSampleSize));
  std::ranges::sort(values);
  const std::vector<double> gaps = DistinctGaps(values, tolerance);
  for (size_t first = 0; first + 1 < gaps.size(); ++first) {
    const std::optional<Ratio> ratio = FindRatio(gaps[first], gaps[first + 1], tolerance);
    if (!ratio || ratio->p == ratio->q) continue;
    const StepEstimate estimate = {gaps[first] + gaps[first + 1], ratio->p + ratio->q};
    if (tolerance >= estimate.Step()) return {};
    const std::optional<double> step =
        FollowGaps(std::span(gaps).subspan(first), estimate, tolerance);
    if (!step || !(*step > 0)) return {};

    const double span = values.back() - values.front();
    const double stepOfSpan = span / std::floor(span / *step + kSpanSlack);
    if (!std::isfinite(stepOfSpan) || tolerance >= stepOfSpan) return {};
    return stepOfSpan;
  }
  return {};
}

// Goes outwards from the smallest value, so that the step is good enough for each longer distance.
double RefineGridStep(std::vector<double>* values, double step) {
  std::ranges::sort(*values);
  StepEstimate estimate = {0, 0};
  for (const double value : *values) {
    const double distance = value - values->front();
    estimate.Add(distance, StepsIn(distance, step));
    if (estimate.length != 0 && estimate.count != 0) step = estimate.Step();
  }
  return step;
}

}  // namespace

double FindGridStep(std::vector<double> xs, std::vector<double> ys, double resolution) {
  const std::optional<double> xStep = DetectGridStep(xs, resolution);
  const std::optional<double> yStep = DetectGridStep(ys, resolution);
  if (!xStep || !yStep) return resolution;
  const double step = std::max(*xStep, *yStep);
  const double refined = RefineGridStep(&ys, RefineGridStep(&xs, step));
  return std::abs(refined - step) < step ? refined : step;
}

}  // namespace tabrinx::cdf
