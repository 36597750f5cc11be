// WKSEnvelope: places on the boundary, clipping and snapping.

#include <climits>
#include <cstdint>

#include "system/assertion.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {
namespace {

constexpr int kSides = 4;
// The first corner comes again at the end to close the ring.
constexpr int kRingOfCorners = 5;

// Whether the segment a-b passes through the line x = `level` between the heights `low` and `high`.
bool PassesThrough(const WKSPoint& a, const WKSPoint& b, double level, double low, double high) {
  // Strict on both sides: a segment that runs along the line or only ends on it does not count,
  // and the division below never has a zero divisor.
  if (!(std::min(a.x, b.x) < level && level < std::max(a.x, b.x))) return false;
  const double y = a.y + (b.y - a.y) * ((level - a.x) / (b.x - a.x));
  return low <= y && y <= high;
}

// 0 near the low end of a range, 2 near the high end, else 1. The low end wins a tie.
int NearEnd(double value, double low, double high, double tolerance) {
  // With a tolerance wider than the range both ends are in reach and the nearer wins: 0.8 in 0 to
  // 1 gives 2.
  const double toLow = std::abs(value - low);
  const double toHigh = std::abs(value - high);
  if (toLow <= tolerance && toLow <= toHigh) return 0;
  return toHigh <= tolerance && toHigh < toLow ? 2 : 1;
}

double SnapToEnd(double value, double low, double high, double tolerance) {
  // Strict, so a tolerance of 0 changes nothing. The low end is tried first and wins when both are
  // in reach.
  if (std::abs(value - low) < tolerance) return low;
  return std::abs(value - high) < tolerance ? high : value;
}

bool SnapAxisToGrid(bool grow, double step, double origin, double& low, double& high) {
  // A step that is zero, negative or NaN leaves the axis alone and counts as success.
  if (!(step > 0)) return true;
  const auto below = [&](double value) {
    return std::floor((value - origin) / step) * step + origin;
  };
  const auto above = [&](double value) {
    return std::ceil((value - origin) / step) * step + origin;
  };
  // Growing rounds outwards, shrinking inwards. With step 10 and origin 0, the range 12 to 37
  // grows to 10 to 40 or shrinks to 20 to 30. Shrinking 12 to 17 would give 20 to 10, so it fails
  // and the range stays as it was.
  const double newLow = grow ? below(low) : above(low);
  const double newHigh = grow ? above(high) : below(high);
  if (newHigh < newLow) return false;
  low = newLow;
  high = newHigh;
  return true;
}

}  // namespace

bool WKSEnvelope::IsDisjointFromSegment(const WKSPoint& a, const WKSPoint& b) const {
  if (IsDisjoint(WKSEnvelope(a, b))) return true;
  if (Contains(a) || Contains(b)) return false;
  // What passes through the envelope meets two sides, so one of the four needs no test.
  return !PassesThrough(a, b, xmin, ymin, ymax) && !PassesThrough(a, b, xmax, ymin, ymax) &&
         !PassesThrough({a.y, a.x}, {b.y, b.x}, ymin, xmin, xmax);
}

WKSEnvelope::Location WKSEnvelope::LocatePoint(const WKSPoint& point, double tolerance) const {
  constexpr Location kByColumnAndRow[3][3] = {{kLowerLeftCorner, kLeftSide, kUpperLeftCorner},
                                              {kBottomSide, kInterior, kTopSide},
                                              {kLowerRightCorner, kRightSide, kUpperRightCorner}};
  const Location location = kByColumnAndRow[NearEnd(point.x, xmin, xmax, tolerance)]
                                           [NearEnd(point.y, ymin, ymax, tolerance)];
  // The middle cell says only that no end is near, which is also true of a point far outside.
  return location != kInterior || PointInInterior(point.x, point.y) ? location : kExterior;
}

// Distances run clockwise from the lower left corner: up the left side, along the top, down the
// right side and back along the bottom. In an envelope 4 wide and 3 high, a point on the right
// side 1 above the bottom is at 2 * 3 + 4 - 1 = 9.
double WKSEnvelope::PerimeterDistance(const WKSPoint& point) const {
  if (IsEmpty()) return NaNDouble;
  const double width = Width();
  const double height = Height();
  WKSPoint p = point;
  if (p.x != xmin && p.x != xmax && p.y != ymin && p.y != ymax) SnapToBoundary(p);
  // The vertical sides come first, so the lower left corner gives 0 and not the whole perimeter.
  if (p.x == xmin || p.x == xmax) {
    const double up = std::clamp(p.y - ymin, 0.0, height);
    return p.x == xmin ? up : 2 * height + width - up;
  }
  const double right = std::clamp(p.x - xmin, 0.0, width);
  return p.y == ymax ? height + right : 2 * (height + width) - right;
}

// The inverse of PerimeterDistance. The result counts sides across laps, four to a lap. With width
// 4 and height 3, distance 19 is one lap of 14 and a rest of 5; the left side takes 3 of it, so
// the point lies 2 along the top and the result is 5.
int WKSEnvelope::PerimeterPoint(double distance, WKSPoint* point) const {
  if (IsEmpty()) return -1;
  const double perimeter = 2 * (Width() + Height());
  if (!(perimeter > 0) || !std::isfinite(distance)) {
    *point = LowerLeft();
    return 0;
  }
  // A negative distance is not wrapped: it stays on side 0 and extends the left side downwards.
  double rest = distance < 0 ? distance : std::fmod(distance, perimeter);
  // Keeps the side number within int, with room for the steps of the loop below.
  constexpr double kMostLaps = INT_MAX / kSides - 2;
  int side =
      kSides * static_cast<int>(std::min(std::round((distance - rest) / perimeter), kMostLaps));
  // A rest equal to the length moves on, so a corner belongs to the side that starts there.
  for (double length = Height(); rest >= length; length = side % 2 == 0 ? Height() : Width()) {
    rest -= length;
    ++side;
  }
  constexpr WKSPoint kDirections[kSides] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
  *point = Corner(side) + kDirections[side % kSides] * rest;
  return side;
}

