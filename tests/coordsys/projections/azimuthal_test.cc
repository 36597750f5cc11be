/*
 * Checks the azimuthal projections and the two-point equidistant one, forward and inverse, against
 * several independent sources. A table of cases feeds the shared projection suite and is used
 * again for the extents. After that come published examples, GeographicLib as a yardstick, and
 * lines of sight computed in a local frame. The remaining tests deal with the limits: places with
 * no image, the antipode, the rim of the visible disc, refused parameters, and outlines and
 * extents. Places are pairs of longitude and latitude in degrees, whereas the geodesy functions
 * take radians and GeographicLib takes latitude first.
 */
#include <GeographicLib/AzimuthalEquidistant.hpp>
#include <GeographicLib/GeodesicLine.hpp>
#include <GeographicLib/LocalCartesian.hpp>
#include <GeographicLib/PolarStereographic.hpp>
#include <algorithm>
#include <span>

#include "coordsys/geodesy.h"
#include "coordsys/runtime/memory.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

constexpr const char* kEquidistant = "Azimuthal_Equidistant";
constexpr const char* kEqualArea = "Lambert_Azimuthal_Equal_Area";
constexpr const char* kPerspective = "Vertical_Near_Side_Perspective";
constexpr const char* kTwoPoint = "Two_Point_Equidistant";
constexpr const char* kPlano = "IGAC_Plano_Cartesiano";

ParameterValues Origin(double lon, double lat, ParameterValues more = {}) {
  // insert() keeps a key that is already there, so a value in `more` wins over the arguments.
  more.insert({{"Central_Meridian", lon}, {"Latitude_Of_Origin", lat}});
  return more;
}

// The same as Origin for the projections that name their centre differently. Both have one
// signature, so a test can choose between them through a pointer.
ParameterValues Centre(double lon, double lat, ParameterValues more = {}) {
  more.insert({{"Longitude_Of_Center", lon}, {"Latitude_Of_Center", lat}});
  return more;
}

ParameterValues Polar(double meridian, double parallel) {
  return {{"Central_Meridian", meridian}, {"Standard_Parallel_1", parallel}};
}

ParameterValues Points(Pair first, Pair second) {
  return {{"Longitude_Of_1st_Point", first.x},
          {"Latitude_Of_1st_Point", first.y},
          {"Longitude_Of_2nd_Point", second.x},
          {"Latitude_Of_2nd_Point", second.y}};
}

ParameterValues Scale(double scale) { return {{"Scale_Factor", scale}}; }
ParameterValues Height(double height) { return {{"Height", height}}; }
ParameterValues Type(double type) { return {{"Auxiliary_Sphere_Type", type}}; }
std::string Auxiliary(const std::string& projection) { return projection + "_Auxiliary_Sphere"; }

// Sides in the order west, south, east, north. For a centre at (10, 40) the antipode lies at
// (-170, -40), outside this area, where small errors would grow without bound.
constexpr Area kMostOfGlobe = {-150, -90, 150, 90};
constexpr Area kNorth = {-180, -40, 180, 90};
constexpr Area kSouth = {-180, -90, 180, 40};
// Seen from (10, 50), the farthest corners are (60, 5) and (-40, 5), about 61 degrees away. That
// stays inside the 90 degrees of the gnomonic and orthographic maps.
constexpr Area kAroundCentre = {-40, 5, 60, 90};

