/*
 * Tests the projections of the transverse family, first by the shared suite and then against
 * outside values. GeographicLib serves as the yardstick for the transverse Mercator maps, and
 * worked examples and closed formulas on a unit sphere for Cassini. Further tests pin down where
 * each map ends: which points it refuses, which places its horizons exclude and what its flags
 * say.
 */
#include <GeographicLib/TransverseMercator.hpp>
#include <GeographicLib/TransverseMercatorExact.hpp>

#include "coordsys/geodesy.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

ParameterValues Zone(double meridian, double scale = 1, double origin = 0) {
  return {{"Central_Meridian", meridian}, {"Scale_Factor", scale}, {"Latitude_Of_Origin", origin}};
}

// Each area is centred on the central meridian of its row, as -38 to 20 is on -9. None reaches
// from -180 to 180, so the rim test returns at once for all of them.
const ProjectionCase kCases[] = {
    // Towards the poles the outline is narrower than the valid region.
    {.projection = "Transverse_Mercator",
     .parameters = Zone(15, 0.9996, 49),
     .area = {-30, -90, 60, 90},
     .outlineSlack = -1,
     .extentSlack = -1},
    {.projection = "Gauss_Kruger", .parameters = Zone(-9, 1, -90), .area = {-38, -90, 20, 90}},
    {.projection = "Transverse_Mercator_Complex",
     .parameters = Zone(20, 0.9996, 90),
     .area = {-60, -89, 100, 89},
     .tolerance = 1e-5},
    {.projection = "Cassini",
     .parameters = Zone(10, 2, 52),
     .area = {9, -90, 11, 90},
     .tolerance = 1e-3},
};
INSTANTIATE_PROJECTION_SUITE(Transverse, kCases);

// The greatest distance from the true map in either direction, in metres.
double WorstMiss(const char* projection, Figure figure, double halfWidth) {
  // With the meridian at 177, places up to 6 degrees east run to longitude 183, so the comparison
  // also covers the step across 180.
  const TestMap map(projection, Zone(177, 0.9996), figure);
  // An inverse flattening of 0 stands for a sphere and must not be divided by.
  const double flattening = figure.inverseFlattening == 0 ? 0 : 1 / figure.inverseFlattening;
  const GeographicLib::TransverseMercator yardstick(figure.axis, flattening, 0.9996);
  RandomPlaces random;
  double worst = 0;
  for (int i = 0; i < 3000; ++i) {
    const Pair place = {177 + random.Uniform(-halfWidth, halfWidth), random.Uniform(-90, 90)};
    Pair expected;
    yardstick.Forward(177, place.y, place.x, expected.x, expected.y);
    const Pair point = map.Forward(place);
    // The inverse starts from the yardstick's point, not from our own forward result, so that
    // errors of the two directions cannot cancel out.
    const Pair back = map.Inverse(expected);
    // Infinity fails any limit, so a single refused point is enough to fail the test.
    if (IsNowhere(point) || IsNowhere(back)) return INFINITY;
    worst =
        std::max({worst, std::hypot(point.x - expected.x, point.y - expected.y),
                  PointGap(Radians(back.x), Radians(back.y), Radians(place.x), Radians(place.y))});
  }
  return worst;
}

TEST(GaussKruger, AgreesWithGeographicLib) {
  // The limit loosens with the width, from 1e-5 metres within 3 degrees to 1e-3 within 6. The
  // sphere is held to 1e-3 over the whole globe.
  EXPECT_LT(WorstMiss("Transverse_Mercator", kWgs84, 6), 1e-3);
  EXPECT_LT(WorstMiss("Transverse_Mercator", kWgs84, 3), 1e-5);
  EXPECT_LT(WorstMiss("Gauss_Kruger", {kAxis, 150}, 3), 2e-5);
  EXPECT_LT(WorstMiss("Gauss_Kruger", kSphere, 180), 1e-3);
}

