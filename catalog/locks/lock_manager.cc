/*
 * Grants and frees counted locks on the tables of one workspace folder by way of byte locks on a
 * marker file. A request goes from SetLock through Acquire, which opens the marker, turns down
 * changes to a read-only workspace and retries after conflicts, to TryToAcquire. That joins the
 * workspace-wide contest between readers and writers before it locks the table itself, and steps
 * out again on failure. Only the first and the last lock of a kind on a table touch that contest,
 * so its counters and the sets' counts must move together.
 */
#include "catalog/locks/lock_manager.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <random>
#include <thread>
#include <utility>

#include "catalog/locks/lock_report.h"
#include "catalog/system_names.h"
#include "platform/guarded.h"
#include "platform/unicode.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

using enum LockKind;
using namespace std::chrono_literals;

// Decides whether to ask again for a lock that somebody else holds, and waits until then.
class Patience {
 public:
  Patience(std::u16string_view table, LockKind kind, const LockRetryPolicy& policy)
      : m_isSystemTable(StartsWithNoCase(table, kSystemTablePrefix)),
        m_policy(kind == kWrite ? policy : LockRetryPolicy{}) {}

  bool Wait() {
    if (m_policy.count == LockRetryPolicy::kWithoutEnd || m_retries < m_policy.count) {
      // The last wait repeats once the list runs out: with waits of 10 and 50 ms and a count of 4,
      // the sleeps are 10, 50, 50 and 50.
      const size_t step = std::min<int64_t>(m_retries++, m_policy.waitMilliseconds.size() - 1);
      std::this_thread::sleep_for(std::chrono::milliseconds(m_policy.waitMilliseconds[step]));
      return true;
    }
    if (!m_isSystemTable || m_waited >= kSystemTableWait) return false;
    // At random, so that two who refuse each other do not come back together.
    std::random_device random;
    // The upper bound doubles before each draw, from 400 us through 800 us up to 16 ms on the
    // seventh, while the lower bound stays at 200 us. As the total is tested before the sleep, it
    // can pass one second by less than 16 ms.
    m_longestWait = std::min(2 * m_longestWait, kLongestWait);
    const std::chrono::microseconds wait(
        std::uniform_int_distribution(kShortestWait.count(), m_longestWait.count())(random));
    std::this_thread::sleep_for(wait);
    m_waited += wait;
    return true;
  }

 private:
  static constexpr std::chrono::microseconds kSystemTableWait = 1s;
  static constexpr std::chrono::microseconds kShortestWait = 200us;
  static constexpr std::chrono::microseconds kLongestWait = 16ms;

  bool m_isSystemTable;
  LockRetryPolicy m_policy;
  int64_t m_retries = 0;
  std::chrono::microseconds m_longestWait = kShortestWait;
  std::chrono::microseconds m_waited = {};
};

bool IsReadOnlyFolder(const Path& folder) {
  if (faccessat(AT_FDCWD, NativeFileName(folder).c_str(), W_OK, AT_EACCESS) != 0) {
    return File::MapLastError() == kFileAccessDenied;
  }
  // The test above lets root pass.
  return File::IsReadOnly(folder);
}

bool IsWorkspace(const TableLockSet& set) {
  return EqualsNoCase(set.GetTableName(), kWorkspaceLockName);
}

}  // namespace

LockManager::LockManager(const Path& folder)
    : m_folder(folder), m_owner(LockOwner::OfCallingThread()) {}

// Forgets the locks at once, whatever their counts. OpenMarker runs afresh on the next request,
// but whether schema locks are enabled is kept. References to sets are invalid from here on.
void LockManager::Close() {
  m_sets.clear();
  m_marks.Clear();
  m_markerFile.Close();
  m_marker = -1;
  m_readsWorkspace = false;
  m_writeLocks = m_exclusiveSchemaLocks = 0;
}

bool LockManager::IsIgnored(LockKind kind) const {
  return kind == kNone || (IsSchemaLockType(kind) && !m_schemaLocksEnabled);
}