const ProjectionCase kCases[] = {
    {.projection = "Stereographic",
     .parameters = Origin(10, 40, Scale(0.9999)),
     .area = kMostOfGlobe,
     .extentSlack = 100},
    {"Stereographic", Origin(0, -90, Scale(0.994)), kSouth},
    {Auxiliary("Stereographic"),
     Origin(10, 50, {{"Scale_Factor", 2}, {"Auxiliary_Sphere_Type", 3}}), kAroundCentre},
    {.projection = "Double_Stereographic",
     .parameters = Origin(0, 52, Scale(0.9999)),
     .area = kNorth},
    {"Double_Stereographic", Origin(0, -90, Scale(1)), kSouth},
    {"Polar_Stereographic", Polar(0, 70), kNorth},
    {"Stereographic_North_Pole", Polar(0, 90), kNorth},
    {"Stereographic_South_Pole", Polar(0, -71), kSouth},
    {"Gnomonic", Centre(10, 50), kAroundCentre},
    {"Gnomonic_Ellipsoidal", Centre(10, 45), kAroundCentre},
    {"Gnomonic_Ellipsoidal", Centre(0, -90), {-180, -90, 180, -10}},
    {Auxiliary("Gnomonic"), Centre(10, 50, Type(3)), kAroundCentre},
    {"Orthographic", Centre(10, 50), kAroundCentre},
    {Auxiliary("Orthographic"), Centre(0, 90, Type(1)), {-180, 1, 180, 90}},
    {kPerspective, Centre(10, 50, Height(35786e3)), kAroundCentre},
    {kPerspective, Centre(0, -90, Height(5e5)), {-180, -90, 180, -70}},
    {kPerspective, Centre(10, 45, Height(2000)), {9.2, 44.2, 10.8, 45.8}},
    {"Local", Centre(10, 45, {{"Azimuth", 30}, {"Scale_Factor", 2}}), kAroundCentre},
    {.projection = kEquidistant,
     .parameters = Origin(10, 40),
     .area = kMostOfGlobe,
     .tolerance = 1e-4},
    {.projection = kEquidistant,
     .parameters = Origin(0, 90),
     .area = {-180, -89.9, 180, 90},
     .keepsRim = false},
    {Auxiliary(kEquidistant), Origin(10, -30, Type(3)), kMostOfGlobe},
    {kEqualArea, Origin(10, 52), kMostOfGlobe},
    {.projection = kEqualArea,
     .parameters = Origin(0, -90),
     .area = {-180, -90, 180, 89.9},
     .poleTolerance = 1e-4},
    {Auxiliary(kEqualArea), Origin(10, 0, Type(3)), kMostOfGlobe},
    {.projection = kTwoPoint,
     .parameters = Points({-10, 20}, {40, 50}),
     .area = {-130, -90, 160, 90}},
    {.projection = kTwoPoint, .parameters = Points({60, 0}, {0, 0}), .area = {-110, -90, 170, 90}},
    {kPlano, Centre(-74, 4.6, Height(2550)), {-77, 2, -71, 8}},
};
INSTANTIATE_PROJECTION_SUITE(Azimuthal, kCases);

double Gap(Pair a, Pair b) {
  return PointGap(Radians(a.x), Radians(a.y), Radians(b.x), Radians(b.y));
}

