// The region in which a coordinate system gives meaningful coordinates.
#pragma once

#include <memory>

#include "coordsys/geodesy/vectors.h"
#include "coordsys/objects/types.h"

namespace tabrinx {

struct kx_projcs;

// kx_horizon::kind. A line has two points and marks a fold of the map; it bounds nothing.
enum { KX_HORIZON_BOX = 0, KX_HORIZON_POLYGON = 1, KX_HORIZON_LINE = 2 };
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

struct HorizonDeleter {
  void operator()(kx_horizon* list) const { kx_horizon_del(list); }
};
using OwnedHorizon = std::unique_ptr<kx_horizon, HorizonDeleter>;

// The valid region of a geographic or projected system in the angular unit and from the prime
// meridian of the geographic one. Null for another object and when a projection tells none.
kx_horizon* kx_geogcs_horizon(const kx_object* geogcs);
kx_horizon* kx_projcs_horizon_gcs(const kx_object* projcs);
kx_horizon* kx_coordsys_horizon_gcs(const kx_object* coordsys);
inline constexpr auto& kx_coordsys_horizon = kx_coordsys_horizon_gcs;
// The same in the system's linear unit, false origin included.
kx_horizon* kx_projcs_horizon_pcs(const kx_object* projcs);

// The faces of a polyhedral projection, in those two ways. Null for any other projection.
kx_horizon* kx_projcs_face_gcs(const kx_object* projcs);
kx_horizon* kx_projcs_face_pcs(const kx_object* projcs);

// Which coordinates of a system a point is given in.
enum { KX_MODE_GEOGRAPHIC = 1, KX_MODE_PROJECTED = 2 };

// KX_OUTSIDE, KX_ON_EDGE, KX_ON_VERTEX or KX_INSIDE; -1 for an unknown mode. The first part that
// holds the point decides; a point in none is inside when the list only cuts regions out. Without
// `list` the system's own horizon is built for this one call.
int kx_horizon_locate(const kx_object* coordsys, const kx_horizon* list, int mode, double x,
                      double y);

// The corners (x, y) of a system's map, each as a kx_extent_fn. False when they cannot be found.
// The box around the projected horizon; NaN when there is none.
bool kx_extent_generic(const kx_projcs* projcs, double* minimum, double* maximum);
// The box around two opposite corners of the world.
bool kx_extent_cylindrical(const kx_projcs* projcs, double* minimum, double* maximum);
// The box around its corners, its poles and the ends of the equator.
bool kx_extent_pseudocylindrical(const kx_projcs* projcs, double* minimum, double* maximum);

}  // namespace tabrinx
