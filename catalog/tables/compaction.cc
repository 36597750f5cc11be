// Catalog: compacting the whole workspace.

#include <algorithm>
#include <set>

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/datafile_ptr.h"
#include "catalog/tables/folder_survey.h"
#include "catalog/tables/system_catalog_writer.h"
#include "platform/guarded.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

HRESULT Catalog::CompactDatabase() {
  // Where nothing may be written, every table would be passed over as if it were in use.
  RETURN_IF_FAILED(m_locks.RequireWritable());
  DeleteDeadLockFiles(m_folder);
  DeleteIdleCompanions();
  {
    // An earlier version may have left them torn after a power cut, and no note of that.
    const ErrorSilencer silencer;
    Guarded([&] { return RepairEachSystemTable(); });
  }

  // The list is not held meanwhile, or nobody could create or delete a table.
  std::vector<ListedTable> tables;
  RETURN_IF_FAILED(ListTables(&tables));
  std::set<std::u16string> done;  // A list from elsewhere may name one table thousands of times.
  for (const auto& [name, entry] : tables) {
    if (entry.id == kSystemCatalogId || entry.format != DatafileFormat::kStandard) continue;
    if (!done.insert(ToLower(name)).second) continue;
    RETURN_IF_FAILED(CompactTable(name));
  }

  // The list is small, and gains too little for a failure to matter.
  const ErrorSilencer silencer;
  SystemCatalogWriter writer(this, m_systemCatalog);
  if (SUCCEEDED(BeginTableChange(writer))) m_systemCatalog->Compact();
  return S_OK;
}

// S_FALSE for a table that is in use, is gone or does not open.
HRESULT Catalog::CompactTable(std::u16string_view name) {
  DatafilePtr table;
  TableLockHolder lock(this, name, LockKind::kWrite);
  {
    const ErrorSilencer silencer;
    if (FAILED(tabrinx::OpenDatafile(this, name, OpenMode::kReadWrite, &table))) return S_FALSE;
    // Most tables have nothing to give back. The write lock would cost each a wait for the disk.
    TableLockHolder readLock(this, name, LockKind::kRead);
    if (FAILED(readLock.Acquire()) || !table->NeedsCompaction()) return S_FALSE;
    readLock.Release();
    if (FAILED(lock.Acquire())) return S_FALSE;
  }
  return table->Compact();
}

void Catalog::DeleteIdleCompanions() {
  for (const int32_t id : ListCompanions(m_folder)) {
    const Path rowFile = TableFilePath(id, /*isDelta=*/true);
    const bool isOpenHere = std::ranges::any_of(m_tables, [&](const auto& cached) {
      return cached.second.datafile != nullptr && cached.second.datafile->GetPath() == rowFile;
    });
    TableMark mark;
    if (isOpenHere || FAILED(mark.Acquire(&m_locks, id, /*isDelta=*/true, ByteLock::kExclusive))) {
      continue;
    }
    DeleteTableFiles(rowFile);
  }
}

}  // namespace tabrinx
