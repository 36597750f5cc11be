/*
 * Builds, compares and alters projected systems, and turns their stored parameters into the
 * radians and metres that projection functions take. StoredValues reads the parameters in the
 * system's own units, kx_projcs_parameter_values converts them, and ProjectionInputs adds the
 * spheroid for ComputeConstants and for point conversions. The constants derived from these values
 * sit in a cache that kx_projcs_constants_load fills at first need. Code that changes a parameter
 * must clear the cache afterwards, or later conversions would run on constants of the old value.
 */
#include "coordsys/objects/systems/projcs.h"

#include <algorithm>

#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

using Values = std::array<double, KX_PARAMETER_SLOTS>;

// Slots whose values are angles. Both kx_projcs_parameter_values and kx_projcs_change_units scale
// exactly these, so an angle left out here would keep the wrong unit in both.
constexpr int kAngularSlots[] = {
    KX_SLOT_CENTRAL_MERIDIAN,
    KX_SLOT_STANDARD_PARALLEL_1,
    KX_SLOT_STANDARD_PARALLEL_2,
    KX_SLOT_LATITUDE_OF_ORIGIN,
    KX_SLOT_AZIMUTH,
    KX_SLOT_LONGITUDE_OF_1ST_POINT,
    KX_SLOT_LONGITUDE_OF_2ND_POINT,
    KX_SLOT_LONGITUDE_OF_CENTER,
    KX_SLOT_LATITUDE_OF_CENTER,
    KX_SLOT_XY_PLANE_ROTATION,
};

// The last slot is a length only when it holds the height; it may hold an option instead.
std::span<const int> LinearSlots(const ParameterArray& parameters) {
  // The height comes last so that first(2) drops it. The array is static because the returned span
  // points into it.
  static constexpr int kSlots[] = {KX_SLOT_FALSE_EASTING, KX_SLOT_FALSE_NORTHING, KX_SLOT_HEIGHT};
  const bool hasHeight = kx_parameter_code(parameters[KX_SLOT_HEIGHT]) == KX_PAR_HEIGHT;
  return std::span(kSlots).first(hasHeight ? 3 : 2);
}

// In the system's own units.
Values StoredValues(const ParameterArray& parameters) {
  Values values;
  std::ranges::transform(parameters, values.begin(), [](const kx_parameter* parameter) {
    return parameter ? parameter->value : 0.0;
  });
  if (!parameters[KX_SLOT_SCALE_FACTOR]) values[KX_SLOT_SCALE_FACTOR] = 1.0;
  return values;
}

// Whether the parameter says what its absence would.
bool kx_projcs_parameter_is_default(const kx_parameter& parameter) {
  const int code = parameter.code;
  return (code == KX_PAR_FALSE_EASTING || code == KX_PAR_FALSE_NORTHING ||
          code == KX_PAR_SCALE_FACTOR) &&
         kx_double_eq(parameter.value, kx_parmlist_default_from_code(code));
}

// Two empty slots match. With one empty, the other must hold a default: a false easting of 0
// matches nothing at all, a central meridian of 0 does not. The a == b test comes first because
// with both null the last operand would dereference null.
bool SlotsMatch(const kx_parameter* a, const kx_parameter* b) {
  if (a && b) return kx_parameter_eq(a, b);
  return a == b || kx_projcs_parameter_is_default(a ? *a : *b);
}

// Stores the constants in the cache but leaves the state to kx_projcs_constants_load. A failed
// allocation or a negative result of the projection's function counts as failure.
kx_constants_state ComputeConstants(const kx_projcs& projcs) {
  const kx_constants_fn compute = kx_projection_constants_fn(projcs.projection.get());
  if (!compute) return KX_CONSTANTS_NOT_NEEDED;

  ProjectionInputs inputs(projcs);
  kx_constants* constants = kx_constants_new();
  const bool computed = constants && compute(constants, inputs.spheroid, inputs.values) >= 0;
  // Of several threads that get here together the first keeps its result.
  kx_constants* none = nullptr;
  // A thread that loses the exchange deletes its own constants and still reports LOADED, because
  // the winner's are in the cache.
  if (!computed || !projcs.cache.constants.compare_exchange_strong(none, constants)) {
    kx_constants_del(constants);
  }
  return computed ? KX_CONSTANTS_LOADED : KX_CONSTANTS_FAILED;
}

// Ties the generic object code to projected systems. kParts, the list in ListParts and parts[0] to
// parts[2] in Assemble must keep the same order: geographic system, projection, linear unit.
struct ProjcsKind : KindOf<kx_projcs> {
  static constexpr const char* kKeyword = "projcs";
  static constexpr PartRule kParts[] = {
      {KX_TYPE_GEOGCS, KX_ERR_WKT_DUPLICATE_GEOGCS, KX_ERR_WKT_MISSING_GEOGCS},
      {KX_TYPE_PROJECTION, KX_ERR_WKT_DUPLICATE_PROJECTION, KX_ERR_WKT_MISSING_PROJECTION},
      {KX_TYPE_LINUNIT, KX_ERR_WKT_DUPLICATE_LINUNIT, KX_ERR_WKT_MISSING_LINUNIT},
  };
  static constexpr bool kTakesParameters = true;
  static constexpr auto Correct = kx_projcs_fix_scale_factor;

