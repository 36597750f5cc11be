#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/automation.h"
#include "schema/field_values.h"
#include "storage/query_context.h"
#include "storage/table_catalog.h"
#include "storage/table_schema.h"
#include "system/files/paths.h"
#include "system/planar/shape_layout.h"

namespace tabrinx {

class InsertBuffer;
struct MTKeyCount;
class UnsyncedFiles;

// The numbers are stored in the catalogue's list of tables.
enum class DatafileFormat : int32_t { kStandard = 0, kCompressed = 1, kVirtual = 2 };

// For each field of the table, its slot in the caller's FieldValues; negative when the field is
// not wanted. The empty map means all fields, each in the slot of its own position.
using FieldMap = std::span<const int32_t>;

struct InsertOptions {
  // Off: the row is stored under the caller's id.
  bool assignObjectId = true;
  // The new GlobalID is also written into the caller's values.
  bool assignGlobalIds = true;
  // When given, the row waits there until FlushInsertBuffer.
  InsertBuffer* buffer = nullptr;
};

// The sets that receive the object ids of tracked changes. Each may be null.
struct DeltaIdSets {
  static HRESULT Add(IFIDSet* set, int32_t objectId) {
    return set == nullptr || SUCCEEDED(set->Add(objectId)) ? S_OK : E_OUTOFMEMORY;
  }

  IFIDSet* inserted = nullptr;
  IFIDSet* updated = nullptr;
  IFIDSet* deleted = nullptr;
};

// One table, of whatever format: the only way to its fields, rows and indexes.
//
//   QueryContext context;
//   std::unique_ptr<FieldValues> values = table->CreateRowValues(false);
//   RETURN_IF_FAILED(table->CreateContext(context, {}));
//   HRESULT result;
//   while ((result = table->NextRow(context, *values, {})) == S_OK) ...
//   if (result != kEndOfRows) return result;
//
// The catalogue makes and owns the object. What other processes have written is seen, and the files
// hold still, only under a lock; storage/table_catalog.h has the rules. One thread at a time.
class Datafile {
 public:
  Datafile(const Datafile&) = delete;
  Datafile& operator=(const Datafile&) = delete;
  virtual ~Datafile();

  // --- What every table knows about itself -------------------------------------------------------

  virtual DatafileFormat GetFileFormat() const = 0;
  TableCatalog* GetCatalog() const { return m_catalog; }
  const Path& GetPath() const { return m_path; }
  // The name in the catalogue, under which the table is locked. The files do not carry it.
  const std::u16string& GetName() const { return m_name; }
  void SetName(std::u16string_view name) { m_name = name; }
  const GUID& GetGuid() const { return m_guid; }
  // The catalogue retires the object of a table that it has deleted. Such an object never opens
  // again (kErrTableNotFound), since its file name may come to be that of another table.
  void Retire() { m_isRetired = true; }
  bool IsRetired() const { return m_isRetired; }
  bool IsTemporary() const { return m_isTemporary; }
  OpenMode GetOpenMode() const { return m_mode; }
  bool IsLoadOnlyMode() const { return m_loadOnlyMode; }

  // Without fields before the first Open. Replaced when Refresh finds other fields.
  const TableSchema& GetSchema() const { return m_schema; }
  bool HasGeometry() const { return m_schema.shapeField != kNoField; }
  // The table's own field set, not a copy; E_FAIL before the first Open.
  HRESULT GetFields(IFields** fields) const;
  // One slot for each field, marked as made for the present schema. Null before the first Open.
  std::unique_ptr<FieldValues> CreateRowValues(bool fillDefaults) const;

