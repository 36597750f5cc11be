// From one geographic system to another, as a rule on another datum:
//   GEOGTRAN["name",GEOGCS[...],GEOGCS[...],METHOD["NTv2"],PARAMETER["Dataset_france",0.0]]
// The method's forward function leads from the first to the second.
#pragma once

#include "coordsys/objects/systems/geogcs.h"
#include "coordsys/objects/transformations/methods.h"
#include "coordsys/objects/transformations/transformation.h"

namespace tabrinx {

struct kx_geogtran : kx_transformation {
  static constexpr uint32_t kKind = KX_TYPE_GEOGTRAN;

  kx_geogtran() = default;
  kx_geogtran(const kx_geogtran&) = default;
  ~kx_geogtran() { Unload(); }
  void Unload() { data.Unload(kx_method_unload_function(method.get())); }

  OwnedObject<kx_geogcs> geogcs1;
  OwnedObject<kx_geogcs> geogcs2;
  OwnedObject<kx_method> method;
};

KX_TRANSFORMATION_FAMILY(geogtran);

// `parameters` has KX_PARAMETER_SLOTS entries, among them all that the method needs. Takes the
// parts over only when it succeeds.
kx_geogtran* kx_geogtran_new_errext(const char* name, kx_object* geogcs1, kx_object* geogcs2,
                                    kx_object* method, kx_parameter* const* parameters,
                                    kx_err* err);
inline kx_geogtran* kx_geogtran_new(const char* name, kx_object* geogcs1, kx_object* geogcs2,
                                    kx_object* method, kx_parameter* const* parameters) {
  return kx_geogtran_new_errext(name, geogcs1, geogcs2, method, parameters, nullptr);
}

inline kx_geogcs* kx_geogtran_geogcs1(const kx_object* geogtran) {
  return PartOf(geogtran, &kx_geogtran::geogcs1);
}
inline kx_geogcs* kx_geogtran_geogcs2(const kx_object* geogtran) {
  return PartOf(geogtran, &kx_geogtran::geogcs2);
}
inline kx_method* kx_geogtran_method(const kx_object* geogtran) {
  return PartOf(geogtran, &kx_geogtran::method);
}

// True when the method's grid is loaded or it has none. `area` may be null.
bool kx_geogtran_load_ext(kx_object* geogtran, int mode, const kx_extent* area);
inline bool kx_geogtran_load(kx_object* geogtran) {
  return kx_geogtran_load_ext(geogtran, KX_GRID_IN_MEMORY, nullptr);
}
void kx_geogtran_unload(kx_object* geogtran);
// Whether the files that a load needs can be found.
bool kx_geogtran_is_available(const kx_object* geogtran);

}  // namespace tabrinx
