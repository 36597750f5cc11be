#include "storage/standard/standard_datafile.h"

#include <cmath>
#include <utility>

#include "platform/guarded.h"
#include "storage/standard/delta_tracker.h"
#include "system/files/directory_cursor.h"
#include "system/files/file.h"
#include "system/files/replace_file.h"
#include "system/files/unsynced_files.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// Without a lock, a writer may be moving the header, or removing a sub-file, just as it is read.
constexpr int kHeaderAttempts = 5;

bool IsAccessFailure(HRESULT result) {
  return result == kErrFileNotFound || result == E_ACCESSDENIED;
}

// Whether the range grew. NaN stands for no values in either.
bool ExpandRange(const ValueRange& added, ValueRange* range) {
  if (!(added.min <= added.max) || (range->min <= added.min && added.max <= range->max)) {
    return false;
  }
  *range = {std::fmin(range->min, added.min), std::fmax(range->max, added.max)};
  return true;
}

}  // namespace

StandardDatafile::StandardDatafile(TableCatalog* catalog, std::u16string_view name,
                                   std::u16string_view fileName)
    : Datafile(catalog, name, fileName),
      m_writer(&m_format, &m_files,
               [this](const ShapeExtent& shape) { return ExpandExtent(shape); }) {}

StandardDatafile::~StandardDatafile() { Close(); }

// --- Opening and closing -------------------------------------------------------------------------

HRESULT StandardDatafile::Open(OpenMode mode) {
  if (m_isRetired) return kErrTableNotFound;
  const bool wasOpen = IsOpen();
  if (wasOpen && m_mode >= mode) return Refresh();
  const bool isFirstOpening = m_schema.fields == nullptr;
  HRESULT result = OpenFiles(mode);
  if (SUCCEEDED(result) && m_mayBeTorn && NeedsNote()) result = RepairOnOpening(mode);
  if (SUCCEEDED(result)) return result;
  if (wasOpen) OpenFiles(m_mode);
  if (!IsAccessFailure(result)) return result;
  return isFirstOpening ? E_FAIL : ReportError(result, m_name);
}

bool StandardDatafile::EnsureOpen() {
  return SUCCEEDED(IsOpen() ? m_files.Recover() : Open(OpenMode::kReadOnly));
}

// Leaves the table closed after a failure.
HRESULT StandardDatafile::OpenFiles(OpenMode mode) {
  CloseFiles();
  const HRESULT result = Guarded([&] {
    RETURN_IF_FAILED(LookForPowerCut());
    RETURN_IF_FAILED(m_files.OpenMain(m_path, mode));
    return ReadState();
  });
  if (FAILED(result)) {
    CloseFiles();
    return result;
  }
  m_mode = mode;
  return S_OK;
}

void StandardDatafile::CloseFiles() {
  ++m_changeCount;
  m_isWriting = false;
  m_watch.Forget();
  m_hasMissedSync = m_hasMissedSync || m_files.HasMissedSync();
  m_files.Close();
  const SyncDeferral deferral(m_unsynced);
  if (m_indexManager && FAILED(m_indexManager->CloseIndexes())) m_hasMissedSync = true;
}

HRESULT StandardDatafile::Close() {
  const HRESULT flushed = Flush();
  const SyncDeferral deferral(m_unsynced);
  const bool needsSync = IsOpen() && std::exchange(m_changedSinceOpen, false);
  std::vector<int64_t> syncedSizes;
  HRESULT synced = S_OK;
  if (needsSync) {
    synced = Guarded([&] {
      // Before the wait, since others may be making the files longer.
      syncedSizes = m_files.ListStoredEnds();
      return m_files.Sync();
    });
  }
  if (m_hasMissedSync) synced = FirstFailure(synced, ReportError(kErrFileIo, m_name));
  const HRESULT indexes = m_indexManager ? m_indexManager->CloseIndexes() : S_OK;
  HRESULT result = FirstFailure(flushed, FirstFailure(synced, indexes));
  // After a failure the note has to stay, and so it has when one has closed the files amid changes.
  if (SUCCEEDED(result) && !m_changedSinceOpen) {
    result = Guarded([&] { return LeaveNote(syncedSizes); });
  }
  m_note = {};
  CloseFiles();
  m_hasMissedSync = false;
  return result;
}

void StandardDatafile::OrderWrites(UnsyncedFiles* rest) {
  m_unsynced = rest;
  m_files.SetOrdersWrites(true);
}

void StandardDatafile::SetMayBeTorn(bool on) {
  m_mayBeTorn = on;
  m_files.SetMayBeTorn(on);
}

