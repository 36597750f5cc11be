// The convex hull of points. A hull runs clockwise from its lowest point (the leftmost of those),
// and has no vertex twice and none on a straight stretch. calipers.h measures it.
#pragma once

#include "system/planar/wks_point.h"

namespace tabrinx {

// Puts the hull's vertices at the start of `points` and returns their number. `indexes`, unless
// null, gets their positions in the input. Empty points are passed over. Throws std::bad_alloc.
int ConvexHull(int count, WKSPoint* points, int* indexes);

// The three-way order of points around a hull's first vertex, to which they are relative: that
// vertex, then by falling angle, then by rising distance.
int CompareHullOrder(const WKSPoint** a, const WKSPoint** b);

// Whether each corner of a ring that does not repeat its first point turns to the right.
bool IsStrictlyConvexClockwise(int count, const WKSPoint* points);

// Drop the empty points, in place when `destination` is null, and return how many are left.
int CompactPoints(int count, WKSPoint* points, WKSPoint* destination);
int CompactPointers(int count, WKSPoint** pointers, WKSPoint** destination);

// Of a sorted array: empty each point that equals the one before it, and compact from the first
// such point on. Return how many are left.
int RemoveDuplicatePoints(int count, WKSPoint* points);
int RemoveDuplicatePointers(int count, WKSPoint** pointers);

}  // namespace tabrinx
