/*
 * Ties two geographic systems to a method and its parameters, and manages the grid that such a
 * method may need. Construction lets the method judge the parameters before anything is adopted.
 * Loading and unloading use functions found through the method, while the loaded constants stay in
 * the transformation itself.
 */
#include "coordsys/objects/transformations/geogtran.h"

#include <algorithm>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct GeogtranKind : KindOf<kx_geogtran> {
  static constexpr const char* kKeyword = "geogtran";
  // Two rules of the same type give the two systems separate places, parts[0] and parts[1], each
  // with its own error when missing.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_GEOGCS, KX_ERR_WKT_DUPLICATE_GEOGCS, KX_ERR_WKT_MISSING_GEOGCS1},
      {KX_TYPE_GEOGCS, KX_ERR_WKT_DUPLICATE_GEOGCS, KX_ERR_WKT_MISSING_GEOGCS2},
      {KX_TYPE_METHOD, KX_ERR_WKT_DUPLICATE_METHOD, KX_ERR_WKT_MISSING_METHOD},
  };
  static constexpr bool kTakesParameters = true;

  static PartList ListParts(const kx_geogtran& t) {
    return {{t.geogcs1.get(), t.geogcs2.get(), t.method.get()}, &t.parameters};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_geogtran_new_errext(name, parts[0], parts[1], parts[2], parts.parameters.slots(),
                                  err);
  }

  static bool Equal(const kx_geogtran& a, const kx_geogtran& b) {
    return SameName(a.name, b.name) &&
           std::ranges::equal(a.parameters, b.parameters, AbsentOrEqual<kx_parameter>) &&
           kx_geogcs_eq(a.geogcs1.get(), b.geogcs1.get()) &&
           kx_geogcs_eq(a.geogcs2.get(), b.geogcs2.get()) &&
           kx_method_eq(a.method.get(), b.method.get());
  }
};

}  // namespace

constexpr kx_class_entry kGeogtranClass = ClassOf<GeogtranKind>();

kx_geogtran* kx_geogtran_new_errext(const char* name, kx_object* geogcs1, kx_object* geogcs2,
                                    kx_object* method, kx_parameter* const* parameters,
                                    kx_err* err) {
  const Constructor<kx_geogtran> constructor(name, err);
  if (!kx_geogcs_is_valid(geogcs1)) return constructor.Refuse(KX_ERR_ARG_GEOGCS1);
  if (!kx_geogcs_is_valid(geogcs2)) return constructor.Refuse(KX_ERR_ARG_GEOGCS2);
  if (!kx_method_is_valid(method)) return constructor.Refuse(KX_ERR_ARG_METHOD);
  if (!parameters) return constructor.Refuse(KX_ERR_ARG_PARAMETERS);
  // The check takes an array it may write to, so it gets a copy and the caller's array stays
  // unchanged.
  kx_parameter* slots[KX_PARAMETER_SLOTS];
  CopyParameterPointers(parameters, slots);
  // This follows the test of the method because it reads its code, and precedes the allocation so
  // that a refusal leaves nothing to undo.
  if (!kx_method_valid(slots, constructor.name(), method->code, err)) return nullptr;
  kx_geogtran* geogtran = constructor.Allocate();
  if (!geogtran) return nullptr;
  Adopt(geogtran->geogcs1, geogcs1);
  Adopt(geogtran->geogcs2, geogcs2);
  Adopt(geogtran->method, method);
  // Adopts the array that was checked, not the caller's.
  geogtran->parameters.Adopt(slots);
  return geogtran;
}

bool kx_geogtran_load_ext(kx_object* object, int mode, const kx_extent* area) {
  auto* geogtran = ObjectAs<kx_geogtran>(object);
  if (!geogtran) return false;
  const kx_method_load_fn load = kx_method_load_function(geogtran->method.get());
  // The first argument says whether there is anything to load; a method without a load function
  // counts as loaded.
  return geogtran->data.LoadOnce(load != nullptr, [&](kx_constants* constants) {
    return load(constants, DatasetName(geogtran->parameters.slots()), mode, area);
  });
}

void kx_geogtran_unload(kx_object* object) {
  // The destructor makes the same call, so this is needed only to give up the grid earlier.
  if (auto* geogtran = ObjectAs<kx_geogtran>(object)) geogtran->Unload();
}

bool kx_geogtran_is_available(const kx_object* geogtran) {
  const kx_available_fn available = kx_methlist_available(kx_geogtran_method(geogtran));
  // A method without such a function needs no files, so any valid transformation is available and
  // any other object is not.
  return available ? available(kx_geogtran_parameters(geogtran)) : kx_geogtran_is_valid(geogtran);
}

}  // namespace tabrinx