TableLockSet* LockManager::FindSet(std::u16string_view table) {
  const auto found = m_sets.find(table);
  return found == m_sets.end() ? nullptr : &found->second;
}

TableLockSet& LockManager::GetSet(std::u16string_view table) {
  if (TableLockSet* known = FindSet(table)) return *known;
  TableLockSet& set =
      m_sets.try_emplace(std::u16string(table), table, m_folder, m_owner).first->second;
  // Looking up the workspace's set may insert it while `set` is in use, so m_sets needs a
  // container whose references survive insertion. The recursion ends there, because the
  // workspace's own set gets no anchor.
  if (!IsWorkspace(set)) set.AnchorLabels(GetSet(kWorkspaceLockName));
  return set;
}

int32_t LockManager::GetLockCount(std::u16string_view table, LockKind kind) const {
  const auto found = m_sets.find(table);
  return found != m_sets.end() && IsLockKind(kind) ? found->second.GetCount(kind) : 0;
}

bool LockManager::KeepsWritersOut(std::u16string_view table) const {
  const auto found = m_sets.find(table);
  if (found == m_sets.end()) return false;
  const TableLockSet& set = found->second;
  return set.IsHeld(kRead) || set.IsHeld(kWrite) || set.IsHeld(kEdit) ||
         set.IsHeld(kExclusiveSchema);
}

HRESULT LockManager::OpenMarker() {
  if (m_markerFile.IsOpen()) return S_OK;
  m_markerFile = File(m_folder / kMarkerFileName);
  const auto open = [&](FileAccess access) {
    return m_markerFile.Open(access, FileShare::kReadWrite, FileDisposition::kOpenExisting);
  };
  // A reader of a read-only workspace still takes its bytes: others may have the right to write.
  m_readOnly = IsReadOnlyFolder(m_folder) ||
               (!open(FileAccess::kReadWrite) && m_markerFile.GetErrorCode() == kFileAccessDenied);
  if (m_readOnly) open(FileAccess::kRead);
  RETURN_IF_FAILED(ResultFromFileError(m_markerFile.GetErrorCode()));

  m_marker = m_markerFile.GetDescriptor();
  // Where the file system offers no locks, a read-only workspace goes on without them: a negative
  // m_marker makes markAndTest pass, which leaves the workspace side to the fields of this
  // manager.
  if (m_readOnly && TestByteLock(m_marker, kAnyWriterByte, 1) == ENOLCK) m_marker = -1;
  return S_OK;
}

bool LockManager::IsOnlyUser() {
  return m_marker >= 0 && GetSet(kWorkspaceLockName).IsOnlyHolder(m_marker);
}

HRESULT LockManager::RequireWritable() {
  RETURN_IF_FAILED(OpenMarker());
  return m_readOnly ? ReportLockError(m_folder, kWorkspaceLockName, kWrite, E_ACCESSDENIED) : S_OK;
}

HRESULT LockManager::SetLock(std::u16string_view table, LockKind kind) {
  if (IsIgnored(kind)) return S_OK;
  TableLockSet& set = GetSet(table);
  // An exclusive schema lock always stands on a shared one.
  HRESULT result = Acquire(set, kind == kExclusiveSchema ? kSharedSchema : kind);
  if (kind == kExclusiveSchema && SUCCEEDED(result)) {
    result = Guarded([&] { return Acquire(set, kind); });
    // Gives back only the one shared count taken above, so a shared lock that the caller had
    // before stays: 2 becomes 3 and then 2 again.
    if (FAILED(result)) Release(set, kSharedSchema);
  }
  return ReportLockError(m_folder, set.GetTableName(), kind, result);
}

