/*
 * Tests the maps that are cut into arms or faces: the Berghaus star, the cube and Fuller's net of
 * an icosahedron. Fixed points are projected and brought back, and random lines are searched for
 * tears, which the valid region must leave out. The rest checks each map's horizons, outline,
 * faces and properties against its geometry. Horizons come as lists of parts, which small helpers
 * turn into spans, field values and points. Many tests use a sphere of radius 1, on which lengths
 * on the map read as radians.
 */
#include <optional>

#include "coordsys/projections/polyhedral/fuller_net.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

ParameterValues Star(double centre, double meridian = 0, double rotation = 0) {
  return {{"Central_Meridian", meridian},
          {"Latitude_Of_Origin", centre},
          {"XY_Plane_Rotation", rotation}};
}
ParameterValues Layout(double option, double meridian = 0) {
  return {{"Central_Meridian", meridian}, {"Option", option}};
}
// On the default sphere, coordinates are in units of the radius and compare directly with the
// tables of the net.
TestMap Fuller(double option, Figure figure = kUnitSphere) {
  return TestMap("Fuller", {{"Option", option}}, figure);
}

// None of these maps is cut along the whole antimeridian.
const ProjectionCase kCases[] = {
    {.projection = "Berghaus_Star", .parameters = Star(90), .keepsRim = false},
    {.projection = "Berghaus_Star", .parameters = Star(-90, 7, 25), .keepsRim = false},
    {.projection = "Berghaus_Star", .parameters = Star(-40, 7, -110), .keepsRim = false},
    {.projection = "Cube", .parameters = Layout(1, 7), .keepsRim = false},
    {.projection = "Cube", .parameters = Layout(14), .area = {-180, -45, 180, 45}},
    {.projection = "Cube",
     .parameters = Layout(901),
     .area = {-180, -20, 180, 90},
     .keepsRim = false},
    {.projection = "Cube",
     .parameters = Layout(902),
     .area = {-180, -90, 180, 20},
     .keepsRim = false},
    {.projection = "Fuller", .parameters = {{"Option", 0}}, .keepsRim = false, .movable = false},
    {.projection = "Fuller",
     .parameters = {{"Option", 2}},
     .area = {10, 15, 35, 40},
     .movable = false},
};
// Both Fuller cases are marked as not movable; the option is their whole parameter set, with no
// central meridian to shift.
INSTANTIATE_PROJECTION_SUITE(Polyhedral, kCases);

// The parts lie one after another from the head of the list, and the head holds their number. A
// missing list gives an empty span. The span does not own the parts, so the list must outlive it.
std::span<const kx_horizon> PartsOf(const OwnedHorizon& list) {
  return {list.get(), list ? static_cast<size_t>(list->nparts) : 0};
}
// Reads one integer field from every part in order, so that a whole list can be compared with a
// vector at once.
std::vector<int> Each(const OwnedHorizon& list, int32_t kx_horizon::*field) {
  std::vector<int> values;
  for (const kx_horizon& part : PartsOf(list)) values.push_back(part.*field);
  return values;
}
// Coordinates are stored in turn, x then y, so point i starts at 2 * i.
Pair At(const kx_horizon& part, int i) { return {part.points[2 * i], part.points[2 * i + 1]}; }

// The assertion on the count leaves the function early, which keeps the loop from reading past the
// shorter of the two lists.
void ExpectPoints(const kx_horizon& part, const std::vector<Pair>& points, double tolerance) {
  ASSERT_EQ(part.npoints, std::ssize(points));
  for (int i = 0; i < part.npoints; ++i)
    EXPECT_TRUE(IsNear(At(part, i), points[i], tolerance)) << i;
}

// Measures on the globe, so a pole under any longitude, or 180 against -180, counts as the same
// place. The arguments are in degrees.
double Gap(Pair a, Pair b) {
  return PointGap(Radians(a.x), Radians(a.y), Radians(b.x), Radians(b.y));
}
double Distance(Pair a, Pair b) { return std::hypot(a.x - b.x, a.y - b.y); }
// A place exactly on the edge of the region counts as valid, since just KX_OUTSIDE is refused.
bool IsValid(const TestMap& map, const OwnedHorizon& region, Pair place) {
  return kx_horizon_locate(map.get(), region.get(), KX_MODE_GEOGRAPHIC, place.x, place.y) !=
         KX_OUTSIDE;
}

