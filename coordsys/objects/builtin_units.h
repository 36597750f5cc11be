// The built-in units and spheroids, and the snapping of numbers read from text to their exact
// values, so that an object read from text equals the built-in one.

#pragma once

#include <cstdint>

#include "coordsys/database/builtin/text.h"

namespace tabrinx {

struct kx_unit_row {
  int32_t code;
  BuiltinText name;
  double factor;  // radians, metres, square metres or seconds per unit
  BuiltinText display;
  BuiltinText plural;
  BuiltinText abbreviation;
  int32_t refcode;  // a linear unit's area unit and the reverse; else 0
};

// The built-in unit of a kind (angular, linear, area or time) with that code, or null. The former
// code of a renumbered unit finds the unit too.
const kx_unit_row* kx_unit_builtin_row(uint32_t kind, int code);

// The factor of the first built-in unit that has about this factor and, unless `name` is null,
// this name; `factor` itself when there is none.
double kx_unit_factor_snap_ang(double factor, const char* name);
double kx_unit_factor_snap_lin(double factor, const char* name);
double kx_unit_factor_snap_time(double factor, const char* name);
double kx_unit_factor_snap_area(double factor, const char* name);

// Snaps to an angular, else a linear unit of that name and tells which it was; KX_TYPE_UNIT and
// `factor` itself when it is neither.
double kx_unit_classify(double factor, const char* name, uint32_t* kind);

// Replaces both values by those of the built-in spheroid of that name when both are close.
void kx_spheroid_snap(const char* name, double* axis, double* flattening);

}  // namespace tabrinx
