// The contract between a projected system and the functions that make up its projection.
//
// Angles are radians and lengths metres. `spheroid` is {semi-major axis, e²}; e² below KX_TOLERANCE
// means a sphere. `values` are the KX_PARAMETER_SLOTS doubles of kx_projcs_parameter_values(), a
// copy for this one call that the function may overwrite. No function keeps state of its own.
#pragma once

#include <cstdint>

namespace tabrinx {

struct kx_err;
struct kx_horizon;
struct kx_parameter;
struct kx_projcs;

// What a method computes once and reads for every point. It owns `info`, `aux` and `values`, blocks
// of kx_mem_alloc(), and not `data`.
struct kx_constants {
  int32_t* info;   // its own length, the number of `values`, then whatever the method adds
  void* aux;       // a buffer of the method's own
  double* values;  // the precomputed numbers
  void* data;      // a loaded grid
};

// All accept a null object. Setting an owned block frees the one before.
kx_constants* kx_constants_new();
void kx_constants_del(kx_constants* constants);
inline bool kx_constants_is_valid(const kx_constants* constants) { return constants != nullptr; }
inline int32_t* kx_constants_info(const kx_constants* c) { return c ? c->info : nullptr; }
inline void* kx_constants_aux(const kx_constants* c) { return c ? c->aux : nullptr; }
inline double* kx_constants_values(const kx_constants* c) { return c ? c->values : nullptr; }
inline void* kx_constants_data(const kx_constants* c) { return c ? c->data : nullptr; }
void kx_constants_set_info(kx_constants* constants, int32_t* info);
void kx_constants_set_aux(kx_constants* constants, void* aux);
void kx_constants_set_values(kx_constants* constants, double* values);
// False for a null object.
bool kx_constants_set_data(kx_constants* constants, void* data);

// Where a pole lies and what it looks like on the map: the two-bit fields of kx_properties::flags.
enum : uint32_t { KX_POLE_OFF_MAP, KX_POLE_ON_OUTLINE, KX_POLE_INSIDE };
enum : uint32_t { KX_POLE_NO_SHAPE, KX_POLE_POINT, KX_POLE_STRAIGHT_LINE, KX_POLE_CURVED_LINE };
inline constexpr uint32_t KX_POLE_FIELD_MASK = 0x3;
inline constexpr int KX_NORTH_POLE_POSITION_SHIFT = 0;
inline constexpr int KX_NORTH_POLE_SHAPE_SHIFT = 2;
inline constexpr int KX_SOUTH_POLE_POSITION_SHIFT = 4;
inline constexpr int KX_SOUTH_POLE_SHAPE_SHIFT = 6;

// The single bits of kx_properties::flags.
enum : uint32_t {
  KX_PROPERTY_INTERRUPTED = 0x100,  // into lobes or faces
  KX_PROPERTY_CONVEX = 0x200,       // said of the outline
  KX_PROPERTY_WHOLE_WORLD = 0x400,
  KX_PROPERTY_POLE_LINES = 0x800,
  KX_PROPERTY_REGULAR = 0x1000,     // all but the polyhedral, local and most oblique maps
  KX_PROPERTY_HAS_EXTENT = 0x2000,  // set by the driver, never by a projection
  KX_PROPERTY_CUBE = 0x4000,
  KX_PROPERTY_FULLER = 0x8000,
  KX_PROPERTY_RECTANGULAR = 0x10000,
};

// The shape of the map that a projected system draws.
struct kx_properties {
  double pole_longitude;          // in the angular unit of the geographic system
  double xmin, ymin, xmax, ymax;  // in the linear unit, false origin included
  uint32_t flags;
};

// Forward or inverse: converts `count` pairs in place, without the false origin. A point that
// cannot be converted becomes NaN twice. `info` and `constants` are those of the system's
// kx_constants, or null. Returns the number converted; below 1 the whole call has failed.
using kx_convert_fn = int (*)(const double* spheroid, double* values, int count, double* points,
                              const int32_t* info, const double* constants);
// Fills an empty object. Returns the number of values, or a negative number on failure.
using kx_constants_fn = int (*)(kx_constants* constants, const double* spheroid, double* values);
// Whether the array has what the method needs; reports what is missing under the name `context`.
// May bring the parameters into a normal form.
using kx_check_fn = bool (*)(kx_parameter** parameters, const char* context, kx_err* err);
// Whether two sets of values, as stored, describe the same projection.
using kx_equal_fn = bool (*)(const double* a, const double* b);
// Adjusts the values as stored, before their units are converted.
using kx_fixup_fn = void (*)(kx_parameter* const* parameters, double* values);
// A new list: the region where the projection is valid, or its faces. Null when there is none.
using kx_horizon_fn = kx_horizon* (*)(const double* spheroid, double* values);
// Fills pole longitude and flags of a record of zeros. Returns 0 on success.
using kx_properties_fn = int (*)(kx_properties* properties, const kx_projcs* projcs,
                                 const double* spheroid, double angularFactor, double* values);
// Puts a new default parameter into each slot that the method reads and returns their number.
using kx_parameter_list_fn = int (*)(kx_parameter** parameters);
// The corners (x, y) of the map in the system's linear unit, false origin included.
using kx_extent_fn = bool (*)(const kx_projcs* projcs, double* minimum, double* maximum);

}  // namespace tabrinx
