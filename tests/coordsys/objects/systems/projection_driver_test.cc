/*
 * Drives points through projected systems built on the small linear projection of
 * test_projection.h, whose results can be worked out by hand. The first group follows a point
 * through the driver: latitude limit, units, false origin, the projection itself, and the way
 * back, including refused arguments and failures. It also counts how often constants are computed,
 * through a counter shared by the whole process. The second group asks DescribeMap for a map's
 * extent and checks which source it comes from and how it is rounded.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/coordsys/objects/test_projection.h"

namespace tabrinx {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsNan;
using testprojection::constantsCalls;
using testprojection::System;

constexpr double kFoot = 0.3048;
// About 111274.96 metres. It holds for both axes, since the projection is linear with one radius,
// and contains the scale factor 0.9996 of kProjcsWkt.
constexpr double kMetresPerDegree = 6378137 * 0.9996 * kRadiansPerDegree;

auto Near(double value) { return DoubleNear(value, 1e-7); }

std::string InUnit(const std::string& unit) { return Replaced(kProjcsWkt, kMeterWkt, unit); }

TEST(Driver, AppliesUnitsAndFalseOriginBothWays) {
  const auto projcs =
      System(Replaced(InUnit(R"(UNIT["Foot",0.3048])"), "Northing\",0", "Northing\",7"));
  // The second latitude, 95, is held at 90 before projecting. The third, -80 degrees, is about
  // -1.4 radians and refused by the projection, so it becomes NaN and the count is 2. The false
  // origin counts in the map's unit: 500000 feet, not metres.
  double points[] = {15, 0, 16, 95, 0, -80};
  EXPECT_EQ(kx_projcs_geog_to_proj(projcs.get(), 3, points), 2);
  EXPECT_THAT(points, ElementsAre(Near(500000), Near(7), Near(500000 + kMetresPerDegree / kFoot),
                                  Near(7 + 90 * kMetresPerDegree / kFoot), IsNan(), IsNan()));
  EXPECT_EQ(kx_projcs_transform(projcs.get(), 2, points, KX_PROJ_TO_GEOG), 2);
  EXPECT_THAT(points, ElementsAre(Near(15), Near(0), Near(16), Near(90), IsNan(), IsNan()));
}

TEST(Driver, BringsLongitudesNearAReference) {
  const auto projcs = System(kProjcsWkt);
  for (const auto& [reference, longitude] : {std::pair(170.0, 185.0), std::pair(0.0, -175.0)}) {
    // 170 degrees east of the meridian 15 is 185, the same place as -175. The reference decides
    // which of the two comes back.
    double point[] = {500000 + 170 * kMetresPerDegree, 0};
    EXPECT_EQ(kx_projcs_proj_to_geog_near(projcs.get(), 1, point, reference), 1);
    EXPECT_THAT(point[0], Near(longitude));
  }
}

TEST(Driver, GivesThePointsBackWhenTheProjectionFails) {
  // This converter fails with -3 if it gets neither info nor constants and returns 1 otherwise, so
  // the expected -3 also shows that both arrived as null.
  const auto projcs = System(InUnit(R"(UNIT["Foot",0.3048])"),
                             [](const double*, double*, int, double*, const int32_t* info,
                                const double* constants) { return info || constants ? 1 : -3; });
  double point[] = {20, 95};
  EXPECT_EQ(kx_projcs_proj_to_geog(projcs.get(), 1, point), -3);
  EXPECT_THAT(point, ElementsAre(Near(20), Near(95)));
  EXPECT_EQ(kx_projcs_geog_to_proj(projcs.get(), 1, point), -3);
  // The units are undone after the failure, but the latitude stays at the limit of 90.
  EXPECT_THAT(point, ElementsAre(Near(20), Near(90)));
  EXPECT_EQ(kx_projcs_constants_state(projcs.get()), KX_CONSTANTS_NOT_NEEDED);
}

TEST(Driver, RefusesBadArguments) {
  const auto projcs = System(kProjcsWkt);
  double point[] = {20, 30};
  EXPECT_EQ(kx_projcs_geog_to_proj(projcs->geogcs.get(), 1, point), -1);
  EXPECT_EQ(kx_projcs_geog_to_proj(projcs.get(), -1, point), -1);
  EXPECT_EQ(kx_projcs_proj_to_geog(projcs.get(), 1, nullptr), -1);
  EXPECT_EQ(kx_projcs_transform(projcs.get(), 1, point, 2), 0);
  EXPECT_THAT(point, ElementsAre(20, 30));
}

TEST(Driver, KeepsTheConstantsUntilAParameterChanges) {
  const auto projcs = System(kProjcsWkt);
  // A failure returns the negated y. As y starts at 1, a result of -1 means both failed and
  // unchanged.
  const auto northing = [&] {
    double point[] = {15, 1};
    return kx_projcs_geog_to_proj(projcs.get(), 1, point) == 1 ? point[1] : -point[1];
  };
  // Other tests in this process raise the same counter.
  constantsCalls = 0;
  EXPECT_THAT(northing(), Near(kMetresPerDegree));
  EXPECT_THAT(northing(), Near(kMetresPerDegree));
  EXPECT_EQ(constantsCalls, 1);
  EXPECT_FALSE(kx_projcs_has_constants(OwnedObject(kx_projcs_clone(projcs.get())).get()));

  // A changed parameter drops the stored constants, so the doubled scale shows at once. The
  // negative scale then makes the third computation fail, and that failure is kept as well.
  kx_projcs_set_parameter_value(projcs.get(), KX_PAR_SCALE_FACTOR, 2 * 0.9996);
  EXPECT_THAT(northing(), Near(2 * kMetresPerDegree));

  kx_projcs_set_parameter_value(projcs.get(), KX_PAR_SCALE_FACTOR, -1);
  EXPECT_EQ(northing(), -1) << "failed, the point untouched";
  EXPECT_EQ(northing(), -1);
  EXPECT_EQ(constantsCalls, 3) << "a failure is not tried again";
}

int DescribePoles(kx_properties* properties, const kx_projcs*, const double*, double angularFactor,
                  double* values) {
  // The values arrive in radians; the factor turns the meridian back into 15 degrees.
  properties->pole_longitude = values[KX_SLOT_CENTRAL_MERIDIAN] / angularFactor;
  properties->flags = KX_PROPERTY_CONVEX;
  return 0;
}

// Empty when the record has no extent.
std::vector<double> Extent(const kx_projcs& projcs, int mode, kx_extent_fn extent = nullptr) {
  const HeapBlock<kx_properties> record(
      DescribeMap(projcs, {.code = 0, .properties = DescribePoles, .extent = extent}, mode));
  EXPECT_THAT(record->pole_longitude, Near(15));
  if (record->flags == KX_PROPERTY_CONVEX) return {};
  EXPECT_EQ(record->flags, KX_PROPERTY_CONVEX | KX_PROPERTY_HAS_EXTENT);
  return {record->xmin, record->ymin, record->xmax, record->ymax};
}

TEST(Properties, RoundTheExtentOutward) {
  const auto metres = System(kProjcsWkt);
  EXPECT_THAT(Extent(*metres, KX_EXTENT_NONE), ElementsAre());
  // The outline spans -1000 to 2050 in x, and the false easting of 500000 is added. Rounding goes
  // outward to a multiple of 100 metres and one step further: 502050 gives 502100, then 502200. In
  // kilometres the step is 0.1, so -0.25 gives -0.4.
  EXPECT_THAT(Extent(*metres, KX_EXTENT_EXACT), ElementsAre(499000, 0, 502050, 4000));
  EXPECT_THAT(Extent(*metres, KX_EXTENT_ROUNDED), ElementsAre(498900, -100, 502200, 4100));
  const auto kilometres = System(Replaced(InUnit(R"(UNIT["km",1000])"), "500000.0", "0.75"));
  EXPECT_THAT(Extent(*kilometres, 2), ElementsAre(-0.4, -0.1, 2.9, 4.1));
}

TEST(Properties, PreferTheProjectionsOwnExtent) {
  // Writes its corners even when it answers false, so a caller has to go by the answer. For any
  // unit but the metre the outline is used instead: -1000 metres are -2000 halves, hence 498000.
  const kx_extent_fn own = [](const kx_projcs* projcs, double* minimum, double* maximum) {
    minimum[0] = minimum[1] = -5;
    maximum[0] = maximum[1] = 5;
    return projcs->linunit->factor == 1;
  };
  EXPECT_THAT(Extent(*System(kProjcsWkt), KX_EXTENT_EXACT, own), ElementsAre(-5, -5, 5, 5));
  const std::string halves = InUnit(R"(UNIT["Half",0.5])");
  EXPECT_THAT(Extent(*System(halves), KX_EXTENT_EXACT, own), ElementsAre(498000, 0, 504100, 8000));
  // Giving a converter to System leaves out the horizon, so no source for an extent remains.
  const auto withoutHorizon = System(halves, testprojection::Convert<true>);
  EXPECT_THAT(Extent(*withoutHorizon, KX_EXTENT_EXACT, own), ElementsAre());
  EXPECT_EQ(kx_projcs_properties_extent(withoutHorizon.get()), nullptr) << "it has no row";
}

}  // namespace
}  // namespace tabrinx
