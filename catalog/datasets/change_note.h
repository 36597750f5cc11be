// The note that a change of a dataset leaves in the workspace folder while it is under way: an
// empty file whose name says what to settle if the change is cut short.
//
//   <item UUID, in braces>.<table id in decimal, or 0>.pending
#pragma once

#include <cstdint>
#include <vector>

#include "platform/guid.h"
#include "platform/hresult.h"
#include "system/files/paths.h"

namespace tabrinx {

struct ChangeNote {
  static constexpr int32_t kNoTable = 0;

  GUID item = GUID_NULL;
  // Given while a table is renamed, when its item's name may no longer lead to it.
  int32_t tableId = kNoTable;
};

// Returns when the note is on the disk. It may have been there before.
HRESULT WriteNote(const Path& folder, const ChangeNote& note);
void DeleteNote(const Path& folder, const ChangeNote& note);
// Fails when the folder cannot be listed.
HRESULT ListNotes(const Path& folder, std::vector<ChangeNote>* notes);

}  // namespace tabrinx
