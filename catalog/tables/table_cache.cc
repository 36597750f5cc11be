// Catalog: the one shared object of each open table, and the locks that keep it true to its files.

#include <algorithm>

#include "catalog/locks/lock_report.h"
#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/system_catalog_writer.h"
#include "catalog/tables/system_tables.h"
#include "platform/guarded.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

bool NeedsFiles(DatafileFormat format, OpenMode mode) {
  return format == DatafileFormat::kVirtual && mode == OpenMode::kReadWrite;
}

}  // namespace

Datafile* Catalog::FindCachedTable(std::u16string_view name) const {
  const auto found = m_tables.find(name);
  return found == m_tables.end() ? nullptr : found->second.datafile.get();
}

bool Catalog::IsCachedDatafile(std::u16string_view name, const Datafile* table) const {
  return table != nullptr && FindCachedTable(name) == table;
}

bool Catalog::IsOpenForWriting(std::u16string_view name) const {
  const Datafile* table = FindCachedTable(name);
  return table != nullptr && table->IsOpen() && table->GetOpenMode() == OpenMode::kReadWrite;
}

// After this, CacheTable needs no memory for that name.
Catalog::DatafileHashEntry& Catalog::ReserveCacheEntry(std::u16string_view name) {
  auto found = m_tables.find(name);
  if (found == m_tables.end()) found = m_tables.try_emplace(std::u16string(name)).first;
  DatafileHashEntry& entry = found->second;
  if (entry.datafile) entry.retired.reserve(entry.retired.size() + 1);
  return entry;
}

void Catalog::DropUnusedCacheEntry(std::u16string_view name) {
  const auto found = m_tables.find(name);
  if (found != m_tables.end() && found->second.refCount == 0) m_tables.erase(found);
}

// Counts one user.
Datafile* Catalog::CacheTable(std::u16string_view name, MarkedTable table) {
  DatafileHashEntry& entry = ReserveCacheEntry(name);
  RetireTable(name);
  entry.datafile = std::move(table.datafile);
  entry.mark = std::move(table.mark);
  ++entry.refCount;
  return entry.datafile.get();
}

// After this, RetireTable needs no memory. Without any, it would leave the object of a table that
// has gone in the way of the next one of that name.
void Catalog::PrepareToRetireTable(std::u16string_view name) {
  if (FindCachedTable(name) != nullptr) ReserveCacheEntry(name);
}

void Catalog::RetireTable(std::u16string_view name) {
  const auto found = m_tables.find(name);
  if (found == m_tables.end() || !found->second.datafile) return;
  found->second.retired.push_back(std::move(found->second.datafile));
  found->second.mark.Release();
}

void Catalog::RetireDeletedTable(std::u16string_view name) {
  Datafile* table = FindCachedTable(name);
  if (table == nullptr) return;
  table->Retire();
  table->Close();
  RetireTable(name);
  if (m_deletionListener) m_deletionListener(*table);
}

// Makes the closed object of a table that nobody else can delete or rename from now on.
HRESULT Catalog::MakeMarkedTable(std::u16string_view name, const TableEntry& entry,
                                 MarkedTable* table) {
  const HRESULT marked = table->mark.Acquire(&m_locks, entry.id, entry.isDelta, ByteLock::kShared);
  if (FAILED(marked)) return ReportError(marked, name);
  return CreateDatafile(name, MakeTableFileName(entry.id, entry.isDelta), entry.format,
                        &table->datafile);
}