bool StandardDatafile::IsWritable() const {
  const Path rowFile = FindFileIgnoringCase(m_path);
  return rowFile.Exists() && !File::IsReadOnly(rowFile);
}

// --- The write protocol --------------------------------------------------------------------------

HRESULT StandardDatafile::Refresh() {
  if (!IsOpen()) return E_FAIL;
  m_isFresh = true;
  // Nobody else has written since this object began to.
  return m_isWriting ? S_OK : ReadState();
}

HRESULT StandardDatafile::RefreshForReading() {
  if (!IsOpen() || m_isWriting) return Refresh();
  if (m_watch.IsUnchanged(m_files.Main().GetDescriptor())) {
    // A failed reading of the definitions must not be kept, or no query would use an index again.
    const ErrorSilencer silencer;
    if (m_indexManager) m_indexManager->RequireDefinitions();
    return S_OK;
  }
  RETURN_IF_FAILED(ReadState());
  // Only now, since the row file may be another one than before.
  m_watch.Remember(m_files.Main().GetDescriptor());
  return S_OK;
}

// Readers look at nothing but the row file to learn whether any file of the table has changed, and
// a store through a mapping need not move its time either.
HRESULT StandardDatafile::TouchRowFile() {
  m_watch.Forget();
  // After a failure this object may still hold a row file that has been replaced.
  RETURN_IF_FAILED(m_files.Recover());
  return m_files.Main().Touch() ? S_OK : ReportWriteFailure(m_files.Main());
}

// For an index that is about to be built.
HRESULT StandardDatafile::AnnounceChange() {
  if (!m_isWriting) {
    RETURN_IF_FAILED(TouchRowFile());
    if (m_isTemporary) return S_OK;
    // A writer who had no note and was killed may have left rows that are not on the disk yet.
    RETURN_IF_FAILED(m_files.Sync());
    return SyncName(m_path) == S_OK ? S_OK : ReportError(kErrFileIo, m_name);
  }
  // Only who asks for an index gets here without a note, and has to hear why there is none.
  return m_hasNoNote && NeedsNote() ? m_note.ReportFailure() : S_OK;
}

HRESULT StandardDatafile::ReadState() {
  m_watch.Forget();
  if (m_mayBeTorn) RETURN_IF_FAILED(LookForPowerCut());
  HRESULT result = E_FAIL;
  bool filesFitLayout = true;
  for (int attempts = kHeaderAttempts; attempts > 0 && FAILED(result); --attempts) {
    if (!m_files.Main().Refresh()) {
      result = E_FAIL;
      break;
    }
    result = ReadHeader();
    if (FAILED(result)) continue;
    if (!m_files.Main().SetHasEmptyRecords(m_format.layout.HasEmptyRecords())) {
      result = E_FAIL;
      break;
    }
    result = m_files.OpenOutOfLine(m_format.layout.OutOfLineFieldNames());
    filesFitLayout = SUCCEEDED(result);
  }
  if (!filesFitLayout) CloseFiles();
  RETURN_IF_FAILED(result);
  // The rows can be read without their indexes. A change needs them, and so does WriteScope.
  if (m_indexManager) m_indexManager->RefreshIndexes();
  return S_OK;
}

bool StandardDatafile::MayWrite() {
  return m_isWriting ||
         (IsOpenForWriting() && (m_isTemporary || m_catalog->HoldsLock(m_name, LockKind::kWrite)));
}

HRESULT StandardDatafile::WriteScope::Begin() {
  RETURN_IF_FAILED(BeginUpkeep());
  RETURN_IF_FAILED(m_table.m_files.Recover());
  return m_table.Indexes().RequireDefinitions();
}

HRESULT StandardDatafile::WriteScope::BeginWriting() {
  if (!m_table.IsOpenForWriting()) return E_FAIL;
  if (!m_table.MayWrite()) {
    m_lock.emplace(m_table.m_catalog, m_table.m_name, LockKind::kWrite);
    m_table.m_isFresh = false;
    // Without the lock this scope must not flush the table, which may need another scope.
    HRESULT result = Guarded([&] { return m_lock->Acquire(); });
    // The catalogue refreshes only the tables of its cache, and those only under the first lock.
    if (SUCCEEDED(result) && !m_table.m_isFresh) result = m_table.Refresh();
    if (FAILED(result)) {
      m_lock.reset();
      return result;
    }
  }
  RETURN_IF_FAILED(m_table.TouchRowFile());
  RETURN_IF_FAILED(m_table.JoinNote());
  // Due twice: before the first change, since writers who are always killed never close the table,
  // and on closing, which begins to write once more.
  if (!m_table.m_changedSinceOpen && m_table.m_note.IsOnlyWriter()) {
    const bool afterKill = m_table.m_note.CountKilledWriters() > 0;
    RETURN_IF_FAILED(m_table.m_files.FindLostSpace(afterKill));
  }
  m_table.m_isWriting = m_table.m_changedSinceOpen = true;
  return S_OK;
}

