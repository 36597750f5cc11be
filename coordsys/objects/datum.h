// Horizontal and vertical datums:  DATUM["D_WGS_1984",SPHEROID[...]]   VDATUM["NAVD_1988"].
// VERT_DATUM is read in place of VDATUM.
#pragma once

#include "coordsys/objects/spheroid.h"

namespace tabrinx {

// A datum of either kind.
struct kx_hvdatum : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_HVDATUM;
};

// Equality ignores a leading "D_" of the names.
struct kx_datum : kx_hvdatum {
  static constexpr uint32_t kKind = KX_TYPE_DATUM;

  OwnedObject<kx_spheroid> spheroid;
};

// A name, never empty, and nothing else.
struct kx_vdatum : kx_hvdatum {
  static constexpr uint32_t kKind = KX_TYPE_VDATUM;
};

KX_FAMILY(hvdatum);
KX_FAMILY(datum);
KX_FAMILY(vdatum);

// Takes the spheroid over only when it succeeds.
kx_datum* kx_datum_new_errext(const char* name, kx_object* spheroid, kx_err* err);
inline kx_datum* kx_datum_new(const char* name, kx_object* spheroid) {
  return kx_datum_new_errext(name, spheroid, nullptr);
}

inline kx_spheroid* kx_datum_spheroid(const kx_object* datum) {
  return PartOf(datum, &kx_datum::spheroid);
}

// Gives a datum that was once published under another's name its own. kx_datum_from_string() does
// so; a datum read as part of a larger definition keeps the name it has there.
void kx_datum_fix_name(kx_object* datum);

kx_vdatum* kx_vdatum_new_errext(const char* name, kx_err* err);
inline kx_vdatum* kx_vdatum_new(const char* name) { return kx_vdatum_new_errext(name, nullptr); }

}  // namespace tabrinx
