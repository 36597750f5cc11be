// Catalog: creating, deleting and renaming tables.
//
// A table comes into being with its row in KVT_SystemCatalog, after its files. A kill before that
// leaves empty files, which the next new table replaces.
//
// It ends when its row file is renamed to "a<id>.deleted". The other files and the row follow, and
// that one goes last, so whoever finds it can finish the work.

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/system_catalog_writer.h"
#include "catalog/tables/system_tables.h"
#include "catalog/tables/table_identity.h"
#include "platform/guarded.h"
#include "storage/name_rules.h"
#include "storage/rows/table_files.h"
#include "system/files/directory_cursor.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

constexpr char16_t kDeltaKeyword[] = u"DELTA";
constexpr char16_t kDeletedTableExtension[] = u"deleted";

std::u16string CompanionName(std::u16string_view name) {
  return std::u16string(kDeltaTablePrefix).append(name);
}

// Runs `remove` while this catalogue's own object of a table, if it has one, is not in the way.
template <class Remove>
HRESULT WhileClosed(Datafile* table, Remove remove) {
  if (table != nullptr) table->Close();
  const HRESULT result = remove();
  if (FAILED(result) && table != nullptr) table->Open(table->GetOpenMode());
  return result;
}

bool HoldsNoRowsForCertain(const Path& path) {
  File file(path);
  int64_t size = 0;
  const bool isRead = file.GetSize(&size);
  // Its creator may not have got as far as the first record, and then it would not open.
  if (isRead ? size <= FileHeader::kSize : file.GetErrorCode() == kFileNotFound) return true;
  TableSubfile rowFile(path);
  if (rowFile.Open(eReadOnly)) return rowFile.GetMaxObjectID() == 0 && rowFile.GetRowCount() == 0;
  // After a power cut the new files need not fit together, but none of them has ever counted a row.
  RecordFile records;
  FileHeader header;
  return records.Open(path, eReadOnly, FileShare::kReadWrite, FileDisposition::kOpenExisting) &&
         records.Reload(&header) && header.rowCount == 0;
}

}  // namespace

// The locks of a table with the workspace's name would be those of the whole workspace.
HRESULT ValidateTableName(std::u16string_view name) {
  if (EqualsNoCase(name, kWorkspaceLockName)) return kErrTableNameInvalid;
  return ValidateObjectName(name, NameKind::kTable);
}

HRESULT Catalog::CreateTable(std::u16string_view name, IFields* fields, std::u16string_view keyword,
                             Datafile** table) {
  if (table != nullptr) *table = nullptr;
  RETURN_IF_FAILED(ValidateTableName(name));
  MarkedTable created;
  const HRESULT result = Guarded([&] {
    // Once the table exists, a lack of memory must not keep it from the caller.
    if (table != nullptr) ReserveCacheEntry(name);
    return IsDeltaTableName(name) ? CreateDeltaTable(name, fields, &created)
                                  : CreateListedTable(name, fields, keyword, &created);
  });
  if (FAILED(result)) {
    DropUnusedCacheEntry(name);
    return result;
  }
  if (!IsDeltaTableName(name)) {
    // The table exists by now, whatever becomes of these.
    const ErrorSilencer silencer;
    Guarded([&] { return created.datafile->EnsureRasterSideTables(keyword); });
  }
  if (table != nullptr) *table = CacheTable(name, std::move(created));
  return S_OK;
}

HRESULT Catalog::CreateTableFiles(std::u16string_view name, const TableEntry& entry,
                                  IFields* fields, std::u16string_view keyword,
                                  MarkedTable* table) {
  RETURN_IF_FAILED(MakeMarkedTable(name, entry, table));
  return table->datafile->Create(fields, keyword);
}

HRESULT Catalog::CreateListedTable(std::u16string_view name, IFields* fields,
                                   std::u16string_view keyword, MarkedTable* table) {
  SystemCatalogWriter writer(this, m_systemCatalog);
  FolderSurvey survey;
  RETURN_IF_FAILED(BeginTableChange(writer, &survey));
  TableEntry entry;
  if (const HRESULT found = LookUpTable(name, &entry); found != S_FALSE) {
    return FAILED(found) ? found : kErrTableExists;
  }
  entry.id = writer.GetNextTableId();
  // A creator makes the row file first, so even one who came after the survey would be noticed.
  const auto hasNoFiles = [&](int32_t id) {
    return id > survey.highestTableId && !TableFilePath(id, /*isDelta=*/false).Exists();
  };
  for (; entry.id < INT32_MAX && !hasNoFiles(entry.id); ++entry.id) {
    const HRESULT mayHoldRows = MayHoldRows(entry.id);
    RETURN_IF_FAILED(mayHoldRows);
    if (mayHoldRows == S_FALSE && !DeletedRowFilePath(entry.id).Exists()) break;
  }
  RETURN_IF_FAILED(MakeMarkedTable(name, entry, table));
  EndTableIdentity(table->datafile->GetPath());
  if (hasNoFiles(entry.id)) table->datafile->ExpectNoOldFiles();
  RETURN_IF_FAILED(table->datafile->Create(fields, keyword));
  const HRESULT result = writer.Insert(entry.id, name, entry.format);
  if (FAILED(result)) table->datafile->Delete();
  return result;
}

