// The diameter, the width and the smallest rectangle of a convex hull, in time linear in its size,
// by turning parallel lines around it.
//
// A `hull` is what ConvexHull gives, and may repeat its first point at the end. The functions that
// take `points` make the hull first, in place. No points give NaN or empty points. Only `corners`
// is a required output. All may throw std::bad_alloc.
#pragma once

#include "system/planar/wks_point.h"

namespace tabrinx {

// The greatest distance between two vertices, and those two.
double Diameter(int count, const WKSPoint* hull, int* pairIndexes);
double DiameterPoints(int count, const WKSPoint* hull, WKSPoint* pair);
double HullDiameter(int count, WKSPoint* points, int* hullCount, WKSPoint* pair);

// The width of the narrowest band that holds the hull. `pair` gets the vertex on one side of the
// band and its foot on the other.
double Width(int count, const WKSPoint* hull, WKSPoint* pair);
double HullWidth(int count, WKSPoint* points, int* hullCount, WKSPoint* pair);
bool IsWithinWidth(int count, const WKSPoint* hull, double tolerance);
// The smallest of the three altitudes.
double TriangleHeight(const WKSPoint& p1, const WKSPoint& p2, const WKSPoint& p3);

// The four corners of the enclosing rectangle of least area, or else of least width.
void HullRectangle(int count, const WKSPoint* hull, WKSPoint* corners, bool byArea);
void EnclosingRectangle(int count, WKSPoint* points, WKSPoint* corners, bool byArea);
// Replaces a point on each of the four sides of a rectangle by the corner at the end of that side.
// The first side has the direction `angle`.
void RectangleCorners(WKSPoint* corners, double angle);

}  // namespace tabrinx
