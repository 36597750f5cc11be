/*
 * Tests world map projections in both directions, from degrees to map points and back. One table
 * of cases feeds the shared projection suite and, further down, the check of the map rims; the
 * other tests bring small tables or numbers of their own. Their rows build a TestMap from a
 * projection name and a parameter list, often on a unit sphere, so that the expected points come
 * straight from the bare formulas and are measured in radii. Later tests turn to outlines, flags,
 * the lobes and cuts of Goode_Homolosine and the extent of Loximuthal.
 */
#include "coordsys/projections/codes.h"
#include "coordsys/projections/methods.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

// Sets the central meridian to 0 beside the one parameter under test, so With("Option", 1) yields
// two entries and x is counted from Greenwich.
ParameterValues With(const char* name, double value) {
  return {{"Central_Meridian", 0}, {name, value}};
}
ParameterValues Secant(double parallel) { return With("Standard_Parallel_1", parallel); }
ParameterValues OfType(double type) { return With("Auxiliary_Sphere_Type", type); }

const ParameterValues kGreenwich = {{"Central_Meridian", 0}};

// Near the poles the y of these maps hardly changes with the latitude.
ProjectionCase EqualArea(const char* projection, ParameterValues parameters = kGreenwich) {
  // A flat y makes the inverse touchy there: an error in the last bits of y comes back as a far
  // larger error in latitude, so these cases need a wider tolerance at the poles.
  return {.projection = projection, .parameters = parameters, .poleTolerance = 1e-4};
}

// Near the poles the rim of these maps runs almost level, far from the chords of the outline.
ProjectionCase Rounded(const char* projection, ParameterValues parameters = kGreenwich) {
  return {.projection = projection, .parameters = parameters, .outlineSlack = 12000};
}

// RimKeepsItsSideUpToThePoles walks this same table, so a row added here has to pass there too.
// The Winkel_Tripel row with 90 differs in kind from the one with 50.467: cos 90° = 0 removes the
// part of x that gives the poles a width.
const ProjectionCase kCases[] = {
    {.projection = "Eckert_I", .parameters = kGreenwich},
    EqualArea("Eckert_II"),
    Rounded("Eckert_III"),
    EqualArea("Eckert_IV"),
    {.projection = "Eckert_V", .parameters = kGreenwich},
    EqualArea("Eckert_VI"),
    EqualArea("Eckert_IV_Auxiliary_Sphere", OfType(3)),
    EqualArea("Eckert_VI_Auxiliary_Sphere", OfType(1)),
    EqualArea("Flat_Polar_Quartic"),
    {.projection = "Quartic_Authalic", .parameters = kGreenwich},
    {.projection = "Craster_Parabolic", .parameters = kGreenwich},
    Rounded("Van_der_Grinten_I"),
    Rounded("Van_der_Grinten_I_Auxiliary_Sphere", OfType(3)),
    {.projection = "Sinusoidal", .parameters = kGreenwich},
    EqualArea("Mollweide"),
    EqualArea("Mollweide_Auxiliary_Sphere", OfType(3)),
    EqualArea("Goode_Homolosine", With("Option", 0)),
    EqualArea("Goode_Homolosine", With("Option", 1)),
    EqualArea("Goode_Homolosine", With("Option", 2)),
    {.projection = "Robinson", .parameters = kGreenwich},
    {.projection = "Robinson_DRU_MEL", .parameters = kGreenwich},
    {.projection = "Aitoff", .parameters = kGreenwich},
    {.projection = "Hammer_Aitoff", .parameters = kGreenwich},
    {.projection = "Winkel_I", .parameters = Secant(50)},
    Rounded("Winkel_II", Secant(50)),
    {.projection = "Winkel_Tripel", .parameters = Secant(50.467)},
    {.projection = "Winkel_Tripel", .parameters = Secant(90)},
    {.projection = "Times", .parameters = kGreenwich},
    {.projection = "Loximuthal", .parameters = With("Central_Parallel", 40), .exactPoles = false},
    {.projection = "Loximuthal",
     .parameters = With("Central_Parallel", -89.9),
     .exactPoles = false},
};
INSTANTIATE_PROJECTION_SUITE(World, kCases);

// The forward test computes point from place and the test of the edges computes place from point,
// so which of the two is the expected value depends on the test. The default tolerance leaves room
// for a few last bits on a unit sphere; rows written with fewer digits bring their own.
struct KnownPoint {
  const char* projection;
  ParameterValues parameters;
  Pair place;
  Pair point;  // on the unit sphere
  double tolerance = 2e-14;
};

