// Small tools shared by the numeric files of the library. Not for callers.
#pragma once

#include <cmath>

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {

inline bool IsSphere(double e2) { return e2 < KX_TOLERANCE; }

// Tests of an angle in [-pi, pi], within the library's tolerance. All are false for NaN.
inline bool IsNearZero(double value) { return std::fabs(value) <= KX_TOLERANCE; }
inline bool IsQuarterTurn(double angle) { return kx_double_eq(std::fabs(angle), kHalfPi); }
inline bool IsHalfTurn(double angle) { return kx_double_eq(std::fabs(angle), kPi); }
inline bool IsPole(double lat) { return IsQuarterTurn(lat); }

// Both zeros count as positive.
inline double SignOf(double value) { return value < 0 ? -1.0 : 1.0; }
constexpr double Square(double value) { return value * value; }

// Writes an optional output.
inline void StoreIfWanted(double* out, double value) {
  if (out) *out = value;
}

// An angle as a point of the unit circle. Unlike radians, this keeps its relative precision beside
// every quarter turn.
struct SinCos {
  static SinCos Of(double angle) { return {std::sin(angle), std::cos(angle)}; }
  // With exact zeros at the quarter turns, which have no exact value in radians.
  static SinCos Exact(double angle) { return {kx_sin_exact(angle), kx_cos_exact(angle)}; }
  // The direction of the vector (x, y), whose squares must not overflow; 0 for the null vector.
  static SinCos Towards(double y, double x) {
    const double length = std::sqrt(y * y + x * x);
    return length == 0 ? SinCos{0, 1} : SinCos{y / length, x / length};
  }

  double Radians() const { return std::atan2(sin, cos); }
  SinCos operator+(SinCos b) const {
    return {sin * b.cos + cos * b.sin, cos * b.cos - sin * b.sin};
  }
  SinCos operator-(SinCos b) const { return *this + SinCos{-b.sin, b.cos}; }

  double sin;
  double cos;
};

// An angle as whole half turns and a rest in [-pi/2, pi/2]. At the ends the count is even.
struct HalfTurns {
  explicit HalfTurns(double angle) : count(std::rint(angle / kPi)), rest(angle - count * kPi) {}

  double count;
  double rest;
};

struct ValueAndSlope {
  double value;
  double slope;
};

// The root in [low, high] of a rising function, by Newton's method from `x`. Where a step would
// leave the bracket or gains too little, the bracket is halved instead, so the search cannot
// diverge. The last step is one of at most `tolerance`, which leaves an error of the order of its
// square. NaN when the function gives NaN.
template <class Function>
double SolveRising(Function function, double low, double high, double x, double tolerance) {
  constexpr int kMaxPasses = 200;
  double lastStep = high - low;
  for (int pass = 0; pass < kMaxPasses; ++pass) {
    const ValueAndSlope at = function(x);
    if (std::isnan(at.value)) return kx_nan();
    const double step = at.value / at.slope;
    if (std::fabs(step) <= tolerance) return x - step;

    (at.value > 0 ? high : low) = x;
    double next = x - step;
    if (!(low < next && next < high && 2 * std::fabs(step) <= lastStep)) next = (low + high) / 2;
    if (next == x) break;
    lastStep = std::fabs(next - x);
    x = next;
  }
  return x;
}

// The tolerance with which SolveRising() finds an angle on an ellipsoid to the last bits. The
// flatter the ellipsoid, the sharper its functions bend.
inline double LastStepTolerance(double e2) { return 0x1p-27 * (1 - e2); }

}  // namespace tabrinx