TEST(PolyhedralMaps, PlaceKnownPointsAndFindThemAgain) {
  // Four times this is 1.107149, the arc between neighbouring corners of an icosahedron and so the
  // side of a face. The height of such a triangle is 0.958819, a sixth of which is the next
  // constant.
  constexpr double kQuarterSide = 0.2767871794485226;
  constexpr double kSixthHeight = 0.15980315256284178;
  const auto inDegrees = [](double lon, double lat) { return Pair{Degrees(lon), Degrees(lat)}; };
  // On the star about the north pole, the south pole splits into tips 72 degrees apart. Longitudes
  // 36 and -108 lie on cuts and go to the arm nearer the central meridian: 36 to the lowest tip,
  // -108 to the one at -pi * (sin 72, cos 72). In a cap of the cube, offsets from the middle of a
  // face shrink with the distance to the pole: (30, -60) is 15 degrees left of the middle 45, and
  // 15 * 30 / 45 = 10, so x is 35 degrees, or 0.610865.
  const struct {
    const char* projection;
    ParameterValues parameters;
    Pair place;
    Pair point;
  } rows[] = {
      {"Berghaus_Star", Star(90), {90, 0}, {kHalfPi, 0}},
      {"Berghaus_Star", Star(90, 0, 90), {90, 0}, {0, kHalfPi}},
      {"Berghaus_Star", Star(90), {36, -90}, {0, -kPi}},
      {"Berghaus_Star", Star(90), {-108, -90}, {-2.987832, -0.970806}},
      {"Berghaus_Star", Star(90), {180, -90}, {1.846582, 2.541602}},
      {"Berghaus_Star", Star(-90, 10), {-170, -60}, {0, -kPi / 6}},
      {"Berghaus_Star", Star(0, 10), {10, 0}, {0, 0}},
      {"Berghaus_Star", Star(30, 10), {10, 60}, {0, kPi / 6}},
      // This meridian runs level through its arm; the next lies a few centimetres beside the axis.
      {"Berghaus_Star", Star(90), {51.8272923730, -45}, {2.146902, -0.970806}},
      {"Berghaus_Star", Star(90), {4e-7, -45}, {0, -0.75 * kPi}},
      {"Cube", Layout(0), {10, 45}, {0.174533, 0.785398}},
      {"Cube", Layout(10), {30, -60}, {0.610865, -1.047198}},
      {"Cube", Layout(10), {180, 90}, {kPi / 4, kHalfPi}},
      {"Cube", Layout(-3), {30, 60}, {-2.181662, 2.094395}},
      {"Cube", Layout(4.9995), {30, 60}, {-0.261799, 1.396263}},
      {"Cube", Layout(903), {-30, 60}, {2.181662, 2.094395}},
      {"Cube", Layout(3), {100, 50}, {-3.054326, 2.113788}},
      {"Cube", Layout(901.7), {10, 20}, {-1.405960, 2.792527}},
      {"Cube", Layout(902), {10, 20}, {1.134464, -0.077570}},
      // The centres of the faces 1, 6, 17 and 20.
      {"Fuller",
       {},
       inDegrees(0.5064955821866585, -0.2309616470581348),
       {-5 * kQuarterSide, 7 * kSixthHeight}},
      {"Fuller",
       {},
       inDegrees(1.794075293757429, -1.054751254964798),
       {-9 * kQuarterSide, -5 * kSixthHeight}},
      {"Fuller",
       {},
       inDegrees(2.408163135023824, 0.07906611869194431),
       {-5 * kQuarterSide, -5 * kSixthHeight}},
      {"Fuller",
       {{"Option", 105}},
       inDegrees(-2.739604455108165, -0.4917154256877436),
       {5 * kQuarterSide, -7 * kSixthHeight}},
  };
  for (const auto& row : rows) {
    const TestMap map(row.projection, row.parameters, kUnitSphere);
    const Pair point = map.Forward(row.place);
    EXPECT_TRUE(IsNear(point, row.point, 1e-6)) << row.projection << row.place;
    // Compared as places on the globe, because several rows are poles, where the longitude that
    // comes back may differ.
    EXPECT_LE(Gap(map.Inverse(point), row.place), 1e-6) << row.projection << row.place;
  }
}

