// Longitude and latitude on a datum:  GEOGCS["GCS_WGS_1984",DATUM[...],PRIMEM[...],UNIT[...]].
#pragma once

#include "coordsys/objects/datum.h"
#include "coordsys/objects/primem.h"
#include "coordsys/objects/systems/coordsys.h"
#include "coordsys/objects/units.h"

namespace tabrinx {

// Equality ignores a leading "GCS_" of the names.
struct kx_geogcs : kx_coordsys {
  static constexpr uint32_t kKind = KX_TYPE_GEOGCS;

  OwnedObject<kx_datum> datum;
  OwnedObject<kx_primem> primem;
  OwnedObject<kx_angunit> angunit;
};

KX_SYSTEM_FAMILY(geogcs);

// Takes the parts over only when it succeeds.
kx_geogcs* kx_geogcs_new_errext(const char* name, kx_object* datum, kx_object* primem,
                                kx_object* angunit, kx_err* err);
inline kx_geogcs* kx_geogcs_new(const char* name, kx_object* datum, kx_object* primem,
                                kx_object* angunit) {
  return kx_geogcs_new_errext(name, datum, primem, angunit, nullptr);
}

inline kx_datum* kx_geogcs_datum(const kx_object* geogcs) {
  return PartOf(geogcs, &kx_geogcs::datum);
}
inline kx_primem* kx_geogcs_primem(const kx_object* geogcs) {
  return PartOf(geogcs, &kx_geogcs::primem);
}
inline kx_angunit* kx_geogcs_angunit(const kx_object* geogcs) {
  return PartOf(geogcs, &kx_geogcs::angunit);
}

// A copy in (a copy of) another unit, without code and authority. A plain copy when `angunit` is no
// angular unit.
kx_geogcs* kx_geogcs_change_unit(const kx_object* geogcs, const kx_object* angunit);

// Gives the few systems that were once published under another's name their own.
// kx_geogcs_from_string() does so; a system read as part of a larger definition keeps its name.
void kx_geogcs_fix_name(kx_object* geogcs);

}  // namespace tabrinx