void Catalog::RenameCachedTable(std::u16string_view oldName, std::u16string_view newName) {
  Datafile* table = FindCachedTable(oldName);
  if (table == nullptr) return;
  // All that needs memory comes first. The new name may still have users of a deleted table.
  const HRESULT prepared = Guarded([&] {
    auto& retired = m_tables[std::u16string(newName)].retired;
    retired.reserve(retired.size() + m_tables.find(oldName)->second.retired.size());
    table->SetName(newName);
    return S_OK;
  });
  if (FAILED(prepared)) {
    // Under the old name it would write without the table's locks.
    table->Retire();
    table->Close();
    RetireTable(oldName);
    return;
  }
  DatafileHashEntry from = std::move(m_tables.extract(m_tables.find(oldName)).mapped());
  DatafileHashEntry& to = m_tables.find(newName)->second;
  to.datafile = std::move(from.datafile);
  to.mark = std::move(from.mark);
  to.refCount += from.refCount;
  std::ranges::move(from.retired, std::back_inserter(to.retired));
}

HRESULT Catalog::OpenDatafile(std::u16string_view name, OpenMode mode, Datafile** table) {
  RETURN_IF_FAILED(StoreResult(table, nullptr));
  if (Datafile* cached = FindCachedTable(name);
      cached != nullptr && !NeedsFiles(cached->GetFileFormat(), mode)) {
    // The table was refreshed when such a lock was granted.
    const bool isCurrent =
        cached->IsOpen() && cached->GetOpenMode() >= mode && m_locks.KeepsWritersOut(name);
    if (!isCurrent) RETURN_IF_FAILED(cached->Open(mode));
    ++m_tables.find(name)->second.refCount;
    return StoreResult(table, cached);
  }
  MarkedTable opened;
  RETURN_IF_FAILED(OpenUncachedTable(name, mode, &opened));
  return StoreResult(table, CacheTable(name, std::move(opened)));
}

HRESULT Catalog::OpenUncachedTable(std::u16string_view name, OpenMode mode, MarkedTable* table) {
  if (m_systemCatalog == nullptr) return kErrTableNotFound;
  // Held until the table is marked as open, or it could be deleted or renamed in between.
  TableLockHolder lock(this, kSystemCatalogTable, LockKind::kRead);
  RETURN_IF_FAILED(lock.Acquire());
  TableEntry entry;
  RETURN_IF_FAILED(FindTable(name, &entry));
  if (NeedsFiles(entry.format, mode)) {
    // Two who keep their read locks would wait for each other's.
    lock.Release();
    RETURN_IF_FAILED(MaterializeVirtualTable(name));
    RETURN_IF_FAILED(lock.Acquire());
    RETURN_IF_FAILED(FindTable(name, &entry));
  }
  RETURN_IF_FAILED(MakeMarkedTable(name, entry, table));
  const HRESULT result = table->datafile->Open(mode);
  // Its deleter was killed before it came to the row.
  const bool isDeleted = FAILED(result) && ListDeletedTables(m_folder).contains(entry.id);
  return isDeleted ? kErrTableNotFound : result;
}

HRESULT Catalog::MaterializeVirtualTable(std::u16string_view name) {
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(writer.Begin());
  TableEntry entry;
  RETURN_IF_FAILED(FindTable(name, &entry));
  // Another process has been faster.
  if (entry.format != DatafileFormat::kVirtual) return S_OK;

  InterfacePtr<IFields> fields;
  RETURN_IF_FAILED(GetSystemTableFields(name, &fields));
  entry.format = DatafileFormat::kStandard;
  MarkedTable table;
  RETURN_IF_FAILED(CreateTableFiles(name, entry, fields, {}, &table));
  const HRESULT result = writer.SetFormat(entry.id, entry.format);
  if (FAILED(result)) table.datafile->Delete();
  return result;
}

HRESULT Catalog::ReleaseDatafile(std::u16string_view name) {
  const auto found = m_tables.find(name);
  if (found == m_tables.end()) return S_FALSE;
  DatafileHashEntry& entry = found->second;
  Datafile* table = entry.datafile.get();
  if (table == m_systemCatalog && entry.refCount == 1) return S_FALSE;

  HRESULT result = S_OK;
  if (table != nullptr && table->IsOpen() && table->GetOpenMode() == OpenMode::kReadWrite) {
    if (const auto counter = m_counters.find(name); counter != m_counters.end()) {
      m_timestamps.Increment(counter->second);
    } else {
      result = Guarded([&] { return table->SaveHeaderIfDirty(); });
    }
  }
  if (--entry.refCount > 0) return FirstFailure(result, S_OK);
  result = FirstFailure(result, table != nullptr ? FinishTable(*table) : S_OK);
  m_tables.erase(found);
  return result;
}

