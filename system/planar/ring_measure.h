#pragma once

// Planar measures of rings and paths. Areas are positive for clockwise rings, the orientation of
// outer rings in shape buffers, so that holes subtract. A ring need not repeat its first point.

#include <cstdint>
#include <span>

#include "system/planar/wks_point.h"

namespace tabrinx {

// Sums the signed area and the area centroid of any number of rings. A plain value.
class AreaAndCentroid {
 public:
  explicit AreaAndCentroid(bool withCentroid) : m_withCentroid(withCentroid) {}
  void Reset(bool withCentroid) { *this = AreaAndCentroid(withCentroid); }

  void AddPoints(int count, const WKSPoint* points);
  void CloseRing();
  // Takes over the closed rings of `other` and continues the open ring with that of `other`. The
  // centroid survives only when both sides track it.
  void Merge(const AreaAndCentroid& other);

  // Closes the open ring.
  double Area();
  // Closes the open ring. The centroid of no area is an empty point.
  WKSPoint Centroid();

 private:
  bool IsBlank() const { return m_fresh && m_totalArea2 == 0 && m_totalMoment.IsEmptyOrZero(); }

  bool m_fresh = true;  // The open ring has no point yet.
  bool m_withCentroid;
  double m_ringArea2 = 0;  // Twice the area.
  double m_totalArea2 = 0;
  WKSPoint m_ringMoment{0.0};
  WKSPoint m_totalMoment{0.0};
  // The sums of a ring are relative to its first point, so that large coordinates lose no digits.
  WKSPoint m_origin;
  WKSPoint m_previous;
};

double TriangleArea(const WKSPoint& p1, const WKSPoint& p2, const WKSPoint& p3);
double TriangleArea(const WKSPoint* three);

// Parts follow each other in `points`; no segment joins two of them. `centroid` and `length` may
// be null.
double PartsArea(int partCount, const int* partSizes, const WKSPoint* points, WKSPoint* centroid);
double RingArea(int count, const WKSPoint* points, WKSPoint* centroid);
double PathLength(int partCount, const int* partSizes, const WKSPoint* points);
WKSPoint PathCentroid(int count, const WKSPoint* points, double* length);

// The Shape functions measure the shape buffer of a polyline or polygon, curves taken as straight.
// A buffer that is shorter than its counts say, or whose parts are out of order, gives NaN or an
// empty point.
double ShapeArea(std::span<const uint8_t> shape, WKSPoint* centroid = nullptr);
double ShapeLength(std::span<const uint8_t> shape);
WKSPoint ShapeCentroid(std::span<const uint8_t> shape);

// From `point` to the infinite line through `a` with the direction `angle`.
double DistanceToLine(const WKSPoint& a, const WKSPoint& point, double angle);

// Cuts a-b into the fewest equal pieces no longer than `maxSegmentLength` (one piece when that is
// not positive) and returns the number of vertices written, ends included.
int DensifySegment(const WKSPoint& a, const WKSPoint& b, double maxSegmentLength, WKSPoint* out);

// The point strictly between `first` and `last` that is farthest from the segment between them;
// null when none is as far as `tolerance`.
WKSPoint* FarthestFromSegment(WKSPoint* first, WKSPoint* last, double tolerance);

// Douglas-Peucker in place: removed points become empty and stay in the array. Returns the number
// of points kept.
int Generalize(int count, WKSPoint* points, double tolerance);

}  // namespace tabrinx
