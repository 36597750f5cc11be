// A box of longitudes and latitudes, such as the area of use of a coordinate system.
#pragma once

#include "coordsys/geodesy/vectors.h"

namespace tabrinx {

// A box whose west bound lies east of its east bound crosses the antimeridian.
struct kx_extent {
  double llon;    // west
  double slat;    // south
  double rlon;    // east
  double nlat;    // north
  double primem;  // degrees east of Greenwich of the meridian that the longitudes count from
  double factor;  // radians per unit of the four bounds
};

// Sets every field to 0.
void kx_extent_clear(kx_extent* extent);

// True for null and for a box without width or height.
bool kx_extent_is_empty(const kx_extent* extent);
// Compares the fields as they stand. All empty boxes are equal; null equals nothing.
bool kx_extent_eq(const kx_extent* a, const kx_extent* b);
// True from -180 to 180 degrees of Greenwich, not from 0 to 360.
bool kx_extent_is_world(const kx_extent* extent);

// In square units of `a`; 0 for an empty box.
double kx_extent_area(const kx_extent* extent, double a, double e2);
double kx_extent_area_wgs84(const kx_extent* extent);
// Between two parallels and two meridians `width` apart, in radians.
double kx_area_quadrangle(double a, double e2, double lat1, double lat2, double width);

// The point (x, y) has `unit` radians a unit and counts from the meridian `primem`, in degrees.
// Returns KX_OUTSIDE, KX_ON_EDGE, KX_ON_VERTEX or KX_INSIDE.
int kx_extent_locate(const kx_extent* extent, double x, double y, double unit, double primem);
// With the boundary. Unlike the above, takes a box whose latitudes are exchanged.
bool kx_extent_contains(const kx_extent* extent, double x, double y, double unit, double primem);

enum {
  KX_INTERSECT_DISJOINT = 0,  // or only touching
  KX_INTERSECT_INVALID = 1,   // a box is null, empty, or has both ends on one meridian
  KX_INTERSECT_TWO_PIECES = 2,
  KX_INTERSECT_ONE_PIECE = 3,
  KX_INTERSECT_FIRST_INSIDE = 4,
};

// `out`, unless null, is two boxes. They get the common pieces, in the unit and from the prime
// meridian of `first`; what is left over is cleared.
int kx_extent_intersect(const kx_extent* first, const kx_extent* second, kx_extent* out);

}  // namespace tabrinx