  static PartList ListParts(const kx_projcs& projcs) {
    return {{projcs.geogcs.get(), projcs.projection.get(), projcs.linunit.get()},
            &projcs.parameters};
  }

  static kx_object* Assemble(const char* name, const ObjectParts& parts, kx_err* err) {
    return kx_projcs_new_errext(name, parts[0], parts[1], parts.parameters.slots(), parts[2], err);
  }

  static bool Equal(const kx_projcs& a, const kx_projcs& b) {
    return SameName(a.name, b.name) && kx_projcs_parameters_eq(&a, &b);
  }
};

}  // namespace

constexpr kx_class_entry kProjcsClass = ClassOf<ProjcsKind>();

kx_projcs* kx_projcs_new_errext(const char* name, kx_object* geogcs, kx_object* projection,
                                kx_parameter* const* parameters, kx_object* linunit, kx_err* err) {
  const Constructor<kx_projcs> constructor(name, err);
  if (!kx_geogcs_is_valid(geogcs)) return constructor.Refuse(KX_ERR_ARG_GEOGCS);
  if (!kx_projection_is_valid(projection)) return constructor.Refuse(KX_ERR_ARG_PROJECTION);
  if (!parameters) return constructor.Refuse(KX_ERR_ARG_PARAMETERS);
  kx_parameter* checked[KX_PARAMETER_SLOTS];
  // The projection's check takes a writable array, so it gets a copy of the pointers; what it
  // leaves there is what the system adopts.
  CopyParameterPointers(parameters, checked);
  if (!kx_projection_valid(checked, constructor.name(), projection->code, err)) return nullptr;
  if (!kx_linunit_is_valid(linunit)) return constructor.Refuse(KX_ERR_ARG_LINUNIT);

  kx_projcs* projcs = constructor.Allocate();
  if (!projcs) return nullptr;
  Adopt(projcs->geogcs, geogcs);
  Adopt(projcs->projection, projection);
  projcs->parameters.Adopt(checked);
  Adopt(projcs->linunit, linunit);
  return projcs;
}

kx_parameter** kx_projcs_parameters(const kx_object* object) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  return projcs ? projcs->parameters.slots() : nullptr;
}

void kx_projcs_parameters_copy(const kx_object* projcs, kx_parameter** out) {
  CopyParameterPointers(kx_projcs_parameters(projcs), out);
}

int kx_projcs_set_parameter_value(kx_object* object, int code, double value) {
  auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs || SetSystemParameter(*projcs, projcs->parameters, code, value) != 0) return -1;
  // Constants computed from the old value no longer fit.
  projcs->cache.Clear();
  return 0;
}

void kx_projcs_parameter_values(const kx_object* object, double* out) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs) {
    std::fill_n(out, KX_PARAMETER_SLOTS, 0.0);
    return;
  }
  const ParameterArray& parameters = projcs->parameters;
  std::ranges::copy(StoredValues(parameters), out);
  // The fixup gets the values still in the system's units, so it has to run before the factors
  // below are applied.
  if (const kx_fixup_fn fixup = kx_projlist_fixup(projcs->projection.get())) {
    fixup(parameters.slots(), out);
  }

  const double angularFactor = projcs->geogcs->angunit->factor;
  for (const int slot : kAngularSlots) out[slot] *= angularFactor;
  for (const int slot : LinearSlots(parameters)) out[slot] *= projcs->linunit->factor;

  // Done after the conversion, so the copied parallel is already in radians: a lone first parallel
  // of 30 degrees gives about 0.5236 in both slots. The pointers decide, not the values, since 0
  // can be a real parallel.
  if (!parameters[KX_SLOT_STANDARD_PARALLEL_2]) {
    out[KX_SLOT_STANDARD_PARALLEL_2] = out[KX_SLOT_STANDARD_PARALLEL_1];
  } else if (!parameters[KX_SLOT_STANDARD_PARALLEL_1]) {
    out[KX_SLOT_STANDARD_PARALLEL_1] = out[KX_SLOT_STANDARD_PARALLEL_2];
  }
}

