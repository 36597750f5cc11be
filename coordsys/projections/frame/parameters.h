// The check, parameter-list and equal functions (slots.h) of a projection, from a list of its
// parameters.
#pragma once

#include <initializer_list>

#include "coordsys/projections/codes.h"
#include "coordsys/runtime/errors.h"

namespace tabrinx {

struct ParameterRule {
  int code;
  bool required;  // else its absence draws a warning only
};

constexpr ParameterRule Required(int code) { return {code, true}; }
constexpr ParameterRule Optional(int code) { return {code, false}; }

// For checks with rules of their own.
void ReportMissingParameter(kx_err* err, int severity, const char* context, const char* name);

// Both begin with the false easting and northing, which every projection takes and none requires.
bool CheckParameters(std::initializer_list<ParameterRule> rules, kx_parameter** parameters,
                     const char* context, kx_err* err);
int ListParameters(std::initializer_list<ParameterRule> rules, kx_parameter** parameters);

// The parameters of a projection beside the false origin, in the order in which missing ones are
// reported.
template <ParameterRule... kRules>
struct Parameters {
  static bool Check(kx_parameter** parameters, const char* context, kx_err* err) {
    return CheckParameters({kRules...}, parameters, context, err);
  }
  static int List(kx_parameter** parameters) { return ListParameters({kRules...}, parameters); }

  template <ParameterRule... kMore>
  using And = Parameters<kRules..., kMore...>;
};

// What most maps of the whole world take.
using MeridianParameters = Parameters<Required(KX_PAR_CENTRAL_MERIDIAN)>;

// The parameters of a projection's auxiliary-sphere form, where the type comes last.
template <class Base>
using WithSphereType = typename Base::template And<Required(KX_PAR_AUXILIARY_SPHERE_TYPE)>;

// A kx_equal_fn that compares the false origin and these slots, exactly.
template <int... kSlots>
bool SameValues(const double* a, const double* b) {
  return a[KX_SLOT_FALSE_EASTING] == b[KX_SLOT_FALSE_EASTING] &&
         a[KX_SLOT_FALSE_NORTHING] == b[KX_SLOT_FALSE_NORTHING] &&
         ((a[kSlots] == b[kSlots]) && ...);
}

}  // namespace tabrinx