HRESULT StandardDatafile::WriteScope::OpenAndBegin() {
  if (!m_table.IsOpenForWriting() && FAILED(m_table.Open(OpenMode::kReadWrite))) return E_FAIL;
  return Begin();
}

HRESULT StandardDatafile::WriteScope::BeginRestructuring() {
  if (m_table.m_delta) return ReportError(kErrSchemaLockConflict, m_table.m_name);
  RETURN_IF_FAILED(OpenAndBegin());
  // The row file may be replaced by a shorter one.
  if (!m_table.m_note.ForgetSizes()) return ReportError(kErrFileIo, m_table.m_name);
  RETURN_IF_FAILED(m_table.m_files.FinishUndo());
  return m_table.SaveHeaderIfDirty();
}

HRESULT StandardDatafile::Flush() {
  if (!IsOpen()) return S_OK;
  const HRESULT header = Guarded([&] { return SaveHeaderIfDirty(); });
  const HRESULT indexes =
      Guarded([&] { return m_indexManager ? m_indexManager->FlushIndexes() : S_OK; });
  HRESULT records = Guarded([&] { return m_files.WriteHeaders(); });
  if (m_isWriting && m_hasNoNote && NeedsNote()) {
    records = FirstFailure(records, Guarded([&] { return SyncContents(); }));
  }
  m_isWriting = false;
  RETURN_IF_FAILED(header);
  RETURN_IF_FAILED(records);
  return indexes;
}

// --- The header ----------------------------------------------------------------------------------

TableDefinition StandardDatafile::Definition() const {
  return {m_formatVersion, m_format.options, m_schema, m_extent};
}

HRESULT StandardDatafile::Adopt(const TableDefinition& definition, TableHeader header) {
  RETURN_IF_FAILED(RowFormat::Make(definition.schema, definition.options, &m_format));
  m_format.givesStoredRasters = m_isTemporary;
  m_formatVersion = definition.formatVersion;
  m_schema = definition.schema;
  m_extent = definition.extent;
  m_header = std::move(header);
  m_fieldSetIsDirty = false;
  return S_OK;
}

HRESULT StandardDatafile::ReadHeader() {
  std::vector<uint8_t> stored;
  if (!m_files.Main().ReadTableHeader(&stored)) return E_UNEXPECTED;
  if (m_header.Matches(stored)) return S_OK;

  TableHeader header;
  TableDefinition definition;
  RETURN_IF_FAILED(TableHeader::Decode(stored, &header, &definition));
  if (!header.HasSameFields(m_header)) return Adopt(definition, std::move(header));

  // Callers hold the field objects, so those stay for as long as they are true.
  m_extent = definition.extent;
  if (HasGeometry()) {
    if (const InterfacePtr<IGeographicCoordinateSystem2> geographic = m_schema.spatialReference) {
      geographic->SetLongitudeRangeFromExtent(&m_extent.xy);
    }
    m_schema.GetGeometryDef().SetGridSizes(definition.schema.GetGeometryDef().GridSizes());
  }
  // Last, or a lack of memory would leave the old grid sizes for good: one header is read once.
  m_header = std::move(header);
  return S_OK;
}

HRESULT StandardDatafile::WriteHeader(const TableHeader& header) {
  TableSubfile& rowFile = m_files.Main();
  return rowFile.WriteTableHeader(header.Bytes()) ? S_OK : ReportWriteFailure(rowFile);
}

HRESULT StandardDatafile::SaveGridSizes() {
  TableHeader header = m_header;
  header.PutGridSizes(m_schema.GetGeometryDef().GridSizes());
  RETURN_IF_FAILED(WriteHeader(header));
  m_header = std::move(header);
  return S_OK;
}

HRESULT StandardDatafile::SetFieldSetDirty() {
  if (m_schema.fields == nullptr) return E_FAIL;
  m_fieldSetIsDirty = true;
  return S_OK;
}

