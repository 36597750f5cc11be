#include "coordsys/projections/world/homolosine.h"

#include "coordsys/projections/frame/auxiliary_sphere.h"

namespace tabrinx {
namespace {

// Solves Mollweide's equation from a `theta` that is right within 0.002, by two steps of Halley's
// method. They are so short that a few terms of a series turn the sine and cosine along.
SinCos PolishMollweideAngle(double theta, double sinLat) {
  SinCos angle = SinCos::Of(theta);
  for (int pass = 0; pass < 2; ++pass) {
    const double excess = theta + angle.sin * angle.cos - kHalfPi * sinLat;
    const double step =
        -excess * angle.cos / (2 * angle.cos * Square(angle.cos) + excess * angle.sin);
    const double step2 = step * step;
    theta += step;
    angle = angle + SinCos{step * (1 - step2 * (1.0 / 6)), 1 - step2 * (0.5 - step2 * (1.0 / 24))};
  }
  return angle;
}

// For a latitude that is not negative.
SinCos MollweideAngle(double lat) {
  constexpr double kNearEquator = 0.2;
  if (lat < kNearEquator) {
    const double sinLat = std::sin(lat);
    return PolishMollweideAngle(kPi / 4 * sinLat, sinLat);
  }
  // With u = pi - 2 theta the equation is u - sin u = pi (1 - sin lat) = w³ / 6, and u / w is a
  // series in w². That is exact near the pole, where iterations would lose their digits.
  constexpr std::array kSeries = {1.0,
                                  1.0 / 60,
                                  1.0 / 1400,
                                  1.0 / 25200,
                                  43.0 / 17248000,
                                  1213.0 / 7207200000,
                                  151439.0 / 12713500800000};
  constexpr double kExactBelow = 0.3;
  const double belowOne = 2 * Square(std::sin((kHalfPi - lat) / 2));
  const double w = std::cbrt(6 * kPi * belowOne);
  const double rest = w * Polynomial(kSeries, w * w) / 2;
  if (w < kExactBelow) return {std::cos(rest), std::sin(rest)};
  return PolishMollweideAngle(kHalfPi - rest, 1 - belowOne);
}

using Mollweide = Pseudocylinder<MollweideParallels>;
constexpr double kMollweideMargin = 2.2e-12;

}  // namespace

double SinusoidalParallels::Scale(double lat) const {
  if (IsPole(lat)) return 0;
  return std::cos(lat) * (IsSphere(m_e2) ? m_a : kx_radius_prime_vertical(m_a, m_e2, lat));
}

Parallel MollweideParallels::AtLatitude(double lat) const {
  const SinCos theta = MollweideAngle(IsPole(lat) ? kHalfPi : std::fabs(lat));
  return {lat, SignOf(lat) * m_top * theta.sin, m_top / kHalfPi * theta.cos};
}

Parallel MollweideParallels::AtY(double y) const {
  const double sine = std::clamp(SnapToOne(y / m_top), -1.0, 1.0);
  const double cosine = Cosine(sine);
  return {ClampedAsin((std::asin(sine) + sine * cosine) / kHalfPi), y, m_top / kHalfPi * cosine};
}

extern constexpr ProjectionMethod kSinusoidalMethod =
    PointedWorldMethod<Pseudocylinder<SinusoidalParallels>>();
extern constexpr ProjectionMethod kMollweideMethod =
    PointedWorldMethod<Mollweide, MeridianParameters, PointedWorld<kMollweideMargin>>();
extern constexpr ProjectionMethod kMollweideAuxiliarySphereMethod =
    PointedWorldMethod<OnAuxiliarySphere<Mollweide>, AuxiliaryParameters,
                       PointedWorld<kMollweideMargin>>();

}  // namespace tabrinx