  // E_FAIL for a table without geometry.
  HRESULT GetSpatialReference(ISpatialReference** spatialReference) const;
  // E_FAIL without geometry. S_FALSE when shapes can lie outside, since a power cut.
  virtual HRESULT GetExtent(WKSEnvelope* extent) const;
  // E_FAIL for a table without geometry, S_FALSE when its shapes have no Z.
  HRESULT GetZRange(double* minimum, double* maximum) const;
  // E_FAIL for a table without geometry, S_FALSE when its shapes have no M.
  HRESULT GetMRange(double* minimum, double* maximum) const;
  // `rectangle`, widened until it meets every envelope that the table has stored for a shape with a
  // point in it.
  virtual WKSEnvelope CandidateArea(const WKSEnvelope& rectangle) const;
  virtual HRESULT SetSpatialReference(ISpatialReference* spatialReference) = 0;
  virtual HRESULT SetExtent(const WKSEnvelope& extent) = 0;
  virtual HRESULT SetZRange(double minimum, double maximum) = 0;
  virtual HRESULT SetMRange(double minimum, double maximum) = 0;

  // --- Life cycle --------------------------------------------------------------------------------

  // Makes the files from a copy of `fields` and leaves the table open for writing. The empty
  // keyword means DEFAULTS. Needs no lock, since nobody else knows the table yet.
  virtual HRESULT Create(IFields* fields, std::u16string_view keyword) = 0;
  // For the system tables, on which all others depend. Every change of a row waits for the disk, so
  // that a power cut can take back whole changes only, the latest ones first, and never harms
  // another row. After Flush, or once the last write lock is given back, all rows are on the disk.
  // What else Close would wait for is entered in `rest`, which must outlive the table. Until that
  // is synced, a power cut can leave counts and indexes that are older than the rows.
  virtual void OrderWrites(UnsyncedFiles* /*rest*/) {}
  // Says that a power cut can have left counts and indexes that are older than the rows, or that
  // this is over and done with. While it is on, counts are taken from the rows, and no index
  // answers. Holds from the next Open or Refresh.
  virtual void SetMayBeTorn(bool /*on*/) {}
  // Stores counts that are taken from the rows, and builds all indexes anew. Needs the write lock.
  virtual HRESULT Repair() { return S_OK; }
  // Before Create: the caller knows that no file is named after the table, so none is looked for.
  void ExpectNoOldFiles() { m_hasNoOldFiles = true; }
  // On an open table: raises the mode, never lowers it, and refreshes.
  virtual HRESULT Open(OpenMode mode) = 0;
  virtual bool IsOpen() const = 0;
  virtual bool IsWritable() const { return false; }
  // Reads anew all that another process may have changed.
  virtual HRESULT Refresh() { return S_OK; }
  // Refreshes for a read lock that has just been granted. Keeps the caches if it can tell that
  // nobody has written since the last such call.
  virtual HRESULT RefreshForReading() { return Refresh(); }
  // Due before the first write lock after an opening for writing: some of the waits for the disk
  // that the first change needs, which are then made while nobody has to wait for this process.
  virtual void PrepareForWriting() {}
  // Ends a run of changes; due before the last write lock is given back. Cheap without changes.
  virtual HRESULT Flush() = 0;
  // Says that a field of the table's own field set was altered in place.
  virtual HRESULT SetFieldSetDirty() = 0;
  virtual HRESULT SaveHeaderIfDirty() = 0;
  // Flushes, and waits for the disk if anything was written. The table is closed whatever the
  // result; the object keeps its schema and can be opened again.
  virtual HRESULT Close() = 0;
  // In load-only mode the indexes are not kept up; they are built when it ends.
  virtual HRESULT SetLoadOnlyMode(bool on, bool* fieldSetWasDirty = nullptr);

  // --- The files as a whole ----------------------------------------------------------------------

