#include "system/planar/calipers.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <vector>

#include "system/planar/convex_hull.h"
#include "system/planar/ring_measure.h"

namespace tabrinx {
namespace {

constexpr double kRightAngle = 0.5 * std::numbers::pi;
constexpr int kSides = 4;

// The positions of the vertices of a hull, without a closing point and without those that only
// rounding keeps off the way between their neighbours. At such a vertex the walks below would take
// the noise for a summit, and stop.
std::vector<int> FindCorners(int count, const WKSPoint* hull) {
  constexpr double kNoise = 1e-13;  // of the size of the hull
  if (count >= 2 && hull[0] == hull[count - 1]) --count;
  double size = 0;
  for (int i = 1; i < count; ++i) size = std::max(size, (hull[i] - hull[0]).Norm(0));
  const auto isOnTheWay = [&](int from, int vertex, int to) {
    const WKSPoint point = hull[vertex] - hull[from];
    const WKSPoint nearest =
        point.NearestPointOnSegment({0, 0}, hull[to] - hull[from], 0, nullptr, nullptr, nullptr);
    return (point - nearest).Norm(0) <= kNoise * size;
  };

  std::vector<int> corners;
  for (int i = 0; i < count; ++i) {
    while (corners.size() >= 2 && isOnTheWay(corners.end()[-2], corners.back(), i)) {
      corners.pop_back();
    }
    corners.push_back(i);
  }
  // The same where the ring closes.
  while (corners.size() >= 3) {
    if (isOnTheWay(corners.end()[-2], corners.back(), corners[0])) {
      corners.pop_back();
    } else if (isOnTheWay(corners.back(), corners[0], corners[1])) {
      corners.erase(corners.begin());
    } else {
      break;
    }
  }
  return corners;
}

// The corners of a hull, counted round and round.
class Ring {
 public:
  Ring(int count, const WKSPoint* hull) : m_hull(hull), m_corners(FindCorners(count, hull)) {}

  int Size() const { return static_cast<int>(m_corners.size()); }
  int PositionInHull(int index) const { return m_corners[index % Size()]; }
  const WKSPoint& operator[](int index) const { return m_hull[PositionInHull(index)]; }
  WKSPoint Edge(int from) const { return (*this)[from + 1] - (*this)[from]; }

  // Grows with the distance of `vertex` from the line of the edge that starts at `from`.
  double Rise(int from, int vertex) const {
    return std::abs(TriangleArea((*this)[from], (*this)[from + 1], (*this)[vertex]));
  }
  // The first vertex from `start` on that is farthest from that line.
  int Antipode(int from, int start) const {
    while (Rise(from, start + 1) > Rise(from, start)) ++start;
    return start;
  }

  // The vertex that lies farthest in a direction. Of two it is the one that the walk reaches first,
  // wherever the array begins; else the edge between them would never be visited.
  int Extreme(const WKSPoint& direction) const {
    const auto reach = [&](int vertex) { return (*this)[vertex].Dot(direction); };
    int best = 0;
    for (int i = 1; i < Size(); ++i) {
      if (reach(i) > reach(best)) best = i;
    }
    const int before = (best + Size() - 1) % Size();
    return reach(before) == reach(best) ? before : best;
  }

