// The boundary of an envelope, sets of envelopes, and boxes and points in space.

#include <gmock/gmock.h>

#include <cfloat>
#include <numbers>
#include <random>
#include <set>
#include <vector>

#include "system/planar/wks_envelope_z.h"

namespace tabrinx {
namespace {

using Envelopes = std::vector<WKSEnvelope>;
using Points = std::vector<WKSPoint>;
using std::numbers::pi;

// Tries 49 by 49 ordered pairs of grid points, equal ones included. The first and last sample
// inside the box show where the clipped segment must start and end.
TEST(EnvelopeBoundary, ClipsAsTheSegmentTestAndBruteForceSay) {
  const WKSEnvelope box(2, 2, 5, 4);
  // Every place at which a line through two points of this grid meets a side is one of the steps.
  constexpr int kGrid = 7;
  // Coordinates differ by at most 6, and 60 is divisible by 1 to 6, so a crossing falls on a whole
  // step. From x = 0 to 3, the side at 2 is met at step 40.
  constexpr int kSteps = 60;
  for (int from = 0; from < kGrid * kGrid; ++from) {
    for (int to = 0; to < kGrid * kGrid; ++to) {
      const WKSPoint a(from / kGrid, from % kGrid);
      const WKSPoint b(to / kGrid, to % kGrid);
      for (const int flags : {kExtendNone, kExtendStart, kExtendEnd, kExtendBoth}) {
        Points inside;
        // An extended end runs on to seven lengths from a. On an axis that changes, a length
        // covers at least 1, which is enough to leave the box from a start in 0..6.
        for (int step = flags & kExtendStart ? -kGrid * kSteps : 0;
             step <= (flags & kExtendEnd ? kGrid : 1) * kSteps; ++step) {
          const WKSPoint point = (a * kSteps + (b - a) * step) / kSteps;
          if (box.Contains(point)) inside.push_back(point);
        }
        if (flags == kExtendNone) {
          ASSERT_EQ(box.IsDisjointFromSegment(a, b), inside.empty());
        }
        WKSPoint start = a;
        WKSPoint end = b;
        bool clipped = false;
        ASSERT_EQ(box.ClipSegment(start, end, flags, nullptr, &clipped), !inside.empty());
        if (inside.empty()) continue;
        // Samples run from a towards b, so this also fails if the clipped ends come back swapped.
        ASSERT_LT(start.Distance(inside.front()) + end.Distance(inside.back()), 1e-13);
        ASSERT_TRUE(box.Contains(start) && box.Contains(end));
        if (flags == kExtendNone) {
          ASSERT_EQ(clipped, start != a || end != b);
        }
      }
    }
  }
  WKSPoint a(3, 0);
  WKSPoint b(4, 9);
  EXPECT_FALSE(WKSEnvelope().ClipSegment(a, b, kExtendNone, nullptr, nullptr));
}

TEST(EnvelopeBoundary, WalksThePerimeterBothWays) {
  // Width 4 and height 2 give a perimeter of 12, measured clockwise from the lower left corner:
  // left side 0..2, top 2..6, right 6..8, bottom 8..12.
  const WKSEnvelope box(1, 1, 5, 3);
  WKSPoint point;
  for (double way = 0; way < 12; way += 0.5) {
    const int side = (way >= 2) + (way >= 6) + (way >= 8);
    // Adding 24 means two full turns, and a turn adds four to the side returned. PerimeterSide
    // drops the turns instead.
    EXPECT_EQ(box.PerimeterPoint(way + 24, &point), side + 8);
    EXPECT_EQ(box.PerimeterDistance(point), way);
    EXPECT_EQ(box.PerimeterSide(way + 12e13), side);
    const bool isCorner = way == 0 || way == 2 || way == 6 || way == 8;
    // Sides have the even codes 0, 2, 4, 6, and the corner that starts a side has the code before
    // it. At way 0 that would be -1; adding 8 first turns it into 7.
    EXPECT_EQ(box.LocatePoint(point, 0.1), (2 * side + 8 - isCorner) % 8);
  }
  box.PerimeterPoint(7, &point);
  EXPECT_EQ(point, WKSPoint(5, 2));
  // A point off the boundary is measured at the nearest point on it: (3, 1.5) drops to the bottom,
  // 8 + (5 - 3) = 10.
  EXPECT_EQ(box.PerimeterDistance({3, 1.5}), 10);
  EXPECT_EQ(box.PerimeterDistance({4.75, 2}), 7);
  EXPECT_EQ(box.PerimeterDistance({9, 9}), 6);
  EXPECT_EQ(box.LocatePoint({3, 2}, 0.1), WKSEnvelope::kInterior);
  EXPECT_EQ(box.LocatePoint({9, 9}, 0.1), WKSEnvelope::kExterior);

  EXPECT_EQ(WKSEnvelope(3, 4).PerimeterPoint(1, &point), 0);
  EXPECT_EQ(point, WKSPoint(3, 4));
  EXPECT_EQ(box.PerimeterSide(InfiniteDouble), 0);
  EXPECT_EQ(WKSEnvelope().PerimeterSide(1), -1);
}

TEST(EnvelopeBoundary, MakesRingsThatFit) {
  const WKSEnvelope box(0, 0, 3, 2);
  Points ring(11);
  // Two extra points on each horizontal side and one on each vertical side: 4 corners + 6 extra +
  // the repeated first corner = 11.
  ASSERT_EQ(box.QueryBoundaryPoints(2, 1, 11, ring.data(), true), 11);
  const Points clockwise = {{0, 0}, {0, 1}, {0, 2}, {1, 2}, {2, 2}, {3, 2},
                            {3, 1}, {3, 0}, {2, 0}, {1, 0}, {0, 0}};
  EXPECT_EQ(ring, clockwise);
  box.QueryBoundaryPoints(2, 1, 11, ring.data(), false);
  EXPECT_EQ(ring, Points(clockwise.rbegin(), clockwise.rend()));
  EXPECT_EQ(box.QueryBoundaryPoints(2, 1, 10, ring.data(), true), 5);
  // The full count would be 2^32 + 5. Wrapped to 32 bits it becomes 5 and would seem to fit into
  // 11 places.
  EXPECT_EQ(box.QueryBoundaryPoints(1 << 30, 1 << 30, 11, ring.data(), true), 5);
  EXPECT_EQ(box.QueryBoundaryPoints(0, 0, 4, ring.data(), true), 0);
}

TEST(EnvelopeBoundary, Snaps) {
  WKSEnvelope box(1, 1, 9, 29);
  EXPECT_EQ(box.SnapPoint({8.75, 1.5}, 0.5), WKSPoint(9, 1.5));
  EXPECT_FALSE(box.SnapToGrid(false, 10, 10, 0, 2));
  EXPECT_EQ(box, WKSEnvelope(1, 2, 9, 22));
  EXPECT_TRUE(box.SnapToGrid(true, 10, 0, -5, 0));
  EXPECT_EQ(box, WKSEnvelope(-5, 2, 15, 22));
}

Envelopes RandomEnvelopes(std::mt19937& random, int count) {
  Envelopes envelopes;
  for (int i = 0; i < count; ++i) {
    const double x = random() % 12;
    const double y = random() % 12;
    // The order in which arguments are evaluated is unspecified. With a second draw inside the
    // call below, the same seed could give different boxes under another compiler.
    const double width = random() % 5;
    envelopes.emplace_back(x, y, x + width, y + random() % 5);
  }
  return envelopes;
}

TEST(EnvelopeSets, CoverTheCellsThatOneCounts) {
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    const Envelopes envelopes = RandomEnvelopes(random, 1 + round % 30);
    std::set<std::pair<int, int>> cells;
    for (const WKSEnvelope& e : envelopes) {
      // Whole coordinates make an area a count of unit cells. The set holds a shared cell once,
      // and an envelope without width or height adds none.
      for (int x = e.xmin; x < e.xmax; ++x) {
        for (int y = e.ymin; y < e.ymax; ++y) cells.emplace(x, y);
      }
    }
    ASSERT_EQ(WKSEnvelope::UnionArea(envelopes.data(), envelopes.size(), nullptr), cells.size());
  }
  // When all lie on one line, the size is the length covered: 0..3 and 5..6 give 4. Two crossing
  // lines span the plane, so they have dimension 2 and size 0.
  const struct {
    Envelopes envelopes;
    double size;
    int dimension;
  } thin[] = {{{{0, 0, 2, 0}, {1, 0, 3, 0}, {5, 0, 6, 0}}, 4, 1},
              {{{1, 0, 1, 2}, WKSEnvelope(), {1, 7, 1, 7}}, 2, 1},
              {{{1, 1, 1, 1}, {1, 1, 1, 1}}, 0, 0},
              {{{0, 1, 2, 1}, {1, 0, 1, 2}}, 0, 2}};
  for (const auto& [envelopes, size, expected] : thin) {
    int dimension = -1;
    EXPECT_EQ(WKSEnvelope::UnionArea(envelopes.data(), envelopes.size(), &dimension), size);
    EXPECT_EQ(dimension, expected);
  }
}

// The merge works in place and returns how many envelopes remain at the front. Taking the vector
// by value leaves the caller's list intact.
Envelopes Merged(bool exact, Envelopes envelopes, double minArea, double threshold, int maxCount) {
  const auto merge = exact ? WKSEnvelope::MergeEnvelopesExact : WKSEnvelope::MergeEnvelopes;
  envelopes.resize(merge(envelopes.data(), envelopes.size(), minArea, threshold, maxCount));
  return envelopes;
}

TEST(EnvelopeSets, MergeTheCheapestPairsAndStillCoverAll) {
  EXPECT_DOUBLE_EQ(WKSEnvelope::MergeCost({0, 0, 1, 1}, {2, 0, 3, 1}, 0), 1.0 / 3);
  EXPECT_EQ(WKSEnvelope::MergeCost({0, 0, 1, 0}, {2, 0, 3, 0}, 16), 0.25);
  EXPECT_EQ(WKSEnvelope::MergeCost({0, 0, 1, 1}, WKSEnvelope(), 0), DBL_MAX);

  // Each gap is a tenth of the whole. Only the exact cost remembers the first when it weighs the
  // second.
  const Envelopes row = {{0, 0, 3, 1}, {4, 0, 6, 1}, {7, 0, 10, 1}};
  // Joining 0..3 and 4..6 wastes 1 of 10, which is under 0.15. The second gap alone costs 0.1 as
  // well and passes; added to the first it makes 0.2, so the exact merge stops at two.
  EXPECT_EQ(Merged(false, row, 0, 0.15, 0), Envelopes({{0, 0, 10, 1}}));
  EXPECT_EQ(Merged(true, row, 0, 0.15, 0), Envelopes({{0, 0, 6, 1}, {7, 0, 10, 1}}));

  std::mt19937 random(1);
  for (const bool exact : {false, true}) {
    EXPECT_EQ(Merged(exact, row, 0, 0.05, 0), row);
    // On a line a small scale makes every cost high, yet the count must be met.
    EXPECT_EQ(Merged(exact, {{0, 0, 1, 0}, {90, 0, 91, 0}, {99, 0, 100, 0}}, 1, 0, 2),
              Envelopes({{0, 0, 1, 0}, {90, 0, 100, 0}}));
    for (int maxCount = 1; maxCount < 12; ++maxCount) {
      const Envelopes given = RandomEnvelopes(random, 12);
      const Envelopes few = Merged(exact, given, 0, 0, maxCount);
      EXPECT_LE(std::ssize(few), maxCount);
      for (const WKSEnvelope& one : given) {
        // A given envelope must fit inside a single result, which is stricter than being covered
        // by several together.
        EXPECT_TRUE(std::ranges::any_of(few, [&](auto& merged) { return merged.Contains(one); }));
      }
    }
  }
}

TEST(PointInSpace, LeavesAMissingZOutOfItsNorms) {
  const WKSPointZ flat{1, -2};
  const WKSPointZ point{1, -2, 2};
  EXPECT_EQ(std::vector({flat.Norm(0), flat.Norm(1), flat.Norm(2)}),
            std::vector({2.0, 3.0, std::sqrt(5.0)}));
  EXPECT_EQ(std::vector({point.Norm(0), point.Norm(1), point.Norm(2)}),
            std::vector({2.0, 5.0, 3.0}));
  EXPECT_DOUBLE_EQ(point.Norm(3), std::cbrt(17));
  EXPECT_EQ(point.ScaledToLength(6), point * 2);
  EXPECT_EQ(point.ScaledToLength(0), point);
  EXPECT_TRUE((point - point).Normalized().IsEmpty());

  double t = 0;
  double distance = 0;
  const WKSPointZ beyond{3, 4, 4};
  // The line comes nearest at z = 4, hence t = 2, but this end is not extended and the point stops
  // at z = 2. Both t and distance still describe the line: 5 is measured to (0, 0, 4), not to the
  // returned point.
  EXPECT_EQ(beyond.NearestPointOnSegment({0, 0, 0}, {0, 0, 2}, kExtendStart, &t, &distance),
            (WKSPointZ{0, 0, 2}));
  EXPECT_EQ(std::pair(t, distance), std::pair(2.0, 5.0));
  EXPECT_EQ(beyond.NearestPointOnSegment({0, 0, 0}, {0, 0, 2}, kExtendEnd, nullptr, nullptr),
            (WKSPointZ{0, 0, 4}));
}

TEST(PointInSpace, TurnsClockwiseFromTheYAxis) {
  const WKSPointZ center{1, 1, 1};
  double azimuth, inclination, radius;
  WKSPointZ{0, 1, 2}.ToSphericalAbout(center, &azimuth, &inclination, &radius);
  EXPECT_DOUBLE_EQ(azimuth, -pi / 2);
  EXPECT_DOUBLE_EQ(inclination, pi / 4);
  WKSPointZ point;
  point.FromSphericalAbout(center, azimuth, inclination, radius);
  EXPECT_LT(point.Distance({0, 1, 2}), 1e-15);
  // The offsets bring azimuth and inclination to 0 and the radius to 3, which ends three units
  // along y from the center. Inclination is therefore measured from the horizontal plane.
  point.OffsetSphericalAbout(center, pi / 2, -pi / 4, 3 - radius);
  EXPECT_LT(point.Distance({1, 4, 1}), 1e-15);
}

// The points of a box whose coordinates are multiples of a half.
std::set<std::array<double, 3>> Lattice(const WKSEnvelopeZ& box, double margin = 0) {
  std::set<std::array<double, 3>> points;
  // Halves are exact in binary, so the loop reaches the upper limit itself. A margin of 0.5 leaves
  // only points strictly inside.
  for (double x = box.xmin + margin; x <= box.xmax - margin; x += 0.5) {
    for (double y = box.ymin + margin; y <= box.ymax - margin; y += 0.5) {
      for (double z = box.zmin + margin; z <= box.zmax - margin; z += 0.5) points.insert({x, y, z});
    }
  }
  return points;
}

TEST(Box, RelatesToAnotherAsTheirPointsDo) {
  std::mt19937 random(1);
  const auto makeBox = [&](unsigned places, unsigned sizes) {
    const auto pick = [&](unsigned count) { return static_cast<double>(random() % count); };
    const WKSPointZ low{pick(places), pick(places), pick(places)};
    return WKSEnvelopeZ(low + WKSPointZ{1 + pick(sizes), 1 + pick(sizes), 1 + pick(sizes)}, low);
  };
  std::set<int> relations;
  for (int round = 0; round < 1500; ++round) {
    WKSEnvelopeZ a = makeBox(2, 4);
    WKSEnvelopeZ b = makeBox(3, 2);
    if (round % 2 == 0) std::swap(a, b);
    const auto inA = Lattice(a), inB = Lattice(b), withinA = Lattice(a, 0.5),
               withinB = Lattice(b, 0.5);
    int relation = WKSEnvelope::kBoundariesDisjoint | WKSEnvelope::kInteriorsDisjoint;
    std::set<std::array<double, 3>> common;
    double distance = InfiniteDouble;
    for (const auto& p : inA) {
      ASSERT_EQ(b.Contains(p[0], p[1], p[2]), inB.contains(p));
      distance = std::min(distance, b.Distance(WKSPointZ{p[0], p[1], p[2]}));
      if (!inB.contains(p)) continue;
      common.insert(p);
      if (withinA.contains(p) && withinB.contains(p)) relation &= ~WKSEnvelope::kInteriorsDisjoint;
      if (!withinA.contains(p) && !withinB.contains(p))
        relation &= ~WKSEnvelope::kBoundariesDisjoint;
    }
    if (common == inB) relation |= WKSEnvelope::kContainsOther;
    if (common == inA) relation |= WKSEnvelope::kWithinOther;
    relations.insert(relation);
    ASSERT_EQ(a.Relation(b), relation);
    ASSERT_EQ(a.Contains(b), common == inB);
    ASSERT_EQ(a.IsDisjoint(b), common.empty());
    ASSERT_EQ(a.Distance(b), distance);
    a.Intersect(b);
    ASSERT_EQ(Lattice(a), common);
  }
  EXPECT_GE(relations.size(), 7u);
}

std::vector<double> Coords(const WKSEnvelopeZ& box) {
  std::vector<double> c(6);
  box.QueryCoords(&c[0], &c[1], &c[2], &c[3], &c[4], &c[5]);
  return c;
}

TEST(Box, MayLackItsZRange) {
  const WKSEnvelopeZ flat(WKSEnvelope(1, 1, 3, 4));
  WKSEnvelopeZ box(2, 2, 9, 0, 0, 1);
  // A NaN z means that the point has none. It matches a box without a z range, and a real z does
  // not.
  EXPECT_TRUE(flat.Contains(2, 2, NaNDouble) && !flat.Contains(2, 2, 0) &&
              !box.Contains(1, 1, NaNDouble));
  EXPECT_EQ(std::pair(flat.MaxExtent(), box.MaxExtent()), std::pair(3.0, 8.0));
  box.Union(flat);
  EXPECT_EQ(Coords(box), std::vector<double>({0, 0, 1, 3, 4, 9}));
  WKSEnvelopeZ grown = flat;
  grown.Union(box);
  EXPECT_EQ(Coords(grown), Coords(box));
  EXPECT_TRUE(box.Contains(flat) && !WKSEnvelopeZ(WKSEnvelope(box)).Contains(box));
  // Intersecting with a box that lacks z loses the z range, whereas Union above keeps the one that
  // exists.
  box.Intersect(flat);
  EXPECT_FALSE(box.HasZ());
  EXPECT_EQ(WKSEnvelope(box), WKSEnvelope(flat));
  EXPECT_THAT(Coords({}), testing::Each(testing::IsNan()));
}

TEST(Box, HasCornersAndCanBeMovedAndMeasured) {
  WKSEnvelopeZ box(0, 0, 0, 2, 4, 6);
  EXPECT_EQ(box.Corner(9), (WKSPointZ{0, 4, 0}));
  for (int corner = 0; corner < 8; ++corner) {
    EXPECT_EQ(box.Corner(corner) + box.Corner(box.OppositeCorner(corner)), box.Center() * 2);
    for (int axis = 0; axis < 3; ++axis) {
      EXPECT_EQ(box.Corner(corner).Distance(box.Corner(box.NeighborCorner(corner, axis))),
                box.ExtentAlong(axis));
    }
  }
  EXPECT_EQ(box.Distance(WKSEnvelopeZ(5, 1, 10, 6, 2, 11)), 5);
  EXPECT_EQ(box.MinMaxDistance({1, -1, 1, 1, 5, 2}), 0);
  // From the nearest neighbour of the far corner, and then across a range that both share.
  EXPECT_EQ(box.MinMaxDistance(WKSEnvelopeZ(WKSPointZ{4, 8, 7})), 9);
  EXPECT_EQ(WKSEnvelopeZ(0, 0, 0, 20, 0, 0).MinMaxDistance(WKSEnvelopeZ(WKSPointZ{9, 3, 4})), 5);

  box.Expand(2, 1, 0.5, true);
  EXPECT_EQ(Coords(box), std::vector<double>({-1, 0, 1.5, 3, 4, 4.5}));
  // Taking 3 off both ends of x = -1..3 gives 2 and 0, which are swapped to 0..2 and not
  // collapsed. Centering makes that -1..1. The new lower x of 5 then exceeds the upper 1, and
  // swapping again gives 1..5.
  box.Expand({-3, 0, 0}, false);
  box.CenterAtOrigin();
  box.SetLowerCorner({5, -2, 0});
  EXPECT_EQ(Coords(box), std::vector<double>({1, -2, 0, 5, 2, 1.5}));
}

}  // namespace
}  // namespace tabrinx