// Files that no row speaks of can also be a table that a damaged list has lost. S_FALSE when a new
// table may take their place.
HRESULT Catalog::MayHoldRows(int32_t tableId) {
  const std::optional<Path> path =
      SearchFileIgnoringCase(TableFilePath(tableId, /*isDelta=*/false));
  if (!path) return ReportError(kErrFileIo, m_folder.Text());
  return HoldsNoRowsForCertain(*path) ? S_FALSE : S_OK;
}

// Replaces an earlier companion of the same table.
HRESULT Catalog::CreateDeltaTable(std::u16string_view name, IFields* fields, MarkedTable* table) {
  TableEntry entry;
  RETURN_IF_FAILED(LookUpTable(name, &entry));
  if (entry.format == DatafileFormat::kCompressed) {
    return ReportError(kErrCompressedParticipant, name);
  }
  RETURN_IF_FAILED(DeleteCompanion(name, entry));
  return CreateTableFiles(name, entry, fields, kDeltaKeyword, table);
}

HRESULT Catalog::DeleteTable(std::u16string_view name) {
  if (IsBuiltinTable(name)) return ReportError(kErrNoPermission, name);
  LockHolder schemaLock(&m_locks, name, LockKind::kExclusiveSchema);
  RETURN_IF_FAILED(schemaLock.Acquire());
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(BeginTableChange(writer));
  TableEntry entry;
  RETURN_IF_FAILED(FindTable(name, &entry));
  if (entry.isDelta) return DeleteCompanion(name, entry);
  TableClaim claim;
  RETURN_IF_FAILED(ClaimEntry(name, entry, &claim));
  PrepareToRetireTable(name);

  const HRESULT setAside = SetRowFileAside(name, entry.id);
  RETURN_IF_FAILED(setAside);
  // A table without a row file ends with its row.
  if (setAside == S_FALSE) RETURN_IF_FAILED(writer.Delete(entry.id));

  // The table is gone. What fails from here on is left to the next change of the tables.
  const ErrorSilencer silencer;
  Guarded([&] {
    RetireDeletedTable(name);
    RetireDeletedTable(CompanionName(name));
    EndTableIdentity(TableFilePath(entry.id, /*isDelta=*/false));
    return FinishDeletions(writer, {entry.id});
  });
  return S_OK;
}

HRESULT Catalog::DeleteCompanion(std::u16string_view name, const TableEntry& entry) {
  TableClaim claim;
  RETURN_IF_FAILED(ClaimEntry(name, entry, &claim));
  RETURN_IF_FAILED(WhileClosed(FindCachedTable(name), [&] {
    return DeleteTableFiles(TableFilePath(entry.id, /*isDelta=*/true));
  }));
  RetireDeletedTable(name);
  return S_OK;
}

Path Catalog::DeletedRowFilePath(int32_t tableId) const {
  Path path = TableFilePath(tableId, /*isDelta=*/false);
  path.SetExtension(kDeletedTableExtension);
  return path;
}

// S_FALSE when there is none.
HRESULT Catalog::SetRowFileAside(std::u16string_view name, int32_t tableId) {
  const Path rowFile = FindFileIgnoringCase(TableFilePath(tableId, /*isDelta=*/false));
  if (!rowFile.Exists()) return S_FALSE;
  if (File::IsReadOnly(rowFile)) return E_FAIL;
  return WhileClosed(FindCachedTable(name), [&] {
    const Path deleted = DeletedRowFilePath(tableId);
    // One that is there since the row file was put back from a backup means nothing.
    File::Delete(deleted);
    if (File::Move(rowFile, deleted)) return S_OK;
    return File::MapLastError() == kFileSharingViolation ? kErrSchemaLockConflict : E_FAIL;
  });
}