 private:
  const WKSPoint* m_hull;
  std::vector<int> m_corners;
};

int MakeHull(int count, WKSPoint* points, int* hullCount) {
  const int size = ConvexHull(count, points, nullptr);
  if (hullCount) *hullCount = size;
  return size;
}

}  // namespace

double Diameter(int count, const WKSPoint* hull, int* pairIndexes) {
  const Ring ring(count, hull);
  if (ring.Size() <= 0) return NaNDouble;
  double diameter = -1;
  const auto consider = [&](int a, int b) {
    const double distance = (ring[a] - ring[b]).Norm(2);
    if (!(distance > diameter)) return;
    diameter = distance;
    if (pairIndexes == nullptr) return;
    pairIndexes[0] = ring.PositionInHull(a);
    pairIndexes[1] = ring.PositionInHull(b);
  };

  // A vertex faces those from the antipode of the edge before it to that of the edge after it, and
  // the next one too where that lies on a parallel edge.
  int first = ring.Antipode(ring.Size() - 1, 1);
  for (int vertex = 0; vertex < ring.Size(); ++vertex) {
    const int last = ring.Antipode(vertex, first);
    for (int faced = first; faced <= last + 1; ++faced) consider(vertex, faced);
    first = last;
  }
  return diameter >= 0 ? diameter : NaNDouble;
}

double DiameterPoints(int count, const WKSPoint* hull, WKSPoint* pair) {
  int indexes[2] = {};
  const double diameter = Diameter(count, hull, indexes);
  for (int i = 0; pair != nullptr && i < 2; ++i)
    pair[i] = count > 0 ? hull[indexes[i]] : EmptyPoint();
  return diameter;
}

double HullDiameter(int count, WKSPoint* points, int* hullCount, WKSPoint* pair) {
  return DiameterPoints(MakeHull(count, points, hullCount), points, pair);
}

double Width(int count, const WKSPoint* hull, WKSPoint* pair) {
  const Ring ring(count, hull);
  if (ring.Size() <= 2) {
    if (pair) pair[0] = pair[1] = ring.Size() > 0 ? ring[0] : EmptyPoint();
    return ring.Size() > 0 ? 0 : NaNDouble;
  }
  double width = InfiniteDouble;
  int vertex = 1;
  for (int edge = ring.Size() - 1; edge < 2 * ring.Size() - 1; ++edge) {
    vertex = ring.Antipode(edge, vertex);
    const WKSPoint foot = ring[vertex].NearestPointOnSegment(
        ring[edge], ring[edge + 1], kExtendBoth, nullptr, nullptr, nullptr);
    const double distance = (foot - ring[vertex]).Norm(2);
    if (!(distance < width)) continue;
    width = distance;
    if (pair == nullptr) continue;
    pair[0] = ring[vertex];
    pair[1] = foot;
  }
  return width;
}

double HullWidth(int count, WKSPoint* points, int* hullCount, WKSPoint* pair) {
  return Width(MakeHull(count, points, hullCount), points, pair);
}

bool IsWithinWidth(int count, const WKSPoint* hull, double tolerance) {
  if (count <= 2) return true;
  // A hull is no narrower than any triangle in it.
  if (TriangleHeight(hull[0], hull[(count + 1) / 3], hull[(2 * count + 1) / 3]) > tolerance)
    return false;
  return Width(count, hull, nullptr) <= tolerance;
}

double TriangleHeight(const WKSPoint& p1, const WKSPoint& p2, const WKSPoint& p3) {
  const double twiceArea = std::abs((p1 - p2).Cross(p2 - p3));
  if (twiceArea == 0) return 0;
  return twiceArea / std::max({(p1 - p2).Norm(2), (p1 - p3).Norm(2), (p2 - p3).Norm(2)});
}

// The best rectangle has a side on an edge of the hull. Four lines start as the envelope and make a
// quarter turn clockwise, in which each edge comes to lie on one of them.
void HullRectangle(int count, const WKSPoint* hull, WKSPoint* corners, bool byArea) {
  const Ring ring(count, hull);
  if (ring.Size() <= 2) {
    for (int k = 0; k < kSides; ++k) corners[k] = ring.Size() > 0 ? ring[k / 2] : EmptyPoint();
    return;
  }

  constexpr WKSPoint kOutwards[kSides] = {{-1, 0}, {0, 1}, {1, 0}, {0, -1}};
  std::array<int, kSides> touched;
  std::array<double, kSides> turns;  // At which each line lies on its next edge.
  for (int k = 0; k < kSides; ++k) {
    touched[k] = ring.Extreme(kOutwards[k]);
    turns[k] = ring.Edge(touched[k]).AngleTo(kOutwards[k].Perpendicular(/*clockwise=*/true));
    corners[k] = ring[touched[k]];
  }

  double least = InfiniteDouble;
  double bestAngle = kRightAngle;
  for (int visited = 0; visited < ring.Size(); ++visited) {
    const auto k = static_cast<int>(std::ranges::min_element(turns) - turns.begin());
    const auto touch = [&](int line) { return ring[touched[(k + line) % kSides]]; };
    const WKSPoint edge = ring.Edge(touched[k]);
    const double angle = edge.Angle();
    const double across = DistanceToLine(touch(0), touch(2), angle);
    const double along = DistanceToLine(touch(1), touch(3), angle + kRightAngle);
    if (const double measure = byArea ? across * along : std::min(across, along); measure < least) {
      least = measure;
      bestAngle = angle;
      for (int line = 0; line < kSides; ++line) corners[line] = touch(line);
    }
    ++touched[k];
    turns[k] += ring.Edge(touched[k]).AngleTo(edge);
  }
  RectangleCorners(corners, bestAngle);
}

void EnclosingRectangle(int count, WKSPoint* points, WKSPoint* corners, bool byArea) {
  HullRectangle(MakeHull(count, points, nullptr), points, corners, byArea);
}

void RectangleCorners(WKSPoint* corners, double angle) {
  const WKSPoint first = corners[0];
  WKSPoint direction(std::cos(angle), std::sin(angle));
  for (int k = 0; k < kSides; ++k) {
    const WKSPoint onNextSide = k + 1 < kSides ? corners[k + 1] : first;
    corners[k] += direction * direction.Dot(onNextSide - corners[k]);
    direction = direction.Perpendicular(/*clockwise=*/false);
  }
}

}  // namespace tabrinx
