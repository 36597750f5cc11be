/*
 * Lays pending row changes over a table and later writes them into it. Every write first calls
 * OpenDeltaTable, which makes the companion on demand, and then runs through Record, so that a
 * session can log the state before it. GetState and SetState read and replace what is known of one
 * id, across the companion and the set of deleted ids. Reads choose between the owner's files and
 * the companion's, and Merge carries deletions and then rows over to the owner.
 */
#include "storage/standard/delta_tracker.h"

#include <algorithm>

#include "platform/guarded.h"
#include "schema/fid_set.h"
#include "schema/index_set.h"
#include "storage/standard/standard_datafile.h"
#include "system/objects/clone.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// All records of a row; nothing when there is no such row.
HRESULT ReadRecords(const TableFiles& files, const RowLayout& layout, int32_t objectId,
                    std::optional<RowRecords>* records) {
  // A success other than S_OK means that there is no row, and clears `records`. A failure leaves
  // them as they were.
  StoredRow row;
  const HRESULT result = files.ReadRow(objectId, RowPortion::Whole(layout), &row);
  RETURN_IF_FAILED(result);
  records->reset();
  if (result == S_OK) *records = std::move(row.records);
  return S_OK;
}

}  // namespace

DeltaTracker::DeltaTracker(StandardDatafile* owner)
    : m_owner(*owner), m_editLock(owner->GetCatalog(), owner->GetName(), LockKind::kEdit) {}

// The members outlive this body, so the edit lock is still held while the companion's files are
// deleted. Guarded keeps an exception from leaving the destructor.
DeltaTracker::~DeltaTracker() {
  if (m_companion) Guarded([&] { return m_companion->Delete(); });
}

HRESULT DeltaTracker::Start() {
  RETURN_IF_FAILED(m_editLock.Acquire());
  // Refreshing comes after the lock: before it, others could still change the table that has just
  // been read.
  return m_owner.Refresh();
}

// --- The companion -------------------------------------------------------------------------------

// The companion of a table with managed rasters lies in the workspace, where the catalogue finds it
// by its name. The object is the tracker's own all the same, so that it can end with its owner.
HRESULT DeltaTracker::MakeCompanion(std::unique_ptr<StandardDatafile>* companion) const {
  TableCatalog* catalog = m_owner.GetCatalog();
  const TableSchema& schema = m_owner.GetSchema();
  const std::u16string name = u"DELTA_" + m_owner.GetName();
  std::u16string fileName;
  if (schema.rasterField != kNoField && schema.rasterKind == ManagedRaster) {
    Datafile* listed = nullptr;
    RETURN_IF_FAILED(catalog->CreateSideTable(name, schema.fields, u"DELTA", &listed));
    const DatafileHolder holder(catalog, name);
    fileName = listed->GetPath().GetFileName();
  }
  *companion = std::make_unique<StandardDatafile>(catalog, name, fileName);
  return S_OK;
}

// Can be called again at any time; the companion is made once. GetState and SetState use it
// without a null test, so this has to succeed before them.
HRESULT DeltaTracker::OpenDeltaTable() {
  if (!m_owner.IsOpen()) return E_FAIL;
  RETURN_IF_FAILED(m_owner.m_files.Recover());
  // Goes up with each call, even if the change that follows fails.
  ++m_owner.m_changeCount;
  if (m_companion) return S_OK;

  InterfacePtr<IIndexes> indexes;
  RETURN_IF_FAILED(m_owner.GetIndexes(&indexes));
  std::unique_ptr<StandardDatafile> companion;
  RETURN_IF_FAILED(MakeCompanion(&companion));
  const HRESULT result = Guarded([&] {
    RETURN_IF_FAILED(companion->CreateAsCompanionOf(m_owner));
    // The companion gets clones of the owner's indexes, so that MergeSearchResults can put the
    // same question to it.
    for (Index* index : *IndexSet::From(indexes)) {
      RETURN_IF_FAILED(companion->CreateIndex(CloneObject(index)));
    }
    return companion->SetLoadOnlyMode(m_owner.IsLoadOnlyMode());
  });
  if (FAILED(result)) {
    // The destructor deletes only m_companion, which is not set yet, so a half-made companion has
    // to be deleted here. The next call then starts afresh.
    companion->Delete();
    return result;
  }
  m_companion = std::move(companion);
  // A plain pointer into the companion, valid because the tracker keeps that object for the rest
  // of its life.
  m_rows.companion = &m_companion->m_files;
  return S_OK;
}

