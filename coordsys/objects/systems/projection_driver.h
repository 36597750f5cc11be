// The road by which points go through a projected system.
//
// Points are `count` pairs of doubles, converted in place: longitude and latitude in the angular
// unit and from the prime meridian of the geographic system, easting and northing in the linear
// unit. Nothing is allocated after a system's first conversion, and threads may share a system.
//
// A conversion returns the number of points converted; those that could not be are NaN. A result
// below 1 is a failure, and the points are back in the caller's units: -1 for a bad argument, 0
// when the projection has no such function or its constants cannot be computed.
#pragma once

#include "coordsys/objects/systems/projcs.h"

namespace tabrinx {

// Latitudes beyond a pole count as the pole.
int kx_projcs_geog_to_proj(const kx_object* projcs, int count, double* points);
// Longitudes come within half a turn of `longitude`, unless that is 0.
int kx_projcs_proj_to_geog_near(const kx_object* projcs, int count, double* points,
                                double longitude);
inline int kx_projcs_proj_to_geog(const kx_object* projcs, int count, double* points) {
  return kx_projcs_proj_to_geog_near(projcs, count, points, 0.0);
}

enum { KX_PROJ_TO_GEOG = 0, KX_GEOG_TO_PROJ = 1 };
// 0 and nothing done for any other direction.
int kx_projcs_transform(const kx_object* projcs, int count, double* points, int direction);

// The two low bits of an extent mode; 2 means the same as 1.
enum {
  KX_EXTENT_NONE = 0,
  KX_EXTENT_ROUNDED = 1,  // 100 m wider on every side, then rounded outward
  KX_EXTENT_EXACT = 3,
};

// A new record for kx_properties_del(); null when the projection does not describe its map. It has
// KX_PROPERTY_HAS_EXTENT when an extent was asked for and could be found.
kx_properties* kx_projcs_properties(const kx_object* projcs, int extentMode);
inline kx_properties* kx_projcs_properties_extent(const kx_object* projcs) {
  return kx_projcs_properties(projcs, KX_EXTENT_ROUNDED);
}
void kx_properties_del(kx_properties* properties);

// kx_projcs_properties() by the given row in place of that of the system's projection.
kx_properties* DescribeMap(const kx_projcs& projcs, const kx_projdesc_entry& row, int extentMode);

}  // namespace tabrinx
