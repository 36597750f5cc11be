#include <GeographicLib/LambertConformalConic.hpp>

#include "coordsys/geodesy.h"
#include "coordsys/runtime/errors.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

ParameterValues Secant(double parallel, double meridian = 0) {
  return {{"Central_Meridian", meridian}, {"Standard_Parallel_1", parallel}};
}

ParameterValues OfType(double type, ParameterValues parameters) {
  parameters["Auxiliary_Sphere_Type"] = type;
  return parameters;
}

const ProjectionCase kCases[] = {
    {.projection = "Mercator", .parameters = Secant(41)},
    {.projection = "Mercator_Auxiliary_Sphere", .parameters = OfType(0, Secant(0))},
    {.projection = "Mercator_Auxiliary_Sphere", .parameters = OfType(3, Secant(-25))},
};
INSTANTIATE_TEST_SUITE_P(Cylindrical, ProjectionSuite, testing::ValuesIn(kCases), CaseName);

TEST(Mercator, AgreesWithGeographicLib) {
  for (const double inverseFlattening : {298.257223563, 150.0}) {
    const TestMap map("Mercator", Secant(35, 170), {kAxis, inverseFlattening});
    const GeographicLib::LambertConformalConic yardstick(kAxis, 1 / inverseFlattening, -35, 35, 1);
    RandomPlaces random;
    for (int i = 0; i < 2000; ++i) {
      const Pair place = {random.Uniform(-180, 180), random.Uniform(-89.9, 89.9)};
      Pair point;
      yardstick.Forward(170, place.y, place.x, point.x, point.y);
      ASSERT_TRUE(IsNear(map.Forward(place), point, 1e-5));
      ASSERT_TRUE(IsNear(map.Inverse(point), place, 1e-11));
    }
  }
}

TEST(Mercator, GivesThePolesAFiniteNorthing) {
  for (const Figure figure : {kSphere, kWgs84}) {
    const TestMap map("Mercator", Secant(0), figure);
    const Pair pole = map.Forward({0, 90});
    EXPECT_TRUE(IsNear(pole, {0, kAxis * std::log(2 / 6.123233995736766e-17)}, 1e-6));
    EXPECT_EQ(map.Inverse(pole).y, 90);
    EXPECT_EQ(map.Forward({0, -90}).y, -pole.y);
  }
}

TEST(Mercator, EndsAt89Degrees) {
  const double top = kAxis * std::log(std::tan(Radians(45 + 89.0 / 2)));
  const TestMap map("Mercator", Secant(0, 180), kSphere);
  const OwnedHorizon region = map.Region();
  EXPECT_EQ(region->wrap, KX_WRAP_EAST);
  EXPECT_TRUE(IsNear({region->points[0], region->points[1]}, {Degrees(2e-7), -89}, 1e-12));
  const OwnedHorizon outline = map.Outline();
  EXPECT_TRUE(IsNear({outline->points[2], outline->points[3]}, {kAxis * kPi - 1e-6, top}, 2e-7));
  const kx_properties properties = map.Properties();
  EXPECT_EQ(properties.flags, 0x11200 | KX_PROPERTY_HAS_EXTENT);
  EXPECT_TRUE(IsNear({properties.xmin, properties.ymax}, {-kAxis * kPi, top}, 1e-6));

  const double shrink = kx_radius_authalic(1, kWgs84E2);
  const TestMap authalic("Mercator_Auxiliary_Sphere", OfType(3, Secant(0)));
  EXPECT_NEAR(authalic.Properties().ymax, top * shrink, 1e-5);
  EXPECT_NEAR(authalic.Outline()->points[3], top * shrink, 1e-5);
}

TEST(Mercator, IgnoresForeignParametersInComparisons) {
  ParameterValues more = Secant(10);
  more["Latitude_Of_Origin"] = 0;
  const TestMap map("Mercator", Secant(10));
  EXPECT_TRUE(kx_projcs_eq(map.get(), TestMap("Mercator", more).get()));
  EXPECT_FALSE(kx_projcs_eq(map.get(), TestMap("Mercator", Secant(11)).get()));
  const auto web = [](double type) {
    return TestMap("Mercator_Auxiliary_Sphere", OfType(type, Secant(0)));
  };
  EXPECT_FALSE(kx_projcs_eq(web(0).get(), web(2).get()));
}

TEST(AuxiliarySphere, TypeChoosesRadiusAndLatitudes) {
  const double minor = kAxis * std::sqrt(1 - kWgs84E2);
  const double authalic = kx_radius_authalic(kAxis, kWgs84E2);
  const auto beta = [](double lat) {
    return Degrees(kx_lat_geodetic_to_authalic(kWgs84E2, Radians(lat)));
  };
  const struct {
    double type, radius;
    bool authalicLatitudes = false;
  } rows[] = {{0, kAxis}, {1, minor},  {2.4, authalic}, {2.998, authalic}, {2.9995, authalic, true},
              {7, kAxis}, {-3, kAxis}, {1e30, kAxis},   {NAN, kAxis}};
  for (const auto& row : rows) {
    const ParameterValues parameters = OfType(row.type, Secant(20));
    const TestMap base("Mercator", Secant(row.authalicLatitudes ? beta(20) : 20), {row.radius, 0});
    EXPECT_TRUE(IsNear(TestMap("Mercator_Auxiliary_Sphere", parameters).Forward({30, 45}),
                       base.Forward({30, row.authalicLatitudes ? beta(45) : 45}), 1e-7))
        << row.type;
    EXPECT_TRUE(IsNear(TestMap("Mercator_Auxiliary_Sphere", parameters, kSphere).Forward({30, 45}),
                       TestMap("Mercator", Secant(20), kSphere).Forward({30, 45}), 0));
  }
}

TEST(Cylinders, RefuseAStandardParallelAtAPole) {
  for (const char* projection : {"Mercator", "Mercator_Auxiliary_Sphere"}) {
    const TestMap map(projection, OfType(0, Secant(-90)));
    double point[] = {10, 20};
    EXPECT_EQ(kx_projcs_geog_to_proj(map.get(), 1, point), 0) << projection;
    EXPECT_TRUE(IsNear({point[0], point[1]}, {10, 20}, 0));
    EXPECT_FALSE(map.Outline());
    EXPECT_FALSE(map.Properties().flags & KX_PROPERTY_HAS_EXTENT);
  }
}

TEST(Cylinders, ReportTheFirstOfTheWorstMissingParameters) {
  const struct {
    const char* projection;
    ParameterValues parameters;
    int severity;
    const char* missing;
  } rows[] = {
      {"Mercator", Secant(0), KX_SEVERITY_WARNING, "False_Easting"},
      {"Mercator", {}, KX_SEVERITY_ERROR, "Central_Meridian"},
      {"Mercator",
       {{"Longitude_Of_Origin", 0}, {"Standard_Parallel_2", 0}},
       KX_SEVERITY_ERROR,
       "Standard_Parallel_1"},
      {"Mercator_Auxiliary_Sphere", Secant(0), KX_SEVERITY_WARNING, "False_Easting"},
  };
  for (const auto& row : rows) {
    kx_err err;
    const OwnedObject projcs(
        kx_projcs_from_string_err(ProjcsText(row.projection, row.parameters).c_str(), &err));
    EXPECT_EQ(bool{projcs}, row.severity == KX_SEVERITY_WARNING) << row.missing;
    EXPECT_EQ(err.severity, row.severity);
    EXPECT_STREQ(err.message, row.missing);
  }
}

}  // namespace
}  // namespace tabrinx
