/*
 * Turns longitude and latitude into plane coordinates and back, with closed formulas on a sphere
 * and a power series in the longitude difference on an ellipsoid. The constructor works out the
 * series' coefficients from the ellipsoid, so a point costs little more than a few polynomials in
 * cos 2lat. The way back starts from Estimate and refines it by Newton's method on Expand, which
 * Forward uses too, so a change to the series there reaches both directions. Forward and Inverse
 * convert between true longitudes and differences from the central meridian; the private functions
 * know just the differences.
 */
#include "coordsys/projections/transverse/gauss_kruger.h"

namespace tabrinx {
namespace {

template <size_t N>
constexpr std::array<double, N> Over(double divisor, const double (&factors)[N]) {
  std::array<double, N> quotients;
  for (size_t i = 0; i < N; ++i) quotients[i] = factors[i] / divisor;
  return quotients;
}

// In the last term of each series the flattening is left out.
constexpr auto kX7 = Over(5040, {-30, -59, 60, 90});
// Factors run from the constant term upwards: with c = cos 2lat this is (-148 + 63c + 840c² +
// 630c³) / 80640, which is 1385 / 80640 on the equator.
constexpr auto kY8 = Over(80640, {-148, 63, 840, 630});

// Horner's scheme carrying the derivative along; N must be at least 2. For factors {1, 2, 3} at x
// = 2 it starts with value 8 and slope 3 and ends with 8 * 2 + 1 = 17 and 3 * 2 + 8 = 14.
template <size_t N>
[[gnu::always_inline]] inline ValueAndSlope PolynomialAndSlope(const std::array<double, N>& factors,
                                                               double x) {
  ValueAndSlope sum = {factors[N - 1] * x + factors[N - 2], factors[N - 1]};
#pragma GCC unroll 8
  // Both new members are computed before the assignment, so the slope is built from the old value,
  // as the product rule needs.
  for (size_t i = N - 2; i > 0; --i)
    sum = {sum.value * x + factors[i - 1], sum.slope * x + sum.value};
  return sum;
}

}  // namespace

// Members are initialised in the order of the header, so m_radius must stay declared before m_arc,
// and m_arc before m_originArc.
GaussKruger::GaussKruger(const MapParameters& p)
    : m_meridian(p),
      m_e2(p.e2),
      m_secondE2(p.e2 / (1 - p.e2)),
      m_radius(p.a * p[KX_SLOT_SCALE_FACTOR]),
      m_arc(m_radius, p.e2),
      m_originArc(m_arc.Of(p[KX_SLOT_LATITUDE_OF_ORIGIN])) {
  // A polynomial in the second eccentricity squared.
  const auto of = [this](auto... factors) {
    return Polynomial(std::array{static_cast<double>(factors)...}, m_secondE2);
  };
  // Each `of` is the factor of one power of cos 2lat, constant first. With e the second
  // eccentricity squared, X3 = (e + (4 + 2e) c + e c²) / 24, which without flattening is c / 6.
  m_x3 = Over(24, {of(0, 1), of(4, 2), of(0, 1)});
  m_x5 = Over(1920, {of(-48, -88, -51, -10), of(32, -32, -76, -26), of(96, 200, 78, -4),
                     of(0, 144, 180, 44), of(0, 0, 77, 46), of(0, 0, 0, 14)});
  m_y4 = Over(192, {of(8, 9, 2), of(12, 18, 6), of(0, 9, 6), of(0, 0, 2)});
  m_y6 = Over(23040, {of(16, -120, -235, -138, -26), of(480, 960, 420, -90, -60),
                      of(480, 2280, 2670, 1020, 90), of(0, 1200, 3140, 2220, 440),
                      of(0, 0, 1125, 1710, 570), of(0, 0, 0, 462, 324), of(0, 0, 0, 0, 70)});
}

XY GaussKruger::ForwardOnSphere(LonLat point) const {
  constexpr double kAlmostOne = 1 - KX_TOLERANCE;
  const SinCos lon = SinCos::Of(point.lon);
  const SinCos lat = SinCos::Of(point.lat);
  double across = lat.cos * lon.sin;
  // At exactly 1 or -1 atanh is infinite, so such a point is moved just inside and gets a large
  // but finite x.
  if (kx_double_eq(std::fabs(across), 1)) across = SignOf(across) * kAlmostOne;
  // Beyond 90 degrees from the central meridian lon.cos is negative and atan2 runs on past the
  // pole: latitude 60 at a difference of 180 lands at 120 degrees of arc.
  return {m_radius * std::atanh(across),
          m_radius * std::atan2(lat.sin, lat.cos * lon.cos) - m_originArc};
}

LonLat GaussKruger::InverseOnSphere(XY point) const {
  const SinCos along = SinCos::Of((point.y + m_originArc) / m_radius);
  const double across = std::sinh(point.x / m_radius);
  // The vector (across, along.cos, along.sin) has the length cosh(x / R), not 1, but atan2 needs
  // just the ratios.
  return {std::atan2(across, along.cos), std::atan2(along.sin, std::hypot(across, along.cos))};
}

// Inlined, so that the forward function does not pay for the derivatives.
[[gnu::always_inline]] inline GaussKruger::Expansion GaussKruger::Expand(LonLat point) const {
  const auto [sine, cosine] = SinCos::Of(point.lat);
  // The product form of cos 2lat keeps its digits near 45 degrees, where the difference of the
  // squares would cancel.
  const SinCos twice = {2 * sine * cosine, (cosine - sine) * (cosine + sine)};
  const double overW2 = 1 / (1 - m_e2 * sine * sine);
  const double normal = m_radius * std::sqrt(overW2);
  const double l = point.lon;
  const double l2 = l * l;

  const ValueAndSlope x3 = PolynomialAndSlope(m_x3, twice.cos);
  const ValueAndSlope x5 = PolynomialAndSlope(m_x5, twice.cos);
  const ValueAndSlope x7 = PolynomialAndSlope(kX7, twice.cos);
  const ValueAndSlope y4 = PolynomialAndSlope(m_y4, twice.cos);
  const ValueAndSlope y6 = PolynomialAndSlope(m_y6, twice.cos);
  const ValueAndSlope y8 = PolynomialAndSlope(kY8, twice.cos);
  const auto inL2 = [l2](double a, double b, double c) { return l2 * (a + l2 * (b + l2 * c)); };
  const double xSum = 1 + inL2(x3.value, x5.value, x7.value);
  const double ySum = 0.25 + inL2(y4.value, y6.value, y8.value);
  // The polynomials are in cos 2lat, whose derivative by latitude is -2 sin 2lat.
  const double xSumByLat = -2 * twice.sin * inL2(x3.slope, x5.slope, x7.slope);
  const double ySumByLat = -2 * twice.sin * inL2(y4.slope, y6.slope, y8.slope);

  // The derivative of the meridian arc; minus this times the sine is also the derivative of
  // `parallel`, as used in byLat.x.
  const double meridional = normal * (1 - m_e2) * overW2;
  const double parallel = normal * cosine;
  const double bend = normal * twice.sin;
  const double bendByLat = bend * m_e2 * sine * cosine * overW2 + 2 * normal * twice.cos;
  // In byLon each power of l brings down its exponent: 3, 5 and 7 for x, 4, 6 and 8 for y, and l²
  // / 4 becomes 0.5 l.
  return {
      .value = {parallel * l * xSum, m_arc.Of(point.lat, twice) - m_originArc + bend * l2 * ySum},
      .byLon = {parallel * (1 + inL2(3 * x3.value, 5 * x5.value, 7 * x7.value)),
                bend * l * (0.5 + inL2(4 * y4.value, 6 * y6.value, 8 * y8.value))},
      .byLat = {l * (parallel * xSumByLat - meridional * sine * xSum),
                meridional + l2 * (bendByLat * ySum + bend * ySumByLat)},
      .cosLat = cosine,
  };
}

// The series in x about the footpoint, the point of the central meridian with the same northing.
LonLat GaussKruger::Estimate(XY point) const {
  SinCos direction;
  const double foot = m_arc.ToLatitude(point.y + m_originArc, &direction);
  const auto [sine, cosine] = direction;
  const double secant = 1 / cosine;
  const double t2 = Square(sine * secant);
  const double eta2 = m_secondE2 * cosine * cosine;
  // The easting divided by the radius of the prime vertical at the footpoint.
  const double d = point.x / m_radius * std::sqrt(1 - m_e2 * sine * sine);

  // Terms with higher powers of the flattening would not spare the solver a step.
  const std::array latTerms = {
      -1.0 / 2,
      (5 + 3 * t2 + (1 - 4 * eta2 - 9 * t2) * eta2) * (1.0 / 24),
      (61 + (90 + 45 * t2) * t2 + (46 - (252 + 90 * t2) * t2) * eta2) * (-1.0 / 720),
      (1385 + (3633 + (4095 + 1575 * t2) * t2) * t2) * (1.0 / 40320),
  };
  const std::array lonTerms = {
      1.0,
      (1 + 2 * t2 + eta2) * (-1.0 / 6),
      (5 + (28 + 24 * t2) * t2 + (6 + 8 * t2) * eta2) * (1.0 / 120),
      (61 + (662 + (1320 + 720 * t2) * t2) * t2) * (-1.0 / 5040),
  };
  return {d * secant * Polynomial(lonTerms, d * d),
          foot + (1 + eta2) * sine * secant * d * d * Polynomial(latTerms, d * d)};
}

// Newton's method in both unknowns. Within a zone the first step is the last.
LonLat GaussKruger::InverseOnEllipsoid(XY point) const {
  constexpr int kMaxSteps = 30;
  // Caps a step so that a poor estimate cannot throw the search far outside the series' range; a
  // step of 4.2 degrees would be halved.
  constexpr double kLongestStep = 2.1 * kRadiansPerDegree;
  constexpr double kLastStep = 1e-8;  // leaves an error of the order of its square
  constexpr double kRounding = 1e-15;
  constexpr double kPoleRadius = 1e-13;

  const double arc = point.y + m_originArc;
  const double nearPole = kPoleRadius * std::fabs(m_radius);
  // At a pole both derivatives by longitude vanish and the determinant with them, so the poles are
  // answered here, with longitude 0. Dividing by m_radius keeps the hemisphere right under a
  // negative scale factor.
  if (std::fabs(point.x) <= nearPole &&
      std::fabs(std::fabs(arc) - std::fabs(m_arc.quarter())) <= nearPole) {
    return {0, std::copysign(kHalfPi, arc / m_radius)};
  }

  LonLat place = Estimate(point);
  for (int i = 0; i < kMaxSteps; ++i) {
    const Expansion at = Expand(place);
    const XY miss = {point.x - at.value.x, point.y - at.value.y};
    // Cramer's rule for the two linear equations that make the expansion meet the point.
    const double overDeterminant = 1 / (at.byLon.x * at.byLat.y - at.byLat.x * at.byLon.y);
    const LonLat step = {(miss.x * at.byLat.y - miss.y * at.byLat.x) * overDeterminant,
                         (miss.y * at.byLon.x - miss.x * at.byLon.y) * overDeterminant};
    // Beside a pole the rounding of the point alone moves the longitude by more than a last step.
    if (std::fabs(step.lat) < kLastStep &&
        (std::fabs(step.lon) < kLastStep || std::fabs(step.lon * at.cosLat) < kRounding)) {
      place = {place.lon + step.lon, place.lat + step.lat};
      // A solution that has run over a pole is no latitude and counts as a failure.
      return std::fabs(place.lat) <= kHalfPi ? place : kNoLonLat;
    }
    const double length = std::hypot(step.lon, step.lat);
    // A vanishing determinant makes the step infinite or NaN; the point then has no inverse, as
    // when the steps run out.
    if (!std::isfinite(length)) break;
    const double share = std::min(1.0, kLongestStep / length);
    place = {place.lon + share * step.lon, place.lat + share * step.lat};
  }
  return kNoLonLat;
}

XY GaussKruger::Forward(LonLat point) const {
  point.lon = m_meridian.DifferenceTo(point.lon);
  if (IsPole(point.lat)) point.lat = SignOf(point.lat) * kAlmostPole;
  return IsSphere(m_e2) ? ForwardOnSphere(point) : Expand(point).value;
}

LonLat GaussKruger::Inverse(XY point) const {
  const LonLat place = IsSphere(m_e2) ? InverseOnSphere(point) : InverseOnEllipsoid(point);
  return {m_meridian.LongitudeAt(place.lon), place.lat};
}

extern constexpr ProjectionMethod kGaussKrugerMethod =
    MethodOf<GaussKruger, TransverseMercatorParameters>({
        .horizon_gcs = kx_gauss_kruger_horizon_gcs,
        .horizon_pcs = kx_gauss_kruger_horizon_pcs,
        .properties = PropertiesBy<GaussKrugerFlags>,
        .extent = kx_gauss_kruger_extent,
    });

}  // namespace tabrinx
