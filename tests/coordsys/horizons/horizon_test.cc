/*
 * Checks how horizons, the regions in which a projection is valid, are built, converted to the
 * units of a system and asked about points, along with map extents, convergence and longitude
 * rectangles. A sinusoidal projection defined here stands behind the tests that need a projected
 * system, because its outline and the lean of its meridians have simple closed forms. Rings are
 * judged by their signed area, point count and closure, and caps also by comparing located points
 * with great circle distances. Horizons returned by the library go into OwnedHorizon, which
 * releases them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "coordsys/geodesy.h"
#include "tests/coordsys/geodesy/fixtures.h"
#include "tests/coordsys/objects/test_projection.h"

namespace tabrinx {
namespace {

using testing::DoubleNear;
using testing::IsNan;
using testing::Pointwise;

// The points are stored flat, x before y. A box has two of them, its southwest and northeast
// corners.
std::vector<double> Coordinates(const kx_horizon& part) {
  return {part.points, part.points + 2 * part.npoints};
}

auto AreNear(std::vector<double> expected) { return Pointwise(DoubleNear(1e-7), expected); }

// Positive for a ring that runs counterclockwise.
double SignedArea(const kx_horizon& ring) {
  double twice = 0;
  // Expects a closed ring: the loop stops one point early because each step also reads the next
  // one. The unit square from (0, 0) over (1, 0) sums to 2 and so has an area of 1.
  for (const double* p = ring.points; p < ring.points + 2 * (ring.npoints - 1); p += 2) {
    twice += p[0] * p[3] - p[2] * p[1];
  }
  return twice / 2;
}

// The sinusoidal projection of the unit sphere, whose meridians lean by atan(lon sin(lat)).
template <bool Forward>
int Sinusoidal(const double*, double* values, int count, double* points, const int32_t*,
               const double*) {
  // Converts in place and returns the number of points done. Angles and lengths are both in
  // radians, since the sphere has radius 1 and the axis of the system is ignored.
  const double centre = values[KX_SLOT_CENTRAL_MERIDIAN];
  for (double* p = points; p < points + 2 * count; p += 2) {
    p[0] = Forward ? (p[0] - centre) * std::cos(p[1]) : p[0] / std::cos(p[1]) + centre;
  }
  return count;
}

kx_horizon* Outline(const double*, double*) { return kx_horizon_world_pcs(1, 0); }

// In degrees, around the meridian 15, and in feet with a false easting of 100.
OwnedObject<kx_projcs> SinusoidalSystem() {
  OwnedObject<kx_projcs> projcs = Read<kx_projcs>(
      Replaced(Replaced(kProjcsWkt, kMeterWkt, R"(UNIT["Foot",0.3048])"), "500000", "100"));
  projcs->projection.reset(kx_projection_new_extended("Test", Sinusoidal<true>, Sinusoidal<false>,
                                                      kx_horizon_world, Outline, kx_horizon_world,
                                                      kx_horizon_world, nullptr, nullptr));
  return projcs;
}

TEST(Horizon, OfTheWorldLiesAroundTheCentralMeridian) {
  const struct {
    double centre, west;
    int wrap;
  } cases[] = {{0, -kPi, KX_WRAP_BOTH}, {-kPi, 0, KX_WRAP_EAST}, {kHalfPi, -kHalfPi, KX_WRAP_BOTH}};
  for (const auto& c : cases) {
    double values[KX_PARAMETER_SLOTS] = {0, 0, c.centre};
    const OwnedHorizon box(kx_horizon_world(nullptr, values));
    // The box stops 2e-7 short of the limiting meridians, more than the tolerance, so the gap
    // itself is tested. Around -pi it is expected from 0 to 2 pi rather than from -2 pi to 0, and
    // wraps to the east alone.
    EXPECT_THAT(Coordinates(*box),
                AreNear({c.west + 2e-7, -kHalfPi, c.west + kTwoPi - 2e-7, kHalfPi}));
    EXPECT_EQ(box->wrap, c.wrap);
    EXPECT_EQ(box->kind, KX_HORIZON_BOX);
  }
}

TEST(Horizon, ComesInTheUnitsOfTheSystem) {
  const auto projcs = SinusoidalSystem();
  // Takes over the list and copies its points before releasing it.
  const auto of = [](kx_horizon* list) { return Coordinates(*OwnedHorizon(list)); };
  // 180 degrees less 2e-7 radians, which is 1.146e-5 degrees.
  const double edge = 179.9999885408441;
  EXPECT_THAT(of(kx_coordsys_horizon(projcs->geogcs.get())), AreNear({-edge, -90, edge, 90}));
  EXPECT_THAT(of(kx_coordsys_horizon(projcs.get())), AreNear({15 - edge, -90, 15 + edge, 90}));
  EXPECT_THAT(of(kx_projcs_face_gcs(projcs.get())), AreNear({15 - edge, -90, 15 + edge, 90}));
  // The planar face is converted to feet without the false easting. The outline below starts at a
  // pole, where the projected x is 0, and does get the 100.
  EXPECT_NEAR(of(kx_projcs_face_pcs(projcs.get()))[0], Radians(15 - edge) / 0.3048, 1e-9);
  EXPECT_NEAR(of(kx_projcs_horizon_pcs(projcs.get()))[0], 100, 1e-9);
  EXPECT_EQ(kx_projcs_face_gcs(testprojection::System(kProjcsWkt).get()), nullptr);
  EXPECT_EQ(kx_coordsys_horizon(projcs->linunit.get()), nullptr);
  EXPECT_EQ(kx_geogcs_horizon(nullptr), nullptr);
}

TEST(Horizon, LocatesPointsInTheUnitOfEitherKindOfSystem) {
  const auto projcs = SinusoidalSystem();
  double hole[] = {12, -1, 14, 1}, valid[] = {10, -10, 200, 10};
  // The first field counts the parts of the list and the third tells whether a part holds points
  // or excludes them. The hole lies inside the valid box, so the order of the two matters.
  const kx_horizon list[] = {{2, KX_HORIZON_BOX, 1, KX_WRAP_EAST, 2, valid},
                             {2, KX_HORIZON_BOX, 0, KX_WRAP_NONE, 2, hole}};
  const kx_horizon onlyHole = {1, KX_HORIZON_BOX, 0, KX_WRAP_NONE, 2, hole};
  for (const kx_object* system :
       {static_cast<kx_object*>(projcs.get()), static_cast<kx_object*>(projcs->geogcs.get())}) {
    const auto locate = [&](const kx_horizon* horizon, double x, double y) {
      return kx_horizon_locate(system, horizon, KX_MODE_GEOGRAPHIC, x, y);
    };
    EXPECT_EQ(locate(list, 15, 0), KX_INSIDE);
    EXPECT_EQ(locate(list, 13, 0), KX_INSIDE) << "the first part decides";
    // Whole turns are taken off: 910 - 720 = 190 lies between 10 and 200.
    EXPECT_EQ(locate(list, 190 + 720, 0), KX_INSIDE);
    EXPECT_EQ(locate(list, 10, 0), KX_ON_EDGE);
    EXPECT_EQ(locate(list, 10, 10), KX_ON_VERTEX);
    EXPECT_EQ(locate(list, 5, 0), KX_OUTSIDE);
    EXPECT_EQ(locate(&onlyHole, 13, 0), KX_OUTSIDE);
    // When the list has nothing but a hole, whatever lies outside the hole is inside the horizon.
    EXPECT_EQ(locate(&onlyHole, 5, 0), KX_INSIDE);
    EXPECT_EQ(locate(nullptr, -170, 0), KX_INSIDE);
  }
  // Planar coordinates do not wrap. As a longitude -170 would equal 190 and be inside.
  EXPECT_EQ(kx_horizon_locate(projcs.get(), list, KX_MODE_PROJECTED, -170, 0), KX_OUTSIDE);
  EXPECT_EQ(kx_horizon_locate(nullptr, nullptr, KX_MODE_PROJECTED, 0, 0), KX_OUTSIDE);
  EXPECT_EQ(kx_horizon_locate(projcs.get(), list, 3, 15, 0), -1);
}

// A cap of every shape, on both sides of the equator: clear of the poles, touching one, holding
// one, centred on one, the equatorial hemisphere, and each of the rings as the excluded rest.
struct Cap {
  double lon, lat, radius;
  // The number of points expected from kx_horizon_cap_pcs at a step of 0.25 degrees: 1441 is 1440
  // steps and the closing point.
  int outlinePoints;
};

std::vector<Cap> Caps() {
  std::vector<Cap> caps;
  for (const double side : {1, -1}) {
    for (const double lon : {0.0, 3.0, -2.0, kPi}) {
      // With a radius of 0.5, latitude 0.3 stays clear of the pole, pi / 2 - 0.5 touches it and
      // 1.3 reaches past it, since 1.8 exceeds 1.571. With pi - 0.5 the edge is the same kind of
      // circle around the opposite point, and the cap is everything outside it.
      for (const double radius : {0.5, kPi - 0.5}) {
        caps.push_back({lon, side * 0.3, radius, 1441});
        caps.push_back({lon, side * (kHalfPi - 0.5), radius, 1440});
        caps.push_back({lon, side * 1.3, radius, 1438});
        caps.push_back({lon, side * kHalfPi, radius, 1441});
      }
      caps.push_back({lon, 0, kHalfPi, 1441});
      caps.push_back({lon, side * 0.4, kHalfPi, 1438});
    }
  }
  return caps;
}

double Distance(const Cap& cap, double lon, double lat) {
  double dist;
  kx_sphere_inverse(1, cap.lon, cap.lat, lon, lat, &dist, nullptr, nullptr);
  return dist;
}

TEST(HorizonCap, HoldsThePointsWithinItsRadius) {
  RandomPlaces random;
  for (const Cap& cap : Caps()) {
    const OwnedHorizon horizon(kx_horizon_cap(kAxis, kWgs84E2, cap.lon, cap.lat, cap.radius, 1));
    for (int i = 0; i < 300; ++i) {
      const double lon = random.Longitude(), lat = random.Uniform(-kHalfPi, kHalfPi);
      const double beyond = Distance(cap, lon, lat) - cap.radius;
      // The ring has straight pieces between its points, so close to the edge it may disagree with
      // the true circle.
      if (std::fabs(beyond) < 0.01) continue;
      ASSERT_EQ(kx_horizon_locate(nullptr, horizon.get(), KX_MODE_GEOGRAPHIC, lon, lat),
                beyond < 0 ? KX_INSIDE : KX_OUTSIDE)
          << PointPair{cap.lon, cap.lat, lon, lat} << " within " << cap.radius;
    }
  }
}

// Projections cut this ring at the antimeridian, and rely on its order to do so.
TEST(HorizonCap, HoldingAPoleRunsOverTwoTurnsFromThePolesCorner) {
  for (const double side : {1, -1}) {
    const OwnedHorizon ring(kx_horizon_cap(kAxis, 0, 1, side * 1.3, 0.5, 1));
    const std::vector<double> xy = Coordinates(*ring);
    // In the north the ring runs from 2 pi down to -2 pi, in the south the other way. Two turns
    // are wide enough to cut out the full turn around a central meridian anywhere from -pi to pi.
    const double turn = side * kTwoPi, pole = side * kHalfPi;
    EXPECT_THAT(std::vector(xy.begin(), xy.begin() + 3), AreNear({turn, pole, turn}));
    EXPECT_THAT(std::vector(xy.end() - 6, xy.end()),
                AreNear({-turn, xy[3], -turn, pole, turn, pole}));
    // Leaves out the corners at the pole and requires strictly monotonic longitudes in between.
    for (size_t i = 4; i < xy.size() - 4; i += 2) ASSERT_LT(side * xy[i], side * xy[i - 2]) << i;
  }
}

TEST(HorizonCap, OutlineGoesOnceClockwiseAroundTheCentre) {
  for (const Cap& cap : Caps()) {
    SCOPED_TRACE(testing::Message() << cap.lon << ", " << cap.lat << " within " << cap.radius);
    const OwnedHorizon ring(kx_horizon_cap_pcs(kAxis, 0, cap.lon, cap.lat, cap.radius, 0.25));
    ASSERT_EQ(ring->npoints, cap.outlinePoints);
    // On the azimuthal equidistant map it is a circle.
    for (double* p = ring->points; p < ring->points + 2 * ring->npoints; p += 2) {
      double dist, az;
      kx_sphere_inverse(1, cap.lon, cap.lat, p[0], p[1], &dist, &az, nullptr);
      ASSERT_NEAR(dist, cap.radius, 1e-5);
      // Puts each point on the unit circle by its azimuth from the centre. One clockwise turn has
      // an area of -pi; a second turn would double it and the opposite sense would change its
      // sign.
      p[0] = std::sin(az);
      p[1] = std::cos(az);
    }
    EXPECT_NEAR(SignedArea(*ring), -kPi, 1e-4);
  }
}

TEST(HorizonOutlines, EncloseTheWorld) {
  const auto conic = [](double first, double second) {
    double values[KX_PARAMETER_SLOTS] = {0, 0, 0, Radians(first), Radians(second)};
    return kx_horizon_conic_pcs(nullptr, values);
  };
  // The step is in degrees and is fitted to each side. For a step of 7, 360 / 7 = 51.4 becomes 51
  // and 180 / 7 = 25.7 becomes 26, so the rectangle has 2 (51 + 26) + 1 = 155 points.
  const struct {
    kx_horizon* ring;
    int points;
    double share;  // of the rectangle of all longitudes and latitudes
  } cases[] = {
      {kx_horizon_world_pcs(0.25, 2e-13), 1465, 1 - 0.1 / 180},
      {kx_horizon_world_flat_pcs(0.25, 0.1, 89, 2e-13), 1467, 1},
      {kx_horizon_world_flat_pcs(1, 0.1, 90, 0), 365, 1},
      {kx_horizon_rect_pcs(0.25, 2e-9), 4321, 1},
      {kx_horizon_rect_pcs(7, 0), 155, 1},
      {kx_horizon_rect_pcs(40, 0), 29, 1},
      {conic(20, 60), 2883, 1},
      {conic(20, -60), 2883, 1},
      {conic(-90, 60), 1443, 0.5},
      {conic(90, 90), 1441, 0},
  };
  for (const auto& c : cases) {
    const OwnedHorizon ring(c.ring);
    EXPECT_EQ(ring->npoints, c.points);
    // The minus sign requires a clockwise ring.
    EXPECT_NEAR(SignedArea(*ring) / (kTwoPi * kPi), -c.share, 1e-6) << c.points;
    // The closing point must repeat the first one exactly, not just nearly.
    EXPECT_EQ(ring->points[0], ring->points[2 * ring->npoints - 2]);
    EXPECT_EQ(ring->points[1], ring->points[2 * ring->npoints - 1]);
  }
  EXPECT_NEAR(OwnedHorizon(conic(20, -60))->points[1], kHalfPi, 0) << "starts at the far pole";
  // Parallels that mirror each other turn the cone into a cylinder, so a plain box is returned
  // instead of an outline.
  EXPECT_EQ(OwnedHorizon(conic(30, -30))->kind, KX_HORIZON_BOX);
  EXPECT_EQ(conic(90, -90), nullptr);
}

TEST(HorizonOutlines, RefuseStepsWithoutSense) {
  // A step of 1e-300 is positive but would ask for more than 1e302 points.
  for (const double step : {0.0, -1.0, 1e-300, double{NAN}}) {
    EXPECT_EQ(kx_horizon_cap(1, 0, 0, 0.3, 0.5, step), nullptr);
    EXPECT_EQ(kx_horizon_cap_pcs(1, 0, 0, kHalfPi, 0.5, step), nullptr);
    EXPECT_EQ(kx_horizon_world_pcs(step, 0), nullptr);
    EXPECT_EQ(kx_horizon_world_flat_pcs(1, step, 89, 0), nullptr);
    EXPECT_EQ(kx_horizon_rect_pcs(step, 0), nullptr);
  }
  EXPECT_EQ(kx_horizon_cap(1, 0, 0, 0.3, NAN, 1), nullptr);
  // A latitude of NaN gives a ring without points here, not null.
  EXPECT_EQ(OwnedHorizon(kx_horizon_cap_pcs(1, 0, 0, NAN, 0.5, 1))->npoints, 0);
  for (const double bad : {NAN, INFINITY}) {
    EXPECT_EQ(kx_horizon_cap(1, 0, bad, 1.3, 0.5, 1), nullptr);
    EXPECT_EQ(kx_horizon_cap_pcs(bad, 0, 0, 1.3, 0.5, 1), nullptr);
  }
}

TEST(MapExtent, IsThatOfTheCentredWorld) {
  const auto projcs = SinusoidalSystem();
  std::vector<double> box(4);
  const double quarter = kHalfPi / 0.3048;
  EXPECT_TRUE(kx_extent_pseudocylindrical(projcs.get(), &box[0], &box[2]));
  // On the equator the half width is pi / 0.3048 = 10.31 feet, added on both sides of the false
  // easting.
  EXPECT_THAT(box, AreNear({100 - 2 * quarter, -quarter, 100 + 2 * quarter, quarter}));
  EXPECT_TRUE(kx_extent_cylindrical(projcs.get(), &box[0], &box[2]));
  // The cylindrical extent comes from the corners of the world. There the sinusoidal cosine is 0,
  // so both sides shrink to the false easting.
  EXPECT_THAT(box, AreNear({100, -quarter, 100, quarter}));
  // The extents are taken for a centred world, but the system must keep its own central meridian.
  EXPECT_EQ(projcs->parameters[KX_SLOT_CENTRAL_MERIDIAN]->value, 15);

  const auto failing = testprojection::System(
      kProjcsWkt,
      [](const double*, double*, int, double*, const int32_t*, const double*) { return 0; });
  // A count of 0 from the projection means that no point was converted, and both callers have to
  // report it.
  EXPECT_FALSE(kx_extent_cylindrical(failing.get(), &box[0], &box[2]));
  EXPECT_THAT(kx_projcs_convergence(failing.get(), KX_MODE_GEOGRAPHIC, 0, 0, 1, false, nullptr),
              IsNan());

  const auto oneCornerOnly = testprojection::System(
      kProjcsWkt, [](const double*, double*, int, double* points, const int32_t*, const double*) {
        points[0] = points[1] = NAN;
        return 1;
      });
  EXPECT_FALSE(kx_extent_cylindrical(oneCornerOnly.get(), &box[0], &box[2]));
}

TEST(Convergence, IsTheLeanOfTheMeridian) {
  const auto projcs = SinusoidalSystem();
  const auto at = [&](int mode, double x, double y, int sign, bool check) {
    return kx_projcs_convergence(projcs.get(), mode, x, y, sign, check, nullptr);
  };
  // The longitude counts from the central meridian: 35 - 15 = 20 degrees, and atan(0.349 * 0.5) is
  // 0.173 radians.
  const double lean = std::atan(Radians(20) * std::sin(Radians(30)));
  double point[] = {35, 30};
  kx_projcs_geog_to_proj(projcs.get(), 1, point);
  EXPECT_NEAR(at(KX_MODE_GEOGRAPHIC, 35, 30, 1, true), lean, 1e-6);
  EXPECT_NEAR(at(KX_MODE_PROJECTED, point[0], point[1], -1, true), -lean, 1e-6);
  // 120 feet is 6.1 from the central meridian, and dividing by the cosine gives 6.4 radians,
  // beyond the half turn that the world reaches. The check refuses such a point; without it a lean
  // is still computed.
  EXPECT_THAT(at(KX_MODE_PROJECTED, 120, 1, 1, true), IsNan());
  EXPECT_GT(at(KX_MODE_PROJECTED, 120, 1, 1, false), 0);
  EXPECT_THAT(at(3, 35, 30, 1, false), IsNan());
  EXPECT_THAT(at(KX_MODE_GEOGRAPHIC, 35, 90, 1, false), IsNan()) << "nothing describes the pole";
}

TEST(Convergence, AtAPoleDependsOnHowItIsMapped) {
  const auto projcs = SinusoidalSystem();
  const auto at = [&](double lat, uint32_t position, uint32_t shape) {
    kx_properties map = {};
    map.pole_longitude = 15;
    // Position and shape share one group of bits, and the group for the south pole is the same one
    // shifted further up.
    map.flags = (position | shape << KX_NORTH_POLE_SHAPE_SHIFT)
                << (lat > 0 ? 0 : KX_SOUTH_POLE_POSITION_SHIFT);
    return ConvergenceAtPole(*projcs, map, 35, lat);
  };
  for (const double lat : {90, -90}) {
    EXPECT_EQ(at(lat, KX_POLE_INSIDE, KX_POLE_POINT), 0);
    EXPECT_NEAR(at(lat, KX_POLE_ON_OUTLINE, KX_POLE_POINT), 0, 1e-6);
    // Where the pole is drawn as a curve, the lean is the limit of atan(lon sin(lat)) for 20
    // degrees from the central meridian, about 0.336, with the sign of the hemisphere.
    EXPECT_NEAR(at(lat, KX_POLE_ON_OUTLINE, KX_POLE_CURVED_LINE), lat / 90 * std::atan(Radians(20)),
                1e-6);
    EXPECT_THAT(at(lat, KX_POLE_OFF_MAP, KX_POLE_NO_SHAPE), IsNan());
  }
}

// With the factor as definitions write it, which makes 180 degrees a little more than pi.
kx_extent Box(double west, double south, double east, double north, double primem = 0) {
  return {west, south, east, north, primem, 0.0174532925199433};
}

TEST(ExtentRectangle, WorldAndArea) {
  const kx_extent world = Box(-180, -90, 180, 90), turned = Box(0, -90, 360, 90);
  const kx_extent across = Box(135, 0, -135, 90);
  EXPECT_TRUE(kx_extent_is_world(&world));
  // The rectangle from 0 to 360 covers the same ground but does not count as the world.
  EXPECT_FALSE(kx_extent_is_world(&turned));
  EXPECT_FALSE(kx_extent_is_world(nullptr));
  EXPECT_NEAR(kx_extent_area_wgs84(&world), 5.10065621724e14, 1e3);
  // On a unit sphere the area is the width times the difference of the sines: 90 degrees across
  // the antimeridian, times 1 - 0.
  EXPECT_NEAR(kx_extent_area(&across, 1, 0), kHalfPi, 1e-14);
}

TEST(ExtentRectangle, LocatesPoints) {
  const kx_extent box = Box(170, -10, -170, 10), upsideDown = Box(170, 10, -170, -10);
  const struct {
    double x, y, primem;
    int place;
  } cases[] = {{180, 0, 0, KX_INSIDE},  {0, 0, 185, KX_INSIDE},      {0, 0, 0, KX_OUTSIDE},
               {170, 0, 0, KX_ON_EDGE}, {-170, 10, 0, KX_ON_VERTEX}, {175, 11, 0, KX_OUTSIDE},
               {NAN, 0, 0, KX_OUTSIDE}};
  for (const auto& c : cases) {
    // The last argument is the prime meridian of the point: longitude 0 counted from 185 is -175,
    // which lies in the box.
    EXPECT_EQ(kx_extent_locate(&box, c.x, c.y, box.factor, c.primem), c.place) << c.x;
    // Swapped latitudes are accepted, and points on an edge or a corner count as contained.
    EXPECT_EQ(kx_extent_contains(&upsideDown, c.x, c.y, box.factor, c.primem), c.place != 0) << c.x;
  }
}

TEST(ExtentRectangle, IntersectsAcrossTheAntimeridian) {
  const struct {
    kx_extent first, second;
    int result;
    std::vector<double> bounds;  // west and east of each piece
  } cases[] = {
      {Box(0, 0, 20, 9), Box(10, 5, 30, 30), KX_INTERSECT_ONE_PIECE, {10, 20, 0, 0}},
      {Box(0, 0, 20, 9, 5), Box(10, 0, 30, 9), KX_INTERSECT_ONE_PIECE, {5, 20, 0, 0}},
      {Box(170, 0, -170, 9), Box(-180, 0, 180, 9), KX_INTERSECT_FIRST_INSIDE, {170, -170, 0, 0}},
      {Box(-180, 0, 180, 9), Box(170, 0, -170, 9), KX_INTERSECT_ONE_PIECE, {170, -170, 0, 0}},
      {Box(-170, 0, 170, 9), Box(160, 0, -160, 9), KX_INTERSECT_TWO_PIECES, {-170, -160, 160, 170}},
      {Box(180, 0, 20, 9), Box(-110, 0, -120, 9), KX_INTERSECT_TWO_PIECES, {-180, -120, -110, 20}},
      {Box(10, 0, -180, 9), Box(0, 0, -170, 9), KX_INTERSECT_FIRST_INSIDE, {10, 180, 0, 0}},
      {Box(0, 0, 10, 10), Box(0, 10, 10, 20), KX_INTERSECT_DISJOINT, {0, 0, 0, 0}},
      {Box(NAN, 0, 10, 9), Box(170, 0, 5, 9), KX_INTERSECT_DISJOINT, {0, 0, 0, 0}},
      {Box(180, 0, -180, 9), Box(170, 0, -170, 9), KX_INTERSECT_INVALID, {0, 0, 0, 0}},
      {Box(0, 0, 0, 9), Box(-5, 0, 5, 9), KX_INTERSECT_INVALID, {0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    // The results overwrite the operands, so both must be read before either is written.
    kx_extent out[2] = {c.first, c.second};
    EXPECT_EQ(kx_extent_intersect(&out[0], &out[1], out), c.result) << &c - cases;
    EXPECT_THAT((std::vector{out[0].llon, out[0].rlon, out[1].llon, out[1].rlon}),
                AreNear(c.bounds));
    EXPECT_EQ(kx_extent_intersect(&c.first, &c.second, nullptr), c.result);
  }
}

TEST(ExtentRectangle, IntersectionHoldsJustThePointsOfBoth) {
  constexpr int kStep = 60, kBounds = 360 / kStep + 1;
  const auto boxOf = [](int i) {
    // The index is a number in base 7, west digit first: 9 is 1 and 2, a box from -120 to -60.
    // Four digits cover the 2401 pairs.
    return Box(i / kBounds * kStep - 180, 0, i % kBounds * kStep - 180, 9);
  };
  for (int i = 0; i < kBounds * kBounds * kBounds * kBounds; ++i) {
    const kx_extent a = boxOf(i / (kBounds * kBounds)), b = boxOf(i % (kBounds * kBounds));
    kx_extent out[2];
    const int result = kx_extent_intersect(&a, &b, out);
    if (result == KX_INTERSECT_INVALID) continue;
    bool inside = true;
    // Samples the middle of each 60 degree cell, away from the bounds, so whether edges belong to
    // a box does not matter.
    for (int lon = kStep / 2; lon < 360; lon += kStep) {
      const auto in = [&](const kx_extent& box) {
        return kx_extent_contains(&box, lon, 5, a.factor, 0);
      };
      // Adding the two pieces also catches an overlap between them: a shared point would count 2.
      ASSERT_EQ(in(out[0]) + in(out[1]), in(a) && in(b)) << i;
      // On truth values >= is an implication: a point in a must also be in b.
      inside = inside && in(b) >= in(a);
    }
    ASSERT_EQ(result == KX_INTERSECT_FIRST_INSIDE, inside) << i;
  }
}

}  // namespace
}  // namespace tabrinx
