// A horizontal and a vertical system together:  HVCOORDSYS["name",PROJCS[...],VERTCS[...]].
// COMPD_CS is read in place of HVCOORDSYS. A compound with no name or other identity of its own has
// the bare form  PROJCS[...],VERTCS[...].  So kx_hvcoordsys_from_string() reads whatever text holds
// a horizontal system, a vertical one or both.
#pragma once

#include "coordsys/objects/systems/coordsys.h"
#include "coordsys/objects/systems/vertcs.h"

namespace tabrinx {

// Has at least one of its parts. Equality ignores the compounds' own names.
struct kx_hvcoordsys : kx_system {
  static constexpr uint32_t kKind = KX_TYPE_HVCOORDSYS;

  OwnedObject<kx_coordsys> coordsys;
  OwnedObject<kx_vertcs> vertcs;
};

KX_SYSTEM_FAMILY(hvcoordsys);

// One part may be null. Takes the parts over only when it succeeds.
kx_hvcoordsys* kx_hvcoordsys_new_extended_errext(const char* name, kx_object* coordsys,
                                                 kx_object* vertcs, kx_err* err);
inline kx_hvcoordsys* kx_hvcoordsys_new_extended(const char* name, kx_object* coordsys,
                                                 kx_object* vertcs) {
  return kx_hvcoordsys_new_extended_errext(name, coordsys, vertcs, nullptr);
}
inline kx_hvcoordsys* kx_hvcoordsys_new_err(kx_object* coordsys, kx_object* vertcs, kx_err* err) {
  return kx_hvcoordsys_new_extended_errext("", coordsys, vertcs, err);
}
inline kx_hvcoordsys* kx_hvcoordsys_new(kx_object* coordsys, kx_object* vertcs) {
  return kx_hvcoordsys_new_err(coordsys, vertcs, nullptr);
}

inline kx_coordsys* kx_hvcoordsys_coordsys(const kx_object* hvcoordsys) {
  return PartOf(hvcoordsys, &kx_hvcoordsys::coordsys);
}
inline kx_vertcs* kx_hvcoordsys_vertcs(const kx_object* hvcoordsys) {
  return PartOf(hvcoordsys, &kx_hvcoordsys::vertcs);
}

}  // namespace tabrinx
