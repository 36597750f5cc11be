/*
 * Checks points, envelopes and ring measures in the plane against results small enough to work out
 * by hand. Exact comparison is the rule, and a tolerance is used where rotation or division
 * rounds. The tests share no state. In the ring tests the same vertices go in twice, once packed
 * into shape bytes and once as plain arrays with part sizes, and both ways must agree. The area
 * accumulator depends on call order: a ring has to be closed before the points of the next one are
 * added.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <numbers>

#include "system/planar/ring_measure.h"
#include "system/planar/wks_envelope.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

using std::numbers::pi;

// A NaN coordinate fails here too, since no difference from NaN lies within a tolerance.
void ExpectNear(const WKSPoint& actual, const WKSPoint& expected) {
  EXPECT_NEAR(actual.x, expected.x, 1e-12);
  EXPECT_NEAR(actual.y, expected.y, 1e-12);
}

TEST(WKSPoint, NormsAndScaling) {
  const WKSPoint v(3, -4);
  EXPECT_EQ(v.Norm(0), 4);
  EXPECT_EQ(v.Norm(1), 7);
  EXPECT_EQ(v.Norm(2), 5);
  EXPECT_DOUBLE_EQ(v.Norm(3), std::cbrt(91));
  EXPECT_TRUE(std::isnan(v.Norm(-1)));
  EXPECT_EQ(v.ScaledToLength(10), WKSPoint(6, -8));
  ExpectNear(v.Normalized(1), {3.0 / 7, -4.0 / 7});
  EXPECT_EQ(WKSPoint(0.0).ScaledToLength(0), WKSPoint(0.0));
  EXPECT_TRUE(WKSPoint(0.0).ScaledToLength(1).IsEmpty());
  // Pins the exact bits of the empty coordinate, because isnan would accept other NaN patterns as
  // well.
  EXPECT_EQ(std::bit_cast<uint64_t>(WKSPoint(0.0).Normalized(2).x), 0x7FF8000000000001u);
  // NaN coordinates make an empty point unequal even to itself, so emptiness has to be tested with
  // IsEmpty.
  EXPECT_NE(EmptyPoint(), EmptyPoint());
}

TEST(WKSPoint, Directions) {
  const WKSPoint east(1, 0), north(0, 1), west(-1, 0), south(0, -1);
  EXPECT_TRUE(std::isnan(WKSPoint(0.0).Angle()));
  EXPECT_DOUBLE_EQ(east.AngleTo(south), -pi / 2);
  EXPECT_DOUBLE_EQ(WKSPoint(1, 1).AngularPosition(east, north), 0.5);
  EXPECT_DOUBLE_EQ(west.AngularPosition(east, north), 2);
  // The position is the fraction of the turn from the first direction to the second: (225 - 90) /
  // 180.
  EXPECT_DOUBLE_EQ(WKSPoint(-1, -1).AngularPosition(north, south), 0.75);  // Across pi.
  EXPECT_EQ(north.AngularPosition(east, east), -1);
  int quadrant = 0;
  for (const WKSPoint& axis : {east, north, west, south}) {
    EXPECT_EQ(axis.Quadrant(), quadrant);
    // An axis belongs to the quadrant it begins, and one radian, about 57 degrees, does not leave
    // it.
    EXPECT_EQ(axis.Rotate(1).Quadrant(), quadrant++);
    ExpectNear(axis.Rotate(pi / 2), axis.Perpendicular(false));
  }
}

TEST(WKSPoint, NearestPoints) {
  const WKSPoint a(0, 0), b(10, 0);
  double t, distance;
  bool right;
  EXPECT_EQ(WKSPoint(-5, 1).NearestPointOnSegment(a, b, kExtendNone, &t, &right, &distance), a);
  EXPECT_EQ(t, -0.5);
  EXPECT_EQ(distance, 1);  // To the line.
  EXPECT_FALSE(right);
  EXPECT_DOUBLE_EQ(DistanceToLine(a, {0, 2}, pi / 4), std::sqrt(2));

  const WKSPoint path[] = {a, b, {10, 10}, {50, 50}};
  // The second part is empty and the third is a single point. That point adds nothing to the total
  // of 20 but can still be the nearest.
  const int sizes[] = {3, 0, 1};
  double along, total;
  const auto nearest = [&](WKSPoint point) {
    return point.NearestPointOnParts(kExtendBoth, 3, sizes, path, true, &along, &right, &total);
  };
  EXPECT_EQ(nearest({11, 5}), WKSPoint(10, 5));
  EXPECT_EQ(along, 0.75);
  EXPECT_EQ(total, 20);
  EXPECT_TRUE(right);
  EXPECT_EQ(nearest({-5, 1}), WKSPoint(-5, 0));
  EXPECT_EQ(nearest({15, -1}), b);  // An inner corner is not prolonged.
  EXPECT_EQ(nearest({49, 50}), path[3]);
}

TEST(WKSEnvelope, Relations) {
  struct Case {
    WKSEnvelope other;
    bool disjoint, touches, overlaps, contains, crosses;
  };
  const WKSEnvelope box(0, 0, 4, 4);
  const Case cases[] = {
      {{5, 0, 6, 4}, true, false, false, false, false},
      {{4, 4, 6, 6}, false, true, false, false, false},
      {{2, 2, 6, 6}, false, false, true, false, false},
      {{1, 1, 2, 2}, false, false, false, true, false},
      {{-1, -1, 5, 5}, false, false, false, false, false},
      {{1, -1, 2, 5}, false, false, true, false, true},
      {box, false, false, false, true, true},
      {WKSEnvelope(), true, false, false, true, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(box.IsDisjoint(c.other), c.disjoint);
    EXPECT_EQ((box & c.other).IsEmpty(), c.disjoint);
    // Sharing only boundary points counts as touching and not as disjoint. The empty envelope is
    // disjoint from the box and yet contained in it, since a union with it changes nothing.
    EXPECT_EQ(box.InteriorsDisjoint(c.other), c.disjoint || c.touches);
    EXPECT_EQ(box.Touches(c.other), c.touches);
    EXPECT_EQ(box.Overlaps(c.other), c.overlaps);
    EXPECT_EQ(box.Contains(c.other), c.contains);
    EXPECT_EQ((box | c.other) == box, c.contains);
    EXPECT_EQ(box.Crosses(c.other), c.crosses);
  }
  EXPECT_EQ(box & WKSEnvelope(4, 1, 9, 9), WKSEnvelope(4, 1, 4, 4));
  EXPECT_TRUE(box.Contains(4, 0));
  EXPECT_FALSE(box.PointInInterior(4, 1));
  EXPECT_FALSE(WKSEnvelope().Contains(0, 0));
  EXPECT_EQ(box.Distance(WKSPoint(-3, 8)), 5);
  EXPECT_DOUBLE_EQ(WKSEnvelope(0, 0, 1, 1).MinMaxDistance({5, 0, 6, 1}), std::sqrt(17));
}

TEST(WKSEnvelope, IsBuiltFromSidesAndPoints) {
  EXPECT_EQ(WKSEnvelope().SetXMax(3), WKSEnvelope(3, -DBL_MAX, 3, DBL_MAX));
  EXPECT_EQ(WKSEnvelope().SetYMin(1).SetXMax(5).SetXMin(2).SetYMax(4), WKSEnvelope(2, 1, 5, 4));
  EXPECT_EQ(WKSEnvelope(0, 0, 9, 9).SetWidth(-4), WKSEnvelope(-4, 0, 0, 9));
  EXPECT_EQ(WKSEnvelope().SetUpperLeft(1, 2).SetLowerRight(3, 0), WKSEnvelope(1, 0, 3, 2));

  const WKSPoint points[] = {{1, 2}, EmptyPoint(), {-3, 5}};
  const WKSEnvelope box(3, points);
  WKSPoint ring[5];
  box.QueryCorners(5, ring, /*clockwise=*/true);
  // A clockwise ring has positive area. The empty point was skipped, so the box is -3..1 by 2..5,
  // and 4 * 3 = 12.
  EXPECT_EQ(RingArea(5, ring, nullptr), 12);
  box.QueryCorners(5, ring, /*clockwise=*/false);
  EXPECT_EQ(RingArea(5, ring, nullptr), -12);
}

