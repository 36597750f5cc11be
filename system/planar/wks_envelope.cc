/*
 * Builds, combines, compares and moves envelopes. Emptiness lives in xmin alone and leaves stale
 * numbers in the other fields, so the methods settle that case before they compute with them.
 * Corner and size setters go through PutCoords, which puts the ends in order, and the comparisons
 * below count on that order. Relation works out a set of bits from which Touches, Overlaps,
 * Contains and InteriorsDisjoint draw their answers.
 */
#include "system/planar/wks_envelope.h"

#include <cfloat>
#include <utility>

#include "system/assertion.h"

namespace tabrinx {
namespace {

// After one end of an axis was set: the other end follows if it is still open, else the two are
// put in order.
void SettleAxis(double value, double openEnd, double& otherEnd, WKSEnvelope& envelope) {
  // An end still at plus or minus DBL_MAX counts as open. From empty, SetXMin(5) gives x 5 to 5
  // and y open, SetYMin(2) closes y to 2 to 2, and SetXMax(9) then widens x to 5 to 9.
  if (otherEnd == openEnd) {
    otherEnd = value;
  } else {
    envelope.Normalize();
  }
}

void ExpandAxis(double amount, bool asRatio, double& low, double& high) {
  const double size = high - low;
  // The ratio becomes a distance per side: 2 on a size of 10 gives 5, so the size ends at 20.
  if (asRatio) amount = (amount - 1) * 0.5 * size;
  // Moving both sides in by 6 on a size of 10 would make them pass each other, so the axis becomes
  // its midpoint.
  if (amount < 0 && -amount * 2 >= size) {
    low = high = (low + high) * 0.5;
  } else {
    low -= amount;
    high += amount;
  }
}

bool MoveAxisInside(double boundLow, double boundHigh, double& low, double& high) {
  // Capping the size at that of the bounds keeps the far end within them after the move: 0 to 10
  // in bounds 4 to 8 becomes 4 to 8, and 5 to 12 in 0 to 10 becomes 3 to 10.
  const double size = std::min(high - low, boundHigh - boundLow);
  if (boundLow > low) {
    low = boundLow;
    high = low + size;
    return true;
  }
  if (high > boundHigh) {
    high = boundHigh;
    low = high - size;
    return true;
  }
  return false;
}

// With ordered ends at most one difference is positive; when the ranges meet neither is, and the 0
// wins.
double Gap(double low, double high, double otherLow, double otherHigh) {
  return std::max({0.0, low - otherHigh, otherLow - high});
}

}  // namespace

WKSEnvelope& WKSEnvelope::PutCoords(double x1, double y1, double x2, double y2) {
  xmin = x1;
  ymin = y1;
  xmax = x2;
  ymax = y2;
  return Normalize();
}

WKSEnvelope& WKSEnvelope::PutCenterAndSize(const WKSPoint& center, double width, double height) {
  xmin = center.x - width * 0.5;
  ymin = center.y - height * 0.5;
  xmax = center.x + width * 0.5;
  ymax = center.y + height * 0.5;
  return *this;
}

void WKSEnvelope::QueryCoords(double* xminOut, double* yminOut, double* xmaxOut,
                              double* ymaxOut) const {
  *xminOut = XMin();
  *yminOut = YMin();
  *xmaxOut = XMax();
  *ymaxOut = YMax();
}

WKSPoint WKSEnvelope::Corner(int index) const {
  // Masking also wraps negative indices, so -1 is corner 3. QueryCorners relies on this to walk
  // counterclockwise as 0, 3, 2, 1.
  switch (index & 3) {
    case 0:
      return LowerLeft();
    case 1:
      return UpperLeft();
    case 2:
      return UpperRight();
    default:
      return LowerRight();
  }
}

void WKSEnvelope::QueryCorners(int count, WKSPoint* corners, bool clockwise) const {
  for (int i = 0; i < count; ++i) corners[i] = Corner(clockwise ? i : -i);
}

// The xmin side stays put. A negative width is put in order by PutCoords: -3 on x 5 to 9 gives 2
// to 5.
WKSEnvelope& WKSEnvelope::SetWidth(double width) {
  return IsEmpty() ? *this : PutCoords(xmin, ymin, xmin + width, ymax);
}

WKSEnvelope& WKSEnvelope::SetHeight(double height) {
  return IsEmpty() ? *this : PutCoords(xmin, ymin, xmax, ymin + height);
}

// The opposite corner is held. If the new one lies beyond it, PutCoords swaps the ends, and the
// point given is then no longer the lower left corner.
WKSEnvelope& WKSEnvelope::SetLowerLeft(double x, double y) {
  return IsEmpty() ? PutCoords(x, y, x, y) : PutCoords(x, y, xmax, ymax);
}

WKSEnvelope& WKSEnvelope::SetLowerRight(double x, double y) {
  return IsEmpty() ? PutCoords(x, y, x, y) : PutCoords(xmin, y, x, ymax);
}

WKSEnvelope& WKSEnvelope::SetUpperLeft(double x, double y) {
  return IsEmpty() ? PutCoords(x, y, x, y) : PutCoords(x, ymin, xmax, y);
}

WKSEnvelope& WKSEnvelope::SetUpperRight(double x, double y) {
  return IsEmpty() ? PutCoords(x, y, x, y) : PutCoords(xmin, ymin, x, y);
}

WKSEnvelope& WKSEnvelope::SetXMin(double value) {
  if (IsEmpty()) return PutCoords(value, -DBL_MAX, value, DBL_MAX);
  xmin = value;
  SettleAxis(value, DBL_MAX, xmax, *this);
  return *this;
}

WKSEnvelope& WKSEnvelope::SetXMax(double value) {
  if (IsEmpty()) return PutCoords(value, -DBL_MAX, value, DBL_MAX);
  xmax = value;
  SettleAxis(value, -DBL_MAX, xmin, *this);
  return *this;
}

WKSEnvelope& WKSEnvelope::SetYMin(double value) {
  // The open x axis also ends the emptiness, because xmin is now a number.
  if (IsEmpty()) return PutCoords(-DBL_MAX, value, DBL_MAX, value);
  ymin = value;
  SettleAxis(value, DBL_MAX, ymax, *this);
  return *this;
}

WKSEnvelope& WKSEnvelope::SetYMax(double value) {
  if (IsEmpty()) return PutCoords(-DBL_MAX, value, DBL_MAX, value);
  ymax = value;
  SettleAxis(value, -DBL_MAX, ymin, *this);
  return *this;
}

WKSEnvelope& WKSEnvelope::Union(const WKSEnvelope& other) {
  // Both checks are needed: a NaN xmin would survive std::min, and the stale sides of an empty
  // envelope would leak into the result.
  if (other.IsEmpty()) return *this;
  if (IsEmpty()) return *this = other;
  xmin = std::min(xmin, other.xmin);
  ymin = std::min(ymin, other.ymin);
  xmax = std::max(xmax, other.xmax);
  ymax = std::max(ymax, other.ymax);
  return *this;
}

WKSEnvelope& WKSEnvelope::UnionEnvelopes(int count, const WKSEnvelope* envelopes) {
  for (int i = 0; i < count; ++i) Union(envelopes[i]);
  return *this;
}

WKSEnvelope& WKSEnvelope::UnionPoints(int count, const WKSPoint* points) {
  for (int i = 0; i < count; ++i) Union(points[i]);
  return *this;
}

WKSEnvelope& WKSEnvelope::SetFromEnvelopes(int count, const WKSEnvelope* envelopes) {
  // The new envelope is finished before it is assigned, so the old extent does not count unless
  // the array itself contains this envelope.
  return *this = WKSEnvelope(count, envelopes);
}

WKSEnvelope& WKSEnvelope::SetFromPoints(int count, const WKSPoint* points) {
  return *this = WKSEnvelope(count, points);
}

bool WKSEnvelope::Intersect(const WKSEnvelope& other) {
  // Once this is ruled out, the larger minimum cannot exceed the smaller maximum. Envelopes that
  // just touch give a line or a point, and true.
  if (IsDisjoint(other)) {
    SetEmpty();
    return false;
  }
  xmin = std::max(xmin, other.xmin);
  ymin = std::max(ymin, other.ymin);
  xmax = std::min(xmax, other.xmax);
  ymax = std::min(ymax, other.ymax);
  return true;
}

WKSEnvelope& WKSEnvelope::operator&=(const WKSEnvelope& other) {
  Intersect(other);
  return *this;
}

bool WKSEnvelope::Equals(const WKSEnvelope& other) const {
  // Needed before the comparison, as NaN differs from itself and the other fields may be stale.
  if (IsEmpty() || other.IsEmpty()) return IsEmpty() == other.IsEmpty();
  return xmin == other.xmin && ymin == other.ymin && xmax == other.xmax && ymax == other.ymax;
}

int WKSEnvelope::Relation(const WKSEnvelope& other, int* sideMask) const {
  int sides = 0;
  if (other.xmin >= xmin) sides |= kLeftInside;
  if (ymax >= other.ymax) sides |= kTopInside;
  if (xmax >= other.xmax) sides |= kRightInside;
  if (other.ymin >= ymin) sides |= kBottomInside;
  if (sideMask) *sideMask = sides;

  const bool otherStrictlyInside =
      other.xmin > xmin && xmax > other.xmax && other.ymin > ymin && ymax > other.ymax;
  int relation = 0;
  // No side bit at all means that this envelope lies strictly inside the other. Boundaries
  // therefore miss each other when one is nested strictly in the other, or when the two are apart.
  if (sides == 0 || otherStrictlyInside || IsDisjoint(other)) relation |= kBoundariesDisjoint;
  // Equality counts here, unlike in IsDisjoint: squares with x 0 to 4 and 4 to 8 on the same y
  // range get this bit but not kBoundariesDisjoint, which is what Touches looks for.
  if (other.ymin >= ymax || ymin >= other.ymax || other.xmin >= xmax || xmin >= other.xmax) {
    relation |= kInteriorsDisjoint;
  }
  // Equal envelopes get this bit and kWithinOther.
  if (sides == kAllInside) relation |= kContainsOther;
  if (xmin >= other.xmin && other.xmax >= xmax && ymin >= other.ymin && other.ymax >= ymax) {
    relation |= kWithinOther;
  }
  return relation;
}

bool WKSEnvelope::InteriorsDisjoint(const WKSEnvelope& other) const {
  return IsEmpty() || other.IsEmpty() || (Relation(other) & kInteriorsDisjoint);
}

bool WKSEnvelope::Touches(const WKSEnvelope& other) const {
  if (IsEmpty() || other.IsEmpty()) return false;
  return (Relation(other) & (kInteriorsDisjoint | kBoundariesDisjoint)) == kInteriorsDisjoint;
}

bool WKSEnvelope::Overlaps(const WKSEnvelope& other) const {
  if (IsEmpty() || other.IsEmpty()) return false;
  return !(Relation(other) & (kInteriorsDisjoint | kContainsOther | kWithinOther));
}

bool WKSEnvelope::Contains(const WKSEnvelope& other) const {
  return !IsEmpty() && (other.IsEmpty() || (Relation(other) & kContainsOther));
}

bool WKSEnvelope::Crosses(const WKSEnvelope& other) const {
  TABRINX_ASSERT(!IsEmpty() && !other.IsEmpty());
  const auto widerAndFlatter = [](const WKSEnvelope& a, const WKSEnvelope& b) {
    // Shared sides count, so equal envelopes cross as well.
    return b.xmin >= a.xmin && a.xmax >= b.xmax && a.ymin >= b.ymin && b.ymax >= a.ymax;
  };
  return widerAndFlatter(*this, other) || widerAndFlatter(other, *this);
}

double WKSEnvelope::Distance(const WKSEnvelope& other) const {
  if (IsEmpty() || other.IsEmpty()) return NaNDouble;
  // The gaps along the axes are the legs of a right triangle: 3 and 4 give 5.
  return WKSPoint(Gap(xmin, xmax, other.xmin, other.xmax), Gap(ymin, ymax, other.ymin, other.ymax))
      .Norm(2);
}

double WKSEnvelope::MinMaxDistance(const WKSEnvelope& other) const {
  // Crosses asserts that neither is empty, so the same is required here.
  if (Crosses(other)) return 0;
  const auto squaredDistance = [&](int corner, int otherCorner) {
    return (Corner(corner) - other.Corner(otherCorner)).SquaredLength();
  };

  // Finds the corner that is farthest from the opposite corner of the other envelope; a tie keeps
  // the lower number. Indices past 3 wrap in Corner.
  int far = 0;
  for (int i = 1; i < 4; ++i) {
    if (squaredDistance(i, i + 2) > squaredDistance(far, far + 2)) far = i;
  }
  const int next = far + 1;
  const int previous = far + 3;
  // Compares the two corners next to the far one with their counterparts. For unit squares at x 0
  // and x 3 on the same y, far is 0 and the squares are 9, 17, 5 and 9, so the distance is the
  // root of 5.
  double distance =
      std::sqrt(std::min({squaredDistance(next, next), squaredDistance(next, previous),
                          squaredDistance(previous, next), squaredDistance(previous, previous)}));

  // Reaches across both envelopes. Where their ranges meet on one axis, the full span along the
  // other axis may lower the result.
  const WKSPoint span = Corner(far) - other.Corner(far + 2);
  if (other.ymax >= ymin && ymax >= other.ymin) distance = std::min(distance, std::abs(span.x));
  if (other.xmax >= xmin && xmax >= other.xmin) distance = std::min(distance, std::abs(span.y));
  return distance;
}

WKSEnvelope& WKSEnvelope::Normalize() {
  if (IsEmpty()) return *this;
  if (xmin > xmax) std::swap(xmin, xmax);
  if (ymin > ymax) std::swap(ymin, ymax);
  return *this;
}

WKSEnvelope& WKSEnvelope::Offset(double dx, double dy) {
  if (IsEmpty()) return *this;
  xmin += dx;
  xmax += dx;
  ymin += dy;
  ymax += dy;
  return *this;
}

WKSEnvelope& WKSEnvelope::CenterAt(double x, double y) {
  const WKSPoint center = Center();
  // For an empty envelope the centre is NaN, but Offset returns before using it.
  return Offset(x - center.x, y - center.y);
}

WKSEnvelope& WKSEnvelope::Expand(double dx, double dy, bool asRatio) {
  if (IsEmpty()) return *this;
  ExpandAxis(dx, asRatio, xmin, xmax);
  ExpandAxis(dy, asRatio, ymin, ymax);
  return *this;
}

bool WKSEnvelope::MoveInside(const WKSEnvelope& bounds) {
  if (IsEmpty() || bounds.IsEmpty()) return false;
  const bool movedX = MoveAxisInside(bounds.xmin, bounds.xmax, xmin, xmax);
  const bool movedY = MoveAxisInside(bounds.ymin, bounds.ymax, ymin, ymax);
  // Both axes are moved before the results are joined; calling them inside the || would skip y
  // once x had moved.
  return movedX || movedY;
}

WKSEnvelope& WKSEnvelope::Rotate(const WKSPoint& center, double angle) {
  // Leaves the sides exactly as they are, without rounding from the shift to the centre and back.
  if (angle == 0) return *this;
  WKSEnvelope rotated;
  // Turns the corners about the origin, relative to the centre, and Offset shifts the result back.
  // The envelope can grow: a square of side 2 turned by an eighth of a circle gets sides of about
  // 2.83, and turning it back does not shrink it.
  for (int i = 0; i < 4; ++i) rotated.Union((Corner(i) - center).Rotate(angle));
  return *this = rotated.Offset(center.x, center.y);
}

}  // namespace tabrinx
