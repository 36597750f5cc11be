/*
 * Fills the parameter slots of a method with defaults and later checks that none is empty, both by
 * walking a list of parameter codes and looking up the slot of each.
 */
#include "coordsys/transformations/slots.h"

#include "coordsys/objects/parameter.h"
#include "coordsys/runtime/errors.h"

namespace tabrinx {

int ListMethodParameters(std::span<const int> codes, kx_parameter** parameters) {
  int count = 0;
  for (const int code : codes) {
    kx_parameter* parameter = kx_parmlist_parameter_from_code(code, nullptr);
    // Stored even when null, so a parameter that could not be made leaves its slot empty and
    // uncounted.
    parameters[kx_parmlist_slot_from_code(code)] = parameter;
    if (parameter) ++count;
  }
  return count;
}

bool CheckMethodParameters(std::span<const int> codes, kx_parameter** parameters,
                           const char* context, kx_err* err) {
  bool complete = true;
  for (const int code : codes) {
    const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
    if (parameters[row->slot]) continue;
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, KX_ERR_ARG_MISSING_PARAMETER,
                    context, row->name);
    complete = false;
  }
  return complete;
}

}  // namespace tabrinx
