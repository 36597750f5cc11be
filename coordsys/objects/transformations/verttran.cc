/*
 * Makes, compares, loads and unloads the transformation that carries heights from one vertical
 * system to another. The kind description lists its parts for the shared object code and assembles
 * them through the same constructor that callers use, so both paths meet the same checks. Method
 * data comes later, on an explicit load, and stays in the object until an unload.
 */
#include "coordsys/objects/transformations/verttran.h"

#include <algorithm>
#include <climits>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct VerttranKind : KindOf<kx_verttran> {
  static constexpr const char* kKeyword = "verttran";
  // Row order is a contract: row i is parts[i] in Assemble and the i-th pointer in ListParts. The
  // 0 marks the horizontal system as optional.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_COORDSYS, KX_ERR_WKT_DUPLICATE_COORDSYS, 0},
      {KX_TYPE_VERTCS, KX_ERR_WKT_DUPLICATE_VERTCS, KX_ERR_WKT_MISSING_VERTCS1},
      {KX_TYPE_VERTCS, KX_ERR_WKT_DUPLICATE_VERTCS, KX_ERR_WKT_MISSING_VERTCS2},
      {KX_TYPE_VTMETHOD, KX_ERR_WKT_DUPLICATE_VTMETHOD, KX_ERR_WKT_MISSING_VTMETHOD},
  };
  static constexpr bool kTakesParameters = true;

  static PartList ListParts(const kx_verttran& t) {
    return {{t.coordsys.get(), t.vertcs1.get(), t.vertcs2.get(), t.vtmethod.get()}, &t.parameters};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_verttran_new_errext(name, parts[0], parts[1], parts[2], parts[3],
                                  parts.parameters.slots(), err);
  }

  // Codes, metadata and load state play no part in equality.
  static bool Equal(const kx_verttran& a, const kx_verttran& b) {
    return SameName(a.name, b.name) &&
           std::ranges::equal(a.parameters, b.parameters, AbsentOrEqual<kx_parameter>) &&
           AbsentOrEqual(a.coordsys.get(), b.coordsys.get()) &&
           kx_vertcs_eq(a.vertcs1.get(), b.vertcs1.get()) &&
           kx_vertcs_eq(a.vertcs2.get(), b.vertcs2.get()) &&
           kx_vtmethod_eq(a.vtmethod.get(), b.vtmethod.get());
  }
};

}  // namespace

constexpr kx_class_entry kVerttranClass = ClassOf<VerttranKind>();

// Every check and the allocation come before the first Adopt, so a failure leaves all parts with
// the caller.
kx_verttran* kx_verttran_new_errext(const char* name, kx_object* coordsys, kx_object* vertcs1,
                                    kx_object* vertcs2, kx_object* vtmethod,
                                    kx_parameter* const* parameters, kx_err* err) {
  const Constructor<kx_verttran> constructor(name, err);
  if (coordsys && !kx_coordsys_is_valid(coordsys)) return constructor.Refuse(KX_ERR_ARG_COORDSYS);
  if (!kx_vertcs_is_valid(vertcs1)) return constructor.Refuse(KX_ERR_ARG_VERTCS1);
  if (!kx_vertcs_is_valid(vertcs2)) return constructor.Refuse(KX_ERR_ARG_VERTCS2);
  if (!parameters) return constructor.Refuse(KX_ERR_ARG_PARAMETERS);
  if (!kx_vtmethod_is_valid(vtmethod)) return constructor.Refuse(KX_ERR_ARG_VTMETHOD);
  const uint32_t accepted = kx_vtmethod_coordsys_type(vtmethod);
  // `accepted` is a mask of kind bits, where 0 accepts any system. An absent system passes even if
  // the method needs one.
  if (coordsys && accepted != 0 && !(coordsys->kind & accepted)) {
    char detail[KX_NAME_MAX];
    kx_snprintf(detail, sizeof detail, "%s should be %s", kx_type_to_name(coordsys->kind),
                kx_type_to_name(accepted));
    return constructor.Error(KX_ERR_ARG_COORDSYS_TYPE, constructor.name(), detail);
  }
  kx_parameter* slots[KX_PARAMETER_SLOTS];
  CopyParameterPointers(parameters, slots);
  if (!kx_vtmethod_valid(slots, constructor.name(), vtmethod->code, err)) return nullptr;
  kx_verttran* verttran = constructor.Allocate();
  if (!verttran) return nullptr;
  Adopt(verttran->coordsys, coordsys);
  Adopt(verttran->vertcs1, vertcs1);
  Adopt(verttran->vertcs2, vertcs2);
  Adopt(verttran->vtmethod, vtmethod);
  verttran->parameters.Adopt(slots);
  return verttran;
}

// Only the first call after creation or an unload does work; a later one with another mode or area
// just repeats the first outcome.
bool kx_verttran_load_ext(kx_object* object, int mode, const kx_extent* area) {
  auto* verttran = ObjectAs<kx_verttran>(object);
  if (!verttran) return false;
  const kx_vtmethod_load_fn load = kx_vtmethod_load_function(verttran->vtmethod.get());
  return verttran->data.LoadOnce(load != nullptr, [&](kx_constants* constants) -> int {
    const double type = kx_parameter_value(verttran->parameters[KX_SLOT_INTERPOLATION_TYPE]);
    // Casting a double outside int's range is undefined. The cast truncates, so 2147483647.5
    // passes as 2147483647, while 2147483648.0 and NaN fail.
    const bool fits = type > INT_MIN - 1.0 && type < INT_MAX + 1.0;
    if (!fits) return KX_LOAD_FAILED;
    return load(constants, DatasetName(verttran->parameters.slots()), static_cast<int>(type), mode,
                area);
  });
}

// Puts the state back to unloaded, so changed parameters take effect at the next load.
void kx_verttran_unload(kx_object* object) {
  if (auto* verttran = ObjectAs<kx_verttran>(object)) verttran->Unload();
}

bool kx_verttran_is_available(const kx_object* verttran) {
  // Looked up by the method's code, so a load function of the method's own is not consulted.
  const kx_available_fn available = kx_vtmethlist_available(kx_verttran_vtmethod(verttran));
  return available ? available(kx_verttran_parameters(verttran)) : kx_verttran_is_valid(verttran);
}

}  // namespace tabrinx
