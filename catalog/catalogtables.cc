// Catalog: creating, deleting and renaming tables.
//
// Files come before their row in KVT_SystemCatalog and go before it. A kill in between leaves
// files that the next new table replaces, or a table that can only be deleted again.

#include "catalog/catalog.h"
#include "catalog/systemcatalogwriter.h"
#include "catalog/systemnames.h"
#include "storage/namerules.h"
#include "system/directorycursor.h"
#include "system/errormanager.h"

namespace tabrinx {
namespace {

constexpr char16_t kDeltaKeyword[] = u"DELTA";

}  // namespace

HRESULT Catalog::CreateTable(std::u16string_view name, IFields* fields, std::u16string_view keyword,
                             Datafile** table) {
  if (table != nullptr) *table = nullptr;
  RETURN_IF_FAILED(ValidateObjectName(name, NameKind::kTable));
  std::unique_ptr<Datafile> created;
  RETURN_IF_FAILED(IsDeltaTableName(name) ? CreateDeltaTable(name, fields, &created)
                                          : CreateListedTable(name, fields, keyword, &created));
  if (table != nullptr) *table = CacheTable(name, std::move(created));
  return S_OK;
}

HRESULT Catalog::CreateTableFiles(std::u16string_view name, const TableEntry& entry,
                                  IFields* fields, std::u16string_view keyword,
                                  std::unique_ptr<Datafile>* table) {
  RETURN_IF_FAILED(
      CreateDatafile(this, name, MakeTableFileName(entry.id, entry.isDelta), entry.format, table));
  return (*table)->Create(fields, keyword);
}

HRESULT Catalog::CreateListedTable(std::u16string_view name, IFields* fields,
                                   std::u16string_view keyword, std::unique_ptr<Datafile>* table) {
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(writer.Begin());
  TableEntry entry;
  if (const HRESULT found = LookUpTable(name, &entry); found != S_FALSE) {
    return FAILED(found) ? found : kErrTableExists;
  }
  entry.id = writer.GetNextTableId();
  RETURN_IF_FAILED(CreateTableFiles(name, entry, fields, keyword, table));
  const HRESULT result = writer.Insert(name, entry.format);
  if (FAILED(result)) (*table)->Delete();
  return result;
}

// Replaces an earlier companion of the same table.
HRESULT Catalog::CreateDeltaTable(std::u16string_view name, IFields* fields,
                                  std::unique_ptr<Datafile>* table) {
  TableEntry entry;
  RETURN_IF_FAILED(LookUpTable(name, &entry));
  if (entry.format == DatafileFormat::kCompressed) {
    return ReportError(kErrCompressedParticipant, name);
  }
  RETURN_IF_FAILED(DeleteFilesOfTable(name, entry));
  return CreateTableFiles(name, entry, fields, kDeltaKeyword, table);
}

HRESULT Catalog::DeleteTable(std::u16string_view name) {
  if (EqualsNoCase(name, kSystemCatalogTable)) return ReportError(kErrNoPermission, name);
  LockHolder schemaLock(&m_locks, name, LockKind::kExclusiveSchema);
  RETURN_IF_FAILED(schemaLock.Acquire());
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(writer.Begin());
  TableEntry entry;
  RETURN_IF_FAILED(FindTable(name, &entry));
  RETURN_IF_FAILED(DeleteFilesOfTable(name, entry));
  return entry.isDelta ? S_OK : writer.Delete(entry.id);
}

HRESULT Catalog::DeleteFilesOfTable(std::u16string_view name, const TableEntry& entry) {
  Datafile* cached = FindCachedTable(name);
  if (cached == nullptr || cached->GetFileFormat() != entry.format) {
    RETURN_IF_FAILED(DeleteTableFiles(TableFilePath(entry.id, entry.isDelta)));
  } else if (const HRESULT result = cached->Delete(); FAILED(result)) {
    cached->Open(cached->GetOpenMode());
    return result;
  }
  RetireTable(name);
  return S_OK;
}

HRESULT Catalog::RenameTable(std::u16string_view oldName, std::u16string_view newName) {
  RETURN_IF_FAILED(ValidateObjectName(newName, NameKind::kTable));
  // A companion has no row to rename, and a row under such a name could never be found again.
  if (IsDeltaTableName(oldName) || IsDeltaTableName(newName)) return kErrTableNameInvalid;
  if (EqualsNoCase(oldName, kSystemCatalogTable)) return ReportError(kErrNoPermission, oldName);
  TableLockHolder schemaLock(this, oldName, LockKind::kExclusiveSchema);
  RETURN_IF_FAILED(schemaLock.Acquire());
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(writer.Begin());

  TableEntry entry;
  if (const HRESULT found = LookUpTable(newName, &entry); found != S_FALSE) {
    return FAILED(found) ? found : kErrTableExists;
  }
  RETURN_IF_FAILED(FindTable(oldName, &entry));
  RETURN_IF_FAILED(CheckNotOpenElsewhere(oldName, entry));
  RETURN_IF_FAILED(writer.SetName(entry.id, newName));
  RenameCachedTable(oldName, newName);
  return S_OK;
}

// Locks go by name. Whoever kept a table open across a rename would lock it by the old one, and
// write to it at the same time as those who use the new.
HRESULT Catalog::CheckNotOpenElsewhere(std::u16string_view name, const TableEntry& entry) {
  Datafile* cached = FindCachedTable(name);
  if (cached != nullptr) cached->Close();
  File rowFile(FindFileIgnoringCase(TableFilePath(entry.id, entry.isDelta)));
  rowFile.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting);
  const bool isInUse = rowFile.IsOpenElsewhere();
  if (cached != nullptr) RETURN_IF_FAILED(cached->Open(cached->GetOpenMode()));
  return isInUse ? ReportError(kErrSchemaLockConflict, name) : S_OK;
}

}  // namespace tabrinx