HRESULT DeltaTracker::ForEachCompanionRow(const std::function<HRESULT(int32_t)>& visit) const {
  if (!m_companion) return S_OK;
  RETURN_IF_FAILED(m_companion->m_files.Recover());
  for (int32_t objectId = 0;;) {
    // Each search starts from the id found last, and an answer of 0 ends the walk. With rows 3 and
    // 8 it starts from 0, 3 and 8.
    if (!m_companion->m_files.Main().FindNextObjectID(objectId, &objectId)) return E_FAIL;
    if (objectId == 0) return S_OK;
    if (!m_rows.deleted.contains(objectId)) RETURN_IF_FAILED(visit(objectId));
  }
}

HRESULT DeltaTracker::GetState(int32_t objectId, RowState* state) const {
  state->isDeleted = m_rows.deleted.contains(objectId);
  return ReadRecords(m_companion->m_files, m_owner.m_format.layout, objectId, &state->records);
}

HRESULT DeltaTracker::SetState(int32_t objectId, const RowState& state) {
  // Noting the id can fail too, and so comes first.
  const bool isNewlyDeleted = state.isDeleted && m_rows.deleted.insert(objectId).second;
  const HRESULT result = Guarded([&] {
    if (state.records) return m_companion->StoreRecords(objectId, *state.records);
    const HRESULT found = m_companion->m_files.FindRow(objectId);
    QueryContext context(objectId);
    // A row that the companion does not have is no failure, as there is nothing to remove.
    return found == S_OK ? m_companion->DeleteRow(context) : FirstFailure(found, S_OK);
  });
  // After a failure the id is erased only if this call added it; one noted earlier stays. After a
  // success it is erased when the new state is not deleted.
  if (FAILED(result) ? isNewlyDeleted : !state.isDeleted) m_rows.deleted.erase(objectId);
  return result;
}

// --- Reading -------------------------------------------------------------------------------------

// A companion that cannot be read must not pass for empty: its rows would be dropped unmerged.
bool DeltaTracker::HasRows() const {
  int32_t first = 0;
  return !m_rows.deleted.empty() || !m_rows.MergeNextObjectID(0, &first) || first != 0;
}

HRESULT DeltaTracker::FindRow(int32_t objectId) const {
  const TableFiles* files = &m_owner.m_files;
  const HRESULT chosen = m_rows.ChooseFiles(objectId, &files);
  return chosen == S_OK ? files->FindRow(objectId) : chosen;
}

// By looking, since a merge that failed has made some of the changes the owner's.
int32_t DeltaTracker::RowCountChange() const {
  const auto ownerHas = [&](int32_t objectId) { return m_owner.m_files.FindRow(objectId) == S_OK; };
  // A deletion counts only while the owner still has the row, and a companion row only if the
  // owner lacks it. Three such deletions and five companion rows, two of them updates, give -3 + 3
  // = 0.
  auto change = static_cast<int32_t>(-std::ranges::count_if(m_rows.deleted, ownerHas));
  ForEachCompanionRow([&](int32_t objectId) {
    if (!ownerHas(objectId)) ++change;
    return S_OK;
  });
  return change;
}

HRESULT DeltaTracker::MergeSearchResults(
    const std::function<HRESULT(Datafile&, QueryContext&)>& search, IFIDSet* found) const {
  for (const int32_t objectId : m_rows.deleted) found->Delete(objectId);
  if (!m_companion) return S_OK;
  // Where the companion's indexes have no answer, all of its rows are candidates.
  QueryContext context;
  search(*m_companion, context);
  const FIDSet* candidates = FIDSet::From(context.m_indexResultSet);
  return ForEachCompanionRow([&](int32_t objectId) {
    const bool isCandidate = candidates == nullptr || candidates->Contains(objectId);
    // The owner's indexes answered for the old values. If row 7 matched by its old value but its
    // companion row does not match, it has to leave `found`.
    return isCandidate ? found->Add(objectId) : found->Delete(objectId);
  });
}

HRESULT DeltaTracker::GetChanges(const DeltaIdSets& ids) const {
  if (ids.deleted != nullptr) RETURN_IF_FAILED(ids.deleted->RemoveAll());
  for (const int32_t objectId : m_rows.deleted) {
    RETURN_IF_FAILED(DeltaIdSets::Add(ids.deleted, objectId));
  }
  return ForEachCompanionRow([&](int32_t objectId) {
    RowState state;
    std::optional<RowRecords> own;
    RETURN_IF_FAILED(GetState(objectId, &state));
    RETURN_IF_FAILED(ReadRecords(m_owner.m_files, m_owner.m_format.layout, objectId, &own));
    // Equal records are no change: an untouched copy, or a row that a failed merge has already
    // stored.
    if (own == state.records) return S_OK;
    return DeltaIdSets::Add(own ? ids.updated : ids.inserted, objectId);
  });
}