TEST(Azimuthal, PlacesPublishedPoints) {
  // The worked examples of Snyder's Working Manual, then those of EPSG Guidance Note 7-2.
  constexpr Figure kBessel = {6377397.155, 299.1528128};
  // The tolerances follow the digits printed in the sources. Where an example has a false origin
  // it is subtracted, because the map here has none: 196105.283 - 155000 = 41105.283. A figure is
  // an axis and an inverse flattening, with 0 for a sphere. The gnomonic example passes 300 yet
  // expects the values of the sphere, so that map must ignore the flattening.
  const struct {
    TestMap map;
    Pair place, point;
    double tolerance;
  } examples[] = {
      {{"Stereographic", Origin(-100, 40), kUnitSphere}, {-75, 30}, {0.3807224, -0.1263802}, 1e-7},
      {{"Stereographic", Origin(-100, 40, Scale(0.9999)), kClarke1866},
       {-90, 30},
       {971630.8, -1063049.3},
       0.1},
      {{"Stereographic_South_Pole", Polar(-100, -71), {6378388, 297}},
       {150, -75},
       {-1540033.6, -560526.4},
       0.1},
      {{"Orthographic", Centre(-100, 40), kUnitSphere}, {-110, 30}, {-0.1503837, -0.1651911}, 1e-7},
      {{"Gnomonic", Centre(-100, 40), {1, 300}}, {-110, 30}, {-0.1542826, -0.1694739}, 1e-7},
      {{kEqualArea, Origin(-100, 40), {3, 0}}, {100, -20}, {-4.2339303, 4.0257775}, 1e-7},
      {{kEqualArea, Origin(-100, 40), kClarke1866}, {-110, 30}, {-965932.1, -1056814.9}, 0.1},
      {{kEquidistant, Origin(-100, 40), {3, 0}}, {100, -20}, {-5.8311398, 5.5444634}, 1e-7},
      {{"Double_Stereographic", Origin(5.387638888888889, 52.15616055555555, Scale(0.9999079)),
        kBessel},
       {6, 53},
       {196105.283 - 155000, 557057.739 - 463000},
       1e-3},
      {{kPlano, Centre(-74.14659166666667, 4.680486111111111, Height(2550))},
       {-74.25, 4.8},
       {80859.033 - 92334.879, 122543.174 - 109320.965},
       1e-3},
  };
  for (const auto& [map, place, point, tolerance] : examples) {
    EXPECT_TRUE(IsNear(map.Forward(place), point, tolerance));
  }
}

// `expected` gives the image of a place in the area.
template <class Expected>
void ExpectAgreement(const TestMap& map, Area area, Expected expected) {
  RandomPlaces random;
  for (int i = 0; i < 500; ++i) {
    const Pair place = {random.Uniform(area.west, area.east),
                        random.Uniform(area.south, area.north)};
    // The inverse gets the yardstick's point, not the map's own, so an error that forward and
    // inverse share cannot cancel out.
    const Pair point = expected(place);
    ASSERT_TRUE(IsNear(map.Forward(place), point, 1e-4)) << place;
    ASSERT_LT(Gap(map.Inverse(point), place), 1e-4) << place;
  }
}

TEST(Azimuthal, PolarStereographicAgreesWithGeographicLib) {
  // The second figure is far flatter than the earth, which brings out errors that would stay below
  // the tolerance on an ordinary ellipsoid.
  for (const double inverseFlattening : {298.257223563, 20.0}) {
    const Figure figure = {kAxis, inverseFlattening};
    GeographicLib::PolarStereographic yardstick(kAxis, 1 / inverseFlattening, 0.994);
    const auto around = [&](bool north) {
      // `north` is captured by value because the returned function outlives the parameter; the
      // yardstick outlives both.
      return [&, north](Pair place) {
        Pair point;
        // GeographicLib measures from meridian 0, so the central meridian of -45 is taken off by
        // adding 45.
        yardstick.Forward(north, place.y, place.x + 45, point.x, point.y);
        return point;
      };
    };
    // With the centre on a pole both projections become the same map, so one yardstick serves for
    // both.
    for (const char* projection : {"Stereographic", "Double_Stereographic"}) {
      ExpectAgreement({projection, Origin(-45, 90, Scale(0.994)), figure}, kNorth, around(true));
      ExpectAgreement({projection, Origin(-45, -90, Scale(0.994)), figure}, kSouth, around(false));
    }
    // Sets the scale to 1 at that latitude. By symmetry it also serves the southern map with its
    // parallel at -71.
    yardstick.SetScale(71);
    ExpectAgreement({"Stereographic_North_Pole", Polar(-45, 71), figure}, kNorth, around(true));
    ExpectAgreement({"Stereographic_South_Pole", Polar(-45, -71), figure}, kSouth, around(false));
    // The negative parallel does not turn this projection to the south: it stays centred on the
    // north pole, unlike Stereographic_South_Pole above.
    yardstick.SetScale(-30);
    ExpectAgreement({"Polar_Stereographic", Polar(-45, -30), figure}, kNorth, around(true));
  }
}