TEST(WKSEnvelope, Transformations) {
  // Taking 3 off both ends of 0..4 would cross them at 3 and 1, so the side collapses to its
  // middle, 2.
  EXPECT_EQ(WKSEnvelope(0, 0, 4, 4).Expand(-3, 1, false), WKSEnvelope(2, -1, 2, 5));
  EXPECT_EQ(WKSEnvelope(0, 0, 4, 2).Expand(2, 2, true), WKSEnvelope(-2, -1, 6, 3));
  EXPECT_EQ(WKSEnvelope(0, 0, 4, 2).CenterAt(0, 0), WKSEnvelope(-2, -1, 2, 1));
  const WKSEnvelope turned = WKSEnvelope(0, 0, 4, 2).Rotate({2, 1}, pi / 2);
  ExpectNear(turned.LowerLeft(), {1, -1});
  ExpectNear(turned.UpperRight(), {3, 3});

  WKSEnvelope box(-5, 8, 20, 11);
  // A width of 25 cannot fit into 10 and is cut to 0..10. The height of 3 fits, so it is kept and
  // moved down by 1.
  EXPECT_TRUE(box.MoveInside({0, 0, 10, 10}));
  EXPECT_EQ(box, WKSEnvelope(0, 7, 10, 10));
  EXPECT_FALSE(box.MoveInside({0, 0, 10, 10}));
}