TEST(WorldMaps, PlaceKnownPoints) {
  // The y of the pole on Robinson, 0.8487 · 0.5072 · π = 1.35233. The rows multiply it by the
  // share of that height which the table gives for a parallel.
  constexpr double kRobinsonTop = 0.8487 * 0.5072 * kPi;
  // Between its table rows Robinson is not linear. At 2.5 degrees a straight line from 1 to 0.9986
  // would give 0.9993, but the parabola through -5, 0 and 5 degrees gives 1 - 0.0014 / 4 =
  // 0.99965. At 87.5 degrees the parabola through 80, 85 and 90 gives 0.5722 - 0.022275 +
  // 0.0011375 = 0.5510625. For Goode_Homolosine an option of 0.9996 must act as 1 and 2.5 as 2,
  // while 3 gives the map without cuts, where the pole at longitude 70 lands on x = 0.
  const KnownPoint rows[] = {
      // From the textbook formulas, worked to 60 digits.
      {"Eckert_I", kGreenwich, {100, 55}, {1.11666860271338, 0.884401533348994}},
      {"Eckert_II", kGreenwich, {100, 55}, {0.998563214822644, 1.09699123155231}},
      {"Eckert_III", kGreenwich, {100, 55}, {1.32026943187251, 0.810639150552612}},
      {"Eckert_IV", kGreenwich, {100, 55}, {1.20306903460606, 1.02744459302805}},
      {"Eckert_V", kGreenwich, {100, 55}, {1.21120143859316, 0.846683740093353}},
      {"Eckert_VI", kGreenwich, {100, 55}, {1.06226176651234, 1.04159968400226}},
      {"Flat_Polar_Quartic", kGreenwich, {100, 55}, {1.14230266404544, 0.965924779854368}},
      {"Quartic_Authalic", kGreenwich, {100, 55}, {1.12859921792748, 0.923497226470068}},
      {"Craster_Parabolic", kGreenwich, {100, 55}, {1.03056910745434, 0.965646149443385}},
      {"Van_der_Grinten_I", kGreenwich, {100, 55}, {1.55698711097829, 1.16545956680413}},
      {"Sinusoidal", kGreenwich, {100, 55}, {1.00107973261814, 0.959931088596881}},
      {"Mollweide", kGreenwich, {100, 55}, {1.1096383440323, 1.00132373577038}},
      {"Aitoff", kGreenwich, {100, 55}, {1.12801266630525, 1.05148536448132}},
      {"Hammer_Aitoff", kGreenwich, {100, 55}, {1.06227768666022, 0.990210016166637}},
      {"Winkel_I", Secant(50), {100, 55}, {1.06147787531179, 0.959931088596881}},
      {"Winkel_II", Secant(50), {100, 55}, {1.25169117761194, 0.959931088596881}},
      {"Winkel_Tripel", Secant(50), {100, 55}, {1.12494434215534, 1.0057082265391}},
      // Where the usual formulas cancel or an iteration loses its digits.
      {"Van_der_Grinten_I", kGreenwich, {0.00001, 40}, {1.64940589842239e-7, 0.736501042226507}},
      {"Van_der_Grinten_I", kGreenwich, {-0.0001, -60}, {-1.49068914588147e-6, -1.19998161486444}},
      {"Van_der_Grinten_I", kGreenwich, {179, 0.0001}, {3.12413936106937, 1.74533021087852e-6}},
      {"Mollweide", kGreenwich, {180, 11.4}, {2.79385545365456, 0.2204380321568}},
      {"Mollweide", kGreenwich, {180, 11.5}, {2.79324560638609, 0.222361744913998}},
      {"Mollweide", kGreenwich, {180, 86.9}, {0.426318349579195, 1.39805692523696}},
      {"Mollweide", kGreenwich, {180, 89}, {0.200894057316923, 1.41064183775815}},
      // On and between the rows of the table.
      {"Robinson", kGreenwich, {180, 2.5}, {0.8487 * kPi * 0.99965, kRobinsonTop * 0.031}},
      {"Robinson", kGreenwich, {-180, -90}, {-0.8487 * kPi * 0.5322, -kRobinsonTop}},
      {"Robinson", kGreenwich, {180, 87.5}, {0.8487 * kPi * 0.5510625, kRobinsonTop * 0.98965}},
      {"Robinson_DRU_MEL", kGreenwich, {180, 55}, {kPi * 0.8231, kHalfPi * 0.6769}},
      {"Times", kGreenwich, {180, 90}, {1.789071, 1.707107}, 1e-6},
      {"Times", kGreenwich, {30, -60}, {0.353984, -0.985599}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {90, 40}, {1.203300, 0}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {90, 40.000000000001}, {1.203300, 0}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {180, 90}, {0.083727, 0.872665}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {-180, -90}, {-0.207998, -2.268928}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {30, -60}, {0.439380, -1.745329}, 1e-6},
      // A pole given in grads falls a last bit beyond 90 degrees, which must not mirror the map.
      {"Loximuthal", With("Central_Parallel", 90 + 3e-14), {180, 0}, {0.129778, -kHalfPi}, 1e-6},
      // A pole lies on the meridian of its lobe, and a cut belongs to the lobe east of it.
      {"Goode_Homolosine", With("Option", 3), {70, 90}, {0, 1.36141}, 1e-5},
      {"Goode_Homolosine", With("Option", 0.9996), {-40, 90}, {Radians(30), 1.36141}, 1e-5},
      {"Goode_Homolosine", With("Option", 1), {-20, -90}, {Radians(20), -1.36141}, 1e-5},
      {"Goode_Homolosine", With("Option", 2.5), {-101, 90}, {Radians(-140), 1.36141}, 1e-5},
  };
  for (const KnownPoint& row : rows) {
    const TestMap map(row.projection, row.parameters, kUnitSphere);
    EXPECT_TRUE(IsNear(map.Forward(row.place), row.point, row.tolerance)) << row.projection;
  }
  // The worked example of Snyder's Working Manual.
  const TestMap sinusoidal("Sinusoidal", {{"Central_Meridian", -90}}, kClarke1866);
  // This row is in metres on an ellipsoid. A sphere with the same equatorial radius would put x
  // near 1073334, about 2.1 km short, so it also proves that Sinusoidal takes the flattening into
  // account.
  EXPECT_TRUE(IsNear(sinusoidal.Forward({-75, -50}), {1075471.5, -5540628.0}, 0.1));
}

