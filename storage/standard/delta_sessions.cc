// DeltaTracker: sessions. The log of one holds, for each row that it has changed, the state before
// the first of those changes. Applying a log restores these states, and yields the log that would
// bring the changes back; so undoing and redoing are the same thing.

#include <algorithm>
#include <utility>

#include "platform/guarded.h"
#include "storage/standard/delta_tracker.h"
#include "storage/standard/standard_datafile.h"
#include "system/result_codes.h"

namespace tabrinx {

HRESULT DeltaTracker::Record(ChangeKind kind, int32_t objectId,
                             const std::function<HRESULT()>& change) {
  if (!m_sessionLog) return change();
  auto record = m_sessionLog->find(objectId);
  const bool isFirst = record == m_sessionLog->end();
  if (isFirst) {
    RowState before;
    RETURN_IF_FAILED(GetState(objectId, &before));
    record = m_sessionLog->emplace(objectId, DeltaLogRecord{kind, std::move(before)}).first;
  }
  const HRESULT result = Guarded(change);
  if (FAILED(result)) {
    if (isFirst) m_sessionLog->erase(record);
  } else if (kind == ChangeKind::kDeleted && record->second.kind == ChangeKind::kUpdated) {
    record->second.kind = kind;
  }
  return result;
}

HRESULT DeltaTracker::Apply(const DeltaLog& log, DeltaLog* inverse) {
  const HRESULT result = ApplyUntilFailure(log, inverse);
  if (FAILED(result)) {
    for (const auto& [objectId, record] : *inverse) SetState(objectId, record.before);
  }
  return result;
}

HRESULT DeltaTracker::ApplyUntilFailure(const DeltaLog& log, DeltaLog* inverse) {
  if (log.empty()) return S_OK;
  RETURN_IF_FAILED(OpenDeltaTable());
  for (const auto& [objectId, record] : log) {
    DeltaLogRecord& back = (*inverse)[objectId];
    if (const HRESULT result = GetState(objectId, &back.before); FAILED(result)) {
      inverse->erase(objectId);
      return result;
    }
    back.kind = record.kind;
    if (record.kind == ChangeKind::kDeleted) back.kind = ChangeKind::kInserted;
    if (record.kind != ChangeKind::kInserted) {
      RETURN_IF_FAILED(SetState(objectId, record.before));
      continue;
    }
    // A merge that failed may have made the new row the owner's.
    back.kind = ChangeKind::kDeleted;
    const HRESULT own = m_owner.m_files.FindRow(objectId);
    RETURN_IF_FAILED(own);
    RETURN_IF_FAILED(SetState(objectId, {.records = std::nullopt, .isDeleted = own == S_OK}));
  }
  return S_OK;
}

HRESULT DeltaTracker::BeginSession(bool record) {
  if (std::exchange(m_inSession, true)) return S_FALSE;
  if (record) m_sessionLog.emplace();
  return S_OK;
}

HRESULT DeltaTracker::CommitSession() {
  if (!m_inSession) return S_FALSE;
  if (m_sessionLog) m_undoStack.push_back(std::move(*m_sessionLog));
  m_sessionLog.reset();
  m_inSession = false;
  return S_OK;
}

HRESULT DeltaTracker::RollBackSession() {
  if (!m_inSession) return S_FALSE;
  DeltaLog inverse;
  // After a failure the session goes on, and can be rolled back again.
  if (m_sessionLog) RETURN_IF_FAILED(Apply(*m_sessionLog, &inverse));
  m_sessionLog.reset();
  m_inSession = false;
  return S_OK;
}

HRESULT DeltaTracker::Replay(std::vector<DeltaLog>& from, std::vector<DeltaLog>& to,
                             std::vector<int32_t>* updated, std::vector<int32_t>* inserted) {
  if (updated == nullptr || inserted == nullptr) return E_POINTER;
  if (m_inSession) return E_FAIL;
  if (from.empty()) return S_FALSE;
  const DeltaLog& log = from.back();
  // Memory must not run out once the rows have been changed.
  to.reserve(to.size() + 1);
  for (auto* list : {updated, inserted}) list->reserve(list->size() + log.size());

  DeltaLog inverse;
  RETURN_IF_FAILED(Apply(log, &inverse));
  for (const auto& [objectId, record] : log) {
    if (record.kind == ChangeKind::kUpdated) updated->push_back(objectId);
    if (record.kind == ChangeKind::kInserted) inserted->push_back(objectId);
  }
  for (auto* list : {updated, inserted}) std::ranges::sort(*list);
  from.pop_back();
  to.push_back(std::move(inverse));
  return S_OK;
}

HRESULT DeltaTracker::GetSessionChanges(const DeltaIdSets& ids) const {
  if (!m_sessionLog) return kErrEditOperationRequired;
  for (const auto& [objectId, record] : *m_sessionLog) {
    IFIDSet* set = ids.updated;
    if (record.kind == ChangeKind::kInserted) set = ids.inserted;
    if (record.kind == ChangeKind::kDeleted) set = ids.deleted;
    RETURN_IF_FAILED(DeltaIdSets::Add(set, objectId));
  }
  return S_OK;
}

}  // namespace tabrinx