TEST(Azimuthal, EquidistantAgreesWithGeographicLib) {
  // An oblique, an equatorial and a polar centre, which take different paths through the formulas
  // of such maps.
  for (const double centre : {40, 0, -90}) {
    ExpectAgreement({kEquidistant, Origin(10, centre)}, kMostOfGlobe, [centre](Pair place) {
      Pair point;
      GeographicLib::AzimuthalEquidistant().Forward(centre, 10, place.y, place.x, point.x, point.y);
      return point;
    });
  }
}

// The maps on the tangent plane are lines of sight in the local frame of their centre.
TEST(Azimuthal, TangentPlanesAgreeWithTheLocalFrameOfGeographicLib) {
  for (const double centre : {45, 90}) {
    const GeographicLib::LocalCartesian frame(centre, 10);
    const auto local = [&](double lon, double lat, double height = 0) {
      Vector3 v;
      frame.Forward(lat, lon, height, v.x, v.y, v.z);
      return v;
    };
    // Follows the line from the eye through the place to the plane z = 0. With the eye at z =
    // 500000 and a ray that falls by 1000000, half the ray reaches the plane. `eye` is copied
    // because it is a parameter of the function that returns this one.
    const auto seenFrom = [&](Vector3 eye) {
      return [&local, eye](Pair place) {
        const Vector3 ray = local(place.x, place.y) - eye;
        return Pair{eye.x - ray.x * eye.z / ray.z, eye.y - ray.y * eye.z / ray.z};
      };
    };
    // Reaches only southward from the centre, so that latitudes stay valid when the centre is the
    // pole.
    const Area area = {0, centre - 15, 20, centre};
    // Here the eye is 500 km above the centre. The gnomonic map below looks from the middle of the
    // earth, which is the place (0, 0) at a height of minus one axis.
    ExpectAgreement({kPerspective, Centre(10, centre, Height(5e5))}, area, seenFrom({0, 0, 5e5}));
    ExpectAgreement({"Gnomonic_Ellipsoidal", Centre(10, centre)}, area,
                    seenFrom(local(0, 0, -kAxis)));
    // With an azimuth of 90 the y axis of the map points east: a place one metre to the east lands
    // at (0, 2) under the scale of 2.
    ExpectAgreement({"Local", Centre(10, centre, {{"Azimuth", 90}, {"Scale_Factor", 2}})}, area,
                    [&](Pair place) {
                      const Vector3 v = local(place.x, place.y);
                      return Pair{-2 * v.y, 2 * v.x};
                    });
  }
}

TEST(Azimuthal, AuxiliarySpheresCarryCentreAndPoints) {
  const Figure authalic = {kx_radius_authalic(kAxis, kWgs84E2), 0};
  // From geodetic to authalic latitude, in degrees on both sides.
  const auto beta = [](double lat) {
    return kx_lat_geodetic_to_authalic(kWgs84E2, Radians(lat)) / kRadiansPerDegree;
  };
  for (const std::string base :
       {"Stereographic", kEquidistant, kEqualArea, "Gnomonic", "Orthographic"}) {
    // Choosing between the functions yields a pointer, which loses their default arguments; that
    // is why {} is written out below.
    const auto at = base == "Gnomonic" || base == "Orthographic" ? Centre : Origin;
    // A map of type 3 must equal the plain projection on the authalic sphere, once the centre and
    // the point have both been moved to authalic latitudes.
    EXPECT_TRUE(IsNear(TestMap(Auxiliary(base), at(10, 40, Type(3))).Forward({30, 20}),
                       TestMap(base, at(10, beta(40), {}), authalic).Forward({30, beta(20)}), 1e-6))
        << base;
    EXPECT_ANY_THROW(TestMap(Auxiliary(base), at(10, 40, {})));
  }
}