HRESULT LockManager::FreeLock(std::u16string_view table, LockKind kind) {
  if (IsIgnored(kind)) return S_OK;
  TableLockSet* set = FindSet(table);
  if (set == nullptr) return kErrNoSchemaLock;
  if (!IsLockKind(kind)) return E_FAIL;
  // Freeing an exclusive lock gives back a shared count too, inside this condition, as SetLock
  // took both.
  if (!set->IsHeld(kind) || (kind == kExclusiveSchema && !Release(*set, kSharedSchema))) {
    return kErrNoSchemaLock;
  }
  Release(*set, kind);
  // No exclusive lock may outlive the last shared one. With one shared and two exclusive, freeing
  // the shared lock drops both exclusive ones.
  if (IsSchemaLockType(kind) && !set->IsHeld(kSharedSchema)) ReleaseAll(*set, kExclusiveSchema);
  return S_OK;
}

HRESULT LockManager::ChangeSchemaLock(std::u16string_view table, LockKind kind) {
  if (!IsSchemaLockType(kind)) return E_INVALIDARG;
  if (IsIgnored(kind)) return S_OK;
  TableLockSet* set = FindSet(table);
  if (kind == kSharedSchema) {
    if (set == nullptr) return SetLock(table, kind);
    Release(*set, kExclusiveSchema);
    return S_OK;
  }
  // The upgrade adds no shared count of its own, so one must be there already. After SetLock for a
  // shared lock and an upgrade the counts are 1 and 1, and FreeLock for the exclusive kind then
  // ends both; asking here for kSharedSchema instead keeps the shared one.
  if (set == nullptr || !set->IsHeld(kSharedSchema)) return kErrNoSchemaLock;
  return ReportLockError(m_folder, set->GetTableName(), kind, Acquire(*set, kind));
}

HRESULT LockManager::Acquire(TableLockSet& set, LockKind kind) {
  if (!IsLockKind(kind)) return E_FAIL;
  RETURN_IF_FAILED(OpenMarker());
  if (m_readOnly && kind != kRead && kind != kSharedSchema) return E_ACCESSDENIED;
  Patience patience(set.GetTableName(), kind, m_retryPolicy);
  HRESULT result = TryToAcquire(set, kind);
  while (result == kErrLockConflict && patience.Wait()) result = TryToAcquire(set, kind);
  // S_FALSE is still a success: the lock is held, but the workspace is read-only.
  return result == S_OK && m_readOnly ? S_FALSE : result;
}

HRESULT LockManager::TryToAcquire(TableLockSet& set, LockKind kind) {
  // A repeated lock only raises the count. Joining the workspace side again would raise its
  // counters twice, while ReleaseAll lowers them once.
  if (set.IsHeld(kind)) return set.Acquire(m_marker, kind);
  if ((kind == kWrite || kind == kEdit) && IsWorkspace(set)) return kErrLockConflict;
  HRESULT result = JoinWorkspaceSide(set, kind);
  if (SUCCEEDED(result)) result = set.Acquire(m_marker, kind);
  if (FAILED(result)) LeaveWorkspaceSide(set, kind);
  return result;
}

// Readers of the workspace stand against the writers of all tables, many against many. Each side
// marks its own byte and then tests that of the other, so two who come at once cannot both pass.
// LeaveWorkspaceSide is due whatever the result.
HRESULT LockManager::JoinWorkspaceSide(const TableLockSet& set, LockKind kind) {
  const auto markAndTest = [&](int64_t own, int64_t other) {
    if (m_marker < 0) return S_OK;
    RETURN_IF_FAILED(ResultFromByteLock(SetByteLock(m_marker, own, 1, ByteLock::kShared)));
    return ResultFromByteLock(TestByteLock(m_marker, other, 1));
  };
  if (kind == kWrite || kind == kExclusiveSchema) {
    ++(kind == kWrite ? m_writeLocks : m_exclusiveSchemaLocks);
    // Byte locks taken through one descriptor do not stand against each other, so a conflict
    // within this manager has to be found in its own fields.
    return m_readsWorkspace ? kErrLockConflict : markAndTest(kAnyWriterByte, kWorkspaceReaderByte);
  }
  if (kind == kRead && IsWorkspace(set)) {
    m_readsWorkspace = true;
    return m_writeLocks > 0 ? kErrLockConflict : markAndTest(kWorkspaceReaderByte, kAnyWriterByte);
  }
  return S_OK;
}

