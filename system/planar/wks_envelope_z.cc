/*
 * Box arithmetic in space, made of the plane rectangle's arithmetic plus a Z range. Methods hand x
 * and y to temporary WKSEnvelope values and add z themselves; when a box lacks Z, the plane's
 * answer stands or the result loses its range, except in Union. Gaps feeds the disjointness and
 * distance methods, while Spans and the corner numbering serve containment and crossing. SetEmpty
 * marks xmin alone, so an empty box may still report a Z range, and emptiness has to be tested
 * separately.
 */
#include "system/planar/wks_envelope_z.h"

#include <cassert>
#include <utility>

namespace tabrinx {
namespace {

constexpr int kAxes = 3;
constexpr int kCorners = 8;
constexpr int kCeilingCorner = 4;  // The bit of a corner's number that stands for zmax.

// Whether the range of `inner` on an axis lies within that of `outer`.
bool Spans(const WKSEnvelopeZ& outer, const WKSEnvelopeZ& inner, int axis) {
  // A NaN end fails the comparison, so an empty box, or on axis 2 one without Z, neither spans nor
  // is spanned.
  const int top = WKSEnvelopeZ::OppositeCorner(0);
  return outer.Corner(0).GetCoord(axis) <= inner.Corner(0).GetCoord(axis) &&
         inner.Corner(top).GetCoord(axis) <= outer.Corner(top).GetCoord(axis);
}

// The distance between the two ranges on each axis; 0 where they meet, or one is missing.
WKSPointZ Gaps(const WKSEnvelopeZ& a, const WKSEnvelopeZ& b) {
  // The 0.0 comes first because std::max keeps an earlier value against a NaN. For a = 0..2 and b
  // = 5..7 the differences are -7 and 3, so the gap is 3.
  return {std::max({0.0, a.xmin - b.xmax, b.xmin - a.xmax}),
          std::max({0.0, a.ymin - b.ymax, b.ymin - a.ymax}),
          a.HasZ() && b.HasZ() ? std::max({0.0, a.zmin - b.zmax, b.zmin - a.zmax}) : 0};
}

// A ratio is turned into the amount by which each end moves: 2..6 with 1.5 gives 0.5 * 0.5 * 4 =
// 1, hence 1..7, which is 1.5 times as long about the same centre.
void ExpandAxis(double amount, bool asRatio, double& low, double& high) {
  if (asRatio) amount = (amount - 1) * 0.5 * (high - low);
  low -= amount;
  high += amount;
}

}  // namespace

WKSEnvelope::WKSEnvelope(const WKSEnvelopeZ& box) {
  double unused;
  box.QueryCoords(&xmin, &ymin, &unused, &xmax, &ymax, &unused);
}

WKSEnvelopeZ& WKSEnvelopeZ::operator=(const WKSEnvelope& plane) {
  plane.QueryCoords(&xmin, &ymin, &xmax, &ymax);
  // zmax keeps its old value, which means nothing while zmin is NaN.
  zmin = NaNDouble;
  return *this;
}

void WKSEnvelopeZ::PutCoords(double x1, double y1, double z1, double x2, double y2, double z2) {
  *this = WKSEnvelope(x1, y1, x2, y2);
  // The plane assignment above has cleared zmin, so SetZ must follow it, and Normalize comes last
  // to order all three axes.
  SetZ(z1, z2);
  Normalize();
}

void WKSEnvelopeZ::SetLowerCorner(const WKSPointZ& corner) {
  *this = WKSEnvelopeZ(corner, IsEmpty() ? corner : WKSPointZ{xmax, ymax, zmax});
}

void WKSEnvelopeZ::Normalize() {
  if (IsEmpty()) return;
  if (xmin > xmax) std::swap(xmin, xmax);
  if (ymin > ymax) std::swap(ymin, ymax);
  if (zmin > zmax) std::swap(zmin, zmax);
}

void WKSEnvelopeZ::ScaleZ(double factor) {
  if (HasZ()) SetZ(zmin * factor, zmax * factor);
}

void WKSEnvelopeZ::QueryCoords(double* xminOut, double* yminOut, double* zminOut, double* xmaxOut,
                               double* ymaxOut, double* zmaxOut) const {
  for (const auto& [out, value] : {std::pair(xminOut, xmin),
                                   {yminOut, ymin},
                                   {zminOut, zmin},
                                   {xmaxOut, xmax},
                                   {ymaxOut, ymax},
                                   {zmaxOut, zmax}}) {
    if (out) *out = IsEmpty() ? NaNDouble : value;
  }
}

double WKSEnvelopeZ::MaxExtent() const {
  const double inPlane = WKSEnvelope(*this).MaxDimension();
  return !IsEmpty() && HasZ() ? std::max(inPlane, zmax - zmin) : inPlane;
}

double WKSEnvelopeZ::MinExtent() const {
  const double inPlane = WKSEnvelope(*this).MinDimension();
  return !IsEmpty() && HasZ() ? std::min(inPlane, zmax - zmin) : inPlane;
}

WKSPointZ WKSEnvelopeZ::Corner(int index) const {
  if (IsEmpty()) return {};
  const WKSPoint inPlane = WKSEnvelope(*this).Corner(index);
  return {inPlane.x, inPlane.y, HasZ() && (index & kCeilingCorner) ? zmax : zmin};
}

int WKSEnvelopeZ::OppositeCorner(int index) {
  for (int axis = 0; axis < kAxes; ++axis) index = NeighborCorner(index, axis);
  return index;
}

int WKSEnvelopeZ::NeighborCorner(int index, int axis) {
  assert(index >= 0 && index < kCorners && axis >= 0 && axis < kAxes);
  // Corners 0 to 3 run round the rectangle: a step along x swaps 0 with 3 and 1 with 2, which is
  // XOR 3, and a step along y swaps 0 with 1 and 2 with 3, which is XOR 1.
  constexpr int kChangedBits[kAxes] = {3, 1, kCeilingCorner};
  return index ^ kChangedBits[axis];
}

void WKSEnvelopeZ::Union(const WKSEnvelopeZ& other) {
  if (other.IsEmpty()) return;
  if (IsEmpty()) {
    *this = other;
    return;
  }
  (WKSEnvelope(*this) | WKSEnvelope(other)).QueryCoords(&xmin, &ymin, &xmax, &ymax);
  if (BothHaveZ(other)) {
    SetZ(std::min(zmin, other.zmin), std::max(zmax, other.zmax));
  } else if (other.HasZ()) {
    SetZ(other.zmin, other.zmax);
  }
}

void WKSEnvelopeZ::Intersect(const WKSEnvelopeZ& other) {
  // This catches empty operands too. Past it the ranges overlap or touch, and boxes that only
  // touch give a flat box, not an empty one.
  if (IsDisjoint(other)) return SetEmpty();
  (WKSEnvelope(*this) & WKSEnvelope(other)).QueryCoords(&xmin, &ymin, &xmax, &ymax);
  if (BothHaveZ(other)) {
    SetZ(std::max(zmin, other.zmin), std::min(zmax, other.zmax));
  } else {
    zmin = NaNDouble;
  }
}

bool WKSEnvelopeZ::IsDisjoint(const WKSEnvelopeZ& other) const {
  return IsEmpty() || other.IsEmpty() || Gaps(*this, other).Norm(0) > 0;
}

int WKSEnvelopeZ::Relation(const WKSEnvelopeZ& other, int* sideMask) const {
  const WKSEnvelope plane(*this);
  if (!BothHaveZ(other)) return plane.Relation(WKSEnvelope(other), sideMask);
  int sides = 0;
  const int inPlane = plane.Relation(WKSEnvelope(other), &sides);
  if (other.zmin >= zmin) sides |= kFloorInside;
  if (zmax >= other.zmax) sides |= kCeilingInside;
  if (sideMask) *sideMask = sides;

  const bool otherStrictlyInside = plane.PointInInterior(other.xmin, other.ymin) &&
                                   plane.PointInInterior(other.xmax, other.ymax) &&
                                   other.zmin > zmin && zmax > other.zmax;
  // Rectangles without a common interior cannot gain one in space, so this bit carries over. The
  // plane's boundary bit does not: a rectangle strictly inside may still share a floor, as with z
  // 0..2 in 0..5.
  int relation = inPlane & WKSEnvelope::kInteriorsDisjoint;
  if (other.zmin >= zmax || zmin >= other.zmax) relation |= WKSEnvelope::kInteriorsDisjoint;
  if (sides == 0 || otherStrictlyInside || IsDisjoint(other))
    relation |= WKSEnvelope::kBoundariesDisjoint;
  if (Spans(*this, other, 2)) relation |= inPlane & WKSEnvelope::kContainsOther;
  if (Spans(other, *this, 2)) relation |= inPlane & WKSEnvelope::kWithinOther;
  return relation;
}

bool WKSEnvelopeZ::Crosses(const WKSEnvelopeZ& other) const {
  if (!BothHaveZ(other)) return WKSEnvelope(*this).Crosses(WKSEnvelope(other));
  // Equality counts on each axis, so a non-empty box crosses its equal.
  const auto isPiercedBy = [](const WKSEnvelopeZ& slab, const WKSEnvelopeZ& rod) {
    return Spans(slab, rod, 0) && Spans(rod, slab, 1) && Spans(slab, rod, 2);
  };
  return isPiercedBy(*this, other) || isPiercedBy(other, *this);
}

bool WKSEnvelopeZ::Contains(const WKSEnvelopeZ& other) const {
  if (!WKSEnvelope(*this).Contains(WKSEnvelope(other))) return false;
  return other.IsEmpty() || !other.HasZ() || Spans(*this, other, 2);
}

bool WKSEnvelopeZ::Contains(double x, double y, double z) const {
  if (!WKSEnvelope(*this).Contains(x, y)) return false;
  return HasZ() ? zmin <= z && z <= zmax : std::isnan(z);
}

double WKSEnvelopeZ::Distance(const WKSEnvelopeZ& other) const {
  // The emptiness test must come first, as Gaps can turn a NaN into 0.
  return IsEmpty() || other.IsEmpty() ? NaNDouble : Gaps(*this, other).Norm(2);
}

double WKSEnvelopeZ::MinMaxDistance(const WKSEnvelopeZ& other) const {
  if (!BothHaveZ(other)) return WKSEnvelope(*this).MinMaxDistance(WKSEnvelope(other));
  if (Crosses(other)) return 0;
  const auto spanFrom = [&](int corner) {
    return Corner(corner) - other.Corner(OppositeCorner(corner));
  };
  // Finds the longest span between a corner here and the opposite corner of the other box; the
  // lowest number wins a tie. The loops below then take the shortest distance between neighbours
  // of those two corners. For a unit cube at the origin and one moved 3 along x, far is 0 with
  // span (-4, -1, -1), and the neighbours (1, 0, 0) and (3, 1, 1) give the square root of 6.
  int far = 0;
  for (int corner = 1; corner < kCorners; ++corner) {
    if (spanFrom(corner).SquaredLength() > spanFrom(far).SquaredLength()) far = corner;
  }

  double distance = InfiniteDouble;
  for (int axis = 0; axis < kAxes; ++axis) {
    for (int otherAxis = 0; otherAxis < kAxes; ++otherAxis) {
      const WKSPointZ neighbor = other.Corner(NeighborCorner(OppositeCorner(far), otherAxis));
      distance = std::min(distance, Corner(NeighborCorner(far, axis)).Distance(neighbor));
    }
  }

  const WKSPointZ span = spanFrom(far);
  const WKSPointZ gaps = Gaps(*this, other);
  // On an axis where the ranges meet, the span over the other two axes is a candidate as well.
  if (gaps.x == 0) distance = std::min(distance, std::hypot(span.y, span.z));
  if (gaps.y == 0) distance = std::min(distance, std::hypot(span.x, span.z));
  if (gaps.z == 0) distance = std::min(distance, std::hypot(span.x, span.y));
  return distance;
}

void WKSEnvelopeZ::CenterAtOrigin() {
  const WKSPointZ half = Extent() / 2;
  if (!IsEmpty()) *this = WKSEnvelopeZ(half * -1, half);
}

void WKSEnvelopeZ::Expand(double dx, double dy, double dz, bool asRatio) {
  if (IsEmpty()) return;
  ExpandAxis(dx, asRatio, xmin, xmax);
  ExpandAxis(dy, asRatio, ymin, ymax);
  if (HasZ() && !std::isnan(dz)) {
    ExpandAxis(dz, asRatio, zmin, zmax);
  } else {
    zmin = NaNDouble;
  }
  // An axis at 0..2 moved by -3 stands at 3..-1 here and becomes -1..3.
  Normalize();
}

}  // namespace tabrinx