TEST(Azimuthal, WhatIsOutOfSightHasNoImage) {
  EXPECT_TRUE(IsNowhere(TestMap("Stereographic", Origin(10, 40)).Forward({-170, -40})));
  EXPECT_TRUE(IsNowhere(TestMap("Stereographic_North_Pole", Polar(0, 90)).Forward({0, -90})));
  EXPECT_TRUE(IsNowhere(TestMap(kEqualArea, Origin(10, 40)).Forward({-170, -40})));
  // Exactly 90 degrees from the centre, where the line of sight runs parallel to the plane.
  EXPECT_TRUE(IsNowhere(TestMap("Gnomonic", Centre(0, 0)).Forward({90, 10})));
  const TestMap orthographic("Orthographic", Centre(0, 0));
  EXPECT_TRUE(IsNowhere(orthographic.Forward({90.001, 10})));
  EXPECT_TRUE(IsNowhere(orthographic.Inverse({kAxis + 1e-6, 0})));
  // At a height of one axis the horizon lies at acos(1/2) = 60 degrees, and its image has the
  // radius of the axis divided by the square root of 3. Both limits are tested just beyond.
  const TestMap perspective(kPerspective, Centre(0, 0, Height(kAxis)));
  EXPECT_TRUE(IsNowhere(perspective.Forward({60.001, 0})));
  EXPECT_TRUE(IsNowhere(perspective.Inverse({kAxis / std::sqrt(3) + 1e-3, 0})));

  // Local shows the far side too, and takes it for the near side on the way back.
  const TestMap local("Local", Centre(0, 0, {{"Azimuth", 0}}));
  // Longitudes 120 and 60 have the same sine, so they share an image and the near one comes back.
  // The next line shows that a hair beyond the disc still counts as its edge.
  EXPECT_TRUE(IsNear(local.Inverse(local.Forward({120, 10})), {60, 10}, 1e-12));
  EXPECT_TRUE(IsNear(local.Inverse({kAxis + 1e-9, 0}), {90, 0}, 1e-5));
  EXPECT_TRUE(IsNowhere(local.Inverse({kAxis + 1e-6, 0})));
}

TEST(Azimuthal, WorldMapsEndAtTheAntipode) {
  // The shortest way to the antipode on the ellipsoid runs over the pole and is half a meridian,
  // two quarters long, so the point lies due north at x = 0.
  const double quarter = kx_quarter_meridian(kAxis, kWgs84E2);
  EXPECT_TRUE(
      IsNear(TestMap(kEquidistant, Origin(10, 40)).Forward({-170, -40}), {0, 2 * quarter}, 1e-6));
  const TestMap polar(kEqualArea, Origin(0, 90));
  // The image of the whole globe is a disc whose radius is the diameter of the authalic sphere.
  // Points beyond it are drawn back to the antipode and not refused, and in the polar map they
  // keep the longitude of their direction.
  const double diameter = 2 * kx_radius_authalic(kAxis, kWgs84E2);
  EXPECT_TRUE(IsNear(polar.Forward({90, -90}), {diameter, 0}, 1e-6));
  EXPECT_TRUE(IsNear(polar.Inverse({1.5 * diameter, 0}), {90, -90}, 1e-12));
  EXPECT_TRUE(IsNear(TestMap(kEqualArea, Origin(10, 40)).Inverse({2e7, 1e7}), {-170, -40}, 1e-12));
}