bool kx_projcs_parameters_eq(const kx_object* objectA, const kx_object* objectB) {
  const auto* a = ObjectAs<kx_projcs>(objectA);
  const auto* b = ObjectAs<kx_projcs>(objectB);
  if (!a || !b || !kx_geogcs_eq(a->geogcs.get(), b->geogcs.get()) ||
      !kx_projection_eq(a->projection.get(), b->projection.get()) ||
      !kx_linunit_eq(a->linunit.get(), b->linunit.get())) {
    return false;
  }
  if (std::ranges::equal(a->parameters, b->parameters, SlotsMatch)) return true;
  // A mismatch of slots is not final: the projection's own equal function may accept different
  // parameters as the same map. Values in stored units are comparable because the units were found
  // equal above.
  const kx_equal_fn equal = kx_projlist_equal(a->projection.get());
  return equal && equal(StoredValues(a->parameters).data(), StoredValues(b->parameters).data());
}

kx_projcs* kx_projcs_change_units(const kx_object* projcs, const kx_object* linunit,
                                  const kx_object* angunit) {
  OwnedObject changed(kx_projcs_clone(projcs));
  if (!changed) return nullptr;
  const std::optional<double> linear = RatioOfChange(*changed->linunit, linunit);
  const std::optional<double> angular = RatioOfChange(*changed->geogcs->angunit, angunit);
  if (linear || angular) ForgetIdentity(*changed);
  if (angular) {
    for (const int slot : kAngularSlots) changed->parameters.Scale(slot, *angular);
    ForgetIdentity(*changed->geogcs);
    changed->geogcs->angunit.reset(kx_angunit_clone(angunit));
  }
  if (linear) {
    // From metres to kilometres a false easting of 500000 becomes 500, so the map stays where it
    // is.
    for (const int slot : LinearSlots(changed->parameters))
      changed->parameters.Scale(slot, *linear);
    changed->linunit.reset(kx_linunit_clone(linunit));
  }
  // A unit whose clone failed is null here; the half-changed system is then dropped and the caller
  // gets null.
  return changed->geogcs->angunit && changed->linunit ? changed.release() : nullptr;
}

void kx_projcs_fix_scale_factor(kx_object* object) {
  auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs || !SameName(projcs->name, "British_National_Grid")) return;
  const Values values = StoredValues(projcs->parameters);
  // The numbers are in stored units, which is why the metre and the degree are tested as well. An
  // absent scale factor reads as 1 and fails the first test, so the parameter written below
  // exists.
  if (kx_double_eq(values[KX_SLOT_SCALE_FACTOR], 0.999601272) &&
      SameName(projcs->geogcs->name, "GCS_OSGB_1936") &&
      SameName(projcs->projection->name, "Transverse_Mercator") &&
      kx_double_eq(projcs->linunit->factor, 1.0) &&
      kx_double_eq(projcs->geogcs->angunit->factor, kRadiansPerDegree) &&
      kx_double_eq(values[KX_SLOT_CENTRAL_MERIDIAN], -2.0) &&
      kx_double_eq(values[KX_SLOT_LATITUDE_OF_ORIGIN], 49.0) &&
      kx_double_eq(values[KX_SLOT_FALSE_EASTING], 400000.0) &&
      kx_double_eq(values[KX_SLOT_FALSE_NORTHING], -100000.0)) {
    projcs->parameters[KX_SLOT_SCALE_FACTOR]->value = 0.9996012717;
    projcs->cache.Clear();
  }
}

bool kx_projcs_constants_load(const kx_object* object) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs) return false;
  kx_constants_state state = projcs->cache.state;
  // Threads that find the state unknown each compute, and none waits. The constants are stored
  // before the state, so a thread that reads LOADED also finds the pointer. A failed exchange puts
  // the other thread's state into `state`.
  if (state == KX_CONSTANTS_UNKNOWN) {
    const kx_constants_state computed = ComputeConstants(*projcs);
    if (projcs->cache.state.compare_exchange_strong(state, computed)) state = computed;
  }
  return state != KX_CONSTANTS_FAILED;
}

void kx_projcs_constants_clear(kx_object* object) {
  if (auto* projcs = ObjectAs<kx_projcs>(object)) projcs->cache.Clear();
}

// The cache keeps ownership and Clear() deletes the constants, so the pointer must not be held
// across a change of parameters.
kx_constants* kx_projcs_constants(const kx_object* object) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  return projcs ? projcs->cache.constants.load() : nullptr;
}

kx_constants_state kx_projcs_constants_state(const kx_object* object) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  return projcs ? projcs->cache.state.load() : KX_CONSTANTS_UNKNOWN;
}

// Reads through the datum and the spheroid without null checks, so the system must be complete.
// The values come out converted; the two factors are kept for the points.
ProjectionInputs::ProjectionInputs(const kx_projcs& projcs)
    : angularFactor(projcs.geogcs->angunit->factor), linearFactor(projcs.linunit->factor) {
  const kx_spheroid* figure = projcs.geogcs->datum->spheroid.get();
  spheroid[0] = figure->axis;
  spheroid[1] = kx_spheroid_e2(figure);
  kx_projcs_parameter_values(&projcs, values);
}

}  // namespace tabrinx