TEST(RingMeasure, ShapeWithAHoleFarFromTheOrigin) {
  TestShape shape{.type = kShapePolygon,
                  .points = {{0, 0},
                             {0, 10},
                             {10, 10},
                             {10, 0},
                             {0, 0},  //
                             {0, 0},
                             {5, 0},
                             {5, 5},
                             {0, 5},
                             {0, 0}},
                  .partStarts = {0, 5}};
  // Products of such coordinates reach 1e18, beyond the whole numbers a double holds exactly. An
  // area of exactly 75 needs sums taken relative to a nearby point.
  const WKSPoint far(1e9, -1e9);
  for (WKSPoint& point : shape.points) point += far;
  std::vector<uint8_t> bytes = shape.Bytes();
  WKSPoint centroid;
  EXPECT_EQ(ShapeArea(bytes, &centroid), 75);
  // The hole is wound the other way and subtracts: (100 * 5 - 25 * 2.5) / 75 = 35 / 6.
  EXPECT_LT(centroid.Distance(far + WKSPoint(35.0 / 6)), 1e-6);
  EXPECT_EQ(ShapeLength(bytes), 60);
  // This centroid weighs the outlines by length instead of area: (40 * 5 + 20 * 2.5) / 60 = 25 /
  // 6.
  EXPECT_LT(ShapeCentroid(bytes).Distance(far + WKSPoint(25.0 / 6)), 1e-6);

  const int sizes[] = {5, 5};
  EXPECT_EQ(PartsArea(2, sizes, shape.points.data(), nullptr), 75);
  EXPECT_EQ(PathLength(2, sizes, shape.points.data()), 60);
  EXPECT_EQ(TriangleArea(shape.points.data()), 50);

  bytes.pop_back();
  EXPECT_TRUE(std::isnan(ShapeArea(bytes)));
  EXPECT_TRUE(std::isnan(ShapeLength(bytes)));
}

TEST(RingMeasure, MergeAtAnyPointOfARingGivesTheSameSums) {
  const WKSPoint before[] = {{20, 0}, {20, 2}, {22, 2}, {22, 0}};
  const WKSPoint ring[] = {{1, 1}, {0, 5}, {4, 7}, {6, 3}, {3, 0}};
  AreaAndCentroid whole(true);
  whole.AddPoints(4, before);
  whole.CloseRing();
  whole.AddPoints(5, ring);
  for (int split = 0; split <= 5; ++split) {
    AreaAndCentroid first(true), second(true);
    first.AddPoints(4, before);
    first.CloseRing();
    first.AddPoints(split, ring);
    second.AddPoints(5 - split, ring + split);
    if (split == 0) second.CloseRing();
    // The receiver must hold the earlier points, because its open ring continues with the first
    // point of the other.
    first.Merge(second);
    EXPECT_DOUBLE_EQ(first.Area(), whole.Area()) << split;
    ExpectNear(first.Centroid(), whole.Centroid());
  }
}

TEST(RingMeasure, Densify) {
  WKSPoint out[5];
  ASSERT_EQ(DensifySegment({0, 0}, {10, 0}, 3, out), 5);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(out[i], WKSPoint(2.5 * i, 0));
  EXPECT_EQ(DensifySegment({0, 0}, {10, 0}, 0, out), 2);
  EXPECT_EQ(DensifySegment({1, 1}, {1, 1}, 3, out), 1);
}

TEST(RingMeasure, Generalize) {
  const auto kept = [](std::vector<WKSPoint> points, double tolerance) {
    // Dropped points are overwritten in place with empty ones, and the return value counts those
    // kept.
    const size_t count = Generalize(static_cast<int>(points.size()), points.data(), tolerance);
    std::erase_if(points, [](const WKSPoint& point) { return point.IsEmpty(); });
    EXPECT_EQ(count, points.size());
    return points;
  };
  using Points = std::vector<WKSPoint>;
  EXPECT_EQ(kept({{0, 0}, {1, 0.1}, {2, 0}}, 0.5), (Points{{0, 0}, {2, 0}}));
  EXPECT_EQ(kept({{0, 0}, {1, 0.1}, {2, 0}}, 0.05).size(), 3u);
  // The middle point of a ring is a corner like any other.
  const Points square = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}};
  EXPECT_EQ(kept(square, 0.1), square);
  EXPECT_EQ(kept({{0, 0}, {0, 0.5}, {0, 1}, {1, 1}, {1.01, 0.5}, {1, 0}, {0, 0}}, 0.1), square);
  EXPECT_EQ(kept(Points(1, {1, 1}), 0.1).size(), 1u);
  EXPECT_EQ(kept(Points(9, {1, 1}), 0.1).size(), 2u);
}

}  // namespace
}  // namespace tabrinx
