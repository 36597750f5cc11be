#include "system/planar/convex_hull.h"

#include <algorithm>
#include <tuple>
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

}  // namespace

// Graham's scan. It works on shifted copies, so that the vertices are the very points of the input.
int ConvexHull(int count, WKSPoint* points, int* indexes) {
  WKSPoint anchor;
  for (int i = 0; i < count; ++i) {
    const WKSPoint& point = points[i];
    if (point.IsEmpty()) continue;
    if (anchor.IsEmpty() || std::tie(point.y, point.x) < std::tie(anchor.y, anchor.x))
      anchor = point;
  }
  if (anchor.IsEmpty()) return 0;

  std::vector<WKSPoint> shifted(points, points + count);
  std::vector<WKSPoint*> hull;
  for (WKSPoint& point : shifted) {
    point -= anchor;
    if (!point.IsEmpty()) hull.push_back(&point);
  }
  // Unlike std::sort, this stays within the array when rounding makes the order inconsistent.
  std::ranges::stable_sort(
      hull, [](const WKSPoint* a, const WKSPoint* b) { return CompareHullOrder(&a, &b) < 0; });
  hull.resize(RemoveDuplicatePointers(static_cast<int>(hull.size()), hull.data()));

  int size = 0;
  for (WKSPoint* next : hull) {
    while (size >= 2 && TriangleArea(*hull[size - 2], *hull[size - 1], *next) <= 0) --size;
    hull[size++] = next;
  }

  std::vector<WKSPoint> vertices;
  for (int i = 0; i < size; ++i) {
    const auto position = static_cast<int>(hull[i] - shifted.data());
    vertices.push_back(points[position]);
    if (indexes) indexes[i] = position;
  }
  std::ranges::copy(vertices, points);
  return size;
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
    if (!(TriangleArea(points[i], points[(i + 1) % count], points[(i + 2) % count]) > 0))
      return false;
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
