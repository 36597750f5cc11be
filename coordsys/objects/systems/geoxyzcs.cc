/*
 * Builds geocentric systems from a geographic system and a linear unit, and compares them.
 * Assemble hands the parts read from text to the constructor that direct callers use, and the new
 * system then owns them.
 */
#include "coordsys/objects/systems/geoxyzcs.h"

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct GeoxyzcsKind : KindOf<kx_geoxyzcs> {
  static constexpr const char* kKeyword = "geoxyzcs";
  // ListParts and Assemble use this same order.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_GEOGCS, KX_ERR_WKT_DUPLICATE_GEOGCS, KX_ERR_WKT_MISSING_GEOGCS},
      {KX_TYPE_LINUNIT, KX_ERR_WKT_DUPLICATE_LINUNIT, KX_ERR_WKT_MISSING_LINUNIT},
  };

  static PartList ListParts(const kx_geoxyzcs& system) {
    return {{system.geogcs.get(), system.linunit.get()}};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_geoxyzcs_new_errext(name, parts[0], parts[1], err);
  }

  // The system's own name gets no leeway for a prefix, but kx_geogcs_eq ignores a leading GCS_ in
  // the inner one.
  static bool Equal(const kx_geoxyzcs& a, const kx_geoxyzcs& b) {
    return SameName(a.name, b.name) && kx_geogcs_eq(a.geogcs.get(), b.geogcs.get()) &&
           kx_linunit_eq(a.linunit.get(), b.linunit.get());
  }
};

}  // namespace

constexpr kx_class_entry kGeoxyzcsClass = ClassOf<GeoxyzcsKind>();

kx_geoxyzcs* kx_geoxyzcs_new_errext(const char* name, kx_object* geogcs, kx_object* linunit,
                                    kx_err* err) {
  const Constructor<kx_geoxyzcs> constructor(name, err);
  // Nothing is adopted until both checks and the allocation have succeeded.
  if (!kx_geogcs_is_valid(geogcs)) return constructor.Refuse(KX_ERR_ARG_GEOGCS);
  if (!kx_linunit_is_valid(linunit)) return constructor.Refuse(KX_ERR_ARG_LINUNIT);
  kx_geoxyzcs* system = constructor.Allocate();
  if (!system) return nullptr;
  Adopt(system->geogcs, geogcs);
  Adopt(system->linunit, linunit);
  return system;
}

}  // namespace tabrinx
