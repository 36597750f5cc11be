// Earth-centred X, Y and Z:  GEOXYZCS["name",GEOGCS[...],UNIT[...]].
#pragma once

#include "coordsys/objects/systems/geogcs.h"

namespace tabrinx {

struct kx_geoxyzcs : kx_system {
  static constexpr uint32_t kKind = KX_TYPE_GEOXYZCS;

  OwnedObject<kx_geogcs> geogcs;  // supplies datum and prime meridian
  OwnedObject<kx_linunit> linunit;
};

KX_SYSTEM_FAMILY(geoxyzcs);

// Takes the parts over only when it succeeds.
kx_geoxyzcs* kx_geoxyzcs_new_errext(const char* name, kx_object* geogcs, kx_object* linunit,
                                    kx_err* err);
inline kx_geoxyzcs* kx_geoxyzcs_new(const char* name, kx_object* geogcs, kx_object* linunit) {
  return kx_geoxyzcs_new_errext(name, geogcs, linunit, nullptr);
}

inline kx_geogcs* kx_geoxyzcs_geogcs(const kx_object* geoxyzcs) {
  return PartOf(geoxyzcs, &kx_geoxyzcs::geogcs);
}
inline kx_linunit* kx_geoxyzcs_linunit(const kx_object* geoxyzcs) {
  return PartOf(geoxyzcs, &kx_geoxyzcs::linunit);
}

}  // namespace tabrinx
