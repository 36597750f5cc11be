// The contract between a transformation and the functions that make up its method.
//
// A spheroid is {semi-major axis in metres, e²}. `values` are KX_PARAMETER_SLOTS doubles by slot,
// in metres, radians and pure ratios; the caller converts what a definition stores (arc-seconds,
// parts per million, and degrees for a point of evaluation). `points` are n pairs, longitude or x
// first. A conversion works in place and returns the number of points converted; the others stay as
// they are. Any number of threads may convert through one loaded transformation, but none while it
// is loaded or unloaded.
#pragma once

#include <span>

#include "coordsys/projections/slots.h"

namespace tabrinx {

struct kx_array;
struct kx_extent;
struct kx_geogtran;
struct kx_verttran;

// The slots of a geographic transformation. Each triple is x, y, z.
enum {
  KX_SLOT_TRANSLATION = 0,
  KX_SLOT_ROTATION = 3,
  KX_SLOT_LONGITUDE_ROTATION = 5,  // no parameter fills it: the caller chooses by the direction
  KX_SLOT_SCALE_DIFFERENCE = 6,
  KX_SLOT_ROTATION_ORIGIN = 7,
  KX_SLOT_LONGITUDE_OFFSET = 10,
  KX_SLOT_LATITUDE_OFFSET = 11,
  KX_SLOT_DATASET = 15,  // of a vertical transformation too
};
// The slots of a vertical transformation.
enum {
  KX_SLOT_VERTICAL_OFFSET = 0,
  KX_SLOT_LONGITUDE_OF_EVALUATION = 2,
  KX_SLOT_LATITUDE_OF_EVALUATION = 6,
  KX_SLOT_INTERPOLATION_TYPE = 12,
  KX_SLOT_INCLINATION_NORTH = 13,
  KX_SLOT_INCLINATION_EAST = 14,
};

// The codes of the parameters in those slots.
enum {
  KX_PAR_X_TRANSLATION = 100040,
  KX_PAR_Y_TRANSLATION = 100041,
  KX_PAR_Z_TRANSLATION = 100042,
  KX_PAR_X_ROTATION = 100043,
  KX_PAR_Y_ROTATION = 100044,
  KX_PAR_Z_ROTATION = 100045,
  KX_PAR_SCALE_DIFFERENCE = 100046,
  KX_PAR_X_ROTATION_ORIGIN = 100048,
  KX_PAR_Y_ROTATION_ORIGIN = 100049,
  KX_PAR_Z_ROTATION_ORIGIN = 100050,
  KX_PAR_LONGITUDE_OFFSET = 100051,
  KX_PAR_LATITUDE_OFFSET = 100052,
  KX_PAR_VERTICAL_OFFSET = 100060,
  KX_PAR_LATITUDE_OF_EVALUATION = 100061,
  KX_PAR_LONGITUDE_OF_EVALUATION = 100062,
  KX_PAR_INCLINATION_NORTH = 100063,
  KX_PAR_INCLINATION_EAST = 100064,
  KX_PAR_INTERPOLATION_TYPE = 100065,
};

// The load state of a transformation. A load function answers one of the first three.
enum {
  KX_LOAD_OUTSIDE = -2,  // the area misses the grid
  KX_LOAD_FAILED = -1,
  KX_LOAD_DONE = 1,
  KX_LOAD_NONE = 0,
  KX_LOAD_NOT_NEEDED = 2,
};
// Load modes. On demand only NTv2 heeds the area of a load.
enum { KX_GRID_ON_DEMAND = 0, KX_GRID_IN_MEMORY = 1 };

// Points are radians, heights ellipsoidal metres or null. In the inverse too, `spheroid1` is that
// of the first system.
using kx_method_fn = int (*)(const kx_geogtran* transformation, const double* spheroid1,
                             const double* spheroid2, const double* values, int n, double* points,
                             double* heights);
// Only heights change. A point times `angularFactor` is radians; `referenceLongitude` is degrees.
// Going forward a height is multiplied by `factor1` before the shift and by `factor2` after it;
// the inverse multiplies by the same two in the other order.
using kx_vtmethod_fn = int (*)(const kx_verttran* transformation, const double* spheroid,
                               double angularFactor, double referenceLongitude, double factor1,
                               double factor2, const double* values, int n, const double* points,
                               double* heights);
// The library's methods do not read `context`.
using kx_htmethod_fn = int (*)(void* context, const double* coefficients, int n, double* points);

// Store a grid as the data of `constants`. `dataset` is the name of the Dataset_ parameter, `area`
// null for the whole grid, `interpolation` 0 for the method's own.
using kx_method_load_fn = int (*)(kx_constants* constants, const char* dataset, int mode,
                                  const kx_extent* area);
using kx_vtmethod_load_fn = int (*)(kx_constants* constants, const char* dataset, int interpolation,
                                    int mode, const kx_extent* area);
// Frees what the load has stored; nothing for null.
using kx_unload_fn = void (*)(kx_constants* constants);
// Whether the files that the parameters name can be found.
using kx_available_fn = bool (*)(kx_parameter** parameters);

inline bool NeedsNoFile(kx_parameter**) { return true; }

template <class Convert, class Load>
struct MethodSlots {
  Convert forward;
  Convert inverse;
  kx_parameter_list_fn parameter_list;
  kx_check_fn check;
  Load load = nullptr;
  kx_unload_fn unload = nullptr;
  kx_available_fn available = NeedsNoFile;
};
using GeographicMethod = MethodSlots<kx_method_fn, kx_method_load_fn>;
using VerticalMethod = MethodSlots<kx_vtmethod_fn, kx_vtmethod_load_fn>;

struct AdjustmentMethod {
  kx_htmethod_fn forward;
  kx_htmethod_fn inverse;
  kx_array* (*defaults)();  // new coefficients that change nothing
};

// Puts a new default parameter for each code into its slot, and returns how many were made.
int ListMethodParameters(std::span<const int> codes, kx_parameter** parameters);
// Reports each code whose slot is empty, in this order, under the function name `context`.
bool CheckMethodParameters(std::span<const int> codes, kx_parameter** parameters,
                           const char* context, kx_err* err);

// The two functions of a method that needs the parameters with these codes.
template <int... kCodes>
struct MethodParameters {
  static int List(kx_parameter** parameters) {
    return ListMethodParameters(std::initializer_list<int>{kCodes...}, parameters);
  }
  static bool Check(kx_parameter** parameters, const char* context, kx_err* err) {
    return CheckMethodParameters(std::initializer_list<int>{kCodes...}, parameters, context, err);
  }
};

// Each is defined in the file of its method.
#define KX_METHOD(code, name, version, factor, slots) extern const GeographicMethod slots;
#define KX_VTMETHOD(code, name, version, kinds, slots) extern const VerticalMethod slots;
#define KX_HTMETHOD(code, name, version, slots) extern const AdjustmentMethod slots;
#include "coordsys/transformations/methods.def"
#undef KX_METHOD
#undef KX_VTMETHOD
#undef KX_HTMETHOD

}  // namespace tabrinx