TEST(PolyhedralMaps, InverseRefusesPointsBesideTheMap) {
  const TestMap cube("Cube", Layout(0), kUnitSphere);
  EXPECT_TRUE(IsNowhere(cube.Inverse({0, 1})));
  // The ring ends at pi, and 3.5 lies a little past it. The point is taken as wrapped round: 200.5
  // - 360 is about -159.5 degrees.
  EXPECT_TRUE(IsNear(cube.Inverse({3.5, 0}), {Degrees(3.5) - 360, 0}, 1e-12));
  const TestMap square("Cube", Layout(902), kUnitSphere);
  EXPECT_TRUE(IsNowhere(square.Inverse(square.Forward({0, 90}))));

  const TestMap net = Fuller(0, kSphere);
  // The height is nine of the sixth heights used above, 9 * 0.159803. The inverse allows some
  // slack past the edge: 500 metres above is still found, 700 is not.
  const Pair top = {-1.4 * kAxis, 1.438228373065576 * kAxis};
  EXPECT_FALSE(IsNowhere(net.Inverse({top.x, top.y + 500})));
  EXPECT_TRUE(IsNowhere(net.Inverse({top.x, top.y + 700})));
  EXPECT_TRUE(IsNowhere(net.Inverse({1e30, 1e30})));
  constexpr Pair kEastEnd = {2.9, -0.3};
  constexpr Pair kWestEnd = {-2.5, -0.2};
  EXPECT_TRUE(IsNowhere(Fuller(6).Inverse(kEastEnd)));
  for (const int option : {0, 3, 106, 206})
    EXPECT_TRUE(IsNowhere(Fuller(option).Inverse(kWestEnd)));
  // A pole comes back with longitude 180 whatever longitude went in.
  for (const double pole : {90, -90}) {
    EXPECT_TRUE(IsNear(net.Inverse(net.Forward({12, pole})), {180, pole}, 1e-12));
  }
}

// Halves a line on the globe down to where its image jumps, if it does.
std::optional<Pair> FindJump(const TestMap& map, Pair from, Pair to) {
  // Keeps the half whose ends lie further apart on the map, which is the half that holds the jump.
  // Thirty halvings shrink 15 degrees to about 1.4e-8, a millimetre or two on the ground.
  for (int pass = 0; pass < 30; ++pass) {
    const Pair middle = {(from.x + to.x) / 2, (from.y + to.y) / 2};
    const Pair point = map.Forward(middle);
    const bool inFirstHalf = Distance(map.Forward(from), point) > Distance(point, map.Forward(to));
    (inFirstHalf ? to : from) = middle;
  }
  // Ends so close together can lie 100 kilometres apart on the map just where it is torn. Smaller
  // gaps, as near the point where a tear closes, are not counted.
  if (Distance(map.Forward(from), map.Forward(to)) < 1e5) return std::nullopt;
  return from;
}

