/*
 * Builds geographic systems from a datum, a prime meridian and an angular unit, compares them, and
 * derives copies in another unit. Parts read from text arrive in Assemble, which calls the same
 * constructor as direct callers do. The system owns its parts from then on, and kx_geogcs_fix_name
 * relies on all three being there.
 */
#include "coordsys/objects/systems/geogcs.h"

#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

// 200 grads make half a circle, so one grad is about 0.015708 radians.
constexpr double kRadiansPerGrad = kPi / 200;

// Each applies only at the meridian of Greenwich.
constexpr struct {
  const char* name;
  double unitFactor;
  const char* datumName;
  const char* correctName;
} kNameCorrections[] = {
    {"GCS_Hong_Kong_1963", kRadiansPerDegree, "D_Hong_Kong_1963_67", "GCS_Hong_Kong_1963_67"},
    {"GCS_Carthage", kRadiansPerGrad, "D_Carthage", "GCS_Carthage_Grad"},
    {"GCS_Voirol_1875", kRadiansPerGrad, "D_Voirol_1875", "GCS_Voirol_1875_Grad"},
    {"GCS_Voirol_1879", kRadiansPerGrad, "D_Voirol_1879", "GCS_Voirol_1879_Grad"},
};

struct GeogcsKind : KindOf<kx_geogcs> {
  static constexpr const char* kKeyword = "geogcs";
  // The order counts: ListParts returns the parts, and Assemble takes them by index, as datum,
  // prime meridian and unit.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_DATUM, KX_ERR_WKT_DUPLICATE_DATUM, KX_ERR_WKT_MISSING_DATUM},
      {KX_TYPE_PRIMEM, KX_ERR_WKT_DUPLICATE_PRIMEM, KX_ERR_WKT_MISSING_PRIMEM},
      {KX_TYPE_ANGUNIT, KX_ERR_WKT_DUPLICATE_ANGUNIT, KX_ERR_WKT_MISSING_ANGUNIT},
  };
  static constexpr auto Correct = kx_geogcs_fix_name;

  static PartList ListParts(const kx_geogcs& geogcs) {
    return {{geogcs.datum.get(), geogcs.primem.get(), geogcs.angunit.get()}};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_geogcs_new_errext(name, parts[0], parts[1], parts[2], err);
  }

  static bool Equal(const kx_geogcs& a, const kx_geogcs& b) {
    return SameNameWithoutPrefix(a.name, b.name, "GCS_") &&
           kx_datum_eq(a.datum.get(), b.datum.get()) &&
           kx_primem_eq(a.primem.get(), b.primem.get()) &&
           kx_angunit_eq(a.angunit.get(), b.angunit.get());
  }
};

}  // namespace

constexpr kx_class_entry kGeogcsClass = ClassOf<GeogcsKind>();

kx_geogcs* kx_geogcs_new_errext(const char* name, kx_object* datum, kx_object* primem,
                                kx_object* angunit, kx_err* err) {
  const Constructor<kx_geogcs> constructor(name, err);
  // All checks and the allocation come before the first Adopt, so after a failure the caller still
  // owns all three parts.
  if (!kx_datum_is_valid(datum)) return constructor.Refuse(KX_ERR_ARG_DATUM);
  if (!kx_primem_is_valid(primem)) return constructor.Refuse(KX_ERR_ARG_PRIMEM);
  if (!kx_angunit_is_valid(angunit)) return constructor.Refuse(KX_ERR_ARG_ANGUNIT);
  kx_geogcs* geogcs = constructor.Allocate();
  if (!geogcs) return nullptr;
  Adopt(geogcs->datum, datum);
  Adopt(geogcs->primem, primem);
  Adopt(geogcs->angunit, angunit);
  return geogcs;
}

kx_geogcs* kx_geogcs_change_unit(const kx_object* geogcs, const kx_object* angunit) {
  OwnedObject changed(kx_geogcs_clone(geogcs));
  // Returns the plain copy for an unusable unit, or null if the cloning itself gave nothing.
  if (!changed || !kx_angunit_is_valid(angunit)) return changed.release();
  changed->status = KX_STATUS_NEW;
  kx_geogcs_set_codes(changed.get(), -1, 0, 0, "", "");
  changed->authority.reset();
  changed->angunit.reset(kx_angunit_clone(angunit));
  // If the unit could not be copied, the result is null and OwnedObject frees the unfinished
  // system.
  return changed->angunit ? changed.release() : nullptr;
}

// Changes the name alone, and only when name, datum and unit all match one row. GCS_Carthage on
// D_Carthage in grads becomes GCS_Carthage_Grad; the same system in degrees keeps its name.
void kx_geogcs_fix_name(kx_object* object) {
  auto* geogcs = ObjectAs<kx_geogcs>(object);
  if (!geogcs || !kx_double_eq(geogcs->primem->longitude, 0)) return;
  for (const auto& row : kNameCorrections) {
    if (SameName(geogcs->name, row.name) && SameName(geogcs->datum->name, row.datumName) &&
        kx_double_eq(geogcs->angunit->factor, row.unitFactor)) {
      kx_str_copy(geogcs->name, row.correctName);
      return;
    }
  }
}

}  // namespace tabrinx
