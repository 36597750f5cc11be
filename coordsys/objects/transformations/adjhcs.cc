/*
 * Joins a horizontal system, a method, an array of coefficients and a unit into one adjusted
 * system. Text and direct callers both end in kx_adjhcs_new_errext(), which tests every part
 * before it allocates and adopts only after that.
 */
#include "coordsys/objects/transformations/adjhcs.h"

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct AdjhcsKind : KindOf<kx_adjhcs> {
  static constexpr const char* kKeyword = "adjhcs";
  // ListParts() and Assemble() rely on this order, with parts[0] to parts[3] being system, method,
  // array and unit.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_COORDSYS, KX_ERR_WKT_DUPLICATE_COORDSYS, KX_ERR_WKT_MISSING_COORDSYS},
      {KX_TYPE_HTMETHOD, KX_ERR_WKT_DUPLICATE_HTMETHOD, KX_ERR_WKT_MISSING_HTMETHOD},
      {KX_TYPE_ARRAY, KX_ERR_WKT_DUPLICATE_ARRAY, KX_ERR_WKT_MISSING_ARRAY},
      {KX_TYPE_UNIT, KX_ERR_WKT_DUPLICATE_UNIT, KX_ERR_WKT_MISSING_UNIT},
  };

  static PartList ListParts(const kx_adjhcs& system) {
    return {{system.coordsys.get(), system.htmethod.get(), system.array.get(), system.unit.get()}};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_adjhcs_new_errext(name, parts[0], parts[1], parts[2], parts[3], err);
  }

  static bool Equal(const kx_adjhcs& a, const kx_adjhcs& b) {
    return SameName(a.name, b.name) && kx_coordsys_eq(a.coordsys.get(), b.coordsys.get()) &&
           kx_htmethod_eq(a.htmethod.get(), b.htmethod.get()) &&
           kx_array_eq(a.array.get(), b.array.get()) && kx_unit_eq(a.unit.get(), b.unit.get());
  }
};

}  // namespace

constexpr kx_class_entry kAdjhcsClass = ClassOf<AdjhcsKind>();

kx_adjhcs* kx_adjhcs_new_errext(const char* name, kx_object* coordsys, kx_object* htmethod,
                                kx_object* array, kx_object* unit, kx_err* err) {
  const Constructor<kx_adjhcs> constructor(name, err);
  if (!kx_coordsys_is_valid(coordsys)) return constructor.Refuse(KX_ERR_ARG_COORDSYS);
  // The array is tested before the method, unlike the order of the arguments, so when both are bad
  // the error names the array.
  if (!kx_array_is_valid(array)) return constructor.Refuse(KX_ERR_ARG_ARRAY);
  if (!kx_htmethod_is_valid(htmethod)) return constructor.Refuse(KX_ERR_ARG_HTMETHOD);
  if (!kx_unit_is_valid(unit)) return constructor.Refuse(KX_ERR_ARG_UNIT);
  kx_adjhcs* system = constructor.Allocate();
  if (!system) return nullptr;
  // Adoption waits until nothing can fail any more; a part adopted earlier would be lost to the
  // caller on a refusal.
  Adopt(system->coordsys, coordsys);
  Adopt(system->htmethod, htmethod);
  Adopt(system->array, array);
  Adopt(system->unit, unit);
  return system;
}

}  // namespace tabrinx
