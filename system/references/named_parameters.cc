#include "system/references/named_parameters.h"

#include <cmath>

#include "system/result_codes.h"

namespace tabrinx {
namespace {

// Null unless its slot holds a parameter of that name.
const kx_parmlist_entry* RowInUse(kx_parameter* const* slots, const char* name) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_name(name);
  if (!row || !slots || !slots[row->slot]) return nullptr;
  return kx_parmlist_entry_from_name(slots[row->slot]->name) == row ? row : nullptr;
}

}  // namespace

HRESULT GetNamedParameter(kx_parameter* const* slots, const char* name, double* value) {
  if (!value) return E_POINTER;
  const kx_parmlist_entry* row = RowInUse(slots, name);
  return row ? StoreResult(value, slots[row->slot]->value) : kErrNotSupported;
}

HRESULT PrepareParameterChange(kx_parameter* const* slots, const char* name, double value,
                               int* code) {
  const kx_parmlist_entry* row = RowInUse(slots, name);
  if (!row) return kErrNotSupported;
  return std::isfinite(value) ? StoreResult(code, row->code) : E_INVALIDARG;
}

}  // namespace tabrinx
