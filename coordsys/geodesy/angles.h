// Reduction of angles to one turn, and trigonometry that is exact at the quarter turns. Radians
// throughout; NaN goes through.
#pragma once

#include <cmath>
#include <numbers>

namespace tabrinx {

inline constexpr double kPi = std::numbers::pi;
inline constexpr double kTwoPi = 2 * kPi;
inline constexpr double kHalfPi = kPi / 2;
inline constexpr double kRadiansPerDegree = kPi / 180;

// The angle in [-pi, pi]. Both ends occur.
inline double kx_angle_normalize(double angle) {
  if (std::fabs(angle) <= kPi) return angle;
  const double rest = std::fmod(angle, kTwoPi);
  return std::fabs(rest) <= kPi ? rest : rest - std::copysign(kTwoPi, rest);
}

// The angle within half a turn of `reference`.
inline double kx_angle_normalize_near(double angle, double reference) {
  return kx_angle_normalize(angle - reference) + reference;
}

// Normalizes both, and folds a latitude beyond a pole over to the opposite meridian.
void kx_lonlat_normalize(double* lon, double* lat);

// Exactly 0 or ±1 within KX_TOLERANCE of a quarter or half turn.
double kx_cos_exact(double angle);
double kx_sin_exact(double angle);

// Exactly 0 within `tolerance` (as kx_double_eq() takes it) of ±pi/2 and of ±pi respectively.
double kx_cos_tol(double angle, double tolerance);
double kx_sin_tol(double angle, double tolerance);
// Their quotient: infinite where the cosine is 0, and exactly ±1 at the odd eighth turns.
double kx_tan_tol(double angle, double tolerance);

// Note that x comes first. 0 at the origin, whatever the signs of the zeros.
inline double kx_atan2(double x, double y) { return x == 0 && y == 0 ? 0.0 : std::atan2(y, x); }
double kx_hypot(double x, double y);

// tan(pi/4 + lat/2) and tan(pi/4 - lat/2). A pole whose flag is set gives exactly 0 or infinity,
// otherwise a tiny or huge finite number.
double kx_tan_quarter_plus(double lat, bool northExact, bool southExact);
double kx_tan_quarter_minus(double lat, bool northExact, bool southExact);

}  // namespace tabrinx