// The 19 rows stand for the parallels 0, 5, ... 90. At longitude 180 on a unit sphere x is the
// full half length of the parallel, so each factor of the table shows up undiluted. The last row
// keeps a length of 0.5322, since the pole is a line on this map.
TEST(Robinson, KeepsToEveryRowOfItsTables) {
  const struct {
    double length, druMelLength, distance;
  } rows[] = {{1.0, 0.9858, 0.0},       {0.9986, 0.9844, 0.062},  {0.9954, 0.9813, 0.124},
              {0.99, 0.9759, 0.186},    {0.9822, 0.9682, 0.248},  {0.973, 0.9591, 0.31},
              {0.96, 0.9463, 0.372},    {0.9427, 0.9293, 0.434},  {0.9216, 0.9085, 0.4958},
              {0.8962, 0.8835, 0.5571}, {0.8679, 0.8556, 0.6176}, {0.835, 0.8231, 0.6769},
              {0.7986, 0.7872, 0.7346}, {0.7597, 0.7489, 0.7903}, {0.7186, 0.7084, 0.8435},
              {0.6732, 0.6636, 0.8936}, {0.6213, 0.6125, 0.9394}, {0.5722, 0.5641, 0.9761},
              {0.5322, 0.5246, 1.0}};
  const TestMap robinson("Robinson", kGreenwich, kUnitSphere);
  const TestMap druMel("Robinson_DRU_MEL", kGreenwich, kUnitSphere);
  double latitude = 0;
  for (const auto& [length, druMelLength, distance] : rows) {
    const Pair place = {180, latitude};
    const Pair onRobinson = {0.8487 * kPi * length, 0.8487 * 0.5072 * kPi * distance};
    EXPECT_TRUE(IsNear(robinson.Forward(place), onRobinson, 1e-14)) << latitude;
    // Robinson_DRU_MEL shares the distances but not the scale: its lengths multiply π without the
    // factor 0.8487, and its pole lies at y = π / 2 instead of 1.35233.
    const Pair onDruMel = {kPi * druMelLength, kHalfPi * distance};
    EXPECT_TRUE(IsNear(druMel.Forward(place), onDruMel, 1e-14)) << latitude;
    // Only this counter ties a row to its parallel, so a row left out or added in the middle
    // shifts all that follow.
    latitude += 5;
  }
}

