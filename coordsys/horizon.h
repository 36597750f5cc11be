// The region in which a coordinate system gives meaningful coordinates.
#pragma once

#include "coordsys/kxtypes.h"

namespace tabrinx {

struct kx_projcs;

// kx_horizon::kind
enum { KX_HORIZON_BOX = 0, KX_HORIZON_POLYGON = 1 };
// kx_horizon::wrap: on which side a geographic part may reach beyond the antimeridian.
enum { KX_WRAP_NONE = 0, KX_WRAP_EAST = 1, KX_WRAP_WEST = 2, KX_WRAP_BOTH = 3 };

// One part of a horizon. A list is an array of parts in one block, and owns their points; both come
// from kx_mem_alloc(). Every list returned belongs to the caller.
struct kx_horizon {
  int32_t nparts;     // of the list; the same in every part
  int32_t kind;       // a box has two points, its minimum and its maximum; a ring closes by itself
  int32_t inclusive;  // 1 where the system is valid, 0 for an excluded region
  int32_t wrap;
  int32_t npoints;
  double* points;  // pairs (x, y) or (longitude, latitude)
};

// A list of `count` parts without points; null for a count below 1 or without memory.
kx_horizon* kx_horizon_new(int count);
void kx_horizon_del(kx_horizon* list);

// The projection's valid region in the system's linear unit, false origin included. Null when it
// has none.
kx_horizon* kx_projcs_horizon_pcs(const kx_object* projcs);

// The bounding box of that region, as a kx_extent_fn. False, and NaN, when there is none.
bool kx_extent_generic(const kx_projcs* projcs, double* minimum, double* maximum);

}  // namespace tabrinx
