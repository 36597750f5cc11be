/*
 * Tests the projections laid along an oblique line or about a chosen centre: the Hotine and
 * rectified skew maps, Laborde's map and the New Zealand grid. Small helpers build parameter sets
 * that describe a line by a centre and an azimuth or by two points. The sets go through the shared
 * suite, are checked against published coordinates, and are compared with each other where
 * differing descriptions of one line must give one map. Other tests cover where a map is valid,
 * what its flags say and what happens when the parameters fix no line.
 */
#include "coordsys/geodesy.h"
#include "coordsys/geodesy/lines/line_conventions.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

constexpr char kAzimuthCenter[] = "Hotine_Oblique_Mercator_Azimuth_Center";
constexpr char kAzimuthNatural[] = "Hotine_Oblique_Mercator_Azimuth_Natural_Origin";
constexpr char kTwoPointCenter[] = "Hotine_Oblique_Mercator_Two_Point_Center";
constexpr char kTwoPointNatural[] = "Hotine_Oblique_Mercator_Two_Point_Natural_Origin";
constexpr char kSkewCenter[] = "Rectified_Skew_Orthomorphic_Center";
constexpr char kSkewNatural[] = "Rectified_Skew_Orthomorphic_Natural_Origin";
constexpr char kLaborde[] = "Laborde_Oblique_Mercator";
constexpr char kNewZealand[] = "New_Zealand_Map_Grid";

// A figure is the semi-major axis in metres and the inverse flattening, with 0 standing for a
// sphere.
constexpr Figure kInternational = {6378388, 297};
constexpr Figure kEverest = {6377276.345, 300.8017};

// Gives the line by one point and its azimuth there, in degrees. The x of a pair is the longitude.
ParameterValues Through(Pair centre, double azimuth, double scale = 1) {
  return {{"Longitude_Of_Center", centre.x},
          {"Latitude_Of_Center", centre.y},
          {"Azimuth", azimuth},
          {"Scale_Factor", scale}};
}

// The two points fix the line, and the centre is where it meets centreLatitude. A latitude that
// the line does not reach therefore gives no map.
ParameterValues Between(Pair first, Pair second, double centreLatitude, double scale = 1) {
  return {{"Longitude_Of_1st_Point", first.x},    {"Latitude_Of_1st_Point", first.y},
          {"Longitude_Of_2nd_Point", second.x},   {"Latitude_Of_2nd_Point", second.y},
          {"Latitude_Of_Center", centreLatitude}, {"Scale_Factor", scale}};
}

// Works on its own copy, so the caller's set stays as it was; a rotation already in the set is
// replaced.
ParameterValues Turned(double rotation, ParameterValues parameters) {
  parameters["XY_Plane_Rotation"] = rotation;
  return parameters;
}

ParameterValues Origin(Pair origin) {
  return {{"Longitude_Of_Origin", origin.x}, {"Latitude_Of_Origin", origin.y}};
}

// Minutes and seconds are added, so a southern latitude needs its sign in front of the call:
// -Dms(16, 11, 23.28) is -16.1898, while Dms(-16, 11, 23.28) would be -15.8102.
constexpr double Dms(double degrees, double minutes, double seconds) {
  return degrees + minutes / 60 + seconds / 3600;
}

// The Gaussian sphere overlaps itself opposite the natural origin, where no point comes back.
const ProjectionCase kCases[] = {
    {.projection = kAzimuthCenter,
     .parameters = Through({7.4, 47}, 90),
     .area = {-170, -90, 80, 90}},
    {.projection = kAzimuthNatural,
     .parameters = Through({-134, 57}, -36.9, 0.9999),
     .area = {-179, -90, 60, 90}},
    {.projection = kAzimuthCenter, .parameters = Through({0, 0}, 90), .area = {-179, -89, 179, 89}},
    {.projection = kTwoPointCenter,
     .parameters = Between({-122, 47}, {-80, 26}, 40),
     .area = {-179, -90, 100, 90}},
    {.projection = kTwoPointNatural,
     .parameters = Between({10, -20}, {30, 0}, 0, 0.9996),
     .area = {-140, -90, 179, 90}},
    {.projection = kSkewCenter,
     .parameters = Turned(20, Through({30, -40}, 135)),
     .area = {-160, -90, 160, 90}},
    {.projection = kSkewNatural,
     .parameters = Turned(53.13, Through({115, 4}, 53.3)),
     .area = {-60, -90, 179, 90}},
    {.projection = kLaborde,
     .parameters = Through({46.4, -18.9}, 18.9, 0.9995),
     .area = {6, -58, 86, 20}},
    {.projection = kLaborde, .parameters = Through({10, 65}, -50), .area = {-100, 45, 120, 90}},
    {.projection = kNewZealand,
     .parameters = Origin({173, -41}),
     .area = {166, -47, 178, -34},
     .tolerance = 1e-3},
};
// The areas, given as west, south, east and north, stop short of that overlap. The first line runs
// level at latitude 47, so it crosses the equator about 90 degrees to either side of 7.4, near
// -82.6 and 97.4; its area ends at 80, before the second crossing.
INSTANTIATE_PROJECTION_SUITE(Oblique, kCases);