// A spherical map on an ellipsoid must first settle on a radius, and the choice differs by
// projection: the mean of both axes for Times, the authalic radius for Robinson, the major axis
// for Robinson_DRU_MEL. With an auxiliary sphere the type parameter decides, where 2.998 must
// still lead to the authalic radius.
TEST(WorldMaps, ChooseTheirSphereForAnEllipsoid) {
  constexpr double kMinorAxis = 6356752.314245;
  constexpr double kAuthalicRadius = 6371007.180918;
  const struct {
    const char* projection;
    ParameterValues parameters;
    double radius;
  } rows[] = {
      {"Times", kGreenwich, (kAxis + kMinorAxis) / 2},
      {"Robinson", kGreenwich, kAuthalicRadius},
      {"Robinson_DRU_MEL", kGreenwich, kAxis},
      {"Goode_Homolosine", kGreenwich, kAxis},
      {"Mollweide_Auxiliary_Sphere", OfType(1), kMinorAxis},
      {"Eckert_IV_Auxiliary_Sphere", OfType(2.998), kAuthalicRadius},
  };
  for (const auto& row : rows) {
    // Both maps get the same parameters and differ only in the spheroid, so they agree only if the
    // first one picked row.radius by itself. The coordinates are in metres, which makes 1e-5 a
    // hundredth of a millimetre.
    EXPECT_TRUE(IsNear(TestMap(row.projection, row.parameters).Forward({100, 30}),
                       TestMap(row.projection, row.parameters, {row.radius, 0}).Forward({100, 30}),
                       1e-5))
        << row.projection;
  }
}

TEST(WorldMaps, AnswerPointsAtAndBeyondTheirEdges) {
  constexpr Pair kNone = {NAN, NAN};
  // Maps differ in what they answer beyond the edge. Eckert_III and Eckert_IV both end at y =
  // 1.3265, yet 1.4 is nowhere on the first and the pole on the second. Winkel_II and Loximuthal
  // may even run on past the pole: y = 3 is 171.887 degrees, and with the central parallel 40 this
  // gives 211.887. The rim of Winkel_Tripel on the equator for parallel 60 is π (1 + 0.5) / 2 =
  // 0.75 π, and a point 1e-9 outside still counts as longitude -180.
  const KnownPoint rows[] = {
      {"Eckert_II", kGreenwich, {0, -90}, {0, -5}},
      {"Eckert_III", kGreenwich, kNone, {0, 1.4}},
      {"Eckert_IV", kGreenwich, {0, 90}, {0, 1.4}},
      {"Eckert_VI", kGreenwich, {0, 90}, {0, 1.4}},
      {"Flat_Polar_Quartic", kGreenwich, {0, 90}, {0, 1.87}},
      {"Quartic_Authalic", kGreenwich, {0, 90}, {0.3, std::sqrt(2)}},
      {"Craster_Parabolic", kGreenwich, {0, 90}, {0.3, std::sqrt(3 * kPi) / 2}},
      {"Sinusoidal", kGreenwich, {0, -90}, {0.3, -kHalfPi}},
      {"Mollweide", kGreenwich, {0, 90}, {0.3, 1.5}},
      {"Van_der_Grinten_I", kGreenwich, {0, 90}, {0, kPi}},
      {"Van_der_Grinten_I", kGreenwich, {Degrees(1e-13), 0}, {1e-13, 0}},
      {"Van_der_Grinten_I", kGreenwich, {170.691542, 60.466750}, {-2.809813203, 1.692657917}, 1e-6},
      {"Robinson", kGreenwich, {0, 90}, {0, 2}},
      {"Aitoff", kGreenwich, {180, 0}, {kPi, 0}},
      {"Hammer_Aitoff", kGreenwich, kNone, {4, 4}},
      {"Winkel_II", Secant(50), {0, Degrees(2)}, {0, 2}},
      {"Winkel_Tripel", Secant(60), {-180, 0}, {-0.75 * kPi - 1e-9, 0}},
      {"Winkel_Tripel", Secant(60), kNone, {2.3, 1.5}},
      {"Winkel_Tripel", Secant(60), kNone, {0, 1.6}},
      {"Times", kGreenwich, {180, 0}, {2.33246, 0}},
      {"Times", kGreenwich, kNone, {2.34, 0}},
      {"Times", kGreenwich, kNone, {0, 1.707107}},
      {"Loximuthal", With("Central_Parallel", 40), {-60.822687, 40}, {4, 0}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 40), {0, 211.887339}, {0, 3}, 1e-6},
      {"Loximuthal", With("Central_Parallel", 0), {69.349290, 90}, {0.05, kHalfPi + 1e-9}, 1e-6},
      {"Goode_Homolosine", With("Option", 1), {30, 90}, {Radians(30), 1.4}},
      {"Goode_Homolosine", With("Option", 1), kNone, {4, 0}},
      {"Goode_Homolosine", With("Option", 0), kNone, {0, 1.42}},
  };
  for (const KnownPoint& row : rows) {
    const Pair place = TestMap(row.projection, row.parameters, kUnitSphere).Inverse(row.point);
    // NaN compares unequal to everything, itself included, so rows that expect no place need their
    // own check.
    EXPECT_TRUE(IsNowhere(row.place) ? IsNowhere(place)
                                     : IsNear(place, row.place, 1e-12 + row.tolerance))
        << row.projection << row.point << " gave " << place;
  }
}