// Runs over 64 maps: one Fuller net, fifteen stars and 48 cubes.
TEST(PolyhedralMaps, RegionLeavesOutEveryTearAndLittleElse) {
  std::vector<std::pair<const char*, ParameterValues>> maps = {{"Fuller", {}}};
  for (const double meridian : {0, 80, -135}) {
    for (const double centre : {90, 60, 0, -60, -90})
      maps.push_back({"Berghaus_Star", Star(centre, meridian)});
    for (int option = 0; option < 16; ++option) maps.push_back({"Cube", Layout(option, meridian)});
  }
  for (const auto& [projection, parameters] : maps) {
    SCOPED_TRACE(projection + testing::PrintToString(parameters));
    const TestMap map(projection, parameters);
    const OwnedHorizon region = map.Region();
    RandomPlaces random;
    int tears = 0;
    for (int i = 0; i < 400; ++i) {
      const Pair from = {random.Uniform(-180, 180), random.Uniform(-70, 70)};
      // Random places must all be valid, which holds as long as the strips left out round the
      // tears are very thin. Wider strips would soon catch one of the 400.
      ASSERT_TRUE(IsValid(map, region, from)) << from;
      ASSERT_LE(Gap(map.Inverse(map.Forward(from)), from), 1e-6) << from;
      // The end may pass the antimeridian, up to longitude 195, so that tears there are found as
      // well.
      const Pair to = {from.x + random.Uniform(-15, 15), from.y + random.Uniform(-10, 10)};
      if (const std::optional<Pair> tear = FindJump(map, from, to)) {
        ++tears;
        ASSERT_FALSE(IsValid(map, region, *tear)) << *tear;
      }
    }
    // Shows that the search did find tears; without it a map on which none turned up would pass
    // unchecked.
    EXPECT_GT(tears, 5);
  }
}

TEST(Berghaus, HasItsCutsOutlineAndPoles) {
  // The last row lies just below the equator. Its eight parts, against six for a centre at 0, show
  // that the sign of even the smallest latitude decides.
  const struct {
    double centre;
    std::vector<int> cutPoints;
    int outlinePoints;
    uint32_t poles;
  } rows[] = {
      {90, {722, 722, 722, 722, 722}, 3601, 0x56},
      {86, {7202, 7202, 7202, 7202, 7202, 361}, 36001, 0x66},
      {0, {1802, 1802, 1802, 1802, 1802, 361}, 9001, 0x65},
      {-60, {602, 1802, 1802, 1802, 1802, 1201, 724, 361}, 9001, 0x60},
      {-1e-17, {1802, 1802, 1802, 1802, 1802, 3, 724, 361}, 9001, 0x60},
  };
  for (const auto& row : rows) {
    const TestMap map("Berghaus_Star", Star(row.centre), kUnitSphere);
    EXPECT_EQ(Each(map.Region(), &kx_horizon::npoints), row.cutPoints);
    EXPECT_EQ(map.Outline()->npoints, row.outlinePoints);
    const kx_properties properties = map.Properties();
    EXPECT_EQ(properties.flags, 0x3500 | row.poles);
    // The tips lie pi from the centre, one of them straight down. The leftmost is 72 degrees round
    // from it, and the two highest are 36 degrees from straight up, so the extent starts at x =
    // -2.987832 and ends at y = 2.541602.
    EXPECT_TRUE(IsNear({properties.xmin, properties.ymax},
                       {-kPi * std::sin(Radians(72)), kPi * std::cos(Radians(36))}, 1e-14));
  }
  EXPECT_EQ(Each(TestMap("Berghaus_Star", Star(-90)).Region(), &kx_horizon::wrap),
            (std::vector{3, 1, 2, 1, 2}));
}