TEST(Oblique, PlacesPublishedPoints) {
  // From EPSG Guidance Note 7-2, Snyder's Working Manual and the Swiss and New Zealand standards.
  const ParameterValues borneo =
      Turned(Dms(53, 7, 48.3685), Through({115, 4}, Dms(53, 18, 56.9537), 0.99984));
  const Pair inBorneo = {Dms(115, 48, 19.8196), Dms(5, 23, 14.1129)};
  // Differs from kEverest in the axis alone, by 22.211 metres. That scales the map by 3.5e-6,
  // which would move the easting of 679245.73 by more than two metres, far beyond the tolerance.
  constexpr Figure kEverest1967 = {6377298.556, 300.8017};
  // The parameter sets hold no false easting or northing, so where the published coordinates
  // include them they are taken off: 2487100.638 - 2510000 leaves -22899.362. For the two skew
  // maps the same subtraction moves the origin of the coordinates from the natural origin to the
  // centre.
  const struct {
    const char* projection;
    ParameterValues parameters;
    Figure figure;
    Pair place;
    Pair point;
    double tolerance;
  } rows[] = {
      {kSkewNatural, borneo, kEverest1967, inBorneo, {679245.73, 596562.78}, 0.01},
      {kSkewCenter,
       borneo,
       kEverest1967,
       inBorneo,
       {679245.73 - 590476.87, 596562.78 - 442857.65},
       0.01},
      {kAzimuthCenter,
       Through({Dms(7, 26, 22.5), Dms(46, 57, 8.66)}, 90),
       {6377397.155, 299.1528128},
       {Dms(8, 29, 11.11127154), Dms(47, 3, 28.95659233)},
       {79520.05, 12273.44},
       0.01},
      {kTwoPointNatural,
       Between({-122.3, 47.5}, {-80.2, 25.7}, 40, 0.9996),
       kClarke1866,
       {-74, 40.8},
       {963436.1 - 4e6, 4369142.8 - 5e5},
       0.1},
      {kLaborde,
       Through({Dms(46, 26, 14.025), -18.9}, 18.9, 0.9995),
       kInternational,
       {Dms(44, 27, 27.260), -Dms(16, 11, 23.280)},
       {188333.848 - 4e5, 1098841.091 - 8e5},
       0.02},
      {kNewZealand,
       Origin({173, -41}),
       kInternational,
       {172.739194, -34.444066},
       {2487100.638 - 2510000, 6751049.719 - 6023150},
       0.1},
      // Its standard's series at the corners of the country, worked to 40 digits: the last digit of
      // each coefficient counts.
      {kNewZealand,
       Origin({173, -41}),
       kInternational,
       {178, -34},
       {463399.355744026, 764386.423971088},
       1e-6},
      {kNewZealand,
       Origin({173, -41}),
       kInternational,
       {166, -47},
       {-532196.907396800, -689344.233825591},
       1e-6},
  };
  for (const auto& row : rows) {
    EXPECT_TRUE(IsNear(TestMap(row.projection, row.parameters, row.figure).Forward(row.place),
                       row.point, row.tolerance))
        << row.projection;
  }
}

