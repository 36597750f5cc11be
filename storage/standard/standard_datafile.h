#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "platform/change_watch.h"
#include "storage/datafile.h"
#include "storage/indexes/indexed_table.h"
#include "storage/records/unsynced_note.h"
#include "storage/rows/table_header.h"
#include "storage/standard/row_writer.h"

namespace tabrinx {

class DeltaTracker;
template <class Source>
class RowCursor;
class StandardRows;

// The read/write table. It keeps the write protocol (docs/durability.md) and leaves the rest to its
// parts: TableFiles holds the records, TableHeader describes them, StandardRows reads rows,
// RowWriter writes them and IndexManager finds them.
//
// Its members are implemented by subject:
//   standard_datafile.cc   opening, locks, refreshing, the header and the extent
//   power_cuts.cc          the note that the table is being written, and the repair
//   table_maintenance.cc   creating, deleting, renaming, truncating, compacting and upgrading
//   field_changes.cc       adding, deleting and altering fields
//   raster_tables.cc       the side tables of a managed raster field
//   table_rows.cc          reading and writing rows
//   table_tracking.cc      keeping changes of rows aside, with a DeltaTracker
//   table_indexes.cc       indexes and searches
class StandardDatafile final : public Datafile, private IndexedTable {
 public:
  StandardDatafile(TableCatalog* catalog, std::u16string_view name, std::u16string_view fileName);
  ~StandardDatafile() override;

  DatafileFormat GetFileFormat() const override { return DatafileFormat::kStandard; }
  HRESULT GetExtent(WKSEnvelope* extent) const override;
  // Stored at once, like the extent and the ranges. One with another grid is refused while there
  // are rows, whose coordinates it would change.
  HRESULT SetSpatialReference(ISpatialReference* spatialReference) override;
  HRESULT SetExtent(const WKSEnvelope& extent) override;
  HRESULT SetZRange(double minimum, double maximum) override;
  HRESULT SetMRange(double minimum, double maximum) override;

  void OrderWrites(UnsyncedFiles* rest) override;
  void SetMayBeTorn(bool on) override;
  HRESULT Repair() override;
  HRESULT Create(IFields* fields, std::u16string_view keyword) override;
  HRESULT Open(OpenMode mode) override;
  bool IsOpen() const override { return m_files.IsOpen(); }
  bool IsWritable() const override;
  HRESULT Refresh() override;
  HRESULT RefreshForReading() override;
  void PrepareForWriting() override;
  HRESULT Flush() override;
  HRESULT SetFieldSetDirty() override;
  // An alteration is dropped when rows would be misread by it, and with kErrSchemaLockConflict when
  // another process has changed the fields first. After any other failure it stays pending.
  HRESULT SaveHeaderIfDirty() override;
  HRESULT Close() override;
  HRESULT SetLoadOnlyMode(bool on, bool* fieldSetWasDirty = nullptr) override;

  HRESULT Delete() override;
  HRESULT Rename(std::u16string_view fileName) override;
  HRESULT SetGuid(const GUID&) override { return E_FAIL; }
  HRESULT Truncate() override;
  HRESULT Upgrade(int32_t databaseVersion) override;
  HRESULT Compact() override;
  bool NeedsCompaction() override { return m_files.NeedsCompaction(); }

  HRESULT AddField(IField* field) override;
  HRESULT DeleteField(TextView name) override;
  HRESULT RenameField(TextView oldName, TextView newName) override;
  HRESULT AlterField(TextView name, const std::function<HRESULT(Field& copy)>& alter) override;
  HRESULT AlterFieldEditable(TextView name, VARIANT_BOOL editable) override;
  HRESULT AlterFieldDefinition(TextView name, IField* definition) override;
  HRESULT AlterFieldLength(TextView name, int32_t length) override;
  HRESULT AlterFieldIsNullable(TextView name, VARIANT_BOOL nullable) override;

  HRESULT EnsureRasterSideTables(TextView keyword) override;
  HRESULT UpdateRasterDef(ISpatialReference* spatialReference) override;

