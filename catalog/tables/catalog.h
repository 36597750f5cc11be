#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "catalog/locks/lock_manager.h"
#include "catalog/locks/name_hash.h"
#include "catalog/locks/timestamps_file.h"
#include "catalog/tables/folder_survey.h"
#include "catalog/tables/release_table.h"
#include "platform/guid.h"
#include "storage/datafile.h"
#include "storage/records/unsynced_note.h"
#include "storage/table_catalog.h"
#include "system/files/paths.h"
#include "system/files/unsynced_files.h"

namespace tabrinx {

namespace cdf {
class BlockCache;
}

class SystemCatalogWriter;
struct SystemTableDescriptor;

// What KVT_SystemCatalog says about a table.
struct TableEntry {
  int32_t id = -1;
  DatafileFormat format = DatafileFormat::kStandard;
  // The name was "DELTA_" and that of the table `id`, whose delta companion has no row of its own.
  bool isDelta = false;
};

struct ListedTable {
  std::u16string name;
  TableEntry entry;
};

// The sole use of a table and its delta companion; see Catalog::ClaimTable.
struct TableClaim {
  TableMark table;
  TableMark companion;
};

// kErrTableNameInvalid for a name that no table may have.
HRESULT ValidateTableName(std::u16string_view name);

// One open Cartovault folder: knows its tables by name, shares one Datafile for each among all
// users, and takes the locks that keep other processes out.
//
//   DatafilePtr table;
//   RETURN_IF_FAILED(OpenDatafile(catalog, name, OpenMode::kReadOnly, &table));
//   TableLockHolder lock(catalog, name, LockKind::kRead);
//   RETURN_IF_FAILED(lock.Acquire());
//
// Table names are compared without case. One thread at a time, for the catalogue and its tables.
class Catalog : public TableCatalog {
 public:
  // Touches no file.
  explicit Catalog(const Path& folder);
  Catalog(const Catalog&) = delete;
  Catalog& operator=(const Catalog&) = delete;
  ~Catalog() override;

  // --- The workspace (catalog.cc) ----------------------------------------------------------------

  // Makes the folder, if need be, and a workspace in it, and leaves it open. kErrFileExists, with
  // nothing touched, when there is one already. A failure removes what the call has made; what a
  // kill has left of a creation or deletion is replaced.
  HRESULT Create(Release release = kCurrentRelease);
  // Holds the shared schema lock on the workspace until Close. Waits for somebody who is
  // creating or deleting it.
  virtual HRESULT Open();
  // Closes and destroys every table, whoever still uses it, and gives back every lock.
  HRESULT Close();
  // kErrSchemaLockConflict while anybody else has the workspace open. S_FALSE when the folder is no
  // workspace any more but some files remain. After a failure the catalogue is still open.
  HRESULT DeleteWorkspace();
  // Removes what a kill has left of a creation or deletion, and fails on any other folder. S_FALSE
  // when the folder stays because it has files that are not a workspace's.
  static HRESULT DeleteIncompleteWorkspace(const Path& folder);

  // Repairs the system tables, which heals what a power cut did to them under an earlier version.
  // Then compacts every table of the standard format that nobody else has locked, and at last the
  // list of tables. Removes delta companions that are not in use, and the labels of dead locks.
  // Stops at the first table whose compaction fails (compaction.cc).
  HRESULT CompactDatabase();

  std::u16string GetPath() const override { return m_folder.Text(); }
  int32_t GetVersion() const override { return m_version; }
  // Whether there is one: only catalogue versions that can no longer be opened had it.
  bool GetWorkspaceGuid(GUID* guid) const override;

  HRESULT ResolveStorageParameters(std::u16string_view keyword,
                                   StorageParameters* parameters) override;
  HRESULT RegisterSpatialReference(ISpatialReference* spatialReference) override;

  // --- From names to files (lookup.cc) -------------------------------------------------------

  // S_FALSE when there is no such table.
  HRESULT LookUpTable(std::u16string_view name, TableEntry* entry);
  // All rows of the list, in the order of the ids.
  HRESULT ListTables(std::vector<ListedTable>* tables);
  std::u16string MakeTableFileName(int32_t tableId, bool isDelta) const;
  Path TableFilePath(int32_t tableId, bool isDelta) const;

  // --- Open tables and their locks (table_cache.cc) ------------------------------------------

