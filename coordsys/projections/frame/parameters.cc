/*
 * Walks a projection's parameter rules, either to check a filled slot table or to fill one with
 * new parameters. Both go through the same visitor, so they cover the same parameters in the same
 * order.
 */
#include "coordsys/projections/frame/parameters.h"

namespace tabrinx {
namespace {

template <class Visit>
void ForEachRule(std::initializer_list<ParameterRule> rules, Visit visit) {
  visit(Optional(KX_PAR_FALSE_EASTING));
  visit(Optional(KX_PAR_FALSE_NORTHING));
  for (const ParameterRule rule : rules) visit(rule);
}

}  // namespace

void ReportMissingParameter(kx_err* err, int severity, const char* context, const char* name) {
  kx_err_set_arg(err, severity, KX_CATEGORY_ARGUMENT, KX_ERR_ARG_MISSING_PARAMETER, context, 's',
                 name);
}

bool CheckParameters(std::initializer_list<ParameterRule> rules, kx_parameter** parameters,
                     const char* context, kx_err* err) {
  // The walk goes on past a gap, so one call reports all missing parameters. Absent optional ones
  // leave the result true.
  bool complete = true;
  ForEachRule(rules, [&](ParameterRule rule) {
    const kx_parmlist_entry* row = kx_parmlist_entry_from_code(rule.code);
    if (parameters[row->slot]) return;
    ReportMissingParameter(err, rule.required ? KX_SEVERITY_ERROR : KX_SEVERITY_WARNING, context,
                           row->name);
    if (rule.required) complete = false;
  });
  return complete;
}

int ListParameters(std::initializer_list<ParameterRule> rules, kx_parameter** parameters) {
  int count = 0;
  ForEachRule(rules, [&](ParameterRule rule) {
    // A parameter that could not be made leaves null in its slot and is not counted, so the result
    // can fall short of the number of rules plus two.
    kx_parameter* parameter = kx_parmlist_parameter_from_code(rule.code, nullptr);
    parameters[kx_parmlist_slot_from_code(rule.code)] = parameter;
    if (parameter) ++count;
  });
  return count;
}

}  // namespace tabrinx
