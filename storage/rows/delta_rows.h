#pragma once

#include <algorithm>
#include <set>

#include "storage/query_context.h"
#include "storage/rows/table_files.h"

namespace tabrinx {

// The changes that lie over a table's own rows while it tracks them, as readers need to know them.
// Part of the DeltaTracker.
struct DeltaRows {
  // Sets `files`, which is the table's own, to the files that have the row as it is now.
  // kNoRowAtObjectId for a row of the table that was deleted.
  HRESULT ChooseFiles(int32_t objectId, const TableFiles** files) const {
    if (deleted.contains(objectId)) return kNoRowAtObjectId;
    if (companion == nullptr) return S_OK;
    const HRESULT found = companion->FindRow(objectId);
    if (found == S_OK) *files = companion;
    return FAILED(found) ? found : S_OK;
  }

  // Lowers `next`, the table's own next id above `after` or 0, to that of a new row before it.
  bool MergeNextObjectID(int32_t after, int32_t* next) const {
    int32_t added = 0;
    if (companion != nullptr && !companion->Main().FindNextObjectID(after, &added)) return false;
    if (added != 0) *next = *next == 0 ? added : std::min(*next, added);
    return true;
  }

  // Holds the new and the changed rows, in the table's own layout. Null before the first change.
  const TableFiles* companion = nullptr;
  // Of the table's own rows.
  std::set<int32_t> deleted;
};

}  // namespace tabrinx