  // kErrTableNotFound for an unknown name. A table without files gets them when it is opened for
  // writing. The object stays valid until it is given back, even if its table is deleted meanwhile.
  HRESULT OpenDatafile(std::u16string_view name, OpenMode mode, Datafile** table) override;
  // By the table's present name; S_FALSE when no such table is open.
  HRESULT ReleaseDatafile(std::u16string_view name) override;
  // For users who keep a table for so long that it may be renamed meanwhile.
  HRESULT ReleaseDatafile(const Datafile* table);
  // False once the table has been deleted or replaced. Does not touch `table`.
  bool IsCachedDatafile(std::u16string_view name, const Datafile* table) const;
  bool IsOpenForWriting(std::u16string_view name) const;

  // Refreshes the table's object from its files on the first lock; see TableCatalog.
  HRESULT SetTableLock(std::u16string_view name, LockKind kind) override;
  // Flushes the table before the last write lock is given back; see TableCatalog.
  HRESULT FreeTableLock(std::u16string_view name, LockKind kind) override;
  bool HoldsLock(std::u16string_view name, LockKind kind) const override {
    return m_locks.IsLockHeld(name, kind);
  }
  bool HasNote() const override { return m_note.IsJoined() || m_isRepairing || m_isBeyondRepair; }
  // Locks taken here do not refresh or flush any table.
  LockManager& GetLockManager() { return m_locks; }

  // --- The set of tables (table_changes.cc) --------------------------------------------------

  // Checks the name but not the fields: see ValidateFieldSet in storage/name_rules.h. With `table`,
  // the new table is open for writing and must be given back.
  HRESULT CreateTable(std::u16string_view name, IFields* fields, std::u16string_view keyword = {},
                      Datafile** table = nullptr);
  HRESULT CreateSideTable(std::u16string_view name, IFields* fields, std::u16string_view keyword,
                          Datafile** table) override {
    return CreateTable(name, fields, keyword, table);
  }
  // kErrSchemaLockConflict, with nothing changed, while another process has the table open or
  // locked. kErrNoPermission for the tables that a new workspace has.
  HRESULT DeleteTable(std::u16string_view name);
  // `listener` is called with each deleted table that was open here. Whoever locked it through this
  // catalogue must then give the lock back, or it would hold the next table of that name.
  void ListenForDeletions(std::function<void(const Datafile&)> listener) {
    m_deletionListener = std::move(listener);
  }
  // kErrSchemaLockConflict, with nothing changed, while another process has the table open or
  // locked, or this catalogue holds a read, write or edit lock on it. kErrNoPermission for the
  // tables that a new workspace has.
  HRESULT RenameTable(std::u16string_view oldName, std::u16string_view newName);
  // Makes sure that no other process has the table open, or opens it while `claim` lives.
  // kErrSchemaLockConflict, kErrTableNotFound.
  HRESULT ClaimTable(std::u16string_view name, TableClaim* claim);
  // Finishes the deletions that were cut short. Every change of the set of tables does that too.
  HRESULT SweepDeletedTables();
  // Spares the next change of the tables its listing. For a caller who has kept others from making
  // such changes since the survey, and who withdraws it before it lets them in.
  void OfferSurvey(const std::optional<FolderSurvey>& survey) { m_offeredSurvey = survey; }

  // --- System tables (system_table_setup.cc) -------------------------------------------------

  // The fields of a table of SystemTableList(); E_FAIL for any other name.
  HRESULT GetSystemTableFields(std::u16string_view name, IFields** fields) const override;

 protected:
  // The last step of Create, for a subclass that has rows of its own to put into the system tables.
  // Nobody else can open the workspace yet, and a failure undoes the whole creation.
  virtual HRESULT FillSystemTables(Release /*release*/) { return S_OK; }

 private:
  struct DatafileHashEntry {
    // Null after the table was deleted.
    std::unique_ptr<Datafile> datafile;
    // Earlier objects of this name. Users give tables back by name, so these live as long as the
    // entry does.
    std::vector<std::unique_ptr<Datafile>> retired;
    uint32_t refCount = 0;
    // Shared, for as long as there is a `datafile`.
    TableMark mark;
  };

  // A table on its way into the cache.
  struct MarkedTable {
    TableMark mark;
    std::unique_ptr<Datafile> datafile;
  };