TEST(Azimuthal, PointsOfTheRimComeBack) {
  const TestMap orthographic("Orthographic", Centre(20, 37), kSphere);
  const TestMap perspective(kPerspective, Centre(20, 37, Height(kAxis)), kSphere);
  // The angular distance from the centre to the rim: 90 degrees for the orthographic map, and 60
  // for an eye one axis above the sphere.
  for (const auto& [map, reach] : {std::pair{&orthographic, kHalfPi}, {&perspective, kPi / 3}}) {
    for (double azimuth = 0; azimuth < 360; azimuth += 1) {
      double lon;
      double lat;
      // On a sphere of radius 1 a distance is an angle in radians, so `reach` can be passed as it
      // is.
      kx_geodesic_direct(1, 0, Radians(20), Radians(37), reach, Radians(azimuth), &lon, &lat);
      const Pair place = {lon / kRadiansPerDegree, lat / kRadiansPerDegree};
      // The bound is loose because the image hardly moves near the rim. In the orthographic map an
      // error of 1e-9 metres in the radius already shifts the place by about 0.11 metres.
      ASSERT_LT(Gap(map->Inverse(map->Forward(place)), place), 1) << azimuth;
    }
  }
}

TEST(Azimuthal, ParametersWithoutAMapGiveNeitherPointsNorAnExtent) {
  // Among them are an eye on the surface, an origin too close to the pole, and two control points
  // that are antipodes of each other and so have no single line between them.
  const std::pair<const char*, ParameterValues> refused[] = {
      {kPerspective, Centre(0, 90, Height(0))},   {kPerspective, Centre(0, 60, Height(-1e6))},
      {kPlano, Centre(0, 89.9, Height(0))},       {kPlano, Centre(0, 10, Height(-0.99 * kAxis))},
      {kTwoPoint, Points({20, 10}, {-160, -10})}, {"Polar_Stereographic", Polar(0, -90)}};
  for (const auto& [projection, parameters] : refused) {
    SCOPED_TRACE(ProjcsText(projection, parameters));
    const TestMap map(projection, parameters);
    EXPECT_TRUE(IsNowhere(map.Forward({0, 60})));
    EXPECT_TRUE(IsNowhere(map.Inverse({10, 40})));
    EXPECT_FALSE(map.Outline());
    const HeapBlock<kx_properties> record(kx_projcs_properties_extent(map.get()));
    // Either no record at all or one without an extent will do.
    EXPECT_FALSE(record && (record->flags & KX_PROPERTY_HAS_EXTENT));
  }
  // Just inside the limit that 89.9 crosses above: points are mapped, but there is still no
  // region.
  const TestMap highest(kPlano, Centre(0, 89.8, Height(0)));
  EXPECT_TRUE(IsNear(highest.Forward({0, 89.8}), {0, 0}, 1e-6));
  EXPECT_FALSE(highest.Region());
}

TEST(Azimuthal, TellsWhereThePolesAre) {
  // The pole longitude is normally the central meridian, 5. For Local centred on a pole it follows
  // the azimuth of 30 instead, with 150 in the north and 30 in the south. For two points on the
  // equator at 0 and 60 it is their middle, 30.
  const struct {
    const char* projection;
    ParameterValues parameters;
    uint32_t flags;
    double poleLongitude;
  } maps[] = {
      {"Stereographic", Origin(5, 0), 0x1266, 5},
      {"Stereographic", Origin(5, 45), 0x1256, 5},
      {"Stereographic", Origin(5, -60), 0x1260, 5},
      {"Stereographic", Origin(5, 0, Scale(2)), 0x1255, 5},
      {"Stereographic", Origin(5, 30, Scale(3)), 0x1200, 5},
      {"Double_Stereographic", Origin(5, 45, Scale(3)), 0x1205, 5},
      {"Stereographic_South_Pole", Polar(5, -71), 0x1260, 5},
      {kEquidistant, Origin(5, 0), 0x1666, 5},
      {kEquidistant, Origin(5, 90), 0x1606, 5},
      {kEqualArea, Origin(5, 89.75), 0x1656, 5},
      {"Gnomonic", Centre(5, 10), 0x1200, 5},
      {"Gnomonic", Centre(5, 15), 0x1205, 5},
      {"Orthographic", Centre(5, 0), 0x1200, 5},
      {"Orthographic", Centre(5, -0.1), 0x1260, 5},
      {kPerspective, Centre(5, 40, Height(kAxis)), 0x1206, 5},
      {kPerspective, Centre(5, 90, Height(-1)), 0x1200, 5},
      {"Local", Centre(5, 45, {{"Azimuth", 30}}), 0x206, 5},
      {"Local", Centre(5, 90, {{"Azimuth", 30}}), 0x1206, 150},
      {"Local", Centre(5, -90, {{"Azimuth", 30}}), 0x1260, 30},
      {kPlano, Centre(5, 87, Height(0)), 0x1000, 0},
      {kTwoPoint, Points({0, 0}, {60, 0}), 0x66, 30},
      {kTwoPoint, Points({20, 50}, {-160, 50}), 0x06, -70},
      {kTwoPoint, Points({5, -90}, {5, -90}), 0x60, 5},
  };
  for (const auto& [projection, parameters, flags, poleLongitude] : maps) {
    SCOPED_TRACE(ProjcsText(projection, parameters));
    const kx_properties properties = TestMap(projection, parameters, kSphere).Properties();
    // Whether an extent was found is left out of the comparison, as the table does not state it.
    EXPECT_EQ(properties.flags & ~KX_PROPERTY_HAS_EXTENT, flags);
    EXPECT_NEAR(properties.pole_longitude, poleLongitude, 1e-12);
  }
}

