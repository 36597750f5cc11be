#pragma once

#include <cmath>

#include "system/planar/nan_values.h"

namespace tabrinx {

// Which ends of a segment or path a nearest-point search may prolong.
enum ExtendFlags : int {
  kExtendNone = 0,
  kExtendStart = 1,
  kExtendEnd = 2,
  kExtendBoth = kExtendStart | kExtendEnd,
};

// A point or vector of the plane. A plain value; it is empty when x is NaN. Angles are radians,
// positive counter-clockwise. Questions without an answer give NaN or an empty point.
struct WKSPoint {
  double x = NaNDouble;
  double y = NaNDouble;

  constexpr WKSPoint() = default;
  constexpr explicit WKSPoint(double both) : x(both), y(both) {}
  constexpr WKSPoint(double xValue, double yValue) : x(xValue), y(yValue) {}

  bool IsEmpty() const { return std::isnan(x); }
  bool IsEmptyOrZero() const { return IsEmpty() || (x == 0 && y == 0); }
  // Either pointer may be null.
  void QueryCoords(double* xOut, double* yOut) const;
  // Writes the point to the debug output.
  void Dump() const;

  // Exact, so an empty point equals nothing, not even itself.
  bool operator==(const WKSPoint& other) const = default;

  WKSPoint operator+(const WKSPoint& other) const { return {x + other.x, y + other.y}; }
  WKSPoint operator-(const WKSPoint& other) const { return {x - other.x, y - other.y}; }
  WKSPoint operator*(double factor) const { return {x * factor, y * factor}; }
  WKSPoint operator/(double divisor) const { return {x / divisor, y / divisor}; }
  WKSPoint& operator+=(const WKSPoint& other) { return *this = *this + other; }
  WKSPoint& operator-=(const WKSPoint& other) { return *this = *this - other; }
  WKSPoint& operator*=(double factor) { return *this = *this * factor; }
  WKSPoint& operator/=(double divisor) { return *this = *this / divisor; }

  double Dot(const WKSPoint& other) const { return x * other.x + y * other.y; }
  // Positive when `other` lies counter-clockwise of this vector.
  double Cross(const WKSPoint& other) const { return x * other.y - y * other.x; }

  // The p-norm; p = 0 stands for the maximum norm.
  double Norm(int p) const;
  double SquaredLength() const { return Dot(*this); }
  double Distance(const WKSPoint& other) const { return std::hypot(x - other.x, y - other.y); }

  // The direction, in (-pi, pi].
  double Angle() const;
  // The angle that turns this vector onto `other`, in (-pi, pi].
  double AngleTo(const WKSPoint& other) const;
  // Where this direction lies in the counter-clockwise sweep from `from` (0) to `to` (1): above 1
  // outside the sweep, -1 when there is no sweep.
  double AngularPosition(const WKSPoint& from, const WKSPoint& to) const;
  // Quadrant k covers the directions from k * 90 degrees up to, not including, (k + 1) * 90.
  int Quadrant() const;

  WKSPoint Rotate(double angle) const;
  WKSPoint Perpendicular(bool clockwise) const {
    return clockwise ? WKSPoint(y, -x) : WKSPoint(-y, x);
  }
  WKSPoint ScaledToLength(double length) const;
  WKSPoint Normalized(int p) const;

  // The point of the segment a-b nearest to this one; `flags` are ExtendFlags. The optional
  // outputs describe the foot on the infinite line: its parameter (0 at a, 1 at b), whether this
  // point lies on the line or to its right, and the distance to the line.
  WKSPoint NearestPointOnSegment(const WKSPoint& a, const WKSPoint& b, int flags, double* t,
                                 bool* rightSide, double* distance) const;
  // The point of a path of several parts nearest to this one; the first of equally near ones.
  // The outputs are optional. With `asRatio`, `distanceAlong` is a fraction of the whole length.
  WKSPoint NearestPointOnParts(int flags, int partCount, const int* partSizes,
                               const WKSPoint* points, bool asRatio, double* distanceAlong,
                               bool* rightSide, double* totalLength) const;

  // Whether the point lies in a polygon of closed rings or, as `onBoundary` may tell, on its edge.
  bool IsInPolygon(int partCount, const int* partSizes, const WKSPoint* points,
                   bool* onBoundary) const;
};

inline WKSPoint operator*(double factor, const WKSPoint& point) { return point * factor; }

inline WKSPoint EmptyPoint() { return WKSPoint(); }

// Whether two segments meet. The optional outputs tell where their lines do: 0 at the first point
// of each and 1 at the second. Parallel segments give false and NaN.
bool SegmentIntersection(const WKSPoint& a1, const WKSPoint& a2, const WKSPoint& b1,
                         const WKSPoint& b2, double* tA, double* tB);

// Three-way order by x, then y.
int ComparePoints(const WKSPoint* a, const WKSPoint* b);

}  // namespace tabrinx
