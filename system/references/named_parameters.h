// The parameters of a projected or vertical definition by their names. Several names share a slot,
// and only the one that the definition uses answers.
#pragma once

#include "coordsys/objects/parameter.h"
#include "platform/hresult.h"

namespace tabrinx {

// `slots` is the definition's parameter array. kErrNotSupported when it has no such parameter.
HRESULT GetNamedParameter(kx_parameter* const* slots, const char* name, double* value);

// The code by which that parameter is set to `value`. Also refuses, with E_INVALIDARG, a value that
// is not finite: its text would read back as 0.
HRESULT PrepareParameterChange(kx_parameter* const* slots, const char* name, double value,
                               int* code);

}  // namespace tabrinx