  // Closes the table and removes its files, but no lock files. kErrSchemaLockConflict, with nothing
  // removed, while somebody else has the table open.
  virtual HRESULT Delete() = 0;
  // `fileName` is the row file's new name, without a folder.
  virtual HRESULT Rename(std::u16string_view fileName) = 0;
  // Copies all files into `folder`, under the base name `newName` unless that is empty.
  HRESULT Copy(std::u16string_view folder, std::u16string_view newName = {}) const;
  virtual HRESULT SetGuid(const GUID& guid) = 0;
  // Drops all rows; object ids start at 1 again.
  virtual HRESULT Truncate() = 0;
  virtual HRESULT Upgrade(int32_t /*databaseVersion*/) { return S_OK; }
  // Gives the space of deleted and moved rows back. Rows keep their ids, and cursors read on; the
  // ids of deleted rows above the highest row are given out again.
  virtual HRESULT Compact() { return E_NOTIMPL; }
  // Whether that would do anything. Needs a lock, but not that for writing.
  virtual bool NeedsCompaction() { return true; }

  // --- Changing fields ---------------------------------------------------------------------------
  // Each succeeds exactly when the change was made, and works while others have the table open. The
  // table then has a new field set: earlier cursors and values no longer fit when fields came, went
  // or were renamed. Names are compared without case; an unknown one is kErrFieldNotFound.

  // Normalises `field` (storage/name_rules.h) and appends a copy. Rows read NULL in it, or get a
  // GlobalID each. For a managed raster field it also calls EnsureRasterSideTables.
  virtual HRESULT AddField(IField* /*field*/) { return E_NOTIMPL; }
  // The field's indexes go with it.
  virtual HRESULT DeleteField(TextView /*name*/) { return E_NOTIMPL; }
  virtual HRESULT RenameField(TextView /*oldName*/, TextView /*newName*/) { return E_NOTIMPL; }
  // Puts a copy of the field in its place, after `alter` has changed that or refused to.
  virtual HRESULT AlterField(TextView /*name*/, const std::function<HRESULT(Field&)>& /*alter*/) {
    return E_NOTIMPL;
  }
  virtual HRESULT AlterFieldEditable(TextView /*name*/, VARIANT_BOOL) { return E_NOTIMPL; }
  // Takes over type, length, precision and scale; `definition` may differ in nothing else. The type
  // can change only while there are no rows. kErrRowBadValue when a stored text would be too long.
  virtual HRESULT AlterFieldDefinition(TextView /*name*/, IField* /*definition*/) {
    return E_NOTIMPL;
  }
  // kErrRowBadValue when a stored text would be too long.
  virtual HRESULT AlterFieldLength(TextView /*name*/, int32_t /*length*/) { return E_NOTIMPL; }
  // kErrFieldNotNullable when a row has a NULL that it may no longer have.
  virtual HRESULT AlterFieldIsNullable(TextView /*name*/, VARIANT_BOOL) { return E_NOTIMPL; }

  // --- Rasters -----------------------------------------------------------------------------------

  // Has the catalogue create the four "fras_" tables of a managed raster field; S_FALSE for a table
  // without one. The catalogue calls it for a new table, once it can create further ones.
  virtual HRESULT EnsureRasterSideTables(TextView /*keyword*/) { return S_FALSE; }
  // Gives the raster field's definition that spatial reference, to be stored by SaveHeaderIfDirty.
  // E_FAIL unless the table has both a raster and a geometry field.
  virtual HRESULT UpdateRasterDef(ISpatialReference* spatialReference) = 0;

  // --- Reading rows ------------------------------------------------------------------------------

  virtual int32_t GetRowCount() = 0;
  // -1 without rows.
  virtual int32_t GetMinObjectID() = 0;
  // The highest id that was given out, whether or not its row still exists.
  virtual int32_t GetMaxObjectID() = 0;
  virtual bool IsRowDeleted(int32_t objectId) = 0;
  // How many bytes the table takes, but for the holes of its files. Rows without long runs of zeros
  // have no more.
  virtual int64_t CountBytesOutsideHoles() const { return INT64_MAX; }

