#pragma once

#include <algorithm>
#include <cmath>

#include "system/planar/nan_values.h"
#include "system/planar/wks_point.h"

namespace tabrinx {

// A closed, axis-aligned rectangle. A plain value; it is empty when xmin is NaN, and the other
// fields then mean nothing. Whatever takes corner values normalizes, so that xmin <= xmax and
// ymin <= ymax; whatever takes a centre and a size does not.
//
// Corners are numbered clockwise: 0 lower left, 1 upper left, 2 upper right, 3 lower right.
struct WKSEnvelope {
  // What Relation() answers.
  enum RelationBit : int {
    kBoundariesDisjoint = 1,
    kInteriorsDisjoint = 2,
    kContainsOther = 4,
    kWithinOther = 8,
  };
  // The sides of another envelope that lie on this one's or inside them.
  enum SideBit : int {
    kLeftInside = 1,
    kTopInside = 2,
    kRightInside = 4,
    kBottomInside = 8,
    kAllInside = 15,
  };

  double xmin = NaNDouble;
  double ymin = 0;
  double xmax = 0;
  double ymax = 0;

  constexpr WKSEnvelope() = default;
  explicit WKSEnvelope(double all) : WKSEnvelope(all, all) {}
  WKSEnvelope(double x, double y) : xmin(x), ymin(y), xmax(x), ymax(y) {}
  WKSEnvelope(double x1, double y1, double x2, double y2) { PutCoords(x1, y1, x2, y2); }
  explicit WKSEnvelope(const WKSPoint& point) : WKSEnvelope(point.x, point.y) {}
  WKSEnvelope(const WKSPoint& a, const WKSPoint& b) : WKSEnvelope(a.x, a.y, b.x, b.y) {}
  WKSEnvelope(const WKSPoint& center, double halfSize)
      : xmin(center.x - halfSize),
        ymin(center.y - halfSize),
        xmax(center.x + halfSize),
        ymax(center.y + halfSize) {}
  WKSEnvelope(const WKSPoint& center, double width, double height) {
    PutCenterAndSize(center, width, height);
  }
  WKSEnvelope(int count, const WKSEnvelope* envelopes) { UnionEnvelopes(count, envelopes); }
  WKSEnvelope(int count, const WKSPoint* points) { UnionPoints(count, points); }

  bool IsEmpty() const { return std::isnan(xmin); }
  void SetEmpty() { xmin = NaNDouble; }
  WKSEnvelope& PutCoords(double x1, double y1, double x2, double y2);
  WKSEnvelope& PutCenterAndSize(const WKSPoint& center, double width, double height);

  // Coordinates and points of an empty envelope are NaN, its sizes 0.
  void QueryCoords(double* xminOut, double* yminOut, double* xmaxOut, double* ymaxOut) const;
  double XMin() const { return IsEmpty() ? NaNDouble : xmin; }
  double YMin() const { return IsEmpty() ? NaNDouble : ymin; }
  double XMax() const { return IsEmpty() ? NaNDouble : xmax; }
  double YMax() const { return IsEmpty() ? NaNDouble : ymax; }
  double Width() const { return IsEmpty() ? 0 : xmax - xmin; }
  double Height() const { return IsEmpty() ? 0 : ymax - ymin; }
  double Area() const { return Width() * Height(); }
  double MaxDimension() const { return std::max(Width(), Height()); }
  double MinDimension() const { return std::min(Width(), Height()); }
  WKSPoint LowerLeft() const { return PointOrEmpty(xmin, ymin); }
  WKSPoint UpperLeft() const { return PointOrEmpty(xmin, ymax); }
  WKSPoint UpperRight() const { return PointOrEmpty(xmax, ymax); }
  WKSPoint LowerRight() const { return PointOrEmpty(xmax, ymin); }
  WKSPoint Center() const { return PointOrEmpty((xmin + xmax) * 0.5, (ymin + ymax) * 0.5); }
  WKSPoint MiddleLeft() const { return PointOrEmpty(xmin, Center().y); }
  WKSPoint MiddleLower() const { return PointOrEmpty(Center().x, ymin); }
  WKSPoint MiddleRight() const { return PointOrEmpty(xmax, Center().y); }
  WKSPoint MiddleUpper() const { return PointOrEmpty(Center().x, ymax); }
  // The index counts modulo 4.
  WKSPoint Corner(int index) const;
  // Walks the corners from the lower left; five points make a closed ring.
  void QueryCorners(int count, WKSPoint* corners, bool clockwise = true) const;

