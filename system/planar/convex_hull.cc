#include "system/planar/convex_hull.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>
#include <vector>

#include "system/planar/ring_measure.h"

namespace tabrinx {
namespace {

WKSPoint& PointOf(WKSPoint& point) { return point; }
WKSPoint& PointOf(WKSPoint* pointer) { return *pointer; }

template <class Entry>
int Compact(int count, Entry* entries, Entry* destination) {
  if (destination == nullptr) destination = entries;
  int kept = 0;
  for (int i = 0; i < count; ++i) {
    if (!PointOf(entries[i]).IsEmpty()) destination[kept++] = entries[i];
  }
  return kept;
}

template <class Entry>
int RemoveDuplicates(int count, Entry* entries) {
  int firstRemoved = count;
  for (int i = count - 1; i > 0; --i) {
    if (PointOf(entries[i]) != PointOf(entries[i - 1])) continue;
    PointOf(entries[i]) = EmptyPoint();
    firstRemoved = i;
  }
  return firstRemoved + Compact<Entry>(count - firstRemoved, entries + firstRemoved, nullptr);
}

// Measured from the corner itself: seen from afar, the direction of a tiny edge is all rounding.
bool TurnsRight(const WKSPoint& from, const WKSPoint& corner, const WKSPoint& to) {
  return TriangleArea(corner, to, from) > 0;
}

// The chain through the points in `order` that turns only to the right, without its end.
std::vector<int> SideOfHull(const std::vector<WKSPoint>& points, const std::vector<int>& order) {
  std::vector<int> side;
  for (const int next : order) {
    while (side.size() >= 2 &&
           !TurnsRight(points[side.end()[-2]], points[side.back()], points[next])) {
      side.pop_back();
    }
    side.push_back(next);
  }
  side.pop_back();
  return side;
}

}  // namespace

// Andrew's form of Graham's scan: up the left side and down the right, in the order of the
// coordinates. Rounding cannot upset that order. It does upset one by angle, among points that are
// in line with the first, and the scan then loses true corners.
int ConvexHull(int count, WKSPoint* points, int* indexes) {
  const std::vector<WKSPoint> given(points, points + std::max(count, 0));
  std::vector<int> order;
  for (int i = 0; i < count; ++i) {
    if (!given[i].IsEmpty() && !std::isnan(given[i].y)) order.push_back(i);
  }
  const auto place = [&given](int i) { return std::pair(given[i].y, given[i].x); };
  std::ranges::stable_sort(order, {}, place);
  order.erase(std::ranges::unique(order, {}, place).begin(), order.end());

  std::vector<int> hull = order;
  if (order.size() > 2) {
    hull = SideOfHull(given, order);
    // Of points in a line, rounding could put one on both sides.
    std::vector<bool> isTaken(count);
    for (const int vertex : std::span(hull).subspan(1)) isTaken[vertex] = true;
    std::erase_if(order, [&isTaken](int i) { return isTaken[i]; });
    std::ranges::reverse(order);
    std::ranges::copy(SideOfHull(given, order), std::back_inserter(hull));
  }
  for (size_t i = 0; i < hull.size(); ++i) {
    points[i] = given[hull[i]];
    if (indexes) indexes[i] = hull[i];
  }
  return static_cast<int>(hull.size());
}

int CompareHullOrder(const WKSPoint** a, const WKSPoint** b) {
  const WKSPoint& p = **a;
  const WKSPoint& q = **b;
  if (!p.IsEmptyOrZero() && !q.IsEmptyOrZero()) {
    if (p.Quadrant() != q.Quadrant()) return p.Quadrant() > q.Quadrant() ? -1 : 1;
    if (const double turn = p.Cross(q); turn != 0) return turn < 0 ? -1 : 1;
  }
  return (p.Norm(1) > q.Norm(1)) - (p.Norm(1) < q.Norm(1));
}

bool IsStrictlyConvexClockwise(int count, const WKSPoint* points) {
  if (count <= 2) return count < 2 || points[0] != points[1];
  for (int i = 0; i < count; ++i) {
    if (!TurnsRight(points[i], points[(i + 1) % count], points[(i + 2) % count])) return false;
  }
  return true;
}

int CompactPoints(int count, WKSPoint* points, WKSPoint* destination) {
  return Compact(count, points, destination);
}

int CompactPointers(int count, WKSPoint** pointers, WKSPoint** destination) {
  return Compact(count, pointers, destination);
}

int RemoveDuplicatePoints(int count, WKSPoint* points) { return RemoveDuplicates(count, points); }

int RemoveDuplicatePointers(int count, WKSPoint** pointers) {
  return RemoveDuplicates(count, pointers);
}

}  // namespace tabrinx