TEST(Azimuthal, ExtentsFitTheOutlines) {
  for (const ProjectionCase& row : kCases) {
    SCOPED_TRACE(row.projection);
    const TestMap map(row.projection, row.parameters);
    const kx_properties extent = map.Properties();
    double low[2];
    double high[2];
    // Computes the extent by the general method, as a check on the one that the projection's
    // properties report.
    ASSERT_TRUE(kx_extent_generic(map.get(), low, high));
    EXPECT_TRUE(IsNear({extent.xmin, extent.ymin}, {low[0], low[1]}, 1000));
    EXPECT_TRUE(IsNear({extent.xmax, extent.ymax}, {high[0], high[1]}, 1000));
  }
  const TestMap polar("Polar_Stereographic", Polar(30, 90), kUnitSphere);
  // The region ends at latitude -45, which is 135 degrees from the pole, and the stereographic
  // radius on a unit sphere is twice the tangent of half that angle, about 4.83.
  EXPECT_NEAR(polar.Properties().xmax, 2 * std::tan(Radians(67.5)), 1e-12);
  EXPECT_NEAR(polar.Region()->points[1], -45, 1e-12);
  EXPECT_EQ(polar.Outline()->npoints, 1441);
}

TEST(Azimuthal, PointsWithoutAnImageSpoilNeitherOutlineNorExtent) {
  const TestMap orthographic("Orthographic", Centre(114.726, 0.3));
  const TestMap equalArea(kEqualArea, Origin(30, 89.99999));
  // The radii are rounded to the axis. The authalic radius is about 0.11 percent smaller, which
  // the tolerance of 0.2 percent covers.
  for (const auto& [map, radius] : {std::pair{&orthographic, kAxis}, {&equalArea, 2 * kAxis}}) {
    const OwnedHorizon outline = map->Outline();
    const std::span numbers(outline->points, 2 * outline->npoints);
    EXPECT_TRUE(std::ranges::all_of(numbers, [](double value) { return std::isfinite(value); }));
    // The outline must be closed, with its first point repeated at the end.
    EXPECT_TRUE(std::ranges::equal(numbers.first(2), numbers.last(2)));
    const kx_properties extent = map->Properties();
    EXPECT_TRUE(IsNear({extent.ymin, extent.ymax}, {-radius, radius}, 0.002 * radius));
  }
}