  // These leave an empty envelope empty.
  WKSEnvelope& SetWidth(double width);
  WKSEnvelope& SetHeight(double height);
  // These turn an empty envelope into the point.
  WKSEnvelope& SetLowerLeft(double x, double y);
  WKSEnvelope& SetLowerRight(double x, double y);
  WKSEnvelope& SetUpperLeft(double x, double y);
  WKSEnvelope& SetUpperRight(double x, double y);
  // These build an envelope side by side, in any order: on an empty envelope the other axis opens
  // to all doubles, until one of its sides is set.
  WKSEnvelope& SetXMin(double value);
  WKSEnvelope& SetXMax(double value);
  WKSEnvelope& SetYMin(double value);
  WKSEnvelope& SetYMax(double value);

  // Empty points and envelopes add nothing.
  WKSEnvelope& Union(const WKSEnvelope& other);
  WKSEnvelope& Union(const WKSPoint& point) { return Union(WKSEnvelope(point)); }
  WKSEnvelope& Union(double x, double y) { return Union(WKSEnvelope(x, y)); }
  WKSEnvelope& UnionEnvelopes(int count, const WKSEnvelope* envelopes);
  WKSEnvelope& UnionPoints(int count, const WKSPoint* points);
  WKSEnvelope& SetFromEnvelopes(int count, const WKSEnvelope* envelopes);
  WKSEnvelope& SetFromPoints(int count, const WKSPoint* points);
  static WKSEnvelope UnionOf(const WKSEnvelope* envelopes, int count) { return {count, envelopes}; }
  // False, and empty afterwards, when the two are disjoint.
  bool Intersect(const WKSEnvelope& other);
  WKSEnvelope& operator|=(const WKSEnvelope& other) { return Union(other); }
  WKSEnvelope& operator&=(const WKSEnvelope& other);
  WKSEnvelope operator|(const WKSEnvelope& other) const { return WKSEnvelope(*this) |= other; }
  WKSEnvelope operator&(const WKSEnvelope& other) const { return WKSEnvelope(*this) &= other; }

  // Exact; all empty envelopes are equal.
  bool Equals(const WKSEnvelope& other) const;
  bool operator==(const WKSEnvelope& other) const { return Equals(other); }
  // The RelationBits of two envelopes that are not empty, and optionally their SideBits.
  int Relation(const WKSEnvelope& other, int* sideMask = nullptr) const;
  // Touching envelopes are not disjoint; an empty one is disjoint from all.
  bool IsDisjoint(const WKSEnvelope& other) const {
    return IsEmpty() || other.IsEmpty() || other.xmin > xmax || xmin > other.xmax ||
           other.ymin > ymax || ymin > other.ymax;
  }
  bool InteriorsDisjoint(const WKSEnvelope& other) const;
  bool Touches(const WKSEnvelope& other) const;
  // The interiors meet and neither contains the other.
  bool Overlaps(const WKSEnvelope& other) const;
  // Each spans the other along one axis. Neither may be empty.
  bool Crosses(const WKSEnvelope& other) const;
  // An envelope that is not empty contains the empty one.
  bool Contains(const WKSEnvelope& other) const;
  bool Contains(const WKSPoint& point) const { return Contains(point.x, point.y); }
  bool Contains(double x, double y) const {
    return xmin <= x && x <= xmax && ymin <= y && y <= ymax;
  }
  bool PointInInterior(double x, double y) const {
    return xmin < x && x < xmax && ymin < y && y < ymax;
  }

  // 0 where the two meet; NaN when either is empty.
  double Distance(const WKSEnvelope& other) const;
  double Distance(const WKSPoint& point) const { return Distance(WKSEnvelope(point)); }
  // An upper bound for the distance between two shapes that touch all sides of their envelopes.
  double MinMaxDistance(const WKSEnvelope& other) const;

  // These leave an empty envelope empty.
  WKSEnvelope& Normalize();
  WKSEnvelope& Offset(double dx, double dy);
  WKSEnvelope& CenterAt(double x, double y);
  // Moves each side outwards by dx or dy, or scales about the centre by them with `asRatio`. An
  // axis that would turn inside out collapses to its middle.
  WKSEnvelope& Expand(double dx, double dy, bool asRatio);
  // Shifts the envelope into `bounds`, shrinking it where it cannot fit. True when it changed.
  bool MoveInside(const WKSEnvelope& bounds);
  // Becomes the envelope of its rotated corners.
  WKSEnvelope& Rotate(const WKSPoint& center, double angle);

 private:
  WKSPoint PointOrEmpty(double x, double y) const {
    return IsEmpty() ? WKSPoint() : WKSPoint(x, y);
  }
};

}  // namespace tabrinx
