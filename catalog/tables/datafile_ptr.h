#pragma once

#include <memory>

#include "storage/datafile.h"
#include "system/text/wide_string.h"

namespace tabrinx {

class Catalog;

struct DatafileReleaser {
  void operator()(Datafile* table) const;

  Catalog* catalog = nullptr;
};

// One reference to a table of a catalogue, given back when the pointer lets go of it. That goes by
// the object's address, so the table may be renamed or deleted meanwhile.
using DatafilePtr = std::unique_ptr<Datafile, DatafileReleaser>;

// Catalog::OpenDatafile, with the reference in safe hands. The list of tables is for reading only.
HRESULT OpenDatafile(Catalog* catalog, TextView name, OpenMode mode, DatafilePtr* table);

// For one who takes the write lock next and opens the table under it: keeps the table open, so that
// others need not wait while its first change waits for the disk. Null when somebody here has it
// open anyway, and when it cannot be opened; let the later opening tell why.
DatafilePtr OpenBeforeWriteLock(Catalog* catalog, TextView name);

}  // namespace tabrinx
