#pragma once

#include <cstdint>

#include "system/files/paths.h"

namespace tabrinx {

// All that a change of the tables has to know of the names in the folder, from one listing. With
// thousands of tables a listing costs more than all else, and as a rule it finds nothing that
// calls for another. The initial values know nothing, as after a listing that failed.
struct FolderSurvey {
  static FolderSurvey Take(const Path& folder);

  bool mayHaveNotes = true;
  bool mayHaveDeletedTables = true;
  // No file, in whatever case, is named after a table with a higher id.
  int32_t highestTableId = INT32_MAX;
};

}  // namespace tabrinx