TEST(Cube, HorizonsFollowTheLayout) {
  // The strip left out reaches 2e-7 radians to either side of a tear, so along the parallel 45 it
  // runs from kBand to kCap.
  constexpr double kMargin = Degrees(2e-7);
  constexpr double kCap = 45 + kMargin;
  constexpr double kBand = 45 - kMargin;
  const OwnedHorizon oneRing = TestMap("Cube", Layout(0)).Region();
  EXPECT_EQ(Each(oneRing, &kx_horizon::wrap), (std::vector{3, 3, 1, 1, 2, 3, 1, 1, 2, 2, 2}));
  EXPECT_EQ(oneRing->npoints, 19);
  ExpectPoints(PartsOf(oneRing)[9], {{-180, -45}, {-90, -45}}, 1e-12);
  EXPECT_EQ(TestMap("Cube", Layout(10)).Region()->wrap, KX_WRAP_EAST);
  EXPECT_EQ(TestMap("Cube", Layout(0, 90)).Region()->wrap, KX_WRAP_WEST);

  const OwnedHorizon twoRings = TestMap("Cube", Layout(7)).Region();
  ASSERT_EQ(twoRings->nparts, 12);
  // Lies half a margin past the antimeridian, so that the strip along it reaches over to the other
  // side. The part below joins that strip to a second one, which follows the parallel 45 from 180
  // back to longitude 0.
  constexpr double kBeyond = 180 + kMargin / 2;
  ExpectPoints(PartsOf(twoRings)[1],
               {{kBeyond, -kCap},
                {180 - kMargin, -kCap},
                {180 - kMargin, kBand},
                {90, kBand},
                {0, kBand},
                {0, kCap},
                {90, kCap},
                {kBeyond, kCap},
                {kBeyond, -kCap}},
               1e-12);

  // On this sphere half the side of a face is 1.
  const OwnedHorizon outline = TestMap("Cube", Layout(5, 33), {4 / kPi, 0}).Outline();
  // The ring of four faces is 8 wide and 2 high, and both caps sit on its second face from the
  // left, between x = -2 and 0. The central meridian of 33 does not shift the outline.
  EXPECT_EQ(Each(outline, &kx_horizon::kind), (std::vector{1, 2, 2, 2, 2}));
  ExpectPoints(*outline,
               {{-4, 1},
                {-2, 1},
                {-2, 3},
                {0, 3},
                {0, 1},
                {2, 1},
                {4, 1},
                {4, -1},
                {2, -1},
                {0, -1},
                {0, -3},
                {-2, -3},
                {-2, -1},
                {-4, -1},
                {-4, 1}},
               1e-14);
  ExpectPoints(*TestMap("Cube", Layout(901), {4 / kPi, 0}).Outline(), {{-5, 0}, {-1, 4}}, 1e-14);
}

TEST(Cube, FacesOnGlobeAndMapMatch) {
  // A meridian of 360 must count as 0, for which faces exist, and the false easting must show in
  // the corners on the plane as it does in projected points.
  ParameterValues parameters = Layout(1, 360);
  parameters["False_Easting"] = 1000;
  const TestMap map("Cube", parameters, kUnitSphere);
  const OwnedHorizon globe(kx_projcs_face_gcs(map.get()));
  const OwnedHorizon plane(kx_projcs_face_pcs(map.get()));
  ASSERT_EQ(Each(globe, &kx_horizon::wrap), (std::vector{3, 2, 2, 1, 1, 2, 2, 1, 1}));
  ASSERT_EQ(Each(plane, &kx_horizon::npoints), (std::vector{5, 4, 4, 4, 4, 4, 4, 4, 4}));
  // Part 0 is the ring; the other eight are closed triangles, so their fourth point repeats the
  // first and is skipped.
  for (int part = 1; part < 9; ++part) {
    for (int i = 0; i < 3; ++i) {
      const Pair corner = At(PartsOf(globe)[part], i);
      // A corner at latitude 45 belongs to the ring and to a cap, which may lie apart on the map.
      // Moving it 4.5e-8 degrees towards the pole makes Forward choose the cap, and shifts the
      // image by less than the tolerance.
      const Pair inCap = {corner.x, corner.y * (1 + 1e-9)};
      EXPECT_TRUE(IsNear(map.Forward(inCap), At(PartsOf(plane)[part], i), 1e-8)) << part;
    }
  }
  // Another layout, or the same one with a moved meridian, gives no list of faces on either side.
  for (const ParameterValues& other : {Layout(0), Layout(901), Layout(1, 10)}) {
    EXPECT_FALSE(OwnedHorizon(kx_projcs_face_gcs(TestMap("Cube", other).get())));
    EXPECT_FALSE(OwnedHorizon(kx_projcs_face_pcs(TestMap("Cube", other).get())));
  }
}

