#pragma once

#include <memory>

#include "system/files/paths.h"

namespace tabrinx {

// Stands for one table, for whoever outlives its Datafile and even its catalogue: two pointers are
// equal if they are of the same table. The row file's path alone cannot tell, since the id of a
// deleted table is given out again.
//
// Nothing of it is stored. So a table that other processes both delete and make again, while this
// one does not have it open, keeps its identity. For any thread.
class TableIdentity;

std::shared_ptr<const TableIdentity> IdentifyTable(const Path& rowFile);

// From now on `rowFile` is that of another table. Needs no memory.
void EndTableIdentity(const Path& rowFile);

}  // namespace tabrinx
