#pragma once

#include <algorithm>
#include <cmath>

#include "system/planar/nan_values.h"
#include "system/planar/wks_point.h"

namespace tabrinx {

struct WKSEnvelopeZ;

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
  // What LocatePoint() answers.
  enum Location : int {
    kLeftSide,
    kUpperLeftCorner,
    kTopSide,
    kUpperRightCorner,
    kRightSide,
    kLowerRightCorner,
    kBottomSide,
    kLowerLeftCorner,
    kInterior,
    kExterior,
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
  explicit WKSEnvelope(const WKSEnvelopeZ& box);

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

  // SetWidth and SetHeight leave an empty envelope empty.
  WKSEnvelope& SetWidth(double width);
  WKSEnvelope& SetHeight(double height);
  // Setting a corner turns an empty envelope into the point.
  WKSEnvelope& SetLowerLeft(double x, double y);
  WKSEnvelope& SetLowerRight(double x, double y);
  WKSEnvelope& SetUpperLeft(double x, double y);
  WKSEnvelope& SetUpperRight(double x, double y);
  // Setting the sides one by one, in any order, builds an envelope: on an empty one the other axis
  // opens to all doubles, until one of its sides is set.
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

  // Leaves an empty envelope empty.
  WKSEnvelope& Normalize();
  // Leaves an empty envelope empty.
  WKSEnvelope& Offset(double dx, double dy);
  // Leaves an empty envelope empty.
  WKSEnvelope& CenterAt(double x, double y);
  // Moves each side outwards by dx or dy, or scales about the centre by them with `asRatio`. An
  // axis that would turn inside out collapses to its middle.
  WKSEnvelope& Expand(double dx, double dy, bool asRatio);
  // Shifts the envelope into `bounds`, shrinking it where it cannot fit. True when it changed.
  bool MoveInside(const WKSEnvelope& bounds);
  // Becomes the envelope of its rotated corners.
  WKSEnvelope& Rotate(const WKSPoint& center, double angle);

  // The boundary (envelope_boundary.cc).

  bool IsDisjointFromSegment(const WKSPoint& a, const WKSPoint& b) const;
  // Each axis is looked at by itself: a point near the line of a side counts as on that side.
  Location LocatePoint(const WKSPoint& point, double tolerance) const;
  // The way clockwise from the lower left corner to the nearest point of the boundary.
  double PerimeterDistance(const WKSPoint& point) const;
  // The point that lies so far clockwise from the lower left corner. Returns how many sides were
  // passed, or -1 for an empty envelope.
  int PerimeterPoint(double distance, WKSPoint* point) const;
  // The side on which PerimeterPoint lies, from 0 for the left, or -1 for an empty envelope.
  int PerimeterSide(double distance) const;
  // A closed ring with `nx` more points on each horizontal side and `ny` on each vertical one, or
  // just the corners when there is no room for those. Returns the number of points.
  int QueryBoundaryPoints(int nx, int ny, int maxPoints, WKSPoint* points, bool clockwise) const;
  // Cuts a-b, prolonged as the ExtendFlags say, down to what lies in the envelope; false when
  // nothing does. Optionally tells the two parameters of the ends (0 at a, 1 at b), and whether one
  // moved.
  bool ClipSegment(WKSPoint& a, WKSPoint& b, int flags, double* t, bool* clipped) const;
  // Narrows the range t[0] to t[1] to where p * t >= q; false when nothing would be left.
  static bool ClipTest(double p, double q, double* t);
  void SnapToBoundary(WKSPoint& point) const;
  // A coordinate that is nearer than `tolerance` to a side becomes that side's.
  WKSPoint SnapPoint(const WKSPoint& point, double tolerance) const;
  // Moves the sides outwards or inwards to grid lines. An axis without a positive step stays; so
  // does one that holds no line to shrink to, and then the answer is false.
  bool SnapToGrid(bool grow, double dx, double dy, double originX, double originY);

  // Many envelopes (envelope_clusters.cc).

  // The area that they cover. With `dimension`, which is then 2, 1 or 0, envelopes that all lie on
  // one line give the length instead. Takes quadratic time.
  static double UnionArea(const WKSEnvelope* envelopes, int count, int* dimension);
  // The part of the union's envelope that neither covers, relative to the area `scale` or, if that
  // is 0, to the envelope itself. DBL_MAX when either is empty.
  static double MergeCost(WKSEnvelope a, WKSEnvelope b, double scale);
  // Merges the cheapest pair for as long as there are more than `maxCount` (0: no limit) or it
  // costs no more than `threshold`. The scale is the area of the whole, but at least `minArea`.
  // Returns how many are left, at the start of the array. Takes cubic time.
  static int MergeEnvelopes(WKSEnvelope* envelopes, int count, double minArea, double threshold,
                            int maxCount);
  // MergeEnvelopes, but the cost is all that the given envelopes leave uncovered in a merged one.
  static int MergeEnvelopesExact(WKSEnvelope* envelopes, int count, double minArea,
                                 double threshold, int maxCount);

 private:
  WKSPoint PointOrEmpty(double x, double y) const {
    return IsEmpty() ? WKSPoint() : WKSPoint(x, y);
  }
};

}  // namespace tabrinx
