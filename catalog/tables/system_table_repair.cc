// Catalog: what a power cut can do to the system tables, and the provision for it.
//
// Their rows are on the disk when a write lock is given back. Their counts and indexes are waited
// for only once, when the catalogue is closed. Until then the note "kvt.unsynced" stands. Whoever
// finds it after a power cut makes counts and indexes anew from the rows.

#include <set>

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/datafile_ptr.h"
#include "catalog/tables/system_catalog_writer.h"
#include "catalog/tables/system_tables.h"
#include "platform/guarded.h"
#include "storage/records/table_subfile.h"
#include "system/files/directory_cursor.h"
#include "system/objects/error_manager.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// Of the others none has an index that could hide rows, and no change of a dataset needs them.
bool HasIndexes(std::u16string_view name) {
  return EqualsNoCase(name, kItemsTable) || EqualsNoCase(name, kItemTypesTable) ||
         EqualsNoCase(name, kItemRelationshipsTable) ||
         EqualsNoCase(name, kItemRelationshipTypesTable);
}

// Whether a page of the file cannot be read, and not only the file be opened just now.
bool HasUnreadablePage(const Path& rowFile) {
  TableSubfile rows(rowFile);
  rows.SetMayBeTorn(true);  // So it reads every record, as the repair does.
  return !rows.Open(eReadOnly) && rows.GetLastError() == kFileReadFailed;
}

}  // namespace

// Due under the write lock of any of them, before the first change.
HRESULT Catalog::BeginSystemChange() {
  // The old note stands until all of them are repaired.
  if (m_isRepairing || m_isBeyondRepair) return S_OK;
  HRESULT repaired = RepairSystemTables();
  // Where there is no room for the note, deleting tables may be what makes room; see
  // EndSystemChange.
  if (repaired == S_OK && m_note.Join({}) == UnsyncedNote::Answer::kPowerCut) {
    // Since this catalogue was opened, somebody has begun to write on another computer, or where no
    // boot id can be read.
    m_mayBeTorn = true;
    repaired = RepairSystemTables();
  }
  // Until the next opening there is no other attempt. Locks nest, and it could meet a change that
  // is half made.
  m_isBeyondRepair = repaired == S_FALSE;
  return repaired;
}

// Due before the last write lock on `table` is given back. Without a note, nothing may be left
// unsynced.
HRESULT Catalog::EndSystemChange(Datafile& table) {
  if (m_note.IsJoined() || m_isRepairing) return S_OK;
  const HRESULT closed = table.Close();
  const bool isSynced = m_unsynced.Sync();
  // For other users of the object. After a failure the catalogue opens it when it is next needed.
  table.Open(table.GetOpenMode());
  return FAILED(closed) ? closed : isSynced ? S_OK : kErrFileIo;
}

// Due when all tables are closed.
HRESULT Catalog::LeaveNotes() {
  // Without a note, this is what an earlier wait has failed to bring to the disk. After a failure,
  // or after the death of another process, the note stays until the next boot.
  if (!m_unsynced.Sync()) {
    // The system tells only once. The next closing, as by the destructor, would take the note away.
    m_note = UnsyncedNote(m_folder / kMarkerFileName);
    return kErrFileIo;
  }
  m_note.Leave([] { return false; });
  if (!m_locks.IsOnlyUser()) return S_OK;
  for (DirectoryCursor notes(m_folder, kUnsyncedNotePattern); notes.Next();) {
    UnsyncedNote::DeleteIfSynced(Path(notes.GetFullPath()));
  }
  return S_OK;
}

// S_FALSE when one of them could not be repaired and a later attempt may succeed. The note stays
// then, and until that attempt no index of a system table answers.
HRESULT Catalog::RepairSystemTables() {
  if (!m_mayBeTorn) return S_OK;
  m_isRepairing = true;
  const HRESULT result = Guarded([&] { return RepairAllSystemTables(); });
  m_isRepairing = false;
  if (result != S_OK) return result;
  m_mayBeTorn = false;
  for (const auto& [name, entry] : m_tables) {
    if (entry.datafile) entry.datafile->SetMayBeTorn(false);
  }
  return S_OK;
}

HRESULT Catalog::RepairAllSystemTables() {
  // Keeps others out who have come for the same.
  TableLockHolder lock(this, kSystemCatalogTable, LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  HRESULT noteResult = S_OK;
  if (!UnsyncedNote::FindPowerCut(m_folder / kMarkerFileName, &noteResult)) return noteResult;
  const HRESULT repaired = RepairEachSystemTable();
  if (repaired != S_OK) return repaired;
  if (!m_unsynced.Sync()) return kErrFileIo;
  return m_note.AfterRepair({}) == UnsyncedNote::Answer::kJoined ? S_OK : kErrFileIo;
}

HRESULT Catalog::RepairEachSystemTable() {
  {
    SystemCatalogWriter writer(this, m_systemCatalog);
    RETURN_IF_FAILED(writer.Begin());
    RETURN_IF_FAILED(m_systemCatalog->Repair());
  }
  std::vector<ListedTable> tables;
  RETURN_IF_FAILED(ListTables(&tables));
  std::set<std::u16string> done;  // As in CompactDatabase.
  for (const auto& [name, entry] : tables) {
    const bool isOther = entry.id != kSystemCatalogId && IsBuiltinTable(name);
    if (!isOther || entry.format != DatafileFormat::kStandard) continue;
    if (!done.insert(ToLower(name)).second) continue;
    const HRESULT repaired = RepairSystemTable(name);
    if (repaired == kErrLockConflict) return repaired;
    if (SUCCEEDED(repaired) || !HasIndexes(name)) continue;
    // Old indexes may still lead past a page that is lost. Without them, nobody would get at his
    // datasets any more.
    if (HasUnreadablePage(TableFilePath(entry.id, /*isDelta=*/false))) continue;
    return S_FALSE;
  }
  return S_OK;
}

HRESULT Catalog::RepairSystemTable(std::u16string_view name) {
  DatafilePtr table;
  TableLockHolder lock(this, name, LockKind::kWrite);
  RETURN_IF_FAILED(tabrinx::OpenDatafile(this, name, OpenMode::kReadWrite, &table));
  RETURN_IF_FAILED(lock.Acquire());
  RETURN_IF_FAILED(table->Repair());
  return lock.Release();
}

}  // namespace tabrinx