// Each pair of maps describes one line in two ways. In the pair with a rotation of -720, the line
// heads due east at latitude 60; the sine of 90 times the cosine of 60 is 0.5, the sine of 30, so
// the map must equal the one turned by 30.
TEST(Hotine, DescriptionsOfOneLineGiveOneMap) {
  // Compares at three places spread over both hemispheres, so that maps agreeing only near their
  // centre would still fail.
  const auto expectSame = [](const TestMap& a, const TestMap& b) {
    for (const Pair place : {Pair{12, 3}, Pair{-40, 70}, Pair{25, -50}}) {
      EXPECT_TRUE(IsNear(a.Forward(place), b.Forward(place), 1e-6)) << place;
    }
  };
  const auto hotine = [](Pair centre, double azimuth) {
    return TestMap(kAzimuthCenter, Through(centre, azimuth));
  };
  // Azimuths 180 degrees apart follow the same line in opposite directions, and the direction must
  // not turn the map round.
  expectSame(hotine({5, 30}, 135), hotine({5, 30}, -45));
  expectSame(hotine({5, 30}, -90), hotine({5, 30}, 90));
  expectSame(hotine({10, 90}, 30), hotine({-150, 90 - Degrees(2e-7)}, 0));
  // The Hotine map is turned by the azimuth at its centre, so a skew map given that angle as its
  // rotation must match it.
  expectSame(hotine({5, 30}, 40), TestMap(kSkewCenter, Turned(40, Through({5, 30}, 40))));
  // On a sphere the sine of the azimuth times the cosine of the latitude is the same all along.
  expectSame(TestMap(kSkewCenter, Turned(-720, Through({5, 60}, 90)), kSphere),
             TestMap(kSkewCenter, Turned(30, Through({5, 60}, 90)), kSphere));

  // The y axis of a map that is not turned is the line.
  const TestMap alongLine(kSkewCenter, Turned(0, Through({5, 30}, 40)));
  // The points lie at unequal distances from the centre, so a map that took the midpoint for the
  // centre would differ from the one centred at latitude 30.
  const Pair first = alongLine.Inverse({0, -1e6});
  const Pair second = alongLine.Inverse({0, 2e6});
  expectSame(hotine({5, 30}, 40), TestMap(kTwoPointCenter, Between(first, second, 30)));
  // The first point is a pole, where the longitude 77 has no weight: the line is the meridian 20,
  // as for azimuth 0.
  expectSame(hotine({20, 30}, 0), TestMap(kTwoPointCenter, Between({77, 90}, {20, 10}, 30)));

  for (const Figure figure : {kSphere, kEverest}) {
    expectSame(TestMap(kTwoPointNatural, Between({0, 0}, {10, 10}, 0), figure),
               TestMap(kTwoPointNatural, Between({10, 10}, {0, 0}, 0), figure));
    // A line along the equator makes the oblique map an ordinary Mercator. Its centre 5 is halfway
    // between the points at 0 and 10.
    const TestMap mercator("Mercator", {{"Central_Meridian", 5}, {"Standard_Parallel_1", 0}},
                           figure);
    expectSame(mercator, TestMap(kAzimuthNatural, Through({5, 0}, 90), figure));
    expectSame(mercator, TestMap(kTwoPointNatural, Between({0, 0}, {10, 0}, 0), figure));
  }
}

TEST(Hotine, RefusesPointsThatGiveNoLine) {
  for (const ParameterValues& parameters :
       {Between({10, 20}, {10, 20}, 20), Between({-180, 20}, {180, 20}, 20),
        Between({10, 90}, {50, 90}, 20), Between({0, 0}, {60, 5}, 40)}) {
    // Such parameters still construct a map; the refusal shows up in its results, as points that
    // are nowhere and horizons and properties that are missing.
    const TestMap map(kTwoPointCenter, parameters);
    EXPECT_TRUE(IsNowhere(map.Forward({10, 20})));
    EXPECT_FALSE(map.Region() || map.Outline());
    EXPECT_EQ(kx_projcs_properties(map.get(), KX_EXTENT_NONE), nullptr);
  }
}

// On the sphere, valid is what lies more than a degree from the cut.
TEST(Hotine, RegionLeavesOutTheCutAlone) {
  // The azimuths close to 90 bring the cut close to the poles, which changes both the flags and
  // the shape of the region.
  for (const double azimuth : {0.0, 30.0, -60.0, 88.0, 89.5, -89.5}) {
    for (const Figure figure : {kSphere, kWgs84}) {
      const TestMap map(kAzimuthCenter, Through({20, 0}, azimuth), figure);
      const OwnedHorizon region = map.Region();
      const auto locate = [&](Pair place) {
        return kx_horizon_locate(map.get(), region.get(), KX_MODE_GEOGRAPHIC, place.x, place.y);
      };
      SCOPED_TRACE(testing::Message() << azimuth << ", 1/f " << figure.inverseFlattening);
      EXPECT_EQ(locate({20, 0}), KX_INSIDE);
      // The cut crosses the line at right angles opposite the centre, at (-160, 0). There the line
      // has the direction -azimuth, so the cut has 90 - azimuth. On a sphere of radius 1 the
      // distance is the angle itself, and the walk covers the cut from -89 to 89 degrees.
      for (double along = -89; along < 90; along += 17.8) {
        LonLat onCut;
        kx_geodesic_direct(1, 0, Radians(-160), 0, Radians(along), Radians(90 - azimuth),
                           &onCut.lon, &onCut.lat);
        EXPECT_EQ(locate({Degrees(onCut.lon), Degrees(onCut.lat)}), KX_OUTSIDE) << along;
      }
      // Steps 1.3 degrees along the line to either side of the cut, just beyond the margin of one
      // degree, so a region that left out too much would fail.
      for (const double side : {-1, 1}) {
        LonLat beside;
        kx_geodesic_direct(1, 0, Radians(-160), 0, Radians(side * 1.3), Radians(-azimuth),
                           &beside.lon, &beside.lat);
        EXPECT_EQ(locate({Degrees(beside.lon), Degrees(beside.lat)}), KX_INSIDE);
      }
      EXPECT_EQ(kx_horizon_locate(map.get(), nullptr, KX_MODE_PROJECTED, 0, 0), KX_INSIDE);
      // The cut passes 90 - |azimuth| degrees from the poles. At 88 that is 2 degrees and the
      // poles stay valid; at 89.5 it is half a degree, inside the margin, and they drop out.
      const bool holdsPoles = std::fabs(azimuth) < 89;
      EXPECT_EQ(map.Properties().flags & 0xFF, holdsPoles ? 0x66 : 0);
      EXPECT_EQ(region->npoints, holdsPoles ? 2881 : 2889);
    }
  }
}

