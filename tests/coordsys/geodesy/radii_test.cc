// Angles and the lengths of an ellipsoid, against GeographicLib where it has the same quantity.

#include "coordsys/geodesy/radii.h"

#include <gtest/gtest.h>

#include <GeographicLib/Ellipsoid.hpp>
#include <GeographicLib/Geocentric.hpp>

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

constexpr double kAxis = 6378137;
constexpr double kEarthFlattening = 1 / 298.257223563;

TEST(Angles, AreReducedToOneTurn) {
  // Both ends of the range are kept: an angle that lands on a half turn keeps the sign it came
  // with.
  EXPECT_EQ(kx_angle_normalize(3 * kPi), kPi);
  EXPECT_EQ(kx_angle_normalize(-3 * kPi), -kPi);
  EXPECT_EQ(kx_angle_normalize(7), 0.7168146928204138);
  EXPECT_EQ(kx_angle_normalize(-4), kTwoPi - 4);
  EXPECT_TRUE(std::isnan(kx_angle_normalize(INFINITY)));
  // Picks the turn that lies closest to the second argument: -3 + 2 pi = 3.283 is beside 3.
  EXPECT_EQ(kx_angle_normalize_near(-3, 3), 3.2831853071795862);

  double lon = 0.5;
  double lat = -2;
  // A latitude of -2 is past the south pole. It folds back to -(pi - 2) = -1.1416, and the
  // longitude moves to the opposite meridian.
  kx_lonlat_normalize(&lon, &lat);
  EXPECT_DOUBLE_EQ(lon, 0.5 - kPi);
  EXPECT_DOUBLE_EQ(lat, 2 - kPi);
}

TEST(Angles, TrigonometryIsExactAtTheQuarterTurns) {
  EXPECT_EQ(kx_cos_exact(5 * kHalfPi), 0);
  // The cosine snaps to zero within a tolerance that lies between 1e-15 and the 1e-14 of the next
  // line.
  EXPECT_EQ(kx_cos_exact(kHalfPi + 1e-15), 0);
  EXPECT_LT(kx_cos_exact(kHalfPi + 1e-14), 0);
  EXPECT_EQ(kx_sin_exact(-kHalfPi), -1);
  // The comparison with 0 below would also accept -0.0, so the sign is checked separately.
  EXPECT_FALSE(std::signbit(kx_sin_exact(-kPi)));
  EXPECT_EQ(kx_sin_exact(-kPi), 0);
  EXPECT_DOUBLE_EQ(kx_sin_exact(-kPi / 6), -0.5);
  EXPECT_EQ(kx_tan_tol(-kHalfPi, KX_TOLERANCE), -INFINITY);
  EXPECT_EQ(kx_tan_tol(3 * kPi / 4, KX_TOLERANCE), -1);
  EXPECT_EQ(kx_atan2(-0.0, 0), 0);
  // The arguments are x and then y, the reverse of std::atan2.
  EXPECT_EQ(kx_atan2(0, 1), kHalfPi);
  EXPECT_EQ(kx_hypot(-3, 4), 5);
  // Squaring 1e300 directly would overflow.
  EXPECT_EQ(kx_hypot(1e300, 1e300), 1.4142135623730952e300);
}

TEST(Angles, MercatorTermFollowsThePoleFlags) {
  EXPECT_DOUBLE_EQ(kx_tan_quarter_plus(0.6, true, true), std::tan(kPi / 4 + 0.3));
  EXPECT_DOUBLE_EQ(kx_tan_quarter_minus(0.6, true, true), std::tan(kPi / 4 - 0.3));
  // The first flag asks for the exact value at the north pole, the second at the south pole. Where
  // the flag of a pole is off, the tangent comes out large but finite.
  EXPECT_EQ(kx_tan_quarter_plus(kHalfPi, true, false), INFINITY);
  EXPECT_EQ(kx_tan_quarter_plus(kHalfPi, false, true), 3.266247870639074e16);
  EXPECT_EQ(kx_tan_quarter_plus(-kHalfPi, false, true), 0);
  EXPECT_EQ(kx_tan_quarter_minus(-kHalfPi, true, false), 3.266247870639074e16);
}