// In general, along the equator, past a pole, over one, from one, and in one place.
const std::pair<Pair, Pair> kControlPoints[] = {
    {{-10, 20}, {40, 50}},    {{0, 0}, {60, 0}},        {{100, -5}, {-95, 10}},
    {{0, 60}, {179.999, 70}}, {{0, -60}, {179.9, -70}}, {{20, 50}, {-160, 60}},
    {{-170, -50}, {10, -20}}, {{0, 90}, {30, 10}},      {{150, 10}, {0, -90}},
    {{30, 40}, {30, 40}},     {{30, 90}, {30, 90}}};

TEST(TwoPointEquidistant, KeepsBothDistances) {
  for (const auto& [first, second] : kControlPoints) {
    const TestMap map(kTwoPoint, Points(first, second));
    const auto distance = [](Pair from, Pair to) {
      double metres;
      // With a flattening of 0 this measures on a sphere with the ellipsoid's axis as radius,
      // which is where the map keeps its distances.
      GeographicLib::Geodesic(kAxis, 0).Inverse(from.y, from.x, to.y, to.x, metres);
      return metres;
    };
    // The control points lie on the x axis at -half and +half, so adding or subtracting half
    // measures from one or the other.
    const double half = distance(first, second) / 2;
    RandomPlaces random;
    for (int i = 0; i < 200; ++i) {
      // Starts with a control point itself, where one distance is zero and rounding could take a
      // square root below zero.
      const Pair place = i == 0 ? first : Pair{random.Uniform(-180, 180), random.Uniform(-90, 90)};
      const Pair point = map.Forward(place);
      ASSERT_NEAR(std::hypot(point.x + half, point.y), distance(first, place), 1e-5)
          << first << place;
      ASSERT_NEAR(std::hypot(point.x - half, point.y), distance(second, place), 1e-5)
          << first << place;
      ASSERT_LT(Gap(map.Inverse(point), place), 1e-4) << first << place;
    }
  }
  // The two distances are the same for a mirrored map, so the side is tested separately: north of
  // a line that runs east is up.
  EXPECT_GT(TestMap(kTwoPoint, Points({0, 0}, {90, 0})).Forward({45, 10}).y, 0);
}

TEST(TwoPointEquidistant, CutsOutABandAlongTheFarArc) {
  const GeographicLib::Geodesic sphere(kAxis, 0);
  for (const auto& [first, second] : kControlPoints) {
    SCOPED_TRACE(testing::Message() << first << second);
    const TestMap map(kTwoPoint, Points(first, second));
    // The far arc joins the antipodes of the control points. On it the two distances add up to a
    // full circle less the gap between the points, which puts the map's end at half a circle less
    // half that gap: for points 60 degrees apart, at 150 degrees of arc.
    const auto arc = sphere.InverseLine(-first.y, first.x + 180, -second.y, second.x + 180);
    const kx_properties extent = map.Properties();
    EXPECT_NEAR(extent.xmax, kPi * kAxis - arc.Distance() / 2, 1000);
    // With both control points in one place the arc shrinks to a point and has no direction to
    // step aside from.
    if (arc.Distance() == 0) continue;

    const OwnedHorizon region = map.Region();
    for (double share = 0.01; share < 1; share += 0.07) {
      Pair onArc;
      double azimuth;
      arc.Position(share * arc.Distance(), onArc.y, onArc.x, azimuth);
      // Steps in metres to either side of the arc. Those of 20 must fall into the band that is cut
      // out and those of 500 beyond it; the 100 below merely separates the two groups.
      for (const double aside : {-500, -20, 20, 500}) {
        Pair place;
        sphere.Direct(onArc.y, onArc.x, azimuth + 90, aside, place.y, place.x);
        ASSERT_EQ(kx_horizon_locate(map.get(), region.get(), KX_MODE_GEOGRAPHIC, place.x, place.y),
                  std::fabs(aside) < 100 ? KX_OUTSIDE : KX_INSIDE)
            << place << aside;
      }
    }
  }
}

}  // namespace
}  // namespace tabrinx
