// A geographic system carried onto the plane:
//   PROJCS["name",GEOGCS[...],PROJECTION[...],PARAMETER[...],...,UNIT[...]]
// Points go through it with the functions of coordsys/objects/systems/projection_driver.h.
#pragma once

#include "coordsys/objects/parameter.h"
#include "coordsys/objects/systems/geogcs.h"
#include "coordsys/objects/systems/projection.h"

namespace tabrinx {

enum kx_constants_state {
  KX_CONSTANTS_FAILED = -1,  // and is not tried again
  KX_CONSTANTS_UNKNOWN = 0,
  KX_CONSTANTS_LOADED = 1,
  KX_CONSTANTS_NOT_NEEDED = 2,
};

// The constants of a system's projection, computed at the first need by whichever thread comes
// first. A copy starts empty.
struct ConstantsCache {
  ConstantsCache() = default;
  ConstantsCache(const ConstantsCache&) {}
  ConstantsCache& operator=(const ConstantsCache&) = delete;
  ~ConstantsCache() { Clear(); }

  void Clear() {
    kx_constants_del(constants.exchange(nullptr));
    state = KX_CONSTANTS_UNKNOWN;
  }

  std::atomic<kx_constants*> constants = nullptr;
  std::atomic<kx_constants_state> state = KX_CONSTANTS_UNKNOWN;
};

struct kx_projcs : kx_coordsys {
  static constexpr uint32_t kKind = KX_TYPE_PROJCS;

  OwnedObject<kx_geogcs> geogcs;
  OwnedObject<kx_projection> projection;
  ParameterArray parameters;  // angles in the unit of `geogcs`, lengths in `linunit`
  OwnedObject<kx_linunit> linunit;
  mutable ConstantsCache cache;
};

KX_SYSTEM_FAMILY(projcs);

// `parameters` has KX_PARAMETER_SLOTS entries. Takes the parts over only when it succeeds.
kx_projcs* kx_projcs_new_errext(const char* name, kx_object* geogcs, kx_object* projection,
                                kx_parameter* const* parameters, kx_object* linunit, kx_err* err);
inline kx_projcs* kx_projcs_new(const char* name, kx_object* geogcs, kx_object* projection,
                                kx_parameter* const* parameters, kx_object* linunit) {
  return kx_projcs_new_errext(name, geogcs, projection, parameters, linunit, nullptr);
}

inline kx_geogcs* kx_projcs_geogcs(const kx_object* projcs) {
  return PartOf(projcs, &kx_projcs::geogcs);
}
inline kx_projection* kx_projcs_projection(const kx_object* projcs) {
  return PartOf(projcs, &kx_projcs::projection);
}
inline kx_linunit* kx_projcs_linunit(const kx_object* projcs) {
  return PartOf(projcs, &kx_projcs::linunit);
}

// The system's own array. Who changes a parameter through it calls kx_projcs_constants_clear().
kx_parameter** kx_projcs_parameters(const kx_object* projcs);
// Copies the pointers, not the parameters; all null for what is no projected system.
void kx_projcs_parameters_copy(const kx_object* projcs, kx_parameter** out);
// Sets the parameter in the slot of `code`; the system loses its code and authority. Returns 0, or
// -1 when the system has no such parameter.
int kx_projcs_set_parameter_value(kx_object* projcs, int code, double value);
// The KX_PARAMETER_SLOTS values that the projection's functions get: in radians and metres, an
// absent scale factor as 1, a single standard parallel as both, anything else absent as 0.
void kx_projcs_parameter_values(const kx_object* projcs, double* out);

// Equality of everything but the systems' own names. A false origin of 0 or a scale factor of 1
// equals its absence.
bool kx_projcs_parameters_eq(const kx_object* a, const kx_object* b);

// The same map in other units, without code and authority; either unit may be null. A plain copy
// when neither factor changes.
kx_projcs* kx_projcs_change_units(const kx_object* projcs, const kx_object* linunit,
                                  const kx_object* angunit);

// Mends the scale factor that British_National_Grid was once published with, rounded.
// kx_projcs_from_string() does so; a system read as part of a larger definition stays as it is.
void kx_projcs_fix_scale_factor(kx_object* projcs);

// True when the constants are there or not needed. Safe on a system that threads share.
bool kx_projcs_constants_load(const kx_object* projcs);
void kx_projcs_constants_clear(kx_object* projcs);
kx_constants* kx_projcs_constants(const kx_object* projcs);
kx_constants_state kx_projcs_constants_state(const kx_object* projcs);
inline bool kx_projcs_has_constants(const kx_object* projcs) {
  return kx_projcs_constants(projcs) != nullptr;
}

// What the functions of a system's projection are called with, and the units on either side.
struct ProjectionInputs {
  explicit ProjectionInputs(const kx_projcs& projcs);

  double spheroid[2];
  double values[KX_PARAMETER_SLOTS];
  double angularFactor;
  double linearFactor;
};

}  // namespace tabrinx