TEST(Radii, AgreeWithTheReference) {
  // 1/290 and 1/289.9 lie on either side of the change from series to integrals.
  for (const double f : {0.0, 1e-12, kEarthFlattening, 1 / 290.1, 1 / 289.9, 0.1, 0.9}) {
    SCOPED_TRACE(f);
    const GeographicLib::Ellipsoid reference(kAxis, f);
    const double e2 = f * (2 - f);
    EXPECT_NEAR(kx_quarter_meridian(kAxis, e2), reference.QuarterMeridian(), 1e-7);
    EXPECT_NEAR(kx_radius_rectifying(kAxis, e2) * kHalfPi, reference.QuarterMeridian(), 1e-7);
    EXPECT_NEAR(kx_radius_authalic(kAxis, e2), std::sqrt(reference.Area() / (4 * kPi)), 1e-7);
    // 7.5 is exact in binary, so the loop lands on both poles and on the equator.
    for (double degrees = -90; degrees <= 90; degrees += 7.5) {
      const double lat = degrees * kRadiansPerDegree;
      EXPECT_NEAR(kx_meridian_arc(kAxis, e2, lat), reference.MeridianDistance(degrees), 1e-7);
      EXPECT_NEAR(kx_radius_meridian(kAxis, e2, lat), reference.MeridionalCurvatureRadius(degrees),
                  1e-5);
      EXPECT_NEAR(kx_radius_prime_vertical(kAxis, e2, lat),
                  reference.TransverseCurvatureRadius(degrees), 1e-5);
    }
    // Past the pole the arc keeps growing: up to 2.0 it is the whole half meridian less the arc up
    // to pi - 2.0.
    EXPECT_NEAR(kx_meridian_arc(kAxis, e2, 2.0),
                2 * reference.QuarterMeridian() - kx_meridian_arc(kAxis, e2, kPi - 2.0), 1e-6);
  }
}

TEST(Radii, ReturnForDegenerateEllipsoids) {
  // With e2 = 1 the ellipse collapses to a segment, and its quarter is the semimajor axis itself.
  EXPECT_EQ(kx_quarter_meridian(kAxis, 1), kAxis);
  EXPECT_TRUE(std::isnan(kx_quarter_meridian(kAxis, 1.5)));
  EXPECT_TRUE(std::isnan(kx_meridian_arc(kAxis, NAN, 1)));
  EXPECT_TRUE(std::isnan(kx_meridian_arc(kAxis, 0.5, INFINITY)));
}

TEST(Geocentric, AgreesWithTheReferenceAndComesBack) {
  const double e2 = kEarthFlattening * (2 - kEarthFlattening);
  const GeographicLib::Geocentric reference(kAxis, kEarthFlattening);
  for (const double latDegrees : {-90.0, -89.999999, -33.0, 0.0, 1e-9, 45.0, 90.0}) {
    for (const double height : {-1e4, 0.0, 1e7}) {
      double x, y, z, expectedX, expectedY, expectedZ, lat, lon, h;
      kx_geog_to_geocentric(kAxis, e2, latDegrees * kRadiansPerDegree, -2, height, &x, &y, &z);
      reference.Forward(latDegrees, -2 / kRadiansPerDegree, height, expectedX, expectedY,
                        expectedZ);
      EXPECT_LT(std::hypot(x - expectedX, y - expectedY, z - expectedZ), 1e-8);
      // Starts from the coordinates of the reference, so an error in the forward conversion cannot
      // hide one here.
      kx_geocentric_to_geog(kAxis, e2, expectedX, expectedY, expectedZ, &lat, &lon, &h);
      EXPECT_NEAR(lat, latDegrees * kRadiansPerDegree, 1e-12);
      // At a pole x and y are zero and the longitude is lost, so 0 is expected in place of -2.
      EXPECT_NEAR(lon, std::fabs(latDegrees) == 90 ? 0 : -2, 1e-12);
      EXPECT_NEAR(h, height, 1e-6);
    }
  }
}

}  // namespace
}  // namespace tabrinx
