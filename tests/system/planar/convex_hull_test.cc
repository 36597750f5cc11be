// Hulls and their measures against brute force. Small integer coordinates make many ties, repeated
// points and parallel edges, and keep the reference exact.

#include "system/planar/convex_hull.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

#include "system/planar/calipers.h"
#include "system/planar/ring_measure.h"

namespace tabrinx {
namespace {

using Points = std::vector<WKSPoint>;
using testing::ElementsAre;

constexpr double kTolerance = 1e-11;

// Calls `check(points, hull)` for many sets of points.
template <class Check>
void ForRandomHulls(Check check) {
  // The fixed seed yields the same sets in each run, so the round shown by a failure can be
  // repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 5000 && !testing::Test::HasFailure(); ++round) {
    // Every third round spreads its points over 0 to 999; the others crowd them on a tiny grid.
    // Round 4, for example, puts 5 points on coordinates 0 to 6.
    const unsigned span = round % 3 == 0 ? 1000 : 3 + round % 5;
    Points points(1 + round % 14);
    for (WKSPoint& point : points) point = WKSPoint(random() % span, random() % span);
    Points hull = points;
    // ConvexHull works in place, moves the hull to the front and returns its size.
    hull.resize(ConvexHull(hull.size(), hull.data(), nullptr));
    SCOPED_TRACE(round);
    check(points, hull);
  }
}

// The length of the shadow of the points on a line with that direction.
double ExtentAlong(const Points& points, const WKSPoint& direction) {
  const auto reach = [&](const WKSPoint& point) { return point.Dot(direction.Normalized(2)); };
  // minmax compares by reach but returns the points themselves, so reach is applied once more. For
  // (0, 0) and (3, 4) along (3, 4) the result is 5.
  const auto [low, high] = std::ranges::minmax(points, {}, reach);
  return reach(high) - reach(low);
}

TEST(ConvexHull, IsConvexAndHoldsEveryPoint) {
  ForRandomHulls([](const Points& points, const Points& hull) {
    EXPECT_TRUE(IsStrictlyConvexClockwise(hull.size(), hull.data()));
    Points ring = hull;
    // Closing the ring lets the loops below visit the last edge without a modulo. A hull of a
    // single point becomes one edge of no length, whose areas are all 0.
    ring.push_back(hull[0]);
    const int size = ring.size();
    for (const WKSPoint& point : points) {
      // The hull starts at its lowest point, and at the leftmost of these on a tie.
      EXPECT_LE(std::tie(hull[0].y, hull[0].x), std::tie(point.y, point.x));
      // The area is signed and not negative for points on the inner side of a clockwise edge.
      for (int i = 0; i + 1 < size; ++i) EXPECT_GE(TriangleArea(ring[i], ring[i + 1], point), 0);
    }
    if (hull.size() < 3) return;
    for (int cell = 0; cell < 64; ++cell) {
      const WKSPoint point(cell / 8, cell % 8);
      // The least area over all edges places the point: positive inside, 0 on the boundary,
      // negative outside. This holds because the hull is convex. The 8 by 8 grid reaches beyond
      // the small sets, so outside points occur as well.
      double leastTurn = InfiniteDouble;
      for (int i = 0; i + 1 < size; ++i)
        leastTurn = std::min(leastTurn, TriangleArea(ring[i], ring[i + 1], point));
      bool onBoundary = false;
      EXPECT_EQ(point.IsInPolygon(1, &size, ring.data(), &onBoundary), leastTurn >= 0);
      EXPECT_EQ(onBoundary, leastTurn == 0);
    }
  });
}

TEST(ConvexHull, GivesTheVeryPointsOfTheInputAndTheirPlaces) {
  // Taking -1e6 off these and adding it again would change them.
  const Points given = {{0.1, 0.7}, EmptyPoint(), {0.9, 0.3}, {0.2, 0.2}, {0.1, 0.7}, {-1e6, -1e6}};
  Points points = given;
  std::vector<int> indexes(points.size(), -1);
  ASSERT_EQ(ConvexHull(points.size(), points.data(), indexes.data()), 3);
  // The hull runs from the far point through (0.1, 0.7) to (0.9, 0.3). Of the two equal points the
  // earlier one, 0, is named; the empty point and the inner one are left out.
  EXPECT_THAT(indexes, ElementsAre(5, 0, 2, -1, -1, -1));
  // Behind the three hull points the array must still hold the input.
  for (size_t i = 0; i < points.size(); ++i) EXPECT_EQ(points[i], given[i < 3 ? indexes[i] : i]);
  EXPECT_EQ(ConvexHull(0, nullptr, nullptr), 0);

  // The swap reverses the turning direction of the triangle.
  std::swap(points[0], points[1]);
  EXPECT_FALSE(IsStrictlyConvexClockwise(3, points.data()));
}

TEST(ConvexHull, OrdersCandidatesByFallingAngleAndRisingDistance) {
  const Points sorted = {{0, 0}, {-1, 1}, {0, 1}, {1, 1}, {2, 2}, {1, 0}};
  for (const WKSPoint& a : sorted) {
    for (const WKSPoint& b : sorted) {
      const WKSPoint* pair[] = {&a, &b};
      // `sorted` is already in the expected order around the origin, so comparing addresses gives
      // the expected sign: -1 if a stands earlier, 0 for the same element, 1 if later.
      EXPECT_EQ(CompareHullOrder(pair, pair + 1), (&a > &b) - (&a < &b));
    }
  }
}

TEST(ConvexHull, CompactsArrays) {
  Points points = {EmptyPoint(), {1, 1}, {1, 1}, {1, 1}, EmptyPoint(), {2, 2}};
  // The two empty points count as duplicates of each other although they are apart, which leaves
  // one empty point, (1, 1) and (2, 2). CompactPoints then drops the empty one.
  ASSERT_EQ(RemoveDuplicatePoints(6, points.data()), 3);
  Points kept(2);
  ASSERT_EQ(CompactPoints(3, points.data(), kept.data()), 2);
  EXPECT_THAT(kept, ElementsAre(WKSPoint(1, 1), WKSPoint(2, 2)));

  WKSPoint* pointers[] = {&kept[0], &points[1], &kept[1]};
  // Compares the points, not the addresses: the first two pointers differ but both lead to (1, 1).
  ASSERT_EQ(RemoveDuplicatePointers(3, pointers), 2);
  EXPECT_EQ(pointers[1], &kept[1]);
}

TEST(Calipers, FindTheDiameter) {
  // Takes the points by value because HullDiameter builds the hull inside the array it is given.
  ForRandomHulls([](Points points, const Points& hull) {
    double farthest = 0;
    for (const WKSPoint& a : points) {
      for (const WKSPoint& b : points) farthest = std::max(farthest, (a - b).Norm(2));
    }
    WKSPoint pair[2];
    int hullCount = 0;
    EXPECT_EQ(HullDiameter(points.size(), points.data(), &hullCount, pair), farthest);
    EXPECT_EQ((pair[0] - pair[1]).Norm(2), farthest);
    EXPECT_EQ(hullCount, std::ssize(hull));
  });
  EXPECT_TRUE(std::isnan(DiameterPoints(0, nullptr, nullptr)));
}

TEST(Calipers, FindTheWidthAndTheLeastRectangles) {
  ForRandomHulls([](const Points& points, Points hull) {
    if (hull.size() < 3) return;
    double width = InfiniteDouble;
    double area = InfiniteDouble;
    // The least width and the least rectangle of a convex polygon both occur with a side along one
    // of its edges, so trying each edge gives the reference.
    for (size_t i = 0; i < hull.size(); ++i) {
      const WKSPoint edge = hull[(i + 1) % hull.size()] - hull[i];
      const double across = ExtentAlong(points, edge.Perpendicular(true));
      width = std::min(width, across);
      area = std::min(area, across * ExtentAlong(points, edge));
    }
    // Any vertex may come first, and the ring may be closed.
    std::ranges::rotate(hull, hull.begin() + points.size() % hull.size());
    if (points.size() % 2 == 0) hull.push_back(hull[0]);

    WKSPoint pair[2];
    EXPECT_NEAR(Width(hull.size(), hull.data(), pair), width, kTolerance);
    EXPECT_NEAR(pair[0].Distance(pair[1]), width, kTolerance);
    EXPECT_TRUE(IsWithinWidth(hull.size(), hull.data(), width + kTolerance));
    EXPECT_FALSE(IsWithinWidth(hull.size(), hull.data(), width - kTolerance));
    for (const bool byArea : {true, false}) {
      WKSPoint corners[4];
      HullRectangle(hull.size(), hull.data(), corners, byArea);
      const double a = corners[0].Distance(corners[1]);
      const double b = corners[1].Distance(corners[2]);
      // Compares ratios, so the allowance is relative. When the rectangle is not chosen by area,
      // its shorter side has to equal the width.
      EXPECT_NEAR(byArea ? a * b / area : std::min(a, b) / width, 1, 1e-9);
      for (const WKSPoint& point : points) {
        // The corners run clockwise like the hull, so a point inside gives no negative area beyond
        // rounding.
        for (int k = 0; k < 4; ++k)
          EXPECT_GE(TriangleArea(corners[k], corners[(k + 1) % 4], point), -1e-8);
      }
    }
  });
}

// Points of a turned grid lie on straight lines but for rounding, and some of them twice.
TEST(Calipers, AreNotMisledByRounding) {
  int round = 0;
  ForRandomHulls([&round](Points points, Points exactHull) {
    const double angle = 0.01 * ++round;
    // The count is taken before the loop because the loop appends to the array.
    for (size_t i = 0, count = points.size(); i < count; ++i) {
      points.push_back((0.1 * points[i]).Rotate(angle));
      // Scaling after the turn instead of before it gives the same point in exact arithmetic but
      // may differ in the last bits, which makes near duplicates.
      points[i] = 0.1 * points[i].Rotate(angle);
    }
    // Turning changes no length, so the unturned hull, merely scaled, supplies the expected
    // measures.
    for (WKSPoint& point : exactHull) point = 0.1 * point;
    const int exactCount = exactHull.size();
    const auto area = [](int count, const WKSPoint* hull) {
      WKSPoint corners[4];
      HullRectangle(count, hull, corners, /*byArea=*/true);
      return corners[0].Distance(corners[1]) * corners[1].Distance(corners[2]);
    };
    const int count = ConvexHull(points.size(), points.data(), nullptr);
    EXPECT_NEAR(Diameter(count, points.data(), nullptr),
                Diameter(exactCount, exactHull.data(), nullptr), 1e-9);
    EXPECT_NEAR(Width(count, points.data(), nullptr), Width(exactCount, exactHull.data(), nullptr),
                1e-9);
    // The allowance is wider than for lengths, since an error in one side is multiplied by the
    // length of the other.
    EXPECT_NEAR(area(count, points.data()), area(exactCount, exactHull.data()), 1e-7);
  });
}

TEST(Calipers, TakeAStraightLineForARectangleWithoutWidth) {
  Points line = {{1, 1}, {2, 2}, {0, 0}};
  Points corners(4);
  EnclosingRectangle(3, line.data(), corners.data(), true);
  // The corners coincide in pairs at the two ends of the line, so the sides between the pairs have
  // no length.
  EXPECT_EQ(corners, Points({{0, 0}, {0, 0}, {2, 2}, {2, 2}}));
  EXPECT_EQ(HullWidth(3, line.data(), nullptr, nullptr), 0);
  // Twice the area over the longest side: 4 * 3 / 5 = 2.4.
  EXPECT_DOUBLE_EQ(TriangleHeight({0, 0}, {4, 0}, {0, 3}), 2.4);
}

TEST(Polygons, HaveHolesAndCrossingEdges) {
  // Both closed rings lie in one array, and `sizes` splits it into 5 and 4 points. (1, 2) is level
  // with the lower edge of the hole but outside it, while (3, 3) is in the hole.
  const Points rings = {{0, 0}, {0, 6}, {6, 6}, {6, 0}, {0, 0}, {2, 2}, {4, 2}, {3, 4}, {2, 2}};
  const int sizes[] = {5, 4};
  EXPECT_TRUE(WKSPoint(1, 2).IsInPolygon(2, sizes, rings.data(), nullptr));
  EXPECT_FALSE(WKSPoint(3, 3).IsInPolygon(2, sizes, rings.data(), nullptr));

  double tA = 0;
  double tB = 0;
  EXPECT_TRUE(SegmentIntersection({0, 0}, {4, 4}, {0, 2}, {2, 0}, &tA, &tB));
  // The segments cross at (1, 1), a quarter along the first and half along the second.
  EXPECT_EQ(std::pair(tA, tB), std::pair(0.25, 0.5));
  // The second segment now stops at (0.5, 1.5), halfway to the crossing. The answer is false, but
  // tB still tells where the lines meet: at 2, beyond its end.
  EXPECT_FALSE(SegmentIntersection({0, 0}, {4, 4}, {0, 2}, {0.5, 1.5}, &tA, &tB));
  EXPECT_EQ(tB, 2);
  // Parallel lines have no crossing, so the parameter is NaN. A null output is accepted.
  EXPECT_FALSE(SegmentIntersection({0, 0}, {4, 4}, {1, 0}, {2, 1}, &tA, nullptr));
  EXPECT_TRUE(std::isnan(tA));
}

}  // namespace
}  // namespace tabrinx
