/*
 * Looks up built-in units and spheroids and replaces nearly equal numbers by the exact table
 * values. The four snapping functions differ only in the kind of unit they search, and share one
 * search by factor and optional name. A number without a match comes back unchanged, so callers
 * need no separate test for failure.
 */
#include "coordsys/objects/builtin_units.h"

#include "coordsys/database/builtin/tables.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

// Texts in the field give spheroids with far fewer digits than units.
constexpr double kAxisTolerance = 0x1p-29;
constexpr double kFlatteningTolerance = 0x1p-28;

// The first match in table order wins. A null name accepts any unit with the factor, while an
// empty one is still compared.
const kx_unit_row* FindUnit(uint32_t kind, double factor, const char* name) {
  for (const kx_unit_row& unit : BuiltinTablesOf(kind).units) {
    if (kx_double_eq(unit.factor, factor) && (!name || kx_name_compare(unit.name, name) == 0)) {
      return &unit;
    }
  }
  return nullptr;
}

double SnapFactor(uint32_t kind, double factor, const char* name) {
  const kx_unit_row* unit = FindUnit(kind, factor, name);
  return unit != nullptr ? unit->factor : factor;
}

}  // namespace

const kx_unit_row* kx_unit_builtin_row(uint32_t kind, int code) {
  const BuiltinKind& tables = BuiltinTablesOf(kind);
  // A former code is translated first; a code without an entry among the changes is looked up as
  // it is.
  const BuiltinChange* change = FindCode(tables.codeChanges, code);
  return FindCode(tables.units, change != nullptr ? change->newCode : code);
}

double kx_unit_factor_snap_ang(double factor, const char* name) {
  return SnapFactor(KX_TYPE_ANGUNIT, factor, name);
}

double kx_unit_factor_snap_lin(double factor, const char* name) {
  return SnapFactor(KX_TYPE_LINUNIT, factor, name);
}

double kx_unit_factor_snap_time(double factor, const char* name) {
  return SnapFactor(KX_TYPE_TIMEUNIT, factor, name);
}

double kx_unit_factor_snap_area(double factor, const char* name) {
  return SnapFactor(KX_TYPE_AREAUNIT, factor, name);
}

double kx_unit_classify(double factor, const char* name, uint32_t* kind) {
  for (const uint32_t candidate : {KX_TYPE_ANGUNIT, KX_TYPE_LINUNIT}) {
    // A null name becomes an empty one so that the name is still compared. By factor alone, 1
    // would fit both radian and metre, and the angular unit, tried first, would win.
    if (const kx_unit_row* unit = FindUnit(candidate, factor, name != nullptr ? name : "")) {
      *kind = candidate;
      return unit->factor;
    }
  }
  *kind = KX_TYPE_UNIT;
  return factor;
}

void kx_spheroid_snap(const char* name, double* axis, double* flattening) {
  const BuiltinRow* row = BuiltinTablesOf(KX_TYPE_SPHEROID).FindName(name);
  if (row == nullptr) return;
  const double exactAxis = row->numbers()[0].value;
  const double exactFlattening = row->numbers()[1].value;
  // Both values are replaced or neither, so an axis from the table is never paired with a
  // flattening from the text.
  if (kx_double_eq(*axis, exactAxis, kAxisTolerance) &&
      kx_double_eq(*flattening, exactFlattening, kFlatteningTolerance)) {
    *axis = exactAxis;
    *flattening = exactFlattening;
  }
}

}  // namespace tabrinx