  // Makes the cursor. Set the context's where clause, expression columns, spatial predicate and
  // flags first; later calls may ask only for fields that `fieldMap` asks for.
  virtual HRESULT CreateContext(QueryContext& context, FieldMap fieldMap) = 0;
  // The next row that passes the filters, or kEndOfRows. A shape or blob is loaded into the object
  // that its slot holds, or into a new one. After a failure the walk can go on with the next row.
  virtual HRESULT NextRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) = 0;
  // The row of the context's object id, unfiltered; S_FALSE when there is none.
  virtual HRESULT FetchRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) = 0;

  // CreateContext for a whole query (storage/query/preparation.cc). Binds the columns of the
  // context's statement, has `subqueries` run those, searches the indexes for its condition and its
  // spatial predicate, and sorts or groups the rows. Due once for a context; discard that after a
  // failure.
  HRESULT OpenSortedEnumerator(QueryContext& context, FieldMap fieldMap,
                               SubqueryRunner* subqueries = nullptr);
  // NextRow after OpenSortedEnumerator. Of a group, item i of the select list goes into slot i.
  HRESULT NextResultRow(QueryContext& context, FieldValues& values, FieldMap fieldMap);
  // While this stays the same, nothing was written through this object, nor was it closed.
  uint64_t GetChangeCount() const { return m_changeCount; }

  // --- Writing rows ------------------------------------------------------------------------------
  // A row for which S_OK was answered survives the death of the process; a failure changes no row.

  // `values` has one slot for each field, in field order. Values are converted to the fields'
  // types.
  virtual HRESULT InsertRow(FieldValues& values, int32_t* objectId, InsertOptions options = {}) = 0;
  virtual HRESULT FlushInsertBuffer(InsertBuffer& /*buffer*/) { return E_NOTIMPL; }
  // Gives the row of the context's object id the values that are mapped and marked as changed.
  virtual HRESULT UpdateRow(QueryContext& context, const FieldValues& values,
                            FieldMap fieldMap) = 0;
  virtual HRESULT DeleteRow(QueryContext& context) = 0;
  // UpdateRow for every row of the cursor. Goes on after a failure and returns the first.
  virtual HRESULT UpdateAllRows(QueryContext& context, const FieldValues& values,
                                FieldMap fieldMap) = 0;
  // DeleteRow for every row of the cursor. Goes on after a failure and returns the first.
  virtual HRESULT DeleteAllRows(QueryContext& context) = 0;

  // --- Delta tracking ----------------------------------------------------------------------------
  // While it is on, changes of rows are kept aside and only this object sees them; the death of the
  // process loses them. Others can read the table but not write it, and changing its fields,
  // Compact and Truncate answer kErrSchemaLockConflict.

  virtual HRESULT EnableDeltaTracking() { return E_NOTIMPL; }
  // Merges the changes into the table, or drops them; S_FALSE when tracking is off. After a failure
  // it is still on, with some of the changes merged, and the call can be repeated.
  virtual HRESULT DisableDeltaTracking(bool /*apply*/, const DeltaIdSets& /*merged*/ = {}) {
    return S_OK;
  }
  // A session groups changes. Only one that records them can be rolled back or undone. S_FALSE when
  // a session is open already, kErrNotEditing when tracking is off.
  virtual HRESULT BeginDeltaSession(bool /*record*/) { return E_NOTIMPL; }
  // S_FALSE without a session, kErrNotEditing when tracking is off.
  virtual HRESULT CommitDeltaSession() { return S_OK; }
  // S_FALSE without a session, kErrNotEditing when tracking is off.
  virtual HRESULT RollBackDeltaSession() { return S_OK; }
  // Takes the last recorded session back. `updated` gains the ids of the rows that change by that,
  // `inserted` those of the rows that go, and both are sorted. S_FALSE when no session is left,
  // E_FAIL within one, kErrNotEditing when tracking is off.
  virtual HRESULT UndoDeltaSession(std::vector<int32_t>* /*updated*/,
                                   std::vector<int32_t>* /*inserted*/) {
    return E_NOTIMPL;
  }
  // Brings back the session that was undone last. Lists and results as for UndoDeltaSession.
  virtual HRESULT RedoDeltaSession(std::vector<int32_t>* /*updated*/,
                                   std::vector<int32_t>* /*inserted*/) {
    return E_NOTIMPL;
  }
  virtual bool IsInDeltaSession() const { return false; }
  virtual bool CanUndoDeltaSession() const { return false; }
  virtual bool CanRedoDeltaSession() const { return false; }
  // Whether there are tracked changes, in the running session or at all.
  virtual bool HasDeltaRows(bool /*sessionOnly*/) const { return false; }
  // The rows that were changed, in the running session or at all.
  virtual HRESULT GetDeltaState(bool /*sessionOnly*/, const DeltaIdSets&) { return E_NOTIMPL; }

  // --- Indexes -----------------------------------------------------------------------------------

  virtual HRESULT LoadIndexes() = 0;
  HRESULT GetIndexes(IIndexes** indexes);
  virtual HRESULT CreateIndex(IIndex* index) = 0;
  // Removes the index that has the name of `index`.
  virtual HRESULT DeleteIndex(IIndex* index) = 0;
  // -1 without a spatial index, 1 for the older grid, 2 for the current one.
  virtual int32_t GetSpatialIndexKind() { return 2; }
  // The lowest key of the field's index; a failure when no index can tell.
  virtual HRESULT GetMinimumValue(std::u16string_view fieldName, VARIANT* value);
  // The highest key of the field's index; a failure when no index can tell.
  virtual HRESULT GetMaximumValue(std::u16string_view fieldName, VARIANT* value);
  // The values of an integer field, each with its number of rows. Anything but S_OK when no index
  // can tell, as when there are rows with NULL.
  virtual HRESULT CountEachValue(std::u16string_view /*fieldName*/,
                                 std::vector<MTKeyCount>* /*counts*/) {
    return E_NOTIMPL;
  }

  // A search narrows the context's index result set and rewinds it. It leaves the set alone when no
  // index helps, and after a failure.
  virtual HRESULT SearchAttributeIndexes(SqlNodeWhere* where, QueryContext& context) = 0;
  virtual HRESULT SearchSpatialIndex(const WKSEnvelope& envelope, QueryContext& context) = 0;
  virtual HRESULT SearchIndexRange(const VARIANT& from, const VARIANT& to,
                                   QueryContext& context) = 0;
  virtual HRESULT CombineObjectIdSets(IFIDSet* objectIds, QueryContext& context) = 0;

 protected:
  // Without `fileName` the table is temporary: its files lie outside the catalogue's folder.
  Datafile(TableCatalog* catalog, std::u16string_view name, std::u16string_view fileName);

  TableCatalog* const m_catalog;
  Path m_path;  // of the row file
  std::u16string m_name;
  OpenMode m_mode = OpenMode::kReadOnly;
  GUID m_guid = GUID_NULL;
  const bool m_isTemporary;
  bool m_isRetired = false;
  bool m_hasNoOldFiles = false;  // Holds until the end of Create.
  bool m_loadOnlyMode = false;
  uint64_t m_changeCount = 0;
  TableSchema m_schema;
  // Covers all shapes that the table has held since it was last truncated.
  ShapeExtent m_extent;
  // Set by LoadIndexes.
  InterfacePtr<IIndexes> m_indexes;

 private:
  HRESULT GetObjectIdBound(std::u16string_view fieldName, int32_t (Datafile::*bound)(),
                           VARIANT* value);
};

// Removes the row file and then all that is named after it, except lock files. Nothing is removed
// when the row file cannot be: kErrSchemaLockConflict while somebody has it open, else E_FAIL.
HRESULT DeleteTableFiles(const Path& rowFile);

}  // namespace tabrinx