// On the rim the last bit of x may fall on either side of the edge, and an inverse that wraps the
// longitude there would jump from 180 to -180.
TEST(WorldMaps, RimKeepsItsSideUpToThePoles) {
  for (const ProjectionCase& row : kCases) {
    for (int i = 0; i < 20; ++i) {
      // Twenty radii, from kAxis down to 19260.3 m less, make the same rim round differently each
      // time.
      const TestMap map(row.projection, row.parameters, {kAxis - 1013.7 * i, 0});
      for (const double lat : {89.9, 89.99, 89.9999, -89.999999, 90.0}) {
        for (const double lon : {-180.0, 180.0}) {
          const Pair point = map.Forward({lon, lat});
          // Where the pole is a point, or the parallel has shrunk to almost nothing, 179 and 180
          // degrees coincide and no inverse could tell the side. Those places are skipped; maps
          // with a pole line are checked up to 90 degrees.
          if (IsNear(point, map.Forward({std::copysign(179, lon), lat}), 1e-6)) continue;
          ASSERT_NEAR(map.Inverse(point).x, lon, 0.1) << testing::PrintToString(row) << ", " << lat;
        }
      }
    }
  }
}

// This projection has no inverse in closed form, so the search for the place must succeed
// everywhere. The parallels run from 0, where the pole lines are longest, to 90, where they shrink
// to points.
TEST(WinkelTripel, InverseSolvesEveryPointForEveryParallel) {
  RandomPlaces random;
  for (const double parallel : {0.0, 40.0, 68.0, 80.0, 89.0, 90.0}) {
    const TestMap map("Winkel_Tripel", Secant(parallel));
    for (int i = 0; i < 20000; ++i) {
      // Every third longitude lies close to 180 degrees and every second latitude close to the
      // north pole, so every sixth place falls into the corner of both. The fabs keeps the offset
      // from crossing either limit.
      const double lon = i % 3 ? random.Longitude() : kPi - std::fabs(random.Tiny());
      const double lat = i % 2 ? random.Latitude() : kHalfPi - std::fabs(random.Tiny());
      const Pair back = map.Inverse(map.Forward({Degrees(lon), Degrees(lat)}));
      ASSERT_LE(PointGap(lon, lat, Radians(back.x), Radians(back.y)), 1e-6)
          << parallel << Pair{Degrees(lon), Degrees(lat)};
    }
  }
}

// Calls the method directly with null for the last two arguments, so the inverse has to derive
// what it needs from sphere and values alone. Both calls work in place: forward overwrites point,
// and inverse must bring the old numbers back.
TEST(WinkelTripel, InverseNeedsNoConstants) {
  const ProjectionMethod method = MethodOfProjection(KX_PRJ_WINKEL_TRIPEL);
  const double sphere[] = {1, 0};
  double values[KX_PARAMETER_SLOTS] = {};
  values[KX_SLOT_STANDARD_PARALLEL_1] = 1;
  double point[] = {-2, 0.7};
  ASSERT_EQ(method.forward(sphere, values, 1, point, nullptr, nullptr), 1);
  ASSERT_EQ(method.inverse(sphere, values, 1, point, nullptr, nullptr), 1);
  EXPECT_TRUE(IsNear({point[0], point[1]}, {-2, 0.7}, 1e-14));
}

