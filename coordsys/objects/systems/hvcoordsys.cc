/*
 * Joins a horizontal and a vertical system into a compound that may lack one of them but not both.
 * That rule is applied twice: by Read for text and by the constructor for direct callers.
 */
#include "coordsys/objects/systems/hvcoordsys.h"

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct HvcoordsysKind : KindOf<kx_hvcoordsys> {
  static constexpr const char* kKeyword = "hvcoordsys";
  static constexpr const char* kOtherKeyword = "COMPD_CS";
  // The 0 stands where the other part kinds give an error for a missing part, as either one may be
  // absent; Read tests for the lack of both.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_COORDSYS, KX_ERR_WKT_DUPLICATE_COORDSYS, 0},
      {KX_TYPE_VERTCS, KX_ERR_WKT_DUPLICATE_VERTCS, 0},
  };

  static PartList ListParts(const kx_hvcoordsys& compound) {
    return {{compound.coordsys.get(), compound.vertcs.get()}};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_hvcoordsys_new_extended_errext(name, parts[0], parts[1], err);
  }

  static kx_object* Read(WktClause& clause) {
    if (!clause.ReadRest()) return nullptr;
    const bool hasPart = clause.parts()[0] || clause.parts()[1];
    return hasPart ? clause.Assemble() : clause.Refuse(KX_ERR_WKT_MISSING_COORDSYS_AND_VERTCS);
  }

  // The parts go through AbsentOrEqual because either pointer may be null.
  static bool Equal(const kx_hvcoordsys& a, const kx_hvcoordsys& b) {
    return AbsentOrEqual(a.coordsys.get(), b.coordsys.get()) &&
           AbsentOrEqual(a.vertcs.get(), b.vertcs.get());
  }
};

}  // namespace

constexpr kx_class_entry kHvcoordsysClass = ClassOf<HvcoordsysKind>();

kx_hvcoordsys* kx_hvcoordsys_new_extended_errext(const char* name, kx_object* coordsys,
                                                 kx_object* vertcs, kx_err* err) {
  const Constructor<kx_hvcoordsys> constructor(name, err, "new_extended_errext");
  // Neither part, a wrong first part and a wrong second part share one error. The caller keeps
  // both parts in each case.
  if ((!coordsys && !vertcs) || (coordsys && !kx_coordsys_is_valid(coordsys)) ||
      (vertcs && !kx_vertcs_is_valid(vertcs))) {
    return constructor.Refuse(KX_ERR_ARG_COORDSYS_AND_VERTCS);
  }
  kx_hvcoordsys* compound = constructor.Allocate();
  if (!compound) return nullptr;
  Adopt(compound->coordsys, coordsys);
  Adopt(compound->vertcs, vertcs);
  return compound;
}

}  // namespace tabrinx