// The edge of each piece on the globe must fall onto its edge in the net, and come back.
TEST(Fuller, EveryPieceFillsItsOutline) {
  for (const int option : {1,  2,  3,  4,  5,  6,  7,  8,  9,   10,  11,  12,
                           13, 14, 15, 16, 17, 18, 19, 20, 106, 117, 206, 217}) {
    SCOPED_TRACE(option);
    const TestMap map = Fuller(option);
    const OwnedHorizon region = map.Region();
    const OwnedHorizon outline = map.Outline();
    // The two pieces round a pole have longer regions than the others.
    const bool aroundPole = option == 10 || option == 15;
    EXPECT_EQ(region->npoints, aroundPole ? 1558 : option == 117 ? 1037 : 778);
    // The detour by way of the point, against going straight from a to b, is zero exactly on the
    // edge. It grows with the square of the offset: h beside the middle of an edge 1.1 long adds
    // about 1.8 * h * h, so the limit of 1e-12 admits offsets up to some 7e-7.
    const auto offOutline = [&outline](Pair point) {
      double least = INFINITY;
      for (int i = 0; i + 1 < outline->npoints; ++i) {
        const Pair a = At(*outline, i);
        const Pair b = At(*outline, i + 1);
        least = std::fmin(least, Distance(a, point) + Distance(point, b) - Distance(a, b));
      }
      return least;
    };
    // For the pieces round a pole the last three points are passed over, as they are not held to
    // lie on the edge in the net.
    for (int i = 0; i < region->npoints - (aroundPole ? 3 : 0); ++i) {
      const Pair place = At(*region, i);
      const Pair point = map.Forward(place);
      ASSERT_LE(offOutline(point), 1e-12) << place;
      ASSERT_LE(Gap(map.Inverse(point), place), 1e-6) << place;
    }
    RandomPlaces random;
    for (int i = 0; i < 500; ++i) {
      const Pair place = {Degrees(random.Longitude()), Degrees(random.Latitude())};
      const Pair point = map.Forward(place);
      // The result becomes a bool, which relies on KX_OUTSIDE being zero. Region and outline must
      // then agree on every random place, inside the piece or not.
      const bool inOutline =
          kx_horizon_locate(map.get(), outline.get(), KX_MODE_PROJECTED, point.x, point.y);
      ASSERT_EQ(IsValid(map, region, place), inOutline) << place;
    }
  }
}

// The tables of the net are checked against each other.
TEST(Fuller, EdgesCrossTheAntimeridianWhereTheTableSaysSo) {
  // The table holds radians, so the unit vector follows without conversion.
  const auto vertex = [](int number) {
    const LonLat place = fuller::SpherePoint(number);
    return Vector3{std::cos(place.lat) * std::cos(place.lon),
                   std::cos(place.lat) * std::sin(place.lon), std::sin(place.lat)};
  };
  for (const auto& [crossing, from, to] :
       {std::array{14, 7, 8}, {15, 7, 12}, {16, 9, 10}, {17, 10, 12}, {18, 11, 12}, {19, 2, 7}}) {
    // The cross product is normal to the plane of the great circle through both ends, so a zero
    // dot product puts the crossing on that circle. Together with the longitude of exactly pi this
    // fixes the place.
    EXPECT_NEAR(Dot(vertex(crossing), Cross(vertex(from), vertex(to))), 0, 1e-14) << crossing;
    EXPECT_EQ(fuller::SpherePoint(crossing).lon, kPi);
  }
}