TEST(Hotine, LineAlongTheEquatorIsValidInABox) {
  // Opposite the centre the cut is now the meridian -0.5, so the valid part is a plain range of
  // longitudes and latitudes, and it runs across the antimeridian.
  const TestMap equator(kAzimuthCenter, Through({179.5, 0}, 90), kEverest);
  EXPECT_EQ(equator.Region()->kind, KX_HORIZON_BOX);
  EXPECT_EQ(equator.Region()->wrap, KX_WRAP_EAST);
  EXPECT_EQ(equator.Outline()->npoints, 4289);

  // A centre 1e-10 radians off the equator must still count as lying on it. The box then ends at
  // latitude 88, and the top of the extent is the height of that parallel on a Mercator map, about
  // 4.048 radii.
  const TestMap beside(kAzimuthCenter, Through({0, Degrees(1e-10)}, 90), kUnitSphere);
  EXPECT_NEAR(beside.Region()->points[3], 88, 1e-12);
  EXPECT_NEAR(beside.Properties().ymax, std::asinh(std::tan(Radians(88))), 1e-6);
}

TEST(Oblique, FlagsTellPolesAndRegularMaps) {
  // The lowest hex digit goes with the north pole and the next with the south, as the Laborde rows
  // at 30 and -30 show. The bit 0x1000 appears where the line is the equator or a meridian and the
  // axes are not turned to a slant or a right angle. The rows at 29.9 and -69.9 lie just beyond
  // the limits for holding a pole.
  const struct {
    const char* projection;
    ParameterValues parameters;
    uint32_t flags;
  } rows[] = {
      {kAzimuthCenter, Through({0, 10}, 180), 0x1066},
      {kAzimuthCenter, Through({0, 0}, 90), 0x1000},
      {kAzimuthCenter, Through({0, 10}, 90), 0x66},
      {kSkewCenter, Turned(180, Through({0, 10}, 0)), 0x1066},
      {kSkewCenter, Turned(90, Through({0, 10}, 0)), 0x66},
      {kTwoPointCenter, Between({5, 0}, {5, 40}, 20), 0x1066},
      {kLaborde, Through({0, 30}, 0), 0x1006},
      {kLaborde, Through({0, -30}, 5), 0x60},
      {kLaborde, Through({0, 29.9}, 5), 0},
      {kNewZealand, Origin({0, 70}), 0x6},
      {kNewZealand, Origin({0, -69.9}), 0},
  };
  // Projection names repeat among the rows, so a failure reports the index of its row.
  for (const auto& row : rows) {
    EXPECT_EQ(TestMap(row.projection, row.parameters).Properties().flags,
              row.flags | KX_PROPERTY_HAS_EXTENT)
        << &row - rows;
  }
}

TEST(Laborde, CentreIsTheOrigin) {
  for (const Pair centre : {Pair{46, -19}, Pair{0, 90}, Pair{0, -90}}) {
    const TestMap map(kLaborde, Through(centre, 19));
    EXPECT_TRUE(IsNear(map.Forward(centre), {0, 0}, 1e-8));
    EXPECT_TRUE(IsNear(map.Inverse({0, 0}), centre, 1e-13));
    // Steps a thousandth of a degree towards the equator, so that from a pole the latitude stays
    // in range: from -90 it goes to -89.999.
    const Pair near = {centre.x, centre.y - std::copysign(1e-3, centre.y)};
    // The meridian's radius of curvature times the angle is the true length of the step, about 111
    // metres.
    const double step = kx_radius_meridian(kAxis, kWgs84E2, Radians(centre.y)) * Radians(1e-3);
    EXPECT_NEAR(std::fabs(map.Forward(near).y), step, 1e-4) << "true to scale at " << centre;
  }
  // Ninety degrees from the central meridian along the equator a transverse Mercator runs off to
  // infinity, so there must be no point.
  EXPECT_TRUE(IsNowhere(TestMap(kLaborde, Through({0, 0}, 19), kSphere).Forward({90, 0})));
}

}  // namespace
}  // namespace tabrinx