int WKSEnvelope::PerimeterSide(double distance) const {
  WKSPoint unused;
  return IsEmpty() ? -1 : PerimeterPoint(distance, &unused) % kSides;
}

int WKSEnvelope::QueryBoundaryPoints(int nx, int ny, int maxPoints, WKSPoint* points,
                                     bool clockwise) const {
  if (nx < 0 || ny < 0 || maxPoints < kRingOfCorners) return 0;
  // Two sides of each kind plus five corners; the sum is taken in 64 bits so that it can't
  // overflow. If the points don't fit, only the corners are given.
  if (2 * (int64_t{nx} + ny) + kRingOfCorners > maxPoints) nx = ny = 0;
  WKSPoint corners[kRingOfCorners];
  QueryCorners(kRingOfCorners, corners, clockwise);
  int count = 0;
  for (int side = 0; side < kSides; ++side) {
    // Clockwise, the ring starts with a vertical side; the other way round, with a horizontal one.
    const bool isVertical = (side % 2 == 0) == clockwise;
    const int inserted = isVertical ? ny : nx;
    const WKSPoint step = (corners[side + 1] - corners[side]) / (inserted + 1);
    WKSPoint point = corners[side];
    // Each side leaves out its end, which the next one writes. Starting again from the exact
    // corner keeps rounding from building up around the ring.
    for (int i = 0; i <= inserted; ++i, point += step) points[count++] = point;
  }
  points[count++] = corners[kSides];
  return count;
}

// Narrows the range t to where p * t >= q. A positive p raises the start, a negative one lowers
// the end, and false means that nothing is left. With p = 10 and q = 2, the start becomes at least
// 0.2.
bool WKSEnvelope::ClipTest(double p, double q, double* t) {
  if (p == 0) return q <= 0;
  const double crossing = q / p;
  if (p > 0 ? crossing > t[1] : crossing < t[0]) return false;
  if (p > 0) t[0] = std::max(t[0], crossing);
  if (p < 0) t[1] = std::min(t[1], crossing);
  return true;
}

// The method of Liang and Barsky.
bool WKSEnvelope::ClipSegment(WKSPoint& a, WKSPoint& b, int flags, double* t, bool* clipped) const {
  double ownRange[2];
  if (t == nullptr) t = ownRange;
  if (clipped) *clipped = false;
  const WKSPoint delta = b - a;
  // A segment without length is treated as a point, and there is no direction to clip along.
  if (IsEmpty() || delta.IsEmptyOrZero()) {
    t[0] = t[1] = 0;
    return !b.IsEmpty() && Contains(a);
  }

  // The untouched limits are kept to tell later which ends were cut.
  const double start = t[0] = flags & kExtendStart ? -InfiniteDouble : 0;
  const double end = t[1] = flags & kExtendEnd ? InfiniteDouble : 1;
  // The right and top sides are negated to fit the form that ClipTest expects. On failure a and b
  // are unchanged, but t may already be narrowed.
  if (!ClipTest(delta.x, xmin - a.x, t) || !ClipTest(-delta.x, a.x - xmax, t) ||
      !ClipTest(delta.y, ymin - a.y, t) || !ClipTest(-delta.y, a.y - ymax, t)) {
    return false;
  }
  // Snapping takes away the rounding error across the side.
  if (t[1] < end) {
    // b is placed first because it is measured from the original a, which the next step moves.
    b = a + t[1] * delta;
    SnapToBoundary(b);
  }
  if (t[0] > start) {
    a += t[0] * delta;
    SnapToBoundary(a);
  }
  if (clipped) *clipped = t[0] > start || t[1] < end;
  return true;
}

void WKSEnvelope::SnapToBoundary(WKSPoint& point) const {
  if (IsEmpty()) return;
  if (!PointInInterior(point.x, point.y)) {
    point = {std::clamp(point.x, xmin, xmax), std::clamp(point.y, ymin, ymax)};
    return;
  }
  // Inside, only the coordinate nearer to its side moves: in a square from 0 to 10, (1, 5) becomes
  // (0, 5). A tie moves y.
  const double nearX = point.x - xmin > xmax - point.x ? xmax : xmin;
  const double nearY = point.y - ymin > ymax - point.y ? ymax : ymin;
  if (std::abs(point.y - nearY) > std::abs(point.x - nearX)) {
    point.x = nearX;
  } else {
    point.y = nearY;
  }
}

WKSPoint WKSEnvelope::SnapPoint(const WKSPoint& point, double tolerance) const {
  return {SnapToEnd(point.x, xmin, xmax, tolerance), SnapToEnd(point.y, ymin, ymax, tolerance)};
}

bool WKSEnvelope::SnapToGrid(bool grow, double dx, double dy, double originX, double originY) {
  TABRINX_ASSERT(!IsEmpty());
  if (IsEmpty()) return false;
  // Both axes are snapped before the results are joined, so after false one of them may have
  // changed.
  const bool snappedX = SnapAxisToGrid(grow, dx, originX, xmin, xmax);
  const bool snappedY = SnapAxisToGrid(grow, dy, originY, ymin, ymax);
  return snappedX && snappedY;
}

}  // namespace tabrinx