TEST(Fuller, OutlineKeepsItsDistanceFromTheNet) {
  // The numbers of the net's corners in order round its rim. The first is repeated at the end, so
  // that neighbouring entries give every edge, the closing one included.
  constexpr int kCorners[] = {1,  2,  3,  8,  9,  4,  10, 5,  11, 18, 17, 16, 26, 25,
                              15, 24, 21, 14, 20, 23, 22, 19, 12, 13, 6,  7,  1};
  const OwnedHorizon outline = Fuller(0, kWgs84).Outline();
  for (int i = 0; i < outline->npoints; ++i) {
    const Pair point = At(*outline, i);
    double least = INFINITY;
    for (size_t edge = 0; edge + 1 < std::size(kCorners); ++edge) {
      const XY start = fuller::NetPoint(kCorners[edge]);
      const XY end = fuller::NetPoint(kCorners[edge + 1]);
      const Pair along = {kAxis * (end.x - start.x), kAxis * (end.y - start.y)};
      const Pair offset = {point.x - kAxis * start.x, point.y - kAxis * start.y};
      // The share of the edge at which the point's foot falls. Clamping it to 0 and 1 makes the
      // nearer end count when the foot lies beyond the edge, as happens round the corners.
      const double part = std::clamp(
          (offset.x * along.x + offset.y * along.y) / (along.x * along.x + along.y * along.y), 0.0,
          1.0);
      least = std::fmin(least, Distance(offset, {part * along.x, part * along.y}));
    }
    // The net is scaled by the axis, so the distance of 0.1 is in metres.
    EXPECT_NEAR(least, 0.1, 1e-6) << i;
  }
}

TEST(Fuller, FacesCoverTheGlobeOnceAndKeepToTheirPlaces) {
  const TestMap map = Fuller(0);
  const OwnedHorizon globe(kx_projcs_face_gcs(map.get()));
  const OwnedHorizon plane(kx_projcs_face_pcs(map.get()));
  ASSERT_EQ(globe->nparts, 29);
  ASSERT_EQ(plane->nparts, 29);
  const std::vector<int> counts = Each(globe, &kx_horizon::npoints);
  EXPECT_EQ((std::array{counts[0], counts[5], counts[6]}), (std::array{763, 596, 94}));
  // The last face has one more point on the globe than in the net, so points of the two lists
  // cannot be paired by index there.
  EXPECT_EQ(PartsOf(plane)[28].npoints, counts[28] - 1);

  const auto holds = [](const kx_horizon& part, Pair point) {
    return kx_point_in_polygon(point.x, point.y, part.points, part.npoints) != KX_OUTSIDE;
  };
  RandomPlaces random;
  for (int i = 0; i < 500; ++i) {
    const Pair place = {random.Uniform(-180, 180), random.Uniform(-89, 89)};
    int holders = 0;
    for (int part = 0; part < 29; ++part) {
      const bool onGlobe = holds(PartsOf(globe)[part], place);
      holders += onGlobe;
      // A place must lie in a face on the globe exactly when its image lies in the face of the
      // same index in the net.
      ASSERT_EQ(holds(PartsOf(plane)[part], map.Forward(place)), onGlobe) << place << part;
    }
    // No holder would mean a gap and two an overlap. An edge is held by both its faces, but random
    // places practically do not fall on one.
    ASSERT_EQ(holders, 1) << place;
  }
}

TEST(Fuller, HasItsHorizonsAndProperties) {
  const TestMap map = Fuller(0, kWgs84);
  // Thirteen cuts in all: the first six have 543 points and the other seven 531.
  std::vector<int> cutPoints(13, 531);
  std::fill_n(cutPoints.begin(), 6, 543);
  EXPECT_EQ(Each(map.Region(), &kx_horizon::npoints), cutPoints);
  const OwnedHorizon outline = map.Outline();
  EXPECT_EQ(outline->npoints, 167);
  const kx_properties properties = map.Properties();
  // The outline starts at the top of the net, drawn in from the extent by the distance tested
  // above.
  EXPECT_NEAR(At(*outline, 0).y, properties.ymax - 0.1, 1e-8);
  // The left end of the net lies eleven quarter sides from the origin: 11 * 0.276787 is 3.044659.
  EXPECT_NEAR(properties.xmin, -3.044658973933749 * kAxis, 1e-8);
  EXPECT_NEAR(properties.pole_longitude, 85, 1e-12);
  EXPECT_EQ(properties.flags, 0xad66u);
  EXPECT_EQ(Fuller(117).Properties().flags, 0x2866u);
  EXPECT_EQ(Fuller(106.5).Properties().flags, 0x2a66u);
}

}  // namespace
}  // namespace tabrinx