TEST(WorldMaps, HaveTheirOutlinesAndFlags) {
  const struct {
    const char* projection;
    ParameterValues parameters;
    int points;
    uint32_t flags;
  } rows[] = {
      {"Eckert_II", kGreenwich, 7, 0x1e99},
      {"Robinson", kGreenwich, 1467, 0x1e99},
      {"Mollweide", kGreenwich, 1465, 0x1655},
      {"Winkel_Tripel", Secant(89.9999), 1467, 0x1e99},
      {"Winkel_Tripel", Secant(-90), 1467, 0x1655},
      {"Goode_Homolosine", kGreenwich, 1465, 0x455},
      {"Goode_Homolosine", With("Option", 1), 4321, 0x555},
      {"Goode_Homolosine", With("Option", 2), 4321, 0x555},
  };
  for (const auto& row : rows) {
    const TestMap map(row.projection, row.parameters);
    EXPECT_EQ(map.Outline()->npoints, row.points) << row.projection;
    EXPECT_EQ(map.Properties().flags, row.flags | KX_PROPERTY_HAS_EXTENT) << row.projection;
  }
}

// Option 1 has two lobes in the north and four in the south, option 2 three in each half.
TEST(Goode, EachLobeHasItsBoundsAndMeridian) {
  const struct {
    int option;
    double pole, west, east, meridian;
  } lobes[] = {{1, 90, -180, -40, -100},  {1, 90, -40, 180, 30},  {1, -90, -180, -100, -160},
               {1, -90, -100, -20, -60},  {1, -90, -20, 80, 20},  {1, -90, 80, 180, 140},
               {2, 90, -180, -100, -140}, {2, 90, -100, 60, -10}, {2, 90, 60, 180, 130},
               {2, -90, -180, -60, -110}, {2, -90, -60, 100, 20}, {2, -90, 100, 180, 140}};
  for (const auto& lobe : lobes) {
    const TestMap map("Goode_Homolosine", With("Option", lobe.option), kUnitSphere);
    // A pole lies on the meridian of its lobe.
    for (const double lon : {lobe.west + 1e-6, lobe.east - 1e-6}) {
      // Just inside both borders of a lobe the pole must land on the same x. A border that was off
      // by more than 1e-6 degrees towards the inside would hand one of them to the neighbouring
      // lobe, with another meridian.
      EXPECT_NEAR(map.Forward({lon, lobe.pole}).x, Radians(lobe.meridian), 1e-12) << lon;
    }
  }
}

TEST(Goode, RegionLeavesOutTheCuts) {
  const TestMap map("Goode_Homolosine", {{"Central_Meridian", 10}, {"Option", 1}});
  const OwnedHorizon region = map.Region();
  ASSERT_EQ(region->nparts, 5);
  // The four equal parts match the four inner cuts of option 1, one in the north and three in the
  // south; the larger first part stands apart from them.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(region.get()[i].npoints, i == 0 ? 1443 : 722);
  const auto locate = [&](Pair place) {
    return kx_horizon_locate(map.get(), region.get(), KX_MODE_GEOGRAPHIC, place.x, place.y);
  };
  // The central meridian of 10 moves each cut east by 10 degrees: -40 becomes -30 in the north,
  // and -100, -20 and 80 become -90, -10 and 90 in the south. The outer seam at 180 comes round to
  // -170.
  for (const Pair cut : {Pair{-170, 5}, {-30, 50}, {-90, -50}, {-10, -50}, {90, -50}}) {
    EXPECT_EQ(locate(cut), KX_OUTSIDE) << cut;
    EXPECT_EQ(locate({cut.x + 0.001, cut.y}), KX_INSIDE) << cut;
  }
  // The cut at -30 belongs to the north alone and must not go on below the equator.
  EXPECT_EQ(locate({-30, -50}), KX_INSIDE);
}

// The widest parallel is not the central one unless that is the equator. For 10 degrees the
// central parallel reaches only π cos 10° = 3.0939, while the extent must be 3.1296. In y the map
// runs from -90 to 90 degrees less the central parallel, here from -100 to 80.
TEST(Loximuthal, ExtentReachesTheWidestParallel) {
  for (const Pair row : {Pair{0, kPi}, {10, 3.129592}, {-30, 3.030665}, {80, 2.068164}}) {
    const kx_properties extent =
        TestMap("Loximuthal", With("Central_Parallel", row.x), kUnitSphere).Properties();
    EXPECT_TRUE(IsNear({extent.xmax, extent.ymax}, {row.y, Radians(90 - row.x)}, 1e-6));
    EXPECT_TRUE(IsNear({extent.xmin, extent.ymin}, {-row.y, Radians(-90 - row.x)}, 1e-6));
  }
}

}  // namespace
}  // namespace tabrinx
