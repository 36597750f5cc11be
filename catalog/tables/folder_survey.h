#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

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

// The tables whose deletion was cut short: they have a "*.deleted" file. Not one that has a row
// file again, as after files were put back from a backup. None when not all names could be listed.
std::set<int32_t> ListDeletedTables(const Path& folder);

// The tables for which there is the row file of a delta companion.
std::vector<int32_t> ListCompanions(const Path& folder);

struct TableFile {
  int32_t tableId;
  std::u16string name;
};

// The files of these tables and of their delta companions, from one listing for all. False when not
// all names could be listed.
bool ListFilesOfTables(const Path& folder, const std::set<int32_t>& tableIds,
                       std::vector<TableFile>* files);

}  // namespace tabrinx
