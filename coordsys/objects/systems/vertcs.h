// Heights or depths:
//   VERTCS["name",VDATUM[...],PARAMETER["Vertical_Shift",0.0],PARAMETER["Direction",1.0],UNIT[...]]
// Ellipsoidal heights have a DATUM in place of the VDATUM. Either parameter may be absent.
#pragma once

#include "coordsys/objects/datum.h"
#include "coordsys/objects/parameter.h"
#include "coordsys/objects/units.h"

namespace tabrinx {

struct kx_vertcs : kx_system {
  static constexpr uint32_t kKind = KX_TYPE_VERTCS;

  OwnedObject<kx_hvdatum> hvdatum;
  ParameterArray parameters;
  OwnedObject<kx_linunit> linunit;  // of the heights and of the shift
};

KX_SYSTEM_FAMILY(vertcs);

// `parameters` has KX_PARAMETER_SLOTS entries. Takes the parts over only when it succeeds.
kx_vertcs* kx_vertcs_new_errext(const char* name, kx_object* hvdatum,
                                kx_parameter* const* parameters, kx_object* linunit, kx_err* err);
inline kx_vertcs* kx_vertcs_new(const char* name, kx_object* hvdatum,
                                kx_parameter* const* parameters, kx_object* linunit) {
  return kx_vertcs_new_errext(name, hvdatum, parameters, linunit, nullptr);
}

inline kx_hvdatum* kx_vertcs_hvdatum(const kx_object* vertcs) {
  return PartOf(vertcs, &kx_vertcs::hvdatum);
}
inline kx_linunit* kx_vertcs_linunit(const kx_object* vertcs) {
  return PartOf(vertcs, &kx_vertcs::linunit);
}

enum { KX_HVDATUM_NONE = -1, KX_HVDATUM_VERTICAL = 1, KX_HVDATUM_HORIZONTAL = 2 };
int kx_vertcs_hvdatum_type(const kx_object* vertcs);

// The system's own array.
kx_parameter** kx_vertcs_parameters(const kx_object* vertcs);
// Copies the pointers, not the parameters; all null for what is no vertical system.
void kx_vertcs_parameters_copy(const kx_object* vertcs, kx_parameter** out);
// Sets the parameter with `code`; the system loses its code and authority. Returns 0, or -1 when
// the system has no such parameter.
int kx_vertcs_set_parameter_value(kx_object* vertcs, int code, double value);

// The same heights in (a copy of) another unit, without code and authority. A plain copy when
// `linunit` is no linear unit or has the same factor.
kx_vertcs* kx_vertcs_change_unit(const kx_object* vertcs, const kx_object* linunit);

}  // namespace tabrinx