HRESULT Catalog::FinishDeletions(SystemCatalogWriter& writer, const std::set<int32_t>& tableIds) {
  // Otherwise a power cut could bring the row files back, without their rows or their other files.
  if (!File::SyncFolder(m_folder)) return ReportError(kErrFileIo, m_folder.Text());
  for (const int32_t id : tableIds) RETURN_IF_FAILED(writer.Delete(id));
  // Otherwise it could bring back the rows without any files.
  RETURN_IF_FAILED(writer.Sync());
  std::vector<TableFile> files;
  if (!ListFilesOfTables(m_folder, tableIds, &files)) return S_OK;
  const auto isLast = [&](const TableFile& file) {
    return EqualsNoCase(file.name, DeletedRowFilePath(file.tableId).GetFileName());
  };
  // The last file of such a table stays, so that the next change of the tables tries again.
  std::set<int32_t> unfinished;
  for (const TableFile& file : files) {
    if (isLast(file)) continue;
    const Path path = m_folder / file.name;
    const bool isGone = path.IsDirectory() ? File::RemoveDirectoryTree(path) : File::Delete(path);
    if (!isGone) unfinished.insert(file.tableId);
  }
  // The same is due when a power cut brings the others back.
  if (!File::SyncFolder(m_folder)) return S_OK;
  for (const TableFile& file : files) {
    if (isLast(file) && !unfinished.contains(file.tableId)) File::Delete(m_folder / file.name);
  }
  return S_OK;
}

// A deleter holds this lock throughout, so the deletions that are found under it were cut short.
HRESULT Catalog::BeginTableChange(SystemCatalogWriter& writer, FolderSurvey* survey) {
  // It serves once: this change may leave files that it does not know.
  const std::optional<FolderSurvey> offered = std::exchange(m_offeredSurvey, std::nullopt);
  RETURN_IF_FAILED(writer.Begin());
  const FolderSurvey found = offered ? *offered : FolderSurvey::Take(m_folder);
  if (survey != nullptr) *survey = found;
  if (!found.mayHaveDeletedTables) return S_OK;
  const std::set<int32_t> deleted = ListDeletedTables(m_folder);
  return deleted.empty() ? S_OK : FinishDeletions(writer, deleted);
}

HRESULT Catalog::SweepDeletedTables() {
  if (ListDeletedTables(m_folder).empty()) return S_OK;
  SystemCatalogWriter writer(this, m_systemCatalog);
  return BeginTableChange(writer);
}

HRESULT Catalog::RenameTable(std::u16string_view oldName, std::u16string_view newName) {
  RETURN_IF_FAILED(ValidateTableName(newName));
  // A companion has no row to rename, and a row under such a name could never be found again.
  if (IsDeltaTableName(oldName) || IsDeltaTableName(newName)) return kErrTableNameInvalid;
  if (IsBuiltinTable(oldName)) return ReportError(kErrNoPermission, oldName);
  // The lock would stay on the old name, where it protects nothing and cannot be given back.
  for (const LockKind kind : {LockKind::kRead, LockKind::kWrite, LockKind::kEdit}) {
    if (HoldsLock(oldName, kind)) return ReportError(kErrSchemaLockConflict, oldName);
  }
  TableLockHolder schemaLock(this, oldName, LockKind::kExclusiveSchema);
  RETURN_IF_FAILED(schemaLock.Acquire());
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(BeginTableChange(writer));

  TableEntry entry;
  if (const HRESULT found = LookUpTable(newName, &entry); found != S_FALSE) {
    return FAILED(found) ? found : kErrTableExists;
  }
  RETURN_IF_FAILED(FindTable(oldName, &entry));
  // Locks go by name. Whoever kept the table open across the renaming would lock it by the old
  // one, and write to it at the same time as those who use the new.
  TableClaim claim;
  RETURN_IF_FAILED(ClaimEntry(oldName, entry, &claim));
  const std::u16string oldCompanion = CompanionName(oldName);
  const std::u16string newCompanion = CompanionName(newName);
  PrepareToRetireTable(oldName);
  PrepareToRetireTable(oldCompanion);
  RETURN_IF_FAILED(writer.SetName(entry.id, newName));
  RenameCachedTable(oldCompanion, newCompanion);
  RenameCachedTable(oldName, newName);
  return S_OK;
}

HRESULT Catalog::ClaimTable(std::u16string_view name, TableClaim* claim) {
  TableEntry entry;
  RETURN_IF_FAILED(FindTable(name, &entry));
  return ClaimEntry(name, entry, claim);
}

HRESULT Catalog::ClaimEntry(std::u16string_view name, const TableEntry& entry, TableClaim* claim) {
  constexpr ByteLock kSole = ByteLock::kExclusive;
  HRESULT result = claim->companion.Acquire(&m_locks, entry.id, /*isDelta=*/true, kSole);
  if (SUCCEEDED(result) && !entry.isDelta) {
    result = claim->table.Acquire(&m_locks, entry.id, /*isDelta=*/false, kSole);
  }
  return FAILED(result) ? ReportError(result, name) : S_OK;
}

}  // namespace tabrinx
