// Codes as the files of both formats hold them: a decimal number, or a macro name that one of the
// open databases knows ("KX_GCS_WGS_1984"). Buffers hold KX_NAME_MAX characters.

#pragma once

#include "coordsys/runtime/errors.h"

namespace tabrinx {

// The code, or 0. `kinds` receives the kinds that it may belong to.
int kx_db_ff_code_from_text(uint32_t* kinds, const char* text);
// The same for a code that must be of one of `allowed`: 0 when the text names none, which `quiet`
// leaves unreported, and -1 for a code of another kind.
int kx_db_ff_mname_to_macro(uint32_t allowed, bool quiet, const char* text, kx_err* err);

// 0 with the macro name, or -1 with the number.
int kx_db_ff_code_to_macro(uint32_t kind, int code, char* buffer);
// Returns `buffer`.
char* kx_db_ff_code_text(uint32_t kind, int code, char* buffer, bool macro);

}  // namespace tabrinx