  HRESULT CreateWorkspaceFiles(Release release);
  HRESULT OpenWorkspaceFiles();
  HRESULT ChooseCounterMap();

  HRESULT CompactTable(std::u16string_view name);
  void DeleteIdleCompanions();

  HRESULT FindTable(std::u16string_view name, TableEntry* entry);
  HRESULT FindCatalogRow(std::u16string_view name, TableEntry* entry);

  // Makes the closed object of a table. E_FAIL for a number that is no format.
  HRESULT CreateDatafile(std::u16string_view name, std::u16string_view fileName,
                         DatafileFormat format, std::unique_ptr<Datafile>* table);
  Datafile* FindCachedTable(std::u16string_view name) const;
  DatafileHashEntry& ReserveCacheEntry(std::u16string_view name);
  void DropUnusedCacheEntry(std::u16string_view name);
  Datafile* CacheTable(std::u16string_view name, MarkedTable table);
  void PrepareToRetireTable(std::u16string_view name);
  void RetireTable(std::u16string_view name);
  void RetireDeletedTable(std::u16string_view name);
  HRESULT MakeMarkedTable(std::u16string_view name, const TableEntry& entry, MarkedTable* table);
  static HRESULT FinishTable(Datafile& table);
  HRESULT OpenUncachedTable(std::u16string_view name, OpenMode mode, MarkedTable* table);
  HRESULT MaterializeVirtualTable(std::u16string_view name);
  void RenameCachedTable(std::u16string_view oldName, std::u16string_view newName);

  HRESULT CreateTableFiles(std::u16string_view name, const TableEntry& entry, IFields* fields,
                           std::u16string_view keyword, MarkedTable* table);
  HRESULT CreateDeltaTable(std::u16string_view name, IFields* fields, MarkedTable* table);
  HRESULT CreateListedTable(std::u16string_view name, IFields* fields, std::u16string_view keyword,
                            MarkedTable* table);
  HRESULT MayHoldRows(int32_t tableId);
  HRESULT DeleteCompanion(std::u16string_view name, const TableEntry& entry);
  Path DeletedRowFilePath(int32_t tableId) const;
  HRESULT SetRowFileAside(std::u16string_view name, int32_t tableId);
  HRESULT FinishDeletions(SystemCatalogWriter& writer, const std::set<int32_t>& tableIds);
  HRESULT BeginTableChange(SystemCatalogWriter& writer, FolderSurvey* survey = nullptr);
  HRESULT ClaimEntry(std::u16string_view name, const TableEntry& entry, TableClaim* claim);

  // What a power cut can do to the system tables (system_table_repair.cc).
  HRESULT BeginSystemChange();
  HRESULT EndSystemChange(Datafile& table);
  HRESULT LeaveNotes();
  HRESULT RepairSystemTables();
  HRESULT RepairAllSystemTables();
  HRESULT RepairEachSystemTable();
  HRESULT RepairSystemTable(std::u16string_view name);

  HRESULT CreateSystemTables(Release release);
  HRESULT CreateSystemCatalog(IFields* fields, Datafile** table);
  HRESULT CreateSystemTable(const SystemTableDescriptor& descriptor);
  HRESULT RegisterVirtualTable(const SystemTableDescriptor& descriptor);
  HRESULT WriteReleaseRow(Release release);

  Path m_folder;
  int32_t m_version = 0;
  LockManager m_locks;
  // Stands while m_unsynced may have files, those of system tables.
  UnsyncedNote m_note;
  UnsyncedFiles m_unsynced;
  // A power cut has left the note, and nobody has repaired the system tables yet.
  bool m_mayBeTorn = false;
  bool m_isRepairing = false;
  // One of them could not be repaired. Changes then go on under the note of that power cut.
  bool m_isBeyondRepair = false;
  TimestampsFile m_timestamps;
  TableCounterMap m_counters;
  // Shared by the compressed tables; null before the first.
  std::shared_ptr<cdf::BlockCache> m_blockCache;
  std::optional<FolderSurvey> m_offeredSurvey;
  std::function<void(const Datafile&)> m_deletionListener;
  TableNameMap<DatafileHashEntry> m_tables;
  // In m_tables, with a reference of its own, while the catalogue is open.
  Datafile* m_systemCatalog = nullptr;
};

}  // namespace tabrinx