  int32_t GetRowCount() override;
  int32_t GetMinObjectID() override;
  int32_t GetMaxObjectID() override;
  bool IsRowDeleted(int32_t objectId) override;
  int64_t CountBytesOutsideHoles() const override { return m_files.CountBytesOutsideHoles(); }
  HRESULT CreateContext(QueryContext& context, FieldMap fieldMap) override;
  HRESULT NextRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) override;
  HRESULT FetchRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) override;
  // Of the row on which the cursor stands, without decoding its shape; S_FALSE when it has none.
  HRESULT GetShapeEnvelope(QueryContext& context, WKSEnvelope* envelope);

  HRESULT InsertRow(FieldValues& values, int32_t* objectId, InsertOptions options = {}) override;
  HRESULT FlushInsertBuffer(InsertBuffer& buffer) override;
  HRESULT UpdateRow(QueryContext& context, const FieldValues& values, FieldMap fieldMap) override;
  HRESULT DeleteRow(QueryContext& context) override;
  HRESULT UpdateAllRows(QueryContext& context, const FieldValues& values,
                        FieldMap fieldMap) override;
  HRESULT DeleteAllRows(QueryContext& context) override;

  HRESULT EnableDeltaTracking() override;
  HRESULT DisableDeltaTracking(bool apply, const DeltaIdSets& ids = {}) override;
  HRESULT BeginDeltaSession(bool record) override;
  HRESULT CommitDeltaSession() override;
  HRESULT RollBackDeltaSession() override;
  HRESULT UndoDeltaSession(std::vector<int32_t>* updated, std::vector<int32_t>* inserted) override;
  HRESULT RedoDeltaSession(std::vector<int32_t>* updated, std::vector<int32_t>* inserted) override;
  bool IsInDeltaSession() const override;
  bool CanUndoDeltaSession() const override;
  bool CanRedoDeltaSession() const override;
  bool HasDeltaRows(bool sessionOnly) const override;
  HRESULT GetDeltaState(bool sessionOnly, const DeltaIdSets& ids) override;

  HRESULT LoadIndexes() override;
  HRESULT CreateIndex(IIndex* index) override;
  HRESULT DeleteIndex(IIndex* index) override;
  int32_t GetSpatialIndexKind() override;
  HRESULT GetMinimumValue(std::u16string_view fieldName, VARIANT* value) override;
  HRESULT GetMaximumValue(std::u16string_view fieldName, VARIANT* value) override;
  HRESULT CountEachValue(std::u16string_view fieldName, std::vector<MTKeyCount>* counts) override;
  HRESULT SearchAttributeIndexes(SqlNodeWhere* where, QueryContext& context) override;
  HRESULT SearchSpatialIndex(const WKSEnvelope& envelope, QueryContext& context) override;
  HRESULT SearchIndexRange(const VARIANT& from, const VARIANT& to, QueryContext& context) override;
  HRESULT CombineObjectIdSets(IFIDSet* objectIds, QueryContext& context) override;

 private:
  friend class DeltaTracker;

  // Surrounds every change. Where the caller does not hold the write lock, the scope takes it, and
  // at its end flushes the table and gives it back.
  class WriteScope {
   public:
    explicit WriteScope(StandardDatafile* table) : m_table(*table) { ++table->m_changeCount; }
    ~WriteScope() {
      if (m_lock) m_table.Flush();
    }
    // For changes of rows: E_FAIL unless the table is open for writing.
    HRESULT Begin();
    // For changes of free space alone.
    HRESULT BeginUpkeep() { return m_table.m_isWriting ? S_OK : BeginWriting(); }
    // For all other changes.
    HRESULT OpenAndBegin();
    // For changes of rows that a DeltaTracker takes, if there is one. Those need no lock.
    HRESULT BeginUnlessTracking() { return m_table.m_delta ? S_OK : Begin(); }
    // For changes of the fields, and of all rows at once, which tracked changes would not survive.
    HRESULT BeginRestructuring();

   private:
    HRESULT BeginWriting();

    StandardDatafile& m_table;
    std::optional<TableLockHolder> m_lock;
  };

  // IndexedTable
  IFields* TableFields() override { return m_schema.fields; }
  ISpatialReference* TableSpatialReference() override { return m_schema.spatialReference; }
  WKSEnvelope TableExtent() override { return m_extent.xy; }
  int32_t CatalogVersion() override { return m_catalog->GetVersion(); }
  bool IsBeingCreated() override { return m_hasNoOldFiles; }
  int RowFileDescriptor() override { return m_files.Main().GetDescriptor(); }
  bool MayWrite() override;
  bool KeepsIndexes() override { return !m_hasNoNote; }
  HRESULT AnnounceChange() override;
  HRESULT SaveGridSizes() override;
  HRESULT ScanRowKeys(std::span<const int32_t> fields, const RowKeysVisitor& visit) override;
  HRESULT FindObjectId(int32_t from, int32_t* objectId) override;
  HRESULT TrimToLastObjectId(int32_t* objectId) override;

  bool IsOpenForWriting() const { return IsOpen() && m_files.Main().GetMode() == eReadWrite; }
  bool EnsureOpen();
  HRESULT OpenFiles(OpenMode mode);
  void CloseFiles();
  HRESULT ReadState();
  HRESULT TouchRowFile();

  TableDefinition Definition() const;
  HRESULT Adopt(const TableDefinition& definition, TableHeader header);
  HRESULT ReadHeader();
  HRESULT WriteHeader(const TableHeader& header);
  HRESULT StoreDefinition(const TableDefinition& definition);
  HRESULT WriteExtent(const ShapeExtent& extent);
  HRESULT ExpandExtent(const ShapeExtent& shape);
  template <class Change>
  HRESULT ChangeExtent(Change change);

  bool NeedsNote() const;
  HRESULT JoinNote();
  HRESULT RepairAfterPowerCut();
  HRESULT GoOnWithoutNote();
  HRESULT EndChangesWithoutNote();
  HRESULT LeaveNote(std::span<const int64_t> syncedSizes);
  HRESULT GiveSpaceBack();
  HRESULT RunUnderBriefLock(const std::function<HRESULT()>& step);
  HRESULT SyncContents();
  bool SyncAllFiles();
  HRESULT LookForPowerCut();
  HRESULT RepairOnOpening(OpenMode mode);
  HRESULT RepairContents();
  HRESULT RepairRows();

  HRESULT CreateFiles(int32_t offsetWidth, bool isCompanion);
  HRESULT FillNewFiles(int32_t offsetWidth, bool isCompanion);
  HRESULT CreateIndexOnField(int32_t field, bool isUnique);

  struct FieldChange;
  HRESULT ChangeField(int32_t position, Field* field);
  HRESULT PlanFieldChange(Field* field, FieldChange* change);
  HRESULT PrepareFieldChange(const FieldChange& change);
  HRESULT StoreFieldChange(const FieldChange& change);
  HRESULT FinishFieldChange(const FieldChange& change, bool isMade);

  // Null unless changes have been tracked.
  StandardDatafile* Companion() const;
  HRESULT CreateAsCompanionOf(const StandardDatafile& owner);
  // Writes to this table's own files, also while it tracks changes.
  HRESULT StoreRecords(int32_t objectId, const RowRecords& records);

  RowCursor<StandardRows> MakeCursor(QueryContext& context);
  HRESULT UpdateOneRow(int32_t objectId, const FieldValues& values, FieldMap fieldMap);
  HRESULT DeleteOneRow(int32_t objectId);
  template <class Action>
  HRESULT ForEachRow(QueryContext& context, Action action);

  // Made on first use; the table must be open.
  IndexManager& Indexes();
  void ForgetIndexes();
  bool SearchesDelta(const QueryContext& context) const;

  TableFiles m_files;
  // As it stands in the row file.
  TableHeader m_header;
  int32_t m_formatVersion = 0;
  RowFormat m_format;
  RowWriter m_writer;
  std::unique_ptr<IndexManager> m_indexManager;
  // Null unless delta tracking is on.
  std::unique_ptr<DeltaTracker> m_delta;

  // On the row file, while all that this object has read is true to the files.
  ChangeWatch m_watch;
  // From the first change under a write lock until Flush.
  bool m_isWriting = false;
  bool m_changedSinceOpen = false;
  // Files that were closed amid changes may lack rows on the disk, and those opened since do not
  // know. Close tells of it.
  bool m_hasMissedSync = false;
  // Refresh() has been called since BeginWriting asked for the lock.
  bool m_isFresh = false;
  bool m_fieldSetIsDirty = false;
  // A power cut has struck while somebody was writing, and nobody has repaired the table yet.
  bool m_mayBeTorn = false;
  UnsyncedNote m_note;
  // There could be no note for the last change.
  bool m_hasNoNote = false;
  // Where Close puts off its waits for the disk; null for most tables, which wait.
  UnsyncedFiles* m_unsynced = nullptr;
  // Holds the files of a temporary table.
  Path m_privateFolder;
};

}  // namespace tabrinx
