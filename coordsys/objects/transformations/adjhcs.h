// A horizontal system whose coordinates are adjusted by a fitted map of the plane:
//   ADJHCS["name",PROJCS[...],HTMETHOD[...],ARRAY[...],UNIT[...]]
// Nothing ties the length of the array to the method.
#pragma once

#include "coordsys/objects/systems/coordsys.h"
#include "coordsys/objects/transformations/array.h"
#include "coordsys/objects/transformations/methods.h"
#include "coordsys/objects/units.h"

namespace tabrinx {

struct kx_adjhcs : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_ADJHCS;

  OwnedObject<kx_coordsys> coordsys;
  OwnedObject<kx_htmethod> htmethod;
  OwnedObject<kx_array> array;
  OwnedObject<kx_unit> unit;
};

KX_FAMILY_WITHOUT_CODE(adjhcs);
KX_MEMBER(adjhcs, from_string_auth_errext, FromStringErrExt);

// Takes the parts over only when it succeeds.
kx_adjhcs* kx_adjhcs_new_errext(const char* name, kx_object* coordsys, kx_object* htmethod,
                                kx_object* array, kx_object* unit, kx_err* err);
inline kx_adjhcs* kx_adjhcs_new(const char* name, kx_object* coordsys, kx_object* htmethod,
                                kx_object* array, kx_object* unit) {
  return kx_adjhcs_new_errext(name, coordsys, htmethod, array, unit, nullptr);
}

inline kx_coordsys* kx_adjhcs_coordsys(const kx_object* adjhcs) {
  return PartOf(adjhcs, &kx_adjhcs::coordsys);
}
inline kx_htmethod* kx_adjhcs_htmethod(const kx_object* adjhcs) {
  return PartOf(adjhcs, &kx_adjhcs::htmethod);
}
inline kx_array* kx_adjhcs_array(const kx_object* adjhcs) {
  return PartOf(adjhcs, &kx_adjhcs::array);
}
inline kx_unit* kx_adjhcs_unit(const kx_object* adjhcs) { return PartOf(adjhcs, &kx_adjhcs::unit); }

}  // namespace tabrinx
