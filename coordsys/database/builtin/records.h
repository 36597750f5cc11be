// Turns rows of the built-in tables into database records, for the built-in backend.
//
// Each function fills a zeroed record and returns 0, or returns -1 when its row is null.

#pragma once

#include "coordsys/database/backend.h"
#include "coordsys/database/builtin/tables.h"

namespace tabrinx {

int FillObject(kx_dbrec* record, const BuiltinKind& tables, const BuiltinRow* row);
int FillChange(kx_dbrec* record, const BuiltinChange* row);
int FillStatus(kx_dbrec* record, const BuiltinStatus* row);
int FillSynonym(kx_dbrec* record, const kx_synonym_entry* row);
int FillMetadata(kx_dbrec* record, uint32_t kind, const BuiltinUsage* row);
int FillAreaInfo(kx_dbrec* record, const BuiltinFolder* row);
int FillDescription(kx_dbrec* record, uint32_t kind, const BuiltinRow* row);
int FillMacro(kx_dbrec* record, uint32_t kind, int code, const char* macro);

// Names the authority that owns the code, when there is one.
void FillAuthority(kx_dbrec* record, const BuiltinKind& tables, int code);

}  // namespace tabrinx
