#pragma once

#include <string_view>

#include "platform/hresult.h"
#include "storage/table_catalog.h"
#include "system/files/paths.h"

namespace tabrinx {

// Leaves one error record that says why a lock was refused and, for a schema lock, who holds the
// table. Returns the code for the caller; a result that is no failure passes through unrecorded.
HRESULT ReportLockError(const Path& folder, std::u16string_view table, LockKind kind,
                        HRESULT result);
// For a folder that was removed, moved or replaced under the locks of those who have it open.
HRESULT ReportReplacedFolder();

}  // namespace tabrinx
