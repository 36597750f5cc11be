#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "storage/datafile.h"
#include "storage/rows/delta_rows.h"

namespace tabrinx {

class StandardDatafile;

// Collects the row changes of one table, its owner, without touching that table's files. New and
// changed rows go whole into a companion table of the same layout, under their object ids; deleted
// ids are kept in memory. The death of the process loses them all.
//
// A StandardDatafile owns one for as long as it tracks. That long it also holds the table's edit
// lock, so that nobody else gives out the same ids or changes the rows underneath.
//
// delta_tracker.cc has the rows and the merge, delta_sessions.cc the sessions and their logs.
class DeltaTracker {
 public:
  explicit DeltaTracker(StandardDatafile* owner);
  DeltaTracker(const DeltaTracker&) = delete;
  DeltaTracker& operator=(const DeltaTracker&) = delete;
  // Deletes the companion's files and gives the lock back.
  ~DeltaTracker();

  // Due first. Takes the edit lock.
  HRESULT Start();

  // --- Reading -----------------------------------------------------------------------------------

  const DeltaRows& Rows() const { return m_rows; }
  // Null before the first change.
  StandardDatafile* Companion() const { return m_companion.get(); }
  bool HasRows() const;
  // kNoRowAtObjectId when the table, with the changes, has no such row.
  HRESULT FindRow(int32_t objectId) const;
  // The rows that were added, less those that were deleted.
  int32_t RowCountChange() const;
  // Of the ids that were given to new rows; 0 before the first.
  int32_t HighestNewObjectId() const { return m_highestNewId; }
  // Makes `found`, the answer of the owner's indexes, cover the changed rows too. `search` puts the
  // same question to the companion's.
  HRESULT MergeSearchResults(const std::function<HRESULT(Datafile&, QueryContext&)>& search,
                             IFIDSet* found) const;
  HRESULT GetChanges(const DeltaIdSets& ids) const;

  // --- Writing -----------------------------------------------------------------------------------

  HRESULT InsertRow(FieldValues& values, int32_t* objectId, const InsertOptions& options);
  HRESULT UpdateRow(int32_t objectId, const FieldValues& values, FieldMap fieldMap);
  HRESULT DeleteRow(int32_t objectId);
  // Writes the changes into the owner's files, within a WriteScope of the owner. After a failure
  // the table reads as before, and the merge can be repeated.
  HRESULT Merge(const DeltaIdSets& ids);

  // --- Sessions ----------------------------------------------------------------------------------

  HRESULT BeginSession(bool record);
  HRESULT CommitSession();
  HRESULT RollBackSession();
  bool IsInSession() const { return m_inSession; }
  bool SessionHasRows() const { return m_sessionLog && !m_sessionLog->empty(); }
  HRESULT GetSessionChanges(const DeltaIdSets& ids) const;
  HRESULT Undo(std::vector<int32_t>* updated, std::vector<int32_t>* inserted) {
    return Replay(m_undoStack, m_redoStack, updated, inserted);
  }
  HRESULT Redo(std::vector<int32_t>* updated, std::vector<int32_t>* inserted) {
    return Replay(m_redoStack, m_undoStack, updated, inserted);
  }
  bool CanUndo() const { return !m_undoStack.empty(); }
  bool CanRedo() const { return !m_redoStack.empty(); }

 private:
  // All that the tracker knows of one object id. Without records and not deleted, the row is as the
  // owner has it, or does not exist.
  struct RowState {
    std::optional<RowRecords> records;
    bool isDeleted = false;
  };
  enum class ChangeKind { kInserted, kUpdated, kDeleted };
  // What a session did to a row, and the state to which that is taken back.
  struct DeltaLogRecord {
    ChangeKind kind;
    RowState before;
  };
  using DeltaLog = std::map<int32_t, DeltaLogRecord>;

  HRESULT OpenDeltaTable();
  HRESULT MakeCompanion(std::unique_ptr<StandardDatafile>* companion) const;
  HRESULT ForEachCompanionRow(const std::function<HRESULT(int32_t objectId)>& visit) const;
  HRESULT GetState(int32_t objectId, RowState* state) const;
  // A failure leaves the state as it was.
  HRESULT SetState(int32_t objectId, const RowState& state);

  // Runs `change`, which does that to the row or after a failure nothing, and logs it.
  HRESULT Record(ChangeKind kind, int32_t objectId, const std::function<HRESULT()>& change);
  // Takes the rows of `log` back, or after a failure none. `inverse` gets what takes that back.
  HRESULT Apply(const DeltaLog& log, DeltaLog* inverse);
  HRESULT ApplyUntilFailure(const DeltaLog& log, DeltaLog* inverse);
  HRESULT Replay(std::vector<DeltaLog>& from, std::vector<DeltaLog>& to,
                 std::vector<int32_t>* updated, std::vector<int32_t>* inserted);

  StandardDatafile& m_owner;
  TableLockHolder m_editLock;
  std::unique_ptr<StandardDatafile> m_companion;
  DeltaRows m_rows;
  int32_t m_highestNewId = 0;

  bool m_inSession = false;
  std::optional<DeltaLog> m_sessionLog;  // none in a session that records nothing
  std::vector<DeltaLog> m_undoStack;
  std::vector<DeltaLog> m_redoStack;
};

}  // namespace tabrinx
