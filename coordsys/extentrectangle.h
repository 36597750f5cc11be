// A box of longitudes and latitudes, such as the area of use of a coordinate system.
#pragma once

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

// True for null and for a box without width or height.
bool kx_extent_is_empty(const kx_extent* extent);
// Compares the fields as they stand. All empty boxes are equal; null equals nothing.
bool kx_extent_eq(const kx_extent* a, const kx_extent* b);

}  // namespace tabrinx
