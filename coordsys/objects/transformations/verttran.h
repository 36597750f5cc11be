// From the heights of one vertical system to those of another:
//   VERTTRAN["name",GEOGCS[...],VERTCS[...],VERTCS[...],VTMETHOD["GEOID"],PARAMETER[...]]
// The horizontal system, in which the positions are given, may be projected or absent.
#pragma once

#include "coordsys/objects/systems/coordsys.h"
#include "coordsys/objects/systems/vertcs.h"
#include "coordsys/objects/transformations/methods.h"
#include "coordsys/objects/transformations/transformation.h"

namespace tabrinx {

struct kx_verttran : kx_transformation {
  static constexpr uint32_t kKind = KX_TYPE_VERTTRAN;

  kx_verttran() = default;
  kx_verttran(const kx_verttran&) = default;
  ~kx_verttran() { Unload(); }
  void Unload() { data.Unload(kx_vtmethod_unload_function(vtmethod.get())); }

  OwnedObject<kx_coordsys> coordsys;
  OwnedObject<kx_vertcs> vertcs1;
  OwnedObject<kx_vertcs> vertcs2;
  OwnedObject<kx_vtmethod> vtmethod;
};

KX_TRANSFORMATION_FAMILY(verttran);

// `parameters` has KX_PARAMETER_SLOTS entries, among them all that the method needs. Takes the
// parts over only when it succeeds.
kx_verttran* kx_verttran_new_errext(const char* name, kx_object* coordsys, kx_object* vertcs1,
                                    kx_object* vertcs2, kx_object* vtmethod,
                                    kx_parameter* const* parameters, kx_err* err);
inline kx_verttran* kx_verttran_new(const char* name, kx_object* coordsys, kx_object* vertcs1,
                                    kx_object* vertcs2, kx_object* vtmethod,
                                    kx_parameter* const* parameters) {
  return kx_verttran_new_errext(name, coordsys, vertcs1, vertcs2, vtmethod, parameters, nullptr);
}

inline kx_coordsys* kx_verttran_coordsys(const kx_object* verttran) {
  return PartOf(verttran, &kx_verttran::coordsys);
}
inline kx_vertcs* kx_verttran_vertcs1(const kx_object* verttran) {
  return PartOf(verttran, &kx_verttran::vertcs1);
}
inline kx_vertcs* kx_verttran_vertcs2(const kx_object* verttran) {
  return PartOf(verttran, &kx_verttran::vertcs2);
}
inline kx_vtmethod* kx_verttran_vtmethod(const kx_object* verttran) {
  return PartOf(verttran, &kx_verttran::vtmethod);
}
inline bool kx_verttran_needs_coordsys(const kx_object* verttran) {
  return kx_vtmethlist_needs_coordsys(kx_verttran_vtmethod(verttran));
}

// True when the method's grid is loaded or it has none. `area` may be null.
bool kx_verttran_load_ext(kx_object* verttran, int mode, const kx_extent* area);
inline bool kx_verttran_load(kx_object* verttran, int mode) {
  return kx_verttran_load_ext(verttran, mode, nullptr);
}
void kx_verttran_unload(kx_object* verttran);
// Whether the file that a load needs can be found.
bool kx_verttran_is_available(const kx_object* verttran);

}  // namespace tabrinx