HRESULT Catalog::ReleaseDatafile(const Datafile* table) {
  const auto isTable = [&](const std::unique_ptr<Datafile>& each) { return each.get() == table; };
  if (table == nullptr) return S_FALSE;
  for (const auto& [key, entry] : m_tables) {
    // The counters go by the exact spelling, which only the object has kept.
    if (isTable(entry.datafile)) return ReleaseDatafile(table->GetName());
    if (std::ranges::any_of(entry.retired, isTable)) return ReleaseDatafile(key);
  }
  return S_FALSE;
}

HRESULT Catalog::FinishTable(Datafile& table) {
  const HRESULT loaded =
      Guarded([&] { return table.IsLoadOnlyMode() ? table.SetLoadOnlyMode(false) : S_OK; });
  return FirstFailure(loaded, table.Close());
}

HRESULT Catalog::SetTableLock(std::u16string_view name, LockKind kind) {
  if (kind == LockKind::kExclusiveSchema && m_locks.AreSchemaLocksSuppressed()) {
    return kErrSchemaLockConflict;
  }
  // Under any lock but the shared schema lock, no other process has written.
  const bool needsRefresh =
      kind != LockKind::kNone && kind != LockKind::kSharedSchema && !m_locks.KeepsWritersOut(name);
  // A replaced folder grants read locks, too, so an open cursor does not make it ours.
  const bool beginsToWrite = kind == LockKind::kWrite && !HoldsLock(name, kind);
  if (Datafile* table = FindCachedTable(name); table != nullptr && kind == LockKind::kWrite) {
    table->PrepareForWriting();
  }
  RETURN_IF_FAILED(m_locks.SetLock(name, kind));
  // Those who have opened what lies at the path now know nothing of these locks.
  const bool mustBeCurrent = beginsToWrite || (needsRefresh && kind != LockKind::kRead);
  if (mustBeCurrent && !m_locks.HoldsCurrentMarker()) {
    m_locks.FreeLock(name, kind);
    return ReportReplacedFolder();
  }
  if (kind == LockKind::kWrite && IsBuiltinTable(name)) {
    if (const HRESULT result = Guarded([&] { return BeginSystemChange(); }); FAILED(result)) {
      m_locks.FreeLock(name, kind);
      return result;
    }
  }
  Datafile* table = needsRefresh ? FindCachedTable(name) : nullptr;
  if (table == nullptr || !table->IsOpen()) return S_OK;
  const HRESULT result = Guarded(
      [&] { return kind == LockKind::kRead ? table->RefreshForReading() : table->Refresh(); });
  if (FAILED(result)) m_locks.FreeLock(name, kind);
  return FirstFailure(result, S_OK);
}

HRESULT Catalog::FreeTableLock(std::u16string_view name, LockKind kind) {
  const bool isLastWriteLock = kind == LockKind::kWrite && m_locks.GetLockCount(name, kind) == 1;
  Datafile* table = isLastWriteLock ? FindCachedTable(name) : nullptr;
  HRESULT flushed = table != nullptr ? table->Flush() : S_OK;
  if (table != nullptr && IsBuiltinTable(name)) {
    flushed = FirstFailure(flushed, Guarded([&] { return EndSystemChange(*table); }));
  }
  // The files are then as after a kill, and a read lock that stays would never bring a refresh.
  if (FAILED(flushed)) Guarded([&] { return table->Refresh(); });
  return FirstFailure(flushed, m_locks.FreeLock(name, kind));
}

}  // namespace tabrinx