// --- Writing -------------------------------------------------------------------------------------

HRESULT DeltaTracker::InsertRow(FieldValues& values, int32_t* objectId,
                                const InsertOptions& options) {
  if (objectId == nullptr) return E_POINTER;
  if (!options.assignObjectId) return E_UNEXPECTED;
  RETURN_IF_FAILED(OpenDeltaTable());
  const int32_t highest = m_owner.GetMaxObjectID();
  // Tested before adding 1, which would overflow.
  if (highest == INT32_MAX) return ReportError(kErrTableSizeExceeded);

  int32_t newId = highest + 1;
  RETURN_IF_FAILED(Record(ChangeKind::kInserted, newId, [&] {
    // The companion must take the id chosen here, as its own numbering knows nothing of the
    // owner's rows.
    return m_companion->InsertRow(
        values, &newId, {.assignObjectId = false, .assignGlobalIds = options.assignGlobalIds});
  }));
  *objectId = m_highestNewId = newId;
  return S_OK;
}

HRESULT DeltaTracker::UpdateRow(int32_t objectId, const FieldValues& values, FieldMap fieldMap) {
  RETURN_IF_FAILED(OpenDeltaTable());
  const TableFiles* files = &m_owner.m_files;
  const HRESULT chosen = m_rows.ChooseFiles(objectId, &files);
  if (chosen != S_OK) return FAILED(chosen) ? chosen : kErrRowNotFound;
  return Record(ChangeKind::kUpdated, objectId, [&] {
    QueryContext context(objectId);
    if (files == m_rows.companion) return m_companion->UpdateRow(context, values, fieldMap);

    // The companion holds whole rows while an update may bring only some fields, so the owner's
    // row is copied there first and then changed.
    RowState copy;
    RETURN_IF_FAILED(ReadRecords(*files, m_owner.m_format.layout, objectId, &copy.records));
    if (!copy.records) return kErrRowNotFound;
    RETURN_IF_FAILED(SetState(objectId, copy));
    const HRESULT result = m_companion->UpdateRow(context, values, fieldMap);
    // A copy that stays does no harm: it says what the owner's row says.
    if (FAILED(result)) SetState(objectId, {});
    return result;
  });
}

HRESULT DeltaTracker::DeleteRow(int32_t objectId) {
  RETURN_IF_FAILED(OpenDeltaTable());
  if (const HRESULT found = FindRow(objectId); found != S_OK) return FirstFailure(found, S_OK);
  const HRESULT own = m_owner.m_files.FindRow(objectId);
  RETURN_IF_FAILED(own);
  return Record(ChangeKind::kDeleted, objectId, [&] {
    // The id is noted only if the owner has the row. One that lives only in the companion is gone
    // once it is removed there.
    return SetState(objectId, {.records = std::nullopt, .isDeleted = own == S_OK});
  });
}

// Leaves the companion and the deleted ids as they are, so a merge that failed halfway can run
// again over the same changes.
HRESULT DeltaTracker::Merge(const DeltaIdSets& ids) {
  for (const int32_t objectId : m_rows.deleted) {
    const HRESULT found = m_owner.m_files.FindRow(objectId);
    RETURN_IF_FAILED(found);
    // An earlier attempt may have deleted the row already; its id is reported all the same.
    if (found == S_OK) RETURN_IF_FAILED(m_owner.m_writer.DeleteRow(m_owner.Indexes(), objectId));
    RETURN_IF_FAILED(DeltaIdSets::Add(ids.deleted, objectId));
  }
  return ForEachCompanionRow([&](int32_t objectId) {
    RowState state;
    RETURN_IF_FAILED(GetState(objectId, &state));
    if (!state.records) return E_FAIL;
    // Asked before storing, since afterwards the owner has the row in either case and an insert
    // would look like an update.
    const HRESULT found = m_owner.m_files.FindRow(objectId);
    RETURN_IF_FAILED(found);
    RETURN_IF_FAILED(m_owner.StoreRecords(objectId, *state.records));
    return DeltaIdSets::Add(found == S_OK ? ids.updated : ids.inserted, objectId);
  });
}

}  // namespace tabrinx
