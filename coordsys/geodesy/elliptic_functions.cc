#include "coordsys/geodesy/elliptic_functions.h"

#include <algorithm>

#include "coordsys/geodesy/math.h"

namespace tabrinx {
namespace {

// Far more than valid arguments need: each duplication brings them four times closer together.
constexpr int kMaxDuplications = 100;
constexpr double kMaxDeviation = 1e-4;

// The three arguments of a symmetric integral, which the duplication theorem moves towards their
// mean until a short series in their deviations from it is exact.
struct Arguments {
  bool AreNear(double mean) const {
    const double limit = kMaxDeviation * mean;
    return std::fabs(mean - x) < limit && std::fabs(mean - y) < limit &&
           std::fabs(mean - z) < limit;
  }

  // Returns what was added to each before it was quartered.
  double Duplicate() {
    const double rootY = std::sqrt(y);
    const double rootZ = std::sqrt(z);
    const double lambda = std::sqrt(x) * (rootY + rootZ) + rootY * rootZ;
    x = (x + lambda) / 4;
    y = (y + lambda) / 4;
    z = (z + lambda) / 4;
    return lambda;
  }

  double x, y, z;
};

// What is left of RJ, and so of RD, in the elementary symmetric functions of small deviations.
double SeriesOfThirdKind(double e2, double e3, double e4) {
  return 1 - 3 * e2 / 14 + e3 / 6 + 9 * e2 * e2 / 88 - 3 * e4 / 22;
}

bool IsOne(double m) { return m >= 1 && kx_double_eq(m, 1, 0x1p-52); }

bool IsAt(double value, double singularity) { return kx_double_eq(value, singularity, 0x1p-53); }

// 1 - m sin², in a form that does not cancel for m near 1.
double Delta2(SinCos phi, double m) { return Square(phi.cos) + (1 - m) * Square(phi.sin); }

// The three kinds for an amplitude within a quarter turn of 0.
double FirstKind(SinCos phi, double m) {
  return phi.sin * kx_ellint_rf(Square(phi.cos), Delta2(phi, m), 1);
}

double SecondKind(SinCos phi, double m) {
  const double rd = kx_ellint_rd(Square(phi.cos), Delta2(phi, m), 1);
  return FirstKind(phi, m) - m / 3 * phi.sin * Square(phi.sin) * rd;
}

double ThirdKind(double n, SinCos phi, double m) {
  const double rj = kx_ellint_rj(Square(phi.cos), Delta2(phi, m), 1, Delta2(phi, n));
  return FirstKind(phi, m) + n / 3 * phi.sin * Square(phi.sin) * rj;
}

constexpr SinCos kQuarterTurn = {1, 0};

// One of those for any amplitude: each half turn adds twice the complete integral.
template <class Integral>
double Continued(double phi, Integral integral) {
  if (std::fabs(phi) <= kHalfPi) return integral(SinCos::Of(phi));
  const HalfTurns turns(phi);
  return 2 * turns.count * integral(kQuarterTurn) + integral(SinCos::Of(turns.rest));
}

// Pi(n; phi | m) for n >= 1, where the integrand ends before a quarter turn.
double ThirdKindWithPole(double n, double phi, double m) {
  const double limit = std::asin(std::sqrt(1 / std::max(n, m)));
  const bool periodic = m <= 1 || (n > 1 && !IsAt(n, m));
  if (periodic) phi = m == 1 ? kx_angle_normalize(phi) : HalfTurns(phi).rest;
  if (IsAt(std::fabs(phi), limit) && (n > 1 || m <= 1)) return SignOf(phi) * kx_infinity(1);
  return std::fabs(phi) <= limit ? ThirdKind(n, SinCos::Of(phi), m) : kx_nan();
}

}  // namespace

double kx_ellint_rf(double x, double y, double z) {
  Arguments a = {x, y, z};
  for (int i = 0; i < kMaxDuplications; ++i, a.Duplicate()) {
    const double mean = (a.x + a.y + a.z) / 3;
    if (!a.AreNear(mean)) continue;
    const double dx = (mean - a.x) / mean;
    const double dy = (mean - a.y) / mean;
    const double dz = -(dx + dy);
    const double e2 = dx * dy - dz * dz;
    const double e3 = dx * dy * dz;
    return (1 - e2 / 10 + e3 / 14 + e2 * e2 / 24 - 3 * e2 * e3 / 44) / std::sqrt(mean);
  }
  return kx_nan();
}

double kx_ellint_rd(double x, double y, double z) {
  Arguments a = {x, y, z};
  double sum = 0;
  double weight = 1;
  for (int i = 0; i < kMaxDuplications; ++i) {
    const double mean = (a.x + a.y + 3 * a.z) / 5;
    if (a.AreNear(mean)) {
      const double dx = (mean - a.x) / mean;
      const double dy = (mean - a.y) / mean;
      const double dz = -(dx + dy) / 3;
      const double e2 = dx * dy - 6 * dz * dz;
      const double e3 = (3 * dx * dy - 8 * dz * dz) * dz;
      const double e4 = 3 * (dx * dy - dz * dz) * dz * dz;
      return 3 * sum + weight * SeriesOfThirdKind(e2, e3, e4) / (mean * std::sqrt(mean));
    }
    const double rootZ = std::sqrt(a.z);
    a.Duplicate();
    weight /= 4;
    sum += weight / (rootZ * a.z);
  }
  return kx_nan();
}

double kx_ellint_rc(double x, double y) {
  if (!(x >= 0 && y >= 0)) return kx_nan();
  if (x == y) return 1 / std::sqrt(x);
  const double gap = std::sqrt(std::fabs(x - y));
  return (x < y ? std::atan2(gap, std::sqrt(x)) : std::asinh(gap / std::sqrt(y))) / gap;
}

double kx_ellint_rj(double x, double y, double z, double p) {
  if (p <= 0) return p == 0 ? kx_infinity(1) : kx_nan();
  Arguments a = {x, y, z};
  double sum = 0;
  double weight = 1;
  for (int i = 0; i < kMaxDuplications; ++i) {
    const double mean = (a.x + a.y + a.z + 2 * p) / 5;
    // The deviations sum to zero, so that of p is small when the other three are.
    if (a.AreNear(mean)) {
      const double dx = (mean - a.x) / mean;
      const double dy = (mean - a.y) / mean;
      const double dz = (mean - a.z) / mean;
      const double dp = -(dx + dy + dz) / 2;
      const double product = dx * dy * dz;
      const double e2 = dx * dy + dx * dz + dy * dz - 3 * dp * dp;
      const double e3 = product + 2 * e2 * dp + 4 * dp * dp * dp;
      const double e4 = (2 * product + e2 * dp + 3 * dp * dp * dp) * dp;
      return 3 * sum + weight * SeriesOfThirdKind(e2, e3, e4) / (mean * std::sqrt(mean));
    }
    const double rootX = std::sqrt(a.x);
    const double rootY = std::sqrt(a.y);
    const double rootZ = std::sqrt(a.z);
    const double shifted = p + a.Duplicate();
    sum += weight * kx_ellint_rc(Square(p * (rootX + rootY + rootZ) + rootX * rootY * rootZ),
                                 p * Square(shifted));
    p = shifted / 4;
    weight /= 4;
  }
  return kx_nan();
}

double kx_ellint_k_complete(double m) {
  if (m < 1) return FirstKind(kQuarterTurn, m);
  return IsOne(m) ? kx_infinity(1) : kx_nan();
}

double kx_ellint_e_complete(double m) {
  if (m < 1) return SecondKind(kQuarterTurn, m);
  return IsOne(m) ? 1.0 : kx_nan();
}

double kx_ellint_pi_complete(double n, double m) {
  if (n == 0) return kx_ellint_k_complete(m);
  if (n == 1 || m == 1) return kx_infinity(1);
  return n < 1 && m < 1 ? ThirdKind(n, kQuarterTurn, m) : kx_nan();
}

double kx_ellint_f_incomplete(double phi, double m) {
  if (phi == 0 || m == 0) return phi;
  if (m < 1) return Continued(phi, [m](SinCos rest) { return FirstKind(rest, m); });
  if (m != 1) return kx_nan();
  if (kx_double_eq(std::fabs(phi), kHalfPi, 0x1p-52)) return SignOf(phi) * kx_infinity(1);
  return std::fabs(phi) < kHalfPi ? std::asinh(std::tan(phi)) : kx_nan();
}

double kx_ellint_e_incomplete(double phi, double m) {
  if (phi == 0 || m == 0) return phi;
  if (!(m < 1 || IsOne(m))) return kx_nan();
  return Continued(phi, [m](SinCos rest) { return m < 1 ? SecondKind(rest, m) : rest.sin; });
}

double kx_ellint_pi_incomplete(double n, double phi, double m) {
  if (n == 0) return kx_ellint_f_incomplete(phi, m);
  if (n >= 1) return ThirdKindWithPole(n, phi, m);
  const double size = std::fabs(phi);
  if (IsAt(m, 1) && (size > kHalfPi || IsAt(size, kHalfPi))) return SignOf(phi) * kx_infinity(1);
  if (m > 1 && size > std::asin(std::sqrt(1 / m))) return kx_nan();
  return Continued(phi, [n, m](SinCos rest) { return ThirdKind(n, rest, m); });
}

}  // namespace tabrinx
