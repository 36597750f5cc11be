// Sine series in the double latitude, the form of the meridian arc and of the auxiliary latitudes
// on nearly spherical ellipsoids. Not for callers.
#pragma once

#include <array>
#include <cmath>

namespace tabrinx {

// Below this e2, as on the Earth, the series are exact to the last bit or two.
inline constexpr double kSeriesLimit = 0.006884661117170036;

inline constexpr int kSeriesOrder = 7;
using SeriesTerms = std::array<double, kSeriesOrder>;

inline double ThirdFlattening(double e2) {
  const double ratio = std::sqrt(1 - e2);
  return (1 - ratio) / (1 + ratio);
}

// Turns the factors of sin(2x), sin(4x) ... sin(14x) into those of the polynomial P, lowest power
// first, for which their sum is sin(2x) P(cos 2x).
inline SeriesTerms ToCosinePolynomial(const SeriesTerms& sineFactors) {
  const auto [c1, c2, c3, c4, c5, c6, c7] = sineFactors;
  return {c1 - c3 + c5 - c7,
          2 * c2 - 4 * c4 + 6 * c6,
          4 * c3 - 12 * c5 + 24 * c7,
          8 * c4 - 32 * c6,
          16 * c5 - 80 * c7,
          32 * c6,
          64 * c7};
}

// sin(2x) P(cos 2x) for the kSeriesOrder factors of P.
inline double SumSineSeries(const double* polynomial, double sin2x, double cos2x) {
  double sum = polynomial[kSeriesOrder - 1];
  for (int i = kSeriesOrder - 2; i >= 0; --i) sum = sum * cos2x + polynomial[i];
  return sin2x * sum;
}
inline double SumSineSeries(const double* polynomial, double x) {
  return SumSineSeries(polynomial, std::sin(2 * x), std::cos(2 * x));
}

}  // namespace tabrinx
