/*
 * Holds the geodesy mathematics against something computed independently: GeographicLib, a
 * quadrature, an identity or a value worked out by hand. A table of function pointers carries the
 * auxiliary latitudes, so that one loop body serves the different kinds and a null pointer marks
 * what a kind lacks. Random input covers the smooth ranges, while tables of found and expected
 * values cover singularities, branch cuts and degenerate input.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <GeographicLib/Ellipsoid.hpp>
#include <GeographicLib/EllipticFunction.hpp>
#include <algorithm>
#include <complex>
#include <span>

#include "coordsys/geodesy.h"
#include "tests/coordsys/geodesy/fixtures.h"

namespace tabrinx {
namespace {

using GeographicLib::Ellipsoid;
using GeographicLib::EllipticFunction;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsNan;
using testing::Pointwise;

// One row per latitude. The reference works in degrees, the other functions in radians, and a null
// reference sends the comparison to RectifyingInLongDouble. The last three pointers are set
// together or left null together.
struct Auxiliary {
  const char* name;
  double (*forward)(double, double);
  double (*inverse)(double, double);
  double (Ellipsoid::*reference)(double) const;
  void (*fill)(double, double*, int) = nullptr;
  double (*forwardByRecord)(double, double, const double*) = nullptr;
  double (*inverseByRecord)(double, double, const double*) = nullptr;
};

// Kinds with coefficient records must stay the first three rows: the record test takes just that
// many and would call a null pointer in a later one.
const Auxiliary kAuxiliaries[] = {
    {"conformal", kx_lat_geodetic_to_conformal, kx_lat_conformal_to_geodetic,
     &Ellipsoid::ConformalLatitude, kx_lat_conformal_coef, kx_lat_geodetic_to_conformal_coef,
     kx_lat_conformal_to_geodetic_coef},
    {"authalic", kx_lat_geodetic_to_authalic, kx_lat_authalic_to_geodetic,
     &Ellipsoid::AuthalicLatitude, kx_lat_authalic_coef, kx_lat_geodetic_to_authalic_coef,
     kx_lat_authalic_to_geodetic_coef},
    {"rectifying", kx_lat_geodetic_to_rectifying, kx_lat_rectifying_to_geodetic, nullptr,
     kx_lat_rectifying_coef, kx_lat_geodetic_to_rectifying_coef,
     kx_lat_rectifying_to_geodetic_coef},
    {"reduced", kx_lat_geodetic_to_reduced, kx_lat_reduced_to_geodetic,
     &Ellipsoid::ParametricLatitude},
    {"geocentric", kx_lat_geodetic_to_geocentric, kx_lat_geocentric_to_geodetic,
     &Ellipsoid::GeocentricLatitude},
};

// GeographicLib's rectifying latitude is itself off by more than 1e-15 beside the poles.
double RectifyingInLongDouble(long double e2, long double lat) {
  const long double e = std::sqrt(e2), sine = std::sin(lat);
  // The meridian arc from the equator for a semimajor axis of 1. std::ellint_2 takes the modulus
  // e, not its square. The subtracted term vanishes at the pole, so dividing by the complete
  // integral there gives 1 and the result is pi / 2.
  const long double arc =
      std::ellint_2(e, lat) - e2 * sine * std::cos(lat) / std::sqrt(1 - e2 * sine * sine);
  return arc / std::comp_ellint_2(e) * std::numbers::pi_v<long double> / 2;
}

// Each direction is compared by itself: the inverse is given the expected value and not the output
// of forward, so errors in the two cannot cancel.
TEST(AuxiliaryLatitudes, AgreeWithTheReferenceBothWays) {
  // Beyond e2 = 0.85, a flattening of 0.61, an unguarded Newton iteration diverges.
  const std::pair<double, double> figures[] = {{kWgs84Flattening, 1e-15},
                                               {1 / 290.01, 1e-15},
                                               {1 / 289.0, 3e-15},
                                               {0.1, 4e-15},
                                               {0.7, 5e-14},
                                               {0.95, 2e-12}};
  RandomPlaces random;
  for (const auto& [flattening, tolerance] : figures) {
    const Ellipsoid reference(1, flattening);
    const double e2 = E2Of(flattening);
    for (const Auxiliary& kind : kAuxiliaries) {
      for (int i = 0; i < 2000; ++i) {
        const double lat = i % 2 ? random.Uniform(-kHalfPi, kHalfPi) : random.HardPair(0).lat1;
        // The skipped strip widens as the ellipsoid flattens: a flattening of 0.95 makes e2 0.9975
        // and the strip 4e-12 wide, against about 1e-14 for the earth.
        if (std::fabs(lat) > kHalfPi - 1e-14 / (1 - e2)) continue;  // counts as the pole
        const double expected = kind.reference ? Radians((reference.*kind.reference)(Degrees(lat)))
                                               : RectifyingInLongDouble(e2, lat);
        ASSERT_NEAR(kind.forward(e2, lat), expected, tolerance)
            << kind.name << " " << lat << " " << flattening;
        ASSERT_NEAR(kind.inverse(e2, expected), lat, tolerance)
            << kind.name << " " << lat << " " << flattening;
      }
    }
  }
}

TEST(AuxiliaryLatitudes, RecordsGiveTheSameBitsAndHoldOnlyWhatWasAsked) {
  for (const Auxiliary& kind : std::span(kAuxiliaries).first(3)) {
    // On a sphere the latitude comes back unchanged and no record is needed, so null is accepted.
    EXPECT_EQ(kind.forwardByRecord(0, 0.7, nullptr), 0.7);
    for (const double e2 : {kWgs84E2, 0.1}) {
      kx_auxlat_coef all, inverseOnly;
      // The 7 marks entries that fill leaves alone. Entry 0 must keep it when just the inverse is
      // asked for, and entry 14 keeps it for WGS 84 but not for e2 = 0.1.
      std::ranges::fill(inverseOnly, 7);
      kind.fill(e2, all, KX_AUXLAT_ALL);
      kind.fill(e2, inverseOnly, KX_AUXLAT_INVERSE);
      EXPECT_EQ(kind.forwardByRecord(e2, -0.7, all), kind.forward(e2, -0.7));
      EXPECT_EQ(kind.inverseByRecord(e2, -0.7, all), kind.inverse(e2, -0.7));
      EXPECT_EQ(kind.inverseByRecord(e2, -0.7, inverseOnly), kind.inverse(e2, -0.7));
      EXPECT_EQ(inverseOnly[0], 7);
      EXPECT_EQ(inverseOnly[14] == 7, e2 == kWgs84E2);
      EXPECT_EQ(kind.forward(e2, kHalfPi + 1e-15), kHalfPi + 1e-15);
    }
  }
}

TEST(AuxiliaryLatitudes, BeyondThePoleAndWithoutSense) {
  // The reduced latitude folds back over the pole, 2 giving the same as pi - 2 = 1.1416, whereas
  // the rectifying pair carries -5 through and returns it unfolded.
  EXPECT_EQ(kx_lat_geodetic_to_reduced(0.1, 2), kx_lat_geodetic_to_reduced(0.1, kPi - 2));
  EXPECT_NEAR(kx_lat_rectifying_to_geodetic(0.1, kx_lat_geodetic_to_rectifying(0.1, -5)), -5,
              1e-14);
  for (const Auxiliary& kind : kAuxiliaries) {
    for (const double e2 : {kWgs84E2, 0.1, 1 - 1e-15, 1.0, double{NAN}}) {
      for (const double lat : {NAN, INFINITY}) {
        EXPECT_THAT(kind.forward(e2, lat), IsNan()) << kind.name << e2;
        EXPECT_THAT(kind.inverse(e2, lat), IsNan()) << kind.name << e2;
      }
      // Written as a negated comparison so that NaN passes too: the inverse may give up, but must
      // not return a latitude beyond the pole.
      EXPECT_FALSE(std::fabs(kind.inverse(e2, 0.7)) > kHalfPi) << kind.name << e2;
    }
  }
}

TEST(EllipticIntegrals, AgreeWithTheReference) {
  RandomPlaces random;
  for (int i = 0; i < 2000; ++i) {
    const double m = random.Uniform(-2, 0.999);
    const double n = random.Uniform(-2, 0.999);
    const double phi = random.Uniform(-9, 9);
    // The squared modulus comes first here and the characteristic second, while the functions
    // under test that take both want n first.
    const EllipticFunction reference(m, n);
    ASSERT_NEAR(kx_elliptic_k(m) / reference.K(), 1, 1e-14);
    ASSERT_NEAR(kx_elliptic_e(m) / reference.E(), 1, 1e-14);
    ASSERT_NEAR(kx_elliptic_pi(n, m) / reference.Pi(), 1, 1e-14);
    ASSERT_NEAR(kx_elliptic_f_phi(phi, m) / reference.F(phi), 1, 1e-13);
    ASSERT_NEAR(kx_elliptic_e_phi(phi, m) / reference.E(phi), 1, 1e-13);
    ASSERT_NEAR(kx_elliptic_pi_phi(n, phi, m) / reference.Pi(phi), 1, 1e-13);

    // As u is F(phi), its amplitude must give phi back, and epsilon and the third kind taken at u
    // must equal E and Pi at phi.
    const double u = reference.F(phi);
    ASSERT_NEAR(kx_jacobi_am(u, m), phi, 1e-13);
    ASSERT_NEAR(kx_jacobi_dn(u, m), reference.Delta(std::sin(phi), std::cos(phi)), 1e-13);
    ASSERT_NEAR(kx_jacobi_epsilon(u, m), reference.E(phi), 1e-12);
    ASSERT_NEAR(kx_ellint_pi_of_u(n, u, m) / reference.Pi(phi), 1, 1e-11);
  }
  EXPECT_NEAR(kx_ellint_rj(1, 1, 1, 5), EllipticFunction::RJ(1, 1, 1, 5), 1e-15);
  EXPECT_NEAR(kx_ellint_rc(3, 1), EllipticFunction::RC(3, 1), 1e-15);
  EXPECT_NEAR(kx_ellint_rc(0, 1), kHalfPi, 1e-15);
}

// Simpson's rule on the definition.
double ThirdKindByQuadrature(double n, double phi, double m) {
  constexpr int kSteps = 2000;
  double sum = 0;
  for (int i = 0; i <= kSteps; ++i) {
    const double sin2 = std::pow(std::sin(phi * i / kSteps), 2);
    // The weights run 1, 4, 2, 4, ..., 4, 1, which needs an even kSteps.
    sum += (i % kSteps == 0 ? 1 : 2 + i % 2 * 2) / ((1 - n * sin2) * std::sqrt(1 - m * sin2));
  }
  return sum * phi / (3 * kSteps);
}

TEST(EllipticIntegrals, AtAndBeyondTheirSingularities) {
  for (const double n : {0.5, 1.0, 2.0}) {
    for (const double m : {0.5, 1.0, 2.0, 3.0}) {
      // At phi = -0.5 the squared sine stays below 0.23, so even n = 2 and m = 3 keep both factors
      // of the denominator positive and the quadrature usable.
      EXPECT_NEAR(kx_ellint_pi_incomplete(n, -0.5, m), ThirdKindByQuadrature(n, -0.5, m), 1e-12);
    }
  }
  // Some rows follow from identities. For m = 1 the second kind integrates |cos|, so up to 2 it is
  // 1 + (1 - sin 2). For m = 4, cn(u, 4) = dn(2u, 1/4), so half of K(0.25) gives sqrt(1 - 0.25).
  // An m of 1 + 2e-16 has to count as 1 and give infinity, not NaN.
  const std::pair<double, double> cases[] = {
      {kx_ellint_k_complete(1 + 2e-16), INFINITY},
      {kx_ellint_k_complete(1.5), NAN},
      {kx_ellint_k_complete(-INFINITY), NAN},
      {kx_ellint_pi_complete(1, 0.5), INFINITY},
      {kx_ellint_pi_complete(2, 0.5), NAN},
      {kx_ellint_f_incomplete(0.5, 1), std::atanh(std::sin(0.5))},
      {kx_ellint_f_incomplete(-kHalfPi, 1), -INFINITY},
      {kx_ellint_f_incomplete(2, 1), NAN},
      {kx_ellint_f_incomplete(INFINITY, 0.5), NAN},
      {kx_ellint_e_incomplete(2, 1), 2 - std::sin(2)},
      {kx_ellint_pi_incomplete(0.5, -2, 1), -INFINITY},
      {kx_ellint_pi_incomplete(0.5, 1, 2), NAN},
      {kx_ellint_pi_incomplete(1, kHalfPi, 0.5), INFINITY},
      {kx_ellint_pi_incomplete(2, 1, 0.5), NAN},
      {kx_ellint_pi_incomplete(2, kPi + 0.5, 3), kx_ellint_pi_incomplete(2, 0.5, 3)},
      {kx_ellint_pi_incomplete(2, kPi + 0.5, 1), NAN},
      {kx_ellint_pi_incomplete(NAN, 1, 0.5), NAN},
      {kx_jacobi_sn(1, NAN), NAN},
      {kx_jacobi_sn(0.7, 1), std::tanh(0.7)},
      {kx_jacobi_cn(kHalfPi, 0), 0},
      {kx_jacobi_dn(kx_ellint_k_complete(0.9), 0.9), std::sqrt(0.1)},
      {kx_jacobi_cn(kx_ellint_k_complete(0.25) / 2, 4), std::sqrt(0.75)},
  };
  for (const auto& [found, expected] : cases) {
    // The printed offset counts doubles, two to a row.
    EXPECT_THAT(found, testing::NanSensitiveDoubleNear(expected, 1e-14)) << &found - &cases->first;
  }
}

// The functions are analytic: a step along the imaginary axis shows their known derivatives.
TEST(JacobiFunctions, OfAComplexArgument) {
  using Complex = std::complex<double>;
  constexpr double m = 0.3, u = 0.6, v = 0.4, h = 1e-5;
  const auto at = [](auto function, double imaginary) {
    double re, im;
    function(u, imaginary, m, &re, &im);
    return Complex(re, im);
  };
  // The step is imaginary, hence the division by 2ih. The error of the central difference is of
  // order h squared, 1e-10, within the 1e-9 allowed below.
  const auto slope = [&](auto f) { return (at(f, v + h) - at(f, v - h)) / Complex(0, 2 * h); };
  const Complex sn = at(kx_jacobi_sn_complex, v);
  const Complex cn = at(kx_jacobi_cn_complex, v);
  const Complex dn = at(kx_jacobi_dn_complex, v);
  EXPECT_LT(std::abs(sn * sn + cn * cn - 1.0), 1e-15);
  EXPECT_LT(std::abs(dn * dn + m * sn * sn - 1.0), 1e-15);
  EXPECT_LT(std::abs(slope(kx_jacobi_sn_complex) - cn * dn), 1e-9);
  EXPECT_LT(std::abs(slope(kx_jacobi_epsilon_complex) - dn * dn), 1e-9);
}

TEST(RootFinder, InterpolatesAndAlwaysReturns) {
  int calls = 0;
  const auto fixedPoint = [](double x, void* count) {
    ++*static_cast<int*>(count);
    return std::cos(x) - x;
  };
  EXPECT_NEAR(kx_root_brent(&calls, fixedPoint), 0.7390851332151607, 4e-15);
  // Halving an interval of width 1 down to 4e-15 would take about 48 calls, so this limit shows
  // that interpolation does the work.
  EXPECT_LE(calls, 10);
  EXPECT_NEAR(kx_root_brent(nullptr, [](double x, void*) { return x < 1 ? -1.0 : 1.0; }), 1, 2e-14);
  EXPECT_EQ(kx_root_brent(nullptr, [](double x, void*) { return x; }), 0);
  // No change of sign can be found, yet the call must end and return a number, since a NaN result
  // would fail EXPECT_LE.
  EXPECT_LE(kx_root_brent(nullptr, [](double, void*) { return double{NAN}; }), kHalfPi);
}

TEST(ComplexNumbers, TakeThePrincipalValues) {
  const auto of = [](auto function, auto... arguments) {
    std::array<double, 2> z;
    function(arguments..., &z[0], &z[1]);
    return z;
  };
  // Several rows sit on branch cuts or where a plain formula breaks down. The logarithm of
  // negative zero gets the angle 0, where std::log gives pi, and tanh(400 + i) must be 1 although
  // cosh(400), about 2.6e173, overflows when squared.
  const std::pair<std::array<double, 2>, std::array<double, 2>> cases[] = {
      {of(kx_complex_mul, 1, 2, 3, 4), {-5, 10}},
      {of(kx_complex_div, -5, 10, 3, 4), {1, 2}},
      {of(kx_complex_recip, 3, 4), {0.12, -0.16}},
      {of(kx_complex_exp, 0, kHalfPi), {0, 1}},
      {of(kx_complex_log, -0.0, 0), {-INFINITY, 0}},
      {of(kx_complex_sqrt, -4, 0), {0, 2}},
      {of(kx_complex_asin, 2, 0), {kHalfPi, std::acosh(2)}},
      {of(kx_complex_tanh, 400, 1), {1, 0}},
      {of(kx_complex_atanh, 0, 1), {0, kPi / 4}},
      {of(kx_complex_half_log_ratio, 0.3, 0.2), {-0.184994620061011, -0.301874666698718}},
  };
  for (const auto& [found, expected] : cases) {
    EXPECT_THAT(found, Pointwise(DoubleNear(1e-15), expected));
  }
}

TEST(Vectors, PlanesFaceAsAsked) {
  const double origin[] = {0, 0, 0}, x[] = {2, 0, 0}, y[] = {0, 2, 0}, z[] = {0, 0, 2};
  double plane[4];
  // With a last argument of 0 the order of the points decides the side: (x - y) cross (z - y) is
  // (-4, -4, -4). A nonzero one sets the sign of the normal, even where its z component is 0.
  kx_plane_from_points(y, x, z, plane, false, 0);
  EXPECT_THAT(plane, ElementsAre(-4, -4, -4, 8));
  kx_plane_from_points(y, x, z, plane, false, 1);
  EXPECT_THAT(plane, ElementsAre(4, 4, 4, -8));
  kx_plane_from_points(origin, x, y, plane, true, -1);
  EXPECT_THAT(plane, ElementsAre(0, 0, -1, 0));
  kx_plane_from_points(origin, x, z, plane, true, 1);
  EXPECT_THAT(plane, ElementsAre(0, 1, 0, 0));

  double product[] = {2, 0, 0};
  // The output is also the first operand, so both must be read before anything is written. The
  // result (0, 0, 4) makes the product with z 8.
  kx_vec3_cross(product, y, product);
  EXPECT_EQ(kx_vec3_dot(product, z), 8);
  EXPECT_EQ(kx_vec3_dot(nullptr, z), 0);
}

TEST(Vectors, PointsAreLocatedExactly) {
  const struct {
    double x, y;
    int side, code;
    bool inTriangle;
    int inSquare;
  } cases[] = {
      {0.5, 0.5, 1, KX_OFF_LINE, true, KX_INSIDE},      {2, 1, 1, KX_OFF_LINE, false, KX_ON_EDGE},
      {1, -1e-300, -1, KX_OFF_LINE, false, KX_OUTSIDE}, {1, 0, 0, KX_ON_SEGMENT, true, KX_ON_EDGE},
      {0, 0, 0, KX_AT_START, true, KX_ON_VERTEX},       {3, 0, 0, KX_BEYOND_END, false, KX_OUTSIDE},
      {-1, 0, 0, KX_BEHIND_START, false, KX_OUTSIDE},
  };
  // The first corner is repeated at the end, so the same ring can be passed open with 4 points or
  // closed with 5.
  const double square[] = {0, 0, 2, 0, 2, 2, 0, 2, 0, 0};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.x << ", " << c.y);
    int side, code;
    kx_point_orientation(0, 0, 2, 0, c.x, c.y, &side, &code);
    EXPECT_EQ(side, c.side);
    EXPECT_EQ(code, c.code);
    EXPECT_EQ(kx_point_in_triangle(0, 0, 0, 2, 2, 0, c.x, c.y), c.inTriangle);
    // A triangle squashed into a segment holds the points strictly between its ends: the corner
    // (0, 0) belongs to the proper triangle above but not to this one.
    EXPECT_EQ(kx_point_in_triangle(0, 0, 0.5, 0, 2, 0, c.x, c.y), c.code == KX_ON_SEGMENT);
    EXPECT_EQ(kx_point_in_polygon(c.x, c.y, square, 4), c.inSquare);
    EXPECT_EQ(kx_point_in_polygon(c.x, c.y, square, 5), c.inSquare);
  }
}

}  // namespace
}  // namespace tabrinx
