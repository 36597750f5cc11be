// Catalog: creating, opening, closing and deleting the workspace.

#include "catalog/tables/catalog.h"

#include "catalog/locks/marker_file.h"
#include "catalog/system_names.h"
#include "catalog/tables/configuration_keywords.h"
#include "catalog/tables/spatial_reference_rows.h"
#include "catalog/tables/system_catalog_writer.h"
#include "platform/guarded.h"
#include "system/objects/error_manager.h"
#include "system/result_codes.h"

namespace tabrinx {

Catalog::Catalog(const Path& folder)
    : m_folder(folder), m_locks(folder), m_note(folder / kMarkerFileName) {}

Catalog::~Catalog() { Close(); }

HRESULT Catalog::Create(Release release) {
  const bool hadFolder = m_folder.IsDirectory();
  MarkerClaim marker(m_folder);
  RETURN_IF_FAILED(marker.ClaimForCreation());
  const HRESULT result = Guarded([&] {
    RETURN_IF_FAILED(marker.MarkIncomplete());
    // Nothing counts before the workspace is marked as complete, so each file is waited for once.
    {
      const SyncDeferral deferral(&m_unsynced);
      RETURN_IF_FAILED(CreateWorkspaceFiles(release));
    }
    if (!m_unsynced.Sync()) return kErrFileIo;
    // For the name of the workspace itself. The folder around it need not be open to reading.
    File::SyncFolder(m_folder / u"..");
    return marker.MarkComplete();
  });
  if (SUCCEEDED(result)) return S_OK;

  Close();
  marker.MarkIncomplete();
  marker.DeleteWorkspaceFiles();
  marker.DeleteMarker(/*andFolder=*/!hadFolder);
  return result;
}

HRESULT Catalog::CreateWorkspaceFiles(Release release) {
  m_version = kCurrentCatalogVersion;
  RETURN_IF_FAILED(m_locks.SetLock(kWorkspaceLockName, LockKind::kSharedSchema));
  RETURN_IF_FAILED(m_timestamps.Create(m_folder));
  RETURN_IF_FAILED(CreateSystemTables(release));
  m_counters = BuildCounterMap(IsReleaseAtLeast(release, kItemTablesRelease));
  RETURN_IF_FAILED(FillSystemTables(release));
  // From here on it is open for writing only while it is being changed.
  m_systemCatalog->Close();
  return m_systemCatalog->Open(OpenMode::kReadOnly);
}

HRESULT Catalog::Open() {
  if (m_systemCatalog != nullptr) return S_OK;
  const HRESULT result = OpenWorkspaceFiles();
  if (FAILED(result)) Close();
  return result;
}

HRESULT Catalog::OpenWorkspaceFiles() {
  RETURN_IF_FAILED(WaitForMarker(m_folder));
  const HRESULT locked = m_locks.SetLock(kWorkspaceLockName, LockKind::kSharedSchema);
  RETURN_IF_FAILED(locked);
  // Under the lock, or a deletion could begin after the marker has been read.
  RETURN_IF_FAILED(ReadCatalogVersion(m_folder, &m_version));
  const bool isWritable = locked == S_OK;
  if (isWritable) DeleteDeadLockFiles(m_folder);
  m_timestamps.Open(m_folder);
  m_isBeyondRepair = false;
  HRESULT noteResult = S_OK;
  m_mayBeTorn = UnsyncedNote::FindPowerCut(m_folder / kMarkerFileName, &noteResult).has_value();
  // Old indexes would hide tables.
  RETURN_IF_FAILED(noteResult);

  TableLockHolder lock(this, kSystemCatalogTable, LockKind::kRead);
  RETURN_IF_FAILED(lock.Acquire());
  MarkedTable table;
  RETURN_IF_FAILED(MakeMarkedTable(kSystemCatalogTable, {.id = kSystemCatalogId}, &table));
  const auto readListOfTables = [&] {
    RETURN_IF_FAILED(table.datafile->Open(OpenMode::kReadOnly));
    if (table.datafile->GetSchema().fieldCount <= kFileFormatColumn) return E_FAIL;
    m_systemCatalog = CacheTable(kSystemCatalogTable, std::move(table));
    return ChooseCounterMap();
  };
  // The record tells the user which files to restore.
  if (const HRESULT result = readListOfTables(); FAILED(result))
    return ReportError(result, kSystemCatalogTable);
  lock.Release();
  // No opening fails for these: the next change of the tables tries again.
  const ErrorSilencer silencer;
  if (isWritable) {
    RepairSystemTables();
    SweepDeletedTables();
  }
  return S_OK;
}

// Of two tables that mark the layouts, the younger can only be a user's.
HRESULT Catalog::ChooseCounterMap() {
  TableEntry items;
  TableEntry release;
  RETURN_IF_FAILED(LookUpTable(kItemsTable, &items));
  RETURN_IF_FAILED(LookUpTable(kReleaseTable, &release));
  if (items.id > 0 || release.id > 0) {
    m_counters = BuildCounterMap(release.id < 0 || (items.id > 0 && items.id < release.id));
  }
  return S_OK;
}

HRESULT Catalog::Close() {
  // Tables take locks while they finish their work, so all are closed before any is destroyed.
  HRESULT result = S_OK;
  for (const auto& [name, entry] : m_tables) {
    if (entry.datafile) result = FirstFailure(result, FinishTable(*entry.datafile));
  }
  m_systemCatalog = nullptr;
  m_tables.clear();
  result = FirstFailure(result, Guarded([&] { return LeaveNotes(); }));
  m_counters.clear();
  m_timestamps.Close();
  m_locks.Close();
  return result;
}

HRESULT Catalog::DeleteWorkspace() {
  if (m_systemCatalog == nullptr) return kErrNoSchemaLock;
  LockHolder soleUser(&m_locks, kWorkspaceLockName, LockKind::kExclusiveSchema);
  RETURN_IF_FAILED(soleUser.Acquire());
  MarkerClaim marker(m_folder);
  RETURN_IF_FAILED(marker.Claim());
  // Since the workspace was opened, another can have come in its place.
  if (!m_locks.HoldsMarker(marker.GetMarker())) return kErrSchemaLockConflict;
  if (const HRESULT marked = Guarded([&] { return marker.MarkIncomplete(); }); FAILED(marked)) {
    // Or the next creator would clear away a workspace that has not been deleted.
    marker.MarkComplete(m_version);
    return marked;
  }
  // It is gone by now, whatever becomes of its files. The next claimant removes what is left.
  const HRESULT cleared = Guarded([&] {
    Close();
    marker.DeleteWorkspaceFiles();
    return marker.DeleteMarker(/*andFolder=*/true) ? S_OK : S_FALSE;
  });
  return cleared == S_OK ? S_OK : S_FALSE;
}

HRESULT Catalog::DeleteIncompleteWorkspace(const Path& folder) {
  MarkerClaim marker(folder);
  RETURN_IF_FAILED(marker.Claim());
  if (!marker.IsIncomplete()) return kErrFileExists;
  marker.DeleteWorkspaceFiles();
  return marker.DeleteMarker(/*andFolder=*/true) ? S_OK : S_FALSE;
}

bool Catalog::GetWorkspaceGuid(GUID* guid) const {
  *guid = GUID_NULL;
  return false;
}

HRESULT Catalog::ResolveStorageParameters(std::u16string_view keyword,
                                          StorageParameters* parameters) {
  return tabrinx::ResolveStorageParameters(this, keyword, parameters);
}

HRESULT Catalog::RegisterSpatialReference(ISpatialReference* spatialReference) {
  int32_t rowId = 0;
  return FindOrAddSpatialReference(this, spatialReference, &rowId);
}

}  // namespace tabrinx
