#pragma once

#include "coordsys/database/backend.h"
#include "coordsys/objects/types.h"

namespace tabrinx {

// Makes the object of a record of a single kind, with the record's codes and status. Its parts
// come by their codes from the database `id` (0: from all), and names are translated for the naming
// context, which may be null. The caller owns the object; null when it cannot be made.
kx_object* kx_factory_build_from_record(int id, uint32_t kind, const char* context,
                                        const kx_dbrec* record, kx_err* err);

}  // namespace tabrinx