void LockManager::LeaveWorkspaceSide(const TableLockSet& set, LockKind kind) {
  if (kind == kWrite || kind == kExclusiveSchema) {
    --(kind == kWrite ? m_writeLocks : m_exclusiveSchemaLocks);
    // Writes and exclusive schema locks share one byte, so it stays until both counters are 0.
    // With one of each, freeing the write leaves a sum of 1 and the byte marked.
    if (m_writeLocks + m_exclusiveSchemaLocks > 0) return;
    SetByteLock(m_marker, kAnyWriterByte, 1, ByteLock::kNone);
  } else if (kind == kRead && IsWorkspace(set)) {
    m_readsWorkspace = false;
    SetByteLock(m_marker, kWorkspaceReaderByte, 1, ByteLock::kNone);
  }
}

// False when the kind is not held.
bool LockManager::Release(TableLockSet& set, LockKind kind) {
  const int32_t count = set.GetCount(kind);
  if (count > 1) {
    set.SetCount(m_marker, kind, count - 1);
  } else {
    ReleaseAll(set, kind);
  }
  return count > 0;
}

void LockManager::ReleaseAll(TableLockSet& set, LockKind kind) {
  if (!set.IsHeld(kind)) return;
  set.SetCount(m_marker, kind, 0);
  LeaveWorkspaceSide(set, kind);
}

HRESULT LockManager::RenameTable(std::u16string_view oldName, std::u16string_view newName) {
  if (!m_schemaLocksEnabled) return S_OK;
  TableLockSet* from = FindSet(oldName);
  if (from == nullptr) return kErrNoSchemaLock;
  TableLockSet& to = GetSet(newName);
  if (from == &to || !from->IsHeld(kSharedSchema)) return S_OK;

  const bool exclusive = from->IsHeld(kExclusiveSchema);
  // The new name is locked first, so a refusal leaves the old locks whole. Read, write and edit
  // locks are not moved.
  RETURN_IF_FAILED(SetLock(newName, exclusive ? kExclusiveSchema : kSharedSchema));
  for (const LockKind kind : {kSharedSchema, kExclusiveSchema}) {
    // The one that SetLock just added is replaced by the old count: 2 on the old name and none on
    // the new give 1 - 1 + 2 = 2.
    if (from->IsHeld(kind))
      to.SetCount(m_marker, kind, to.GetCount(kind) - 1 + from->GetCount(kind));
    ReleaseAll(*from, kind);
  }
  return S_OK;
}

void LockManager::SetFolder(const Path& folder) {
  m_folder = folder;
  for (auto& [name, set] : m_sets) set.SetFolder(m_folder, m_owner);
}

void LockManager::EnableSchemaLocks() {
  m_schemaLocksEnabled = true;
  m_schemaLocksSuppressed = false;
}

// Drops the schema locks whatever their count. A later FreeLock for one of them finds schema locks
// ignored and answers S_OK.
void LockManager::DisableSchemaLocks() {
  for (auto& [name, set] : m_sets) {
    ReleaseAll(set, kExclusiveSchema);
    ReleaseAll(set, kSharedSchema);
  }
  m_schemaLocksEnabled = false;
}

void LockManager::SuppressSchemaLocks() {
  m_schemaLocksSuppressed = true;
  DisableSchemaLocks();
}

HRESULT LockHolder::Acquire() {
  if (m_held != kNone) return S_OK;
  const HRESULT result = m_manager->SetLock(m_table, m_requested);
  if (SUCCEEDED(result)) m_held = m_requested;
  return result;
}

// The kind is cleared before the call, so a second release passes kNone, which FreeLock answers
// with S_OK.
HRESULT LockHolder::Release() { return m_manager->FreeLock(m_table, std::exchange(m_held, kNone)); }

}  // namespace tabrinx