HRESULT StandardDatafile::SaveHeaderIfDirty() {
  if (!m_fieldSetIsDirty) return S_OK;
  WriteScope scope(this);
  if (const HRESULT result = scope.OpenAndBegin(); FAILED(result)) {
    return ReportError(result, m_name);
  }
  if (!m_fieldSetIsDirty) return ReportError(kErrSchemaLockConflict, m_name);

  TableDefinition definition = Definition();
  RETURN_IF_FAILED(TableSchema::FromFields(m_schema.fields, &definition.schema));
  const HRESULT result = StoreDefinition(definition);
  if (result == kErrNotSupported || result == kErrSpatialReferenceInvalid) {
    // No later attempt would fare better, so the fields become the stored ones again.
    m_header = TableHeader();
    RETURN_IF_FAILED(ReadHeader());
    RETURN_IF_FAILED(Indexes().RefreshIndexes());
  }
  return result;
}

// Refuses a definition that could not be read back, or by which the rows would be misread.
HRESULT StandardDatafile::StoreDefinition(const TableDefinition& definition) {
  TableHeader header;
  TableDefinition readBack;
  RowFormat format;
  RETURN_IF_FAILED(TableHeader::Normalize(definition, &header, &readBack));
  RETURN_IF_FAILED(RowFormat::Make(readBack.schema, readBack.options, &format));
  if (!format.layout.IsCompatible(m_format.layout)) return ReportError(kErrNotSupported, m_name);
  const bool mayHaveRows = m_files.Main().GetRowCount() > 0 || m_delta;
  if (mayHaveRows && !format.shapes.CanRead(m_format.shapes)) {
    return ReportError(kErrSpatialReferenceInvalid, m_name);
  }

  // The field objects stay, but shapes are stored on the very grid that readers will find.
  readBack.schema.fields = definition.schema.fields;
  const auto store = [&] {
    RETURN_IF_FAILED(WriteHeader(header));
    RETURN_IF_FAILED(Adopt(readBack, header));
    if (HasGeometry()) m_schema.GetGeometryDef().putref_SpatialReference(m_schema.spatialReference);
    return S_OK;
  };
  return header.HasSameGrid(m_header) ? store() : Indexes().ChangeGrid(store);
}

// --- Extent and spatial reference ----------------------------------------------------------------

HRESULT StandardDatafile::WriteExtent(const ShapeExtent& extent) {
  TableHeader header = m_header;
  header.PutExtent(m_schema, extent);
  RETURN_IF_FAILED(WriteHeader(header));
  m_header = std::move(header);
  m_extent = extent;
  return S_OK;
}

HRESULT StandardDatafile::ExpandExtent(const ShapeExtent& shape) {
  ShapeExtent extent = m_extent;
  extent.xy.Union(shape.xy);
  const bool zGrew = ExpandRange(shape.z, &extent.z);
  const bool mGrew = ExpandRange(shape.m, &extent.m);
  return zGrew || mGrew || extent.xy != m_extent.xy ? WriteExtent(extent) : S_OK;
}

// `change` answers false when the table lacks what it would change.
template <class Change>
HRESULT StandardDatafile::ChangeExtent(Change change) {
  if (!HasGeometry()) return E_FAIL;
  WriteScope scope(this);
  RETURN_IF_FAILED(scope.OpenAndBegin());
  ShapeExtent extent = m_extent;
  return HasGeometry() && change(extent) ? WriteExtent(extent) : S_FALSE;
}

HRESULT StandardDatafile::SetExtent(const WKSEnvelope& envelope) {
  return ChangeExtent([&](ShapeExtent& extent) {
    extent.xy = envelope;
    return true;
  });
}

HRESULT StandardDatafile::SetZRange(double minimum, double maximum) {
  return ChangeExtent([&](ShapeExtent& extent) {
    extent.z = {minimum, maximum};
    return m_schema.hasZ;
  });
}

HRESULT StandardDatafile::SetMRange(double minimum, double maximum) {
  return ChangeExtent([&](ShapeExtent& extent) {
    extent.m = {minimum, maximum};
    return m_schema.hasM;
  });
}

HRESULT StandardDatafile::SetSpatialReference(ISpatialReference* spatialReference) {
  if (!HasGeometry()) return E_FAIL;
  if (spatialReference == nullptr) return E_POINTER;
  WriteScope scope(this);
  RETURN_IF_FAILED(scope.OpenAndBegin());
  TableDefinition definition = Definition();
  definition.schema.spatialReference = spatialReference;
  RETURN_IF_FAILED(StoreDefinition(definition));
  return m_catalog->RegisterSpatialReference(spatialReference);
}

}  // namespace tabrinx
