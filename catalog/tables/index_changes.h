#pragma once

#include <functional>

#include "storage/datafile.h"
#include "system/text/wide_string.h"

namespace tabrinx {

class Catalog;

// Runs `change` on the named table under its write lock, which also keeps its fields and indexes as
// they are seen. A failure is recorded with the table's name.
HRESULT ChangeIndexes(Catalog* catalog, TextView name,
                      const std::function<HRESULT(Datafile&)>& change);

// Removes the index of that name, in any case; kErrIndexNotFound. For use in ChangeIndexes.
HRESULT DeleteIndexByName(Datafile& table, TextView indexName);

}  // namespace tabrinx
