// The backend "builtin": the definitions compiled into the library. It is read-only and has no
// state, so any number of threads may use it.

#pragma once

#include "coordsys/database/backend.h"

namespace tabrinx {

inline constexpr char KX_DRIVER_BUILTIN[] = "builtin";

const kx_database_vector* kx_db_builtin_vector();

// The code of a macro name ("KX_GCS_WGS_1984") with its kind; 0 and kind 0 when it is unknown. A
// decimal number gives itself and leaves `kind`, which may be null, as it is.
int kx_db_builtin_macro_to_code(const char* text, uint32_t* kind);
// The main macro name of a code, or null. The kind may be a union.
const char* kx_db_builtin_code_to_macro(uint32_t kind, int code);

// Fills the metadata record of an object or, for the kind metadata, of an area code. 0 or -1.
int kx_db_builtin_metadata(kx_dbrec* record, uint32_t kind, int code);

}  // namespace tabrinx
