/*
 * Runs one set of checks over rows that pair a projection with its parameters. Each check builds
 * maps from its row and sends places of the row's area through them. It compares the results with
 * the inverse, with a second map built another way, or with the horizons, extent and flags by
 * which the map describes itself. Helpers make the sample places and measure gaps on the ground or
 * on the map. The tests share only constants, so they need no order among themselves. The last
 * functions name the cases and fail a family that has a projection without a row.
 */
#include "tests/coordsys/projections/projection_suite.h"

#include <algorithm>
#include <span>
#include <vector>

#include "coordsys/projections/codes.h"
#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/number_text.h"
#include "tests/coordsys/geodesy/fixtures.h"

namespace tabrinx {
namespace {

// RimKeepsItsSide picks from these by index, so an even step there is the sphere and an odd one
// the ellipsoid.
constexpr Figure kFigures[] = {kSphere, kWgs84};

// The edges, points just inside them, the middle and some steps that hit no special place.
std::vector<double> Steps(double from, double to) {
  std::vector<double> steps = {from, from + 0.01, (from + to) / 2, to - 0.01, to};
  // Parts run from 0.0371 to 0.964, which makes 14 steps beside the 5 above. From -180 to 180 the
  // first lands at -166.644, clear of round degrees where a formula may have a special case.
  for (double part = 0.0371; part < 1; part += 0.0713) steps.push_back(from + part * (to - from));
  return steps;
}

// Pairs each longitude step with each latitude step, 19 by 19, so an area gives 361 places.
std::vector<Pair> Places(const Area& area) {
  std::vector<Pair> places;
  for (const double lon : Steps(area.west, area.east)) {
    for (const double lat : Steps(area.south, area.north)) places.push_back({lon, lat});
  }
  return places;
}

// The same without the edges, on which a rounding decides the side of a cut.
std::vector<Pair> InnerPlaces(const Area& area) {
  // Steps adds its own 0.01 inside the shrunken box. From a west edge of -180 the first two
  // longitudes are therefore -179.987 and -179.977.
  return Places({area.west + 0.013, area.south + 0.013, area.east - 0.013, area.north - 0.013});
}

// One place off the middle in both directions, so that it avoids the lines of symmetry. The whole
// globe gives longitude 21.6 and latitude 23.4.
Pair InnerPlace(const Area& area) {
  return {std::lerp(area.west, area.east, 0.56), std::lerp(area.south, area.north, 0.63)};
}

// Takes degrees, while PointGap wants radians. The row tolerances it is compared with are in
// metres.
double GroundGap(Pair a, Pair b) {
  return PointGap(Radians(a.x), Radians(a.y), Radians(b.x), Radians(b.y));
}

bool Has(const std::string& name, const char* word) { return name.find(word) != name.npos; }
// Sorts parameters by words in their names. MapTurnsWithItsLongitudes shifts just these, so a
// parameter that holds a longitude under another name would stay behind and make the turned map
// differ.
bool IsLongitude(const std::string& name) {
  return Has(name, "Longitude") || Has(name, "Meridian");
}
// The wider group, which GradsAndFeetGiveTheSameMap converts to grads. A new angular parameter
// must match one of these words, or its number would be read in grads while still meaning degrees.
bool IsAngle(const std::string& name) {
  return IsLongitude(name) || Has(name, "Latitude") || Has(name, "Parallel") ||
         Has(name, "Azimuth") || Has(name, "Rotation");
}

// The same point within rounding, which grows with the distance from the origin.
testing::AssertionResult IsSamePoint(Pair actual, Pair expected, double tolerance) {
  const double size = std::hypot(expected.x, expected.y);
  // At 1e7 metres from the origin the last term allows 0.01 metres, at the origin nothing.
  return IsNear(actual, expected, 1e-4 + tolerance + 1e-9 * size);
}

double DistanceToSegment(Pair point, const double* from, const double* to) {
  const Pair along = {to[0] - from[0], to[1] - from[1]};
  const Pair offset = {point.x - from[0], point.y - from[1]};
  const double length2 = along.x * along.x + along.y * along.y;
  // The clamp keeps the nearest spot between the ends, and a segment of no length counts as its
  // first end instead of dividing 0 by 0. For the point (3, 4) and the segment from (0, 0) to (2,
  // 0) the part is 6 / 4, cut to 1, and the distance is that to (2, 0), about 4.12.
  const double part =
      length2 == 0 ? 0 : std::clamp((offset.x * along.x + offset.y * along.y) / length2, 0.0, 1.0);
  return std::hypot(offset.x - part * along.x, offset.y - part * along.y);
}

// The corners are xmin, ymin, xmax, ymax. The result is the larger overshoot along one axis, not
// the diagonal: 3 to the right of a corner and 4 above it gives 4, not 5. A point inside has four
// terms of 0 or less, so the final 0.0 wins.
double DistanceToBox(Pair point, const double* corners) {
  return std::max({corners[0] - point.x, corners[1] - point.y, point.x - corners[2],
                   point.y - corners[3], 0.0});
}

// 0 for a point inside.
double DistanceToOutline(const TestMap& map, const kx_horizon* outline, Pair point) {
  // A point on the border counts as inside here, since only KX_OUTSIDE goes on to the measuring
  // below.
  if (kx_horizon_locate(map.get(), outline, KX_MODE_PROJECTED, point.x, point.y) != KX_OUTSIDE) {
    return 0;
  }
  double distance = INFINITY;
  // The outline pointer is the first element of an array of parts, and that first part holds their
  // number. The nearest part decides the distance.
  for (const kx_horizon& part : std::span(outline, outline->nparts)) {
    if (part.kind == KX_HORIZON_BOX) {
      distance = std::fmin(distance, DistanceToBox(point, part.points));
      continue;
    }
    for (int i = 0; i < part.npoints; ++i) {
      // Points are stored as x, y in turn. The remainder closes the ring: with 4 points the last
      // side runs from point 3 back to point 0.
      const double* next = part.points + 2 * ((i + 1) % part.npoints);
      distance = std::fmin(distance, DistanceToSegment(point, part.points + 2 * i, next));
    }
  }
  return distance;
}

// Converts the points in one call. Each must be finite and counted, or NaN twice.
void ExpectHonestCount(const TestMap& map, std::vector<double> points, int direction) {
  const int count = static_cast<int>(points.size() / 2);
  const int converted = kx_projcs_transform(map.get(), count, points.data(), direction);
  // With nothing counted there is no number to compare, so a map that converts none of the points
  // ends the check here. This lets the same helper serve maps with senseless parameters.
  if (converted < 1) return;
  int finite = 0;
  for (int i = 0; i < count; ++i) {
    const Pair point = {points[2 * i], points[2 * i + 1]};
    if (std::isfinite(point.x) && std::isfinite(point.y)) {
      ++finite;
    } else {
      EXPECT_TRUE(IsNowhere(point)) << point;
    }
  }
  EXPECT_EQ(converted, finite);
}

// Drives a map through each kind of call with ordinary, extreme and absurd input. It asks for no
// particular result, only for honest counts and finite extents, so it also suits maps whose
// parameters make no sense.
void ExpectToEnd(const TestMap& map) {
  ExpectHonestCount(map, {0, 0, 10, 20, -180, 90, 180, -90, 90, 0, 1e300, 45, -77, -33},
                    KX_GEOG_TO_PROJ);
  ExpectHonestCount(map, {0, 0, 1e5, -2e6, -3e7, 3e7, 1e12, 5, 1e300, -1e300, 1e-300, 1.1e7},
                    KX_PROJ_TO_GEOG);
  // The results are dropped at once. Building and freeing them is the whole test, and null is
  // accepted.
  map.Region();
  map.Outline();
  // Called directly because TestMap::Properties throws on null, which is an allowed answer here.
  const HeapBlock<kx_properties> record(kx_projcs_properties_extent(map.get()));
  if (record && (record->flags & KX_PROPERTY_HAS_EXTENT)) {
    // One infinite or NaN edge makes the whole sum infinite or NaN, so a single test covers all
    // four.
    EXPECT_TRUE(std::isfinite(record->xmax - record->xmin + record->ymax - record->ymin));
  }
}

TEST_P(ProjectionSuite, PointsComeBack) {
  const ProjectionCase& row = GetParam();
  for (const Figure figure : kFigures) {
    const TestMap map(row.projection, row.parameters, figure);
    for (const Pair place : Places(row.area)) {
      const Pair back = map.Inverse(map.Forward(place));
      ASSERT_LE(GroundGap(back, place), std::fabs(place.y) > 89 ? row.poleTolerance : row.tolerance)
          << place << " came back as " << back << ", 1/f " << figure.inverseFlattening;
      // The ground gap does not pin down which longitude came back, so its range is checked apart.
      // A NaN longitude fails here as well, since it compares false.
      ASSERT_LE(std::fabs(back.x), 180 + 1e-12);
    }
  }
}

TEST_P(ProjectionSuite, RimKeepsItsSide) {
  const ProjectionCase& row = GetParam();
  // Only a map cut along the 180 meridian has two sides to tell apart. A narrower area passes
  // without any work.
  if (!row.keepsRim || row.area.west != -180 || row.area.east != 180) return;
  // Whether the last bit falls beyond the rim depends on the radius.
  for (int i = 0; i < 24; ++i) {
    // The integer division gives 12 radii, each used once with the sphere and once with the
    // ellipsoid. They shrink in steps of 1013.7 metres, down to 11150.7 below kAxis at i = 23.
    const Figure figure = {kAxis - 1013.7 * (i / 2), kFigures[i % 2].inverseFlattening};
    const TestMap map(row.projection, row.parameters, figure);
    for (const double lat :
         Steps(std::max(row.area.south, -85.0), std::min(row.area.north, 85.0))) {
      for (const double lon : {-180.0, 180.0}) {
        // Longitudes are compared as plain numbers on purpose. If -180 came back as 180 the gap
        // would be 360 here, although both name the same meridian.
        ASSERT_NEAR(map.Inverse(map.Forward({lon, lat})).x, lon, 1e-3)
            << lat << ", " << figure.axis;
      }
    }
  }
}

TEST_P(ProjectionSuite, MapTurnsWithItsLongitudes) {
  const ProjectionCase& row = GetParam();
  if (!row.movable) return;
  for (const Figure figure : kFigures) {
    for (const double turn : {163.0, -171.0}) {
      // The remainder brings the sum back between -180 and 180: 100 turned by 163 is 263, which
      // becomes -97.
      const auto turned = [turn](double lon) { return std::remainder(lon + turn, 360); };
      ParameterValues parameters = row.parameters;
      for (auto& [name, value] : parameters) value = IsLongitude(name) ? turned(value) : value;
      const TestMap map(row.projection, row.parameters, figure);
      const TestMap far(row.projection, parameters, figure);
      // The edges are left out because turning a longitude rounds it, and on the cut that could
      // move the place to the other side of the map.
      for (const Pair place : InnerPlaces(row.area)) {
        const Pair moved = {turned(place.x), place.y};
        const Pair point = far.Forward(moved);
        ASSERT_TRUE(IsSamePoint(point, map.Forward(place), row.tolerance))
            << place << " by " << turn;
        ASSERT_LE(GroundGap(far.Inverse(point), moved), std::max(row.tolerance, row.poleTolerance))
            << place << " by " << turn;
      }
    }
  }
}

TEST_P(ProjectionSuite, GradsAndFeetGiveTheSameMap) {
  constexpr double kGradsPerDegree = 400.0 / 360;
  constexpr double kFoot = 0.3048;
  constexpr Pair kFalseOrigin = {2e6, -5e5};
  const ProjectionCase& row = GetParam();
  ParameterValues parameters = row.parameters;
  for (auto& [name, value] : parameters) {
    if (IsAngle(name)) value *= kGradsPerDegree;
    if (name == "Height") value /= kFoot;
  }
  // The false origin goes in unscaled because its numbers are already meant in feet. It must be
  // set apart from the loop, which converts values given in degrees and metres.
  parameters.insert({{"False_Easting", kFalseOrigin.x}, {"False_Northing", kFalseOrigin.y}});
  const TestMap map(row.projection, row.parameters);
  const TestMap other(row.projection, parameters);
  // TestMap writes its text in degrees and metres, so the units are swapped after parsing. The
  // parameter numbers stay as they are and from now on mean grads and feet, so 45 degrees was
  // passed in as 50.
  other.get()->geogcs->angunit.reset(kx_angunit_new("Grad", kPi / 200));
  other.get()->linunit.reset(kx_linunit_new("Foot", kFoot));
  // The false origin comes off first, while both numbers are in feet. An x of 2000100 becomes 100
  // feet, or 30.48 metres.
  const auto inMetres = [&](Pair point) {
    return Pair{(point.x - kFalseOrigin.x) * kFoot, (point.y - kFalseOrigin.y) * kFoot};
  };

  for (const Pair place : InnerPlaces(row.area)) {
    const Pair point = other.Forward({place.x * kGradsPerDegree, place.y * kGradsPerDegree});
    ASSERT_TRUE(IsSamePoint(inMetres(point), map.Forward(place), row.tolerance)) << place;
    const Pair back = other.Inverse(point);
    ASSERT_LE(GroundGap({back.x / kGradsPerDegree, back.y / kGradsPerDegree}, place),
              1e-4 + std::max(row.tolerance, row.poleTolerance))
        << place;
  }
  const kx_properties expected = map.Properties();
  const kx_properties actual = other.Properties();
  EXPECT_EQ(actual.flags, expected.flags);
  // The pole longitude is given in the angular unit of the map, hence the division.
  EXPECT_NEAR(actual.pole_longitude / kGradsPerDegree, expected.pole_longitude, 1e-9);
  // One metre and a millionth of the width: a map 4e7 metres wide may differ by 41.
  const double slack = 1 + 1e-6 * (expected.xmax - expected.xmin);
  EXPECT_TRUE(IsNear(inMetres({actual.xmin, actual.ymin}), {expected.xmin, expected.ymin}, slack));
  EXPECT_TRUE(IsNear(inMetres({actual.xmax, actual.ymax}), {expected.xmax, expected.ymax}, slack));
}

TEST_P(ProjectionSuite, BadPointsSpareTheirNeighbours) {
  const ProjectionCase& row = GetParam();
  for (const Figure figure : kFigures) {
    const TestMap map(row.projection, row.parameters, figure);
    const Pair place = InnerPlace(row.area);
    const Pair point = map.Forward(place);
    for (const int direction : {KX_GEOG_TO_PROJ, KX_PROJ_TO_GEOG}) {
      const Pair good = direction == KX_GEOG_TO_PROJ ? place : point;
      // Five points: a good one, three with a NaN or an infinity in one coordinate, and the good
      // one again. Bad points between good ones show whether a failure spoils what comes before or
      // after it.
      double points[] = {good.x, good.y,   NAN,    good.y, good.x,
                         NAN,    INFINITY, good.y, good.x, good.y};
      EXPECT_EQ(kx_projcs_transform(map.get(), 5, points, direction), 2);
      // The inverse is compared with a single inverse of the same point, not with the place,
      // because the round trip itself rounds.
      const Pair expected = direction == KX_GEOG_TO_PROJ ? point : map.Inverse(point);
      // Zero tolerance: a point converted among others must equal the same point converted alone.
      EXPECT_TRUE(IsNear({points[0], points[1]}, expected, 0));
      EXPECT_TRUE(std::all_of(points + 2, points + 8, [](double v) { return std::isnan(v); }));
      EXPECT_TRUE(IsNear({points[8], points[9]}, expected, 0));
    }
    ExpectToEnd(map);
  }
}

TEST_P(ProjectionSuite, ParametersWithoutSenseDoNoHarm) {
  const ProjectionCase& row = GetParam();
  for (const Figure figure : kFigures) {
    for (const double bad : {kx_nan(), kx_infinity(1), -1e300, 1e10, 0.0, 90.0, -90.0, 180.0}) {
      SCOPED_TRACE(testing::Message() << bad << ", 1/f " << figure.inverseFlattening);
      ParameterValues all = row.parameters;
      // One loop does two jobs. It tries the row with just this parameter spoiled and also fills
      // `all`, which after the last pass has every parameter spoiled and is tried below.
      for (auto& [name, value] : all) {
        SCOPED_TRACE(name);
        value = bad;
        ParameterValues one = row.parameters;
        one[name] = bad;
        ExpectToEnd(TestMap(row.projection, one, figure));
      }
      ExpectToEnd(TestMap(row.projection, all, figure));
    }
  }
  // A huge axis, a tiny sphere, and an ellipsoid so flat that its polar axis is about a
  // ten-thousandth of the equatorial one.
  for (const Figure figure : {Figure{1e300, 300}, Figure{1e-10, 0}, Figure{kAxis, 1.0001}}) {
    ExpectToEnd(TestMap(row.projection, row.parameters, figure));
  }
}

TEST_P(ProjectionSuite, ValidPointsLieInOutlineAndExtent) {
  const ProjectionCase& row = GetParam();
  for (const Figure figure : kFigures) {
    SCOPED_TRACE(figure.inverseFlattening);
    const TestMap map(row.projection, row.parameters, figure);
    const OwnedHorizon region = map.Region();
    const OwnedHorizon outline = map.Outline();
    const kx_properties properties = map.Properties();
    ASSERT_TRUE(region && outline && (properties.flags & KX_PROPERTY_HAS_EXTENT));
    const double extent[] = {properties.xmin, properties.ymin, properties.xmax, properties.ymax};

    const std::vector<Pair> places = InnerPlaces(row.area);
    size_t valid = 0;
    for (const Pair place : places) {
      // The map's own region decides which places count. Those on its border are skipped too, as
      // rounding could put them on either side.
      if (kx_horizon_locate(map.get(), region.get(), KX_MODE_GEOGRAPHIC, place.x, place.y) !=
          KX_INSIDE) {
        continue;
      }
      ++valid;
      const Pair point = map.Forward(place);
      // A negative slack switches the check off for this row.
      if (row.outlineSlack >= 0) {
        ASSERT_LE(DistanceToOutline(map, outline.get(), point), row.outlineSlack) << place;
      }
      if (row.extentSlack >= 0) {
        ASSERT_LE(DistanceToBox(point, extent), row.extentSlack) << place;
      }
    }
    // Keeps the loop from passing because the region rejected nearly everything. Of 361 places at
    // least 181 must be valid.
    EXPECT_GT(valid, places.size() / 2) << "most of the area is valid";
  }
}

TEST_P(ProjectionSuite, PolesAreAsDescribed) {
  const ProjectionCase& row = GetParam();
  for (const Figure figure : kFigures) {
    const TestMap map(row.projection, row.parameters, figure);
    const kx_properties properties = map.Properties();
    for (const double lat : {90.0, -90.0}) {
      // The flags hold the same fields for both poles, the southern ones further up. Shifting
      // those down lets one set of masks read either pole.
      const uint32_t fields = properties.flags >> (lat > 0 ? 0 : KX_SOUTH_POLE_POSITION_SHIFT);
      const uint32_t shape = fields >> KX_NORTH_POLE_SHAPE_SHIFT & KX_POLE_FIELD_MASK;
      if ((fields & KX_POLE_FIELD_MASK) == KX_POLE_OFF_MAP) continue;
      const Pair pole = map.Forward({properties.pole_longitude, lat});
      ASSERT_FALSE(IsNowhere(pole)) << lat;
      // Without a shape there is nothing to compare, and on an interrupted map two longitudes at a
      // pole may belong to different lobes.
      if (shape == KX_POLE_NO_SHAPE || (properties.flags & KX_PROPERTY_INTERRUPTED)) continue;
      if (!row.exactPoles) continue;
      // A pole drawn as a point must land in the same spot from 30 degrees further east, within
      // 1000 metres in x and in y. One drawn as a line must not.
      const Pair beside = map.Forward({properties.pole_longitude + 30, lat});
      EXPECT_EQ(bool{IsNear(beside, pole, 1000)}, shape == KX_POLE_POINT) << pole << beside;
    }
  }
}

TEST_P(ProjectionSuite, ListedParametersPassTheCheck) {
  const ProjectionCase& row = GetParam();
  const TestMap map(row.projection, row.parameters);
  const kx_projection* projection = map.get()->projection.get();
  ParameterArray defaults;
  const int count = kx_projection_parameter_defaults(projection, defaults.slots());
  // The returned count must equal the number of slots that were filled.
  EXPECT_EQ(count, std::ranges::count_if(defaults, std::identity()));
  for (int slot = 0; slot < KX_PARAMETER_SLOTS; ++slot) {
    // Each parameter that the row or TestMap put into the system must also be among the defaults,
    // or the projection would use one that it does not list.
    if (map.get()->parameters[slot]) {
      EXPECT_TRUE(defaults[slot]) << slot;
    }
  }

  kx_err err;
  kx_err_clear(&err);
  EXPECT_TRUE(kx_projection_valid(defaults.slots(), "Map", projection->code, &err));
  EXPECT_EQ(err.severity, KX_SEVERITY_NONE) << err.message;
  // With no parameters at all the check must fail, and for this very reason.
  kx_projection_valid(ParameterArray().slots(), "Map", projection->code, &err);
  EXPECT_EQ(err.code, KX_ERR_ARG_MISSING_PARAMETER);
}

}  // namespace

// The linker may hand this file to programs that have no rows for it.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(ProjectionSuite);

std::vector<std::vector<int>> ProjectionFamilies() {
// Each included list expands to its codes alone, as the method is dropped, and so fills one inner
// vector. The macro must be defined before the first include and is removed after the last, so
// that it can be defined differently elsewhere.
#define KX_PROJECTION_METHOD(code, method) code,
  return {
      {
#include "coordsys/projections/azimuthal/methods.def"
      },
      {
#include "coordsys/projections/conic/methods.def"
      },
      {
#include "coordsys/projections/cylindrical/methods.def"
      },
      {
#include "coordsys/projections/oblique/methods.def"
      },
      {
#include "coordsys/projections/polyhedral/methods.def"
      },
      {
#include "coordsys/projections/transverse/methods.def"
      },
      {
#include "coordsys/projections/world/methods.def"
      },
  };
#undef KX_PROJECTION_METHOD
}

// Needs at least one row, since the first one picks the family. Building a map for each row turns
// its projection name into the code that the lists use.
void ExpectWholeFamily(std::span<const ProjectionCase> rows) {
  std::vector<int> tried;
  for (const ProjectionCase& row : rows) {
    tried.push_back(TestMap(row.projection, row.parameters).get()->projection->code);
  }
  for (const std::vector<int>& family : ProjectionFamilies()) {
    if (std::ranges::count(family, tried.front()) == 0) continue;
    for (const int code : family)
      EXPECT_GT(std::ranges::count(tried, code), 0) << code << " has no row";
  }
}

// GoogleTest calls this to show the row when a test fails.
void PrintTo(const ProjectionCase& row, std::ostream* out) {
  *out << row.projection;
  for (const auto& [name, value] : row.parameters) *out << " " << name << "=" << value;
}

// The index keeps names apart when a projection has several rows, as in Cassini_3.
std::string CaseName(const testing::TestParamInfo<ProjectionCase>& info) {
  return info.param.projection + "_" + std::to_string(info.index);
}

}  // namespace tabrinx
