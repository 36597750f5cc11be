/*
 * Builds, reads, writes, compares and converts systems of heights or depths. VertcsKind tells the
 * shared class entry which parts a clause has, and text goes through its Read() and Assemble() to
 * the same constructor that callers use. The constructor tests its arguments first, allocates next
 * and adopts last. The later functions work on a finished system, either on its own parameter
 * array or on a changed clone.
 */
#include "coordsys/objects/systems/vertcs.h"

#include <algorithm>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct VertcsKind : KindOf<kx_vertcs> {
  static constexpr const char* kKeyword = "vertcs";
  // The order here is the one by which ListParts() lists the parts and Assemble() indexes them: 0
  // is the datum, 1 the unit. Change all three together.
  static constexpr PartRule kParts[] = {
      {KX_TYPE_HVDATUM, KX_ERR_WKT_DUPLICATE_HVDATUM, KX_ERR_WKT_MISSING_HVDATUM},
      {KX_TYPE_LINUNIT, KX_ERR_WKT_DUPLICATE_LINUNIT, KX_ERR_WKT_MISSING_LINUNIT},
  };
  static constexpr bool kTakesParameters = true;

  static PartList ListParts(const kx_vertcs& vertcs) {
    return {{vertcs.hvdatum.get(), vertcs.linunit.get()}, &vertcs.parameters};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_vertcs_new_errext(name, parts[0], parts.parameters.slots(), parts[1], err);
  }

  static kx_object* Read(WktClause& clause) {
    if (!clause.ReadRest()) return nullptr;
    // These reach the log only, for the constructor clears the record.
    const ParameterArray& parameters = clause.parts().parameters;
    if (!parameters[KX_SLOT_VERTICAL_SHIFT]) clause.Warn(KX_ERR_WKT_MISSING_VERTICAL_SHIFT);
    if (!parameters[KX_SLOT_DIRECTION]) clause.Warn(KX_ERR_WKT_MISSING_DIRECTION);
    return clause.Assemble();
  }

  static bool Equal(const kx_vertcs& a, const kx_vertcs& b) {
    return SameName(a.name, b.name) &&
           std::ranges::equal(a.parameters, b.parameters, AbsentOrEqual<kx_parameter>) &&
           kx_hvdatum_eq(a.hvdatum.get(), b.hvdatum.get()) &&
           kx_linunit_eq(a.linunit.get(), b.linunit.get());
  }
};

}  // namespace

constexpr kx_class_entry kVertcsClass = ClassOf<VertcsKind>();

kx_vertcs* kx_vertcs_new_errext(const char* name, kx_object* hvdatum,
                                kx_parameter* const* parameters, kx_object* linunit, kx_err* err) {
  const Constructor<kx_vertcs> constructor(name, err);
  if (!kx_hvdatum_is_valid(hvdatum)) return constructor.Refuse(KX_ERR_ARG_HVDATUM);
  if (!parameters) return constructor.Refuse(KX_ERR_ARG_PARAMETERS);
  if (!kx_linunit_is_valid(linunit)) return constructor.Refuse(KX_ERR_ARG_LINUNIT);
  kx_vertcs* vertcs = constructor.Allocate();
  // Nothing has been adopted yet, so on this failure the caller still owns all parts. No step
  // below can return null.
  if (!vertcs) return nullptr;
  Adopt(vertcs->hvdatum, hvdatum);
  vertcs->parameters.Adopt(parameters);
  Adopt(vertcs->linunit, linunit);
  return vertcs;
}

int kx_vertcs_hvdatum_type(const kx_object* vertcs) {
  const kx_hvdatum* datum = kx_vertcs_hvdatum(vertcs);
  if (!datum) return KX_HVDATUM_NONE;
  // A datum of any kind but VDATUM counts as horizontal, which is the case of ellipsoidal heights.
  return datum->kind == KX_TYPE_VDATUM ? KX_HVDATUM_VERTICAL : KX_HVDATUM_HORIZONTAL;
}

kx_parameter** kx_vertcs_parameters(const kx_object* object) {
  const auto* vertcs = ObjectAs<kx_vertcs>(object);
  return vertcs ? vertcs->parameters.slots() : nullptr;
}

void kx_vertcs_parameters_copy(const kx_object* vertcs, kx_parameter** out) {
  CopyParameterPointers(kx_vertcs_parameters(vertcs), out);
}

int kx_vertcs_set_parameter_value(kx_object* object, int code, double value) {
  auto* vertcs = ObjectAs<kx_vertcs>(object);
  return vertcs ? SetSystemParameter(*vertcs, vertcs->parameters, code, value) : -1;
}

kx_vertcs* kx_vertcs_change_unit(const kx_object* vertcs, const kx_object* linunit) {
  OwnedObject changed(kx_vertcs_clone(vertcs));
  if (!changed) return nullptr;
  // The ratio comes from the clone's old unit, so it must be found before that unit is replaced
  // below.
  if (const std::optional<double> ratio = RatioOfChange(*changed->linunit, linunit)) {
    ForgetIdentity(*changed);
    // The shift is a length in the system's unit and must follow it: 1 in metres becomes 100 in
    // centimetres. The direction has no unit and stays.
    changed->parameters.Scale(KX_SLOT_VERTICAL_SHIFT, *ratio);
    changed->linunit.reset(kx_linunit_clone(linunit));
  }
  // Cloning the new unit may have failed and left none; the half-changed copy is then dropped with
  // its owner.
  return changed->linunit ? changed.release() : nullptr;
}

}  // namespace tabrinx
