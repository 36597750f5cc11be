/*
 * Defines the table rows and constructors of horizontal and vertical datums. A horizontal datum
 * owns a spheroid, which its constructor checks and then takes over; a vertical one consists of
 * its name alone. Reading from text reaches the same constructors through Assemble().
 */
#include "coordsys/objects/datum.h"

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct DatumKind : KindOf<kx_datum> {
  static constexpr const char* kKeyword = "datum";
  static constexpr PartRule kParts[] = {
      {KX_TYPE_SPHEROID, KX_ERR_WKT_DUPLICATE_SPHEROID, KX_ERR_WKT_MISSING_SPHEROID},
  };
  static constexpr auto Correct = kx_datum_fix_name;

  static PartList ListParts(const kx_datum& datum) { return {{datum.spheroid.get()}}; }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    // `parts` follows the order of kParts, so place 0 is the spheroid.
    return kx_datum_new_errext(name, parts[0], err);
  }

  static bool Equal(const kx_datum& a, const kx_datum& b) {
    // "D_WGS_1984" and "WGS_1984" are equal as long as their spheroids are.
    return SameNameWithoutPrefix(a.name, b.name, "D_") &&
           kx_spheroid_eq(a.spheroid.get(), b.spheroid.get());
  }
};

struct VdatumKind : KindOf<kx_vdatum> {
  static constexpr const char* kKeyword = "vdatum";
  static constexpr const char* kOtherKeyword = "VERT_DATUM";

  static kx_object* Assemble(const char* name, const ObjectParts&, kx_err* err) {
    return kx_vdatum_new_errext(name, err);
  }

  static bool Equal(const kx_vdatum& a, const kx_vdatum& b) { return SameName(a.name, b.name); }
};

}  // namespace

// The extern declaration in the class table's header is what makes this row visible to other
// files; a constexpr variable is otherwise local to its own.
constexpr kx_class_entry kDatumClass = ClassOf<DatumKind>();
constexpr kx_class_entry kVdatumClass = ClassOf<VdatumKind>();

kx_datum* kx_datum_new_errext(const char* name, kx_object* spheroid, kx_err* err) {
  const Constructor<kx_datum> constructor(name, err);
  if (!kx_spheroid_is_valid(spheroid)) return constructor.Refuse(KX_ERR_ARG_SPHEROID);
  kx_datum* datum = constructor.Allocate();
  // Adoption comes last, when nothing can fail any more. After a refusal or a failed allocation
  // the spheroid still belongs to the caller.
  if (datum) Adopt(datum->spheroid, spheroid);
  return datum;
}

void kx_datum_fix_name(kx_object* datum) {
  const kx_spheroid* spheroid = kx_datum_spheroid(datum);
  // The name alone does not tell the two datums apart, so the spheroid's name, axis and flattening
  // must all fit as well. A datum of that name on another spheroid keeps it.
  if (spheroid && SameName(datum->name, "D_Hong_Kong_1963") &&
      SameName(spheroid->name, "International_1924") && kx_double_eq(spheroid->axis, 6378388.0) &&
      kx_double_eq(spheroid->flattening, 1 / 297.0)) {
    kx_str_copy(datum->name, "D_Hong_Kong_1963_67");
  }
}

kx_vdatum* kx_vdatum_new_errext(const char* name, kx_err* err) {
  const Constructor<kx_vdatum> constructor(name, err);
  if (kx_str_is_empty(name)) return constructor.Refuse(KX_ERR_ARG_VDATUM_NAME);
  return constructor.Allocate();
}

}  // namespace tabrinx