TEST(GaussKruger, PlacesOriginPolesAndTheCutOfTheSphere) {
  for (const Figure figure : {kSphere, kWgs84}) {
    EXPECT_TRUE(IsNear(TestMap("Gauss_Kruger", Zone(15, 0.9996, 49), figure).Forward({15, 49}),
                       {0, 0}, 1e-8));
  }
  // Seen from an origin on the equator the south pole lies one quarter meridian down, and x is 0
  // there even for a place 40 degrees off the central meridian.
  const Pair pole = {0, -kx_quarter_meridian(kAxis, kWgs84E2)};
  EXPECT_TRUE(IsNear(TestMap("Gauss_Kruger", Zone(0)).Forward({40, -90}), pole, 1e-6));

  const TestMap sphere("Gauss_Kruger", Zone(0), kUnitSphere);
  // On the equator 90 degrees from the meridian the true x is infinite. The map stops at the value
  // just short of it, about -16.98 on the unit sphere.
  EXPECT_NEAR(sphere.Forward({-90, 0}).x, -std::atanh(1 - 0x1p-48), 1e-12);
  // Beyond 90 degrees the map is cut along the equator. The equator itself belongs to the northern
  // side at y = pi, and a hair to the south gives -pi.
  EXPECT_NEAR(sphere.Forward({180, 0}).y, kPi, 1e-12);
  EXPECT_NEAR(sphere.Forward({180, -1e-12}).y, -kPi, 1e-12);
}

TEST(GaussKruger, InverseRefusesWhatTheSeriesCannotReach) {
  const TestMap map("Gauss_Kruger", Zone(0));
  const double pole = kx_quarter_meridian(kAxis, kWgs84E2);
  // A point beside and above the pole, one a metre past it on the meridian, and one much too far
  // east.
  for (const Pair point : {Pair{1e5, pole + 12e3}, Pair{0, pole + 1}, Pair{4e7, 5e6}}) {
    EXPECT_TRUE(IsNowhere(map.Inverse(point))) << point;
  }
}

TEST(GaussKruger, DescribesItsMap) {
  const TestMap ellipsoid("Gauss_Kruger", Zone(170));
  EXPECT_EQ(ellipsoid.Properties().flags, 0x1855 | KX_PROPERTY_HAS_EXTENT);
  EXPECT_EQ(ellipsoid.Outline()->npoints, 1681);
  // Longitude -146 is 44 degrees east of 170 and -144 is 46, so the edge of the region lies
  // between them, on the far side of 180.
  EXPECT_EQ(kx_horizon_locate(ellipsoid.get(), nullptr, KX_MODE_GEOGRAPHIC, -146, 0), KX_INSIDE);
  EXPECT_EQ(kx_horizon_locate(ellipsoid.get(), nullptr, KX_MODE_GEOGRAPHIC, -144, 0), KX_OUTSIDE);

  for (const double meridian : {0, 100, -20}) {
    const TestMap sphere("Gauss_Kruger", Zone(meridian), kSphere);
    EXPECT_EQ(sphere.Properties().flags, 0x1666 | KX_PROPERTY_HAS_EXTENT);
    const OwnedHorizon region = sphere.Region();
    EXPECT_EQ(region->npoints, 2883);
    const auto locate = [&](double lon, double lat) {
      return kx_horizon_locate(sphere.get(), region.get(), KX_MODE_GEOGRAPHIC, meridian + lon, lat);
    };
    for (const double side : {-1, 1}) {
      // A patch around the point 90 degrees out on the equator is left out, and from there on a
      // thin strip along the equator. The strip is wider than 1e-6 degrees to a side but narrower
      // than 1e-4.
      EXPECT_EQ(locate(side * 89.5, 0.5), KX_OUTSIDE);
      EXPECT_EQ(locate(side * 88.9, 0), KX_INSIDE);
      EXPECT_EQ(locate(side * 150, 1e-6), KX_OUTSIDE);
      EXPECT_EQ(locate(side * 150, 1e-4), KX_INSIDE);
    }
  }
}

