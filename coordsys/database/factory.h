// Objects by their numeric codes, out of the open definition databases.
//
// Every function returns a new object that the caller owns, or null. A code that is in range but
// in no database gives null with a clear error record. A naming context, such as "EPSG", may be
// null. Any thread may call these.

#pragma once

#include "coordsys/objects/objects.h"

namespace tabrinx {

// `kind` may be a union, or 0 for a code that lies in the ranges of one kind only.
kx_object* kx_factory_by_type_errext(uint32_t kind, const char* context, int code, kx_err* err);

// The same without the test of the code's range, in one database or (`id` 0) in all.
kx_object* kx_factory_create_by_type(int id, uint32_t kind, const char* context, int code,
                                     kx_err* err);

inline kx_object* kx_factory_by_type_err(uint32_t kind, int code, kx_err* err) {
  return kx_factory_by_type_errext(kind, nullptr, code, err);
}
inline kx_object* kx_factory_by_type_auth(uint32_t kind, const char* context, int code) {
  return kx_factory_by_type_errext(kind, context, code, nullptr);
}
inline kx_object* kx_factory_by_type(uint32_t kind, int code) {
  return kx_factory_by_type_err(kind, code, nullptr);
}
inline kx_object* kx_factory_object_err(int code, kx_err* err) {
  return kx_factory_by_type_err(KX_TYPE_NONE, code, err);
}
inline kx_object* kx_factory_object(int code) { return kx_factory_object_err(code, nullptr); }

// kx_factory_<kind>(code) and kx_factory_<kind>_err(code, err).
#define KX_FACTORY_OF(kind)                                                              \
  inline kx_##kind* kx_factory_##kind##_err(int code, kx_err* err) {                     \
    return static_cast<kx_##kind*>(kx_factory_by_type_err(kx_##kind::kKind, code, err)); \
  }                                                                                      \
  inline kx_##kind* kx_factory_##kind(int code) { return kx_factory_##kind##_err(code, nullptr); }

KX_FACTORY_OF(geogcs)
KX_FACTORY_OF(projcs)
KX_FACTORY_OF(coordsys)
KX_FACTORY_OF(geoxyzcs)
KX_FACTORY_OF(vertcs)
KX_FACTORY_OF(hvcoordsys)
KX_FACTORY_OF(datum)
KX_FACTORY_OF(vdatum)
KX_FACTORY_OF(hvdatum)
KX_FACTORY_OF(linunit)
KX_FACTORY_OF(angunit)
KX_FACTORY_OF(unit)
KX_FACTORY_OF(areaunit)
KX_FACTORY_OF(timeunit)
KX_FACTORY_OF(primem)
KX_FACTORY_OF(spheroid)
KX_FACTORY_OF(projection)
KX_FACTORY_OF(parameter)
KX_FACTORY_OF(geogtran)
KX_FACTORY_OF(verttran)
KX_FACTORY_OF(method)
KX_FACTORY_OF(vtmethod)
KX_FACTORY_OF(htmethod)

#undef KX_FACTORY_OF

// The square of a linear unit and the reverse. They resolve the unit's code, as kx_unit_code does.
kx_areaunit* kx_factory_areaunit_of_linunit(kx_object* linunit);
kx_linunit* kx_factory_linunit_of_areaunit(kx_object* areaunit);

}  // namespace tabrinx