TEST(TransverseMercatorComplex, AgreesWithGeographicLibFarFromTheMeridian) {
  const TestMap map("Transverse_Mercator_Complex", Zone(0, 0.9996));
  const GeographicLib::TransverseMercatorExact yardstick(kAxis, kWgs84Flattening, 0.9996);
  for (const double lon : {0.0, 0.5, -20.0, 45.0, -70.0, 80.0}) {
    for (const double lat : {0.0, 0.1, -3.0, 30.0, -75.0, 89.0, 89.995}) {
      Pair point;
      yardstick.Forward(0, lat, lon, point.x, point.y);
      EXPECT_TRUE(IsNear(map.Forward({lon, lat}), point, 1e-4));
      const Pair back = map.Inverse(point);
      EXPECT_LT(PointGap(Radians(back.x), Radians(back.y), Radians(lon), Radians(lat)), 1e-4)
          << back;
    }
  }
  // This map ends before 120 degrees from its meridian, and y = 1.1e7 lies past the pole.
  EXPECT_TRUE(IsNowhere(map.Forward({120, 40})));
  EXPECT_TRUE(IsNowhere(map.Inverse({1e5, 1.1e7})));
  EXPECT_EQ(map.Outline()->npoints, 6761);
  EXPECT_EQ(map.Properties().flags, 0x1000 | KX_PROPERTY_HAS_EXTENT);
  EXPECT_TRUE(IsNear(TestMap("Transverse_Mercator_Complex", Zone(5, 1, 90)).Forward({5, 90}),
                     {0, 0}, 1e-8));
}

TEST(Cassini, PlacesKnownPoints) {
  // The worked examples of Snyder's Working Manual.
  EXPECT_TRUE(IsNear(TestMap("Cassini", Zone(-75, 1, -20), kUnitSphere).Forward({-90, 25}),
                     {-0.2367759, 0.7988243}, 1e-7));
  const TestMap ellipsoid("Cassini", Zone(-75, 1, 40), kClarke1866);
  EXPECT_TRUE(IsNear(ellipsoid.Forward({-73, 43}), {163071.1, 335127.6}, 0.1));
  EXPECT_EQ(ellipsoid.Outline()->npoints, 3601);
  EXPECT_EQ(ellipsoid.Properties().flags, 0x1255 | KX_PROPERTY_HAS_EXTENT);

  const TestMap sphere("Cassini", Zone(10, 2, 30), kUnitSphere);
  // The place is 90 degrees from the meridian, so x is pi / 2 times the scale of 2. Its y is the
  // way from latitude 30 down to the equator, pi / 6, also doubled.
  EXPECT_TRUE(IsNear(sphere.Forward({100, 0}), {kPi, -kPi / 3}, 1e-14));
  // At the edge of the map any y stands for the same place, 90 degrees west of the meridian on the
  // equator. An x that rounding has pushed just past -pi must still be taken.
  EXPECT_TRUE(IsNear(sphere.Inverse({-kPi - 4e-15, 1}), {-80, 0}, 1e-13));
  // This place is 160 degrees from the meridian, so it tests the way back from beyond the pole.
  EXPECT_TRUE(IsNear(sphere.Inverse(sphere.Forward({-150, -40})), {-150, -40}, 1e-12));
  // On the equator 140 degrees from the meridian is outside, while 80 degrees is inside.
  EXPECT_EQ(kx_horizon_locate(sphere.get(), nullptr, KX_MODE_GEOGRAPHIC, 150, 0), KX_OUTSIDE);
  EXPECT_EQ(kx_horizon_locate(sphere.get(), nullptr, KX_MODE_GEOGRAPHIC, 90, 0), KX_INSIDE);
}

}  // namespace
}  // namespace tabrinx
