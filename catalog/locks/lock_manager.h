#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "catalog/locks/lock_file.h"
#include "catalog/locks/name_hash.h"
#include "catalog/locks/table_lock_set.h"
#include "catalog/locks/table_mark.h"
#include "platform/hresult.h"
#include "storage/table_catalog.h"
#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

struct IEnumSchemaLockInfo;

// How often a refused write lock is asked for again.
struct LockRetryPolicy {
  static constexpr int32_t kWithoutEnd = -1;

  int32_t count = 0;
  // Before the first, the second and all further tries.
  std::array<int32_t, 3> waitMilliseconds = {};
};

// Takes and gives back the locks by which those who have one workspace open keep out of each
// other's way. Between two managers, in one process or in several:
//
//   held \ asked        read   write   edit   shared schema   exclusive schema
//   read                yes    no      yes    yes             no
//   write               no     no      no     yes             no
//   edit                yes    no      no     yes             no
//   shared schema       yes    yes     yes    yes             no
//   exclusive schema    no     no      no     no              no
//
// A manager's own locks on a table never conflict, and they nest. The death of a process frees its
// locks. Names are compared without case; kWorkspaceLockName stands for the whole workspace, and a
// read lock on it excludes every writer. Owned by the Catalog; one thread at a time.
class LockManager {
 public:
  // Touches no file. The folder must have its marker file by the first request.
  explicit LockManager(const Path& folder);
  LockManager(const LockManager&) = delete;
  LockManager& operator=(const LockManager&) = delete;
  ~LockManager() { Close(); }

  // Gives back all locks, and lets go of the marker file.
  void Close();
  // False once the folder has been removed, moved or replaced under the manager's locks.
  bool HoldsCurrentMarker() const { return m_markerFile.IsCurrent(); }
  // Whether `marker` is the file that carries the manager's locks.
  bool HoldsMarker(const File& marker) const { return m_markerFile.IsSameFile(marker); }

  // S_FALSE grants a shared lock in a read-only workspace. A refusal is kErrLockConflict,
  // kErrSchemaLockConflict or kErrWorkspaceReadOnly, and leaves one error record. Locks on system
  // tables are held briefly, so those are waited for, up to a second.
  HRESULT SetLock(std::u16string_view table, LockKind kind);
  // kErrNoSchemaLock, for any kind, when it is not held.
  HRESULT FreeLock(std::u16string_view table, LockKind kind);
  // Promotes the shared schema lock to an exclusive one, or takes that back.
  HRESULT ChangeSchemaLock(std::u16string_view table, LockKind kind);
  int32_t GetLockCount(std::u16string_view table, LockKind kind) const;
  bool IsLockHeld(std::u16string_view table, LockKind kind) const {
    return GetLockCount(table, kind) > 0;
  }
  // Whether any lock but the shared schema lock is held on the table.
  bool KeepsWritersOut(std::u16string_view table) const;
  // Whether nobody else has the workspace open just now. False also where that cannot be told.
  bool IsOnlyUser();
  // kErrWorkspaceReadOnly, with a record, where no write lock would ever be granted.
  HRESULT RequireWritable();
  // Who holds schema locks on the table, this manager included: the exclusive one alone if there
  // is one. Empty for a table that this manager was never asked about (schema_lock_info.cc).
  HRESULT GetSchemaLockInfo(std::u16string_view table, IEnumSchemaLockInfo** locks);

  // Moves the schema locks of a table to its new name.
  HRESULT RenameTable(std::u16string_view oldName, std::u16string_view newName);
  // After the folder has been moved.
  void SetFolder(const Path& folder);

  // While schema locks are not enabled, requests for them succeed and do nothing. Suppressing
  // also makes the Catalog refuse exclusive ones.
  void EnableSchemaLocks();
  void DisableSchemaLocks();
  void SuppressSchemaLocks();
  bool AreSchemaLocksEnabled() const { return m_schemaLocksEnabled; }
  bool AreSchemaLocksSuppressed() const { return m_schemaLocksSuppressed; }

  void SetRetryPolicy(const LockRetryPolicy& policy) { m_retryPolicy = policy; }
  void ClearRetryPolicy() { m_retryPolicy = {}; }

 private:
  friend class TableMark;

  bool IsIgnored(LockKind kind) const;
  TableLockSet* FindSet(std::u16string_view table);
  TableLockSet& GetSet(std::u16string_view table);
  HRESULT OpenMarker();

  HRESULT Acquire(TableLockSet& set, LockKind kind);
  HRESULT TryToAcquire(TableLockSet& set, LockKind kind);
  HRESULT JoinWorkspaceSide(const TableLockSet& set, LockKind kind);
  void LeaveWorkspaceSide(const TableLockSet& set, LockKind kind);
  bool Release(TableLockSet& set, LockKind kind);
  void ReleaseAll(TableLockSet& set, LockKind kind);

  Path m_folder;
  LockOwner m_owner;
  File m_markerFile;
  int m_marker = -1;  // the file's descriptor, or -1 on a file system without locks
  bool m_readOnly = false;
  bool m_schemaLocksEnabled = true;
  bool m_schemaLocksSuppressed = false;
  LockRetryPolicy m_retryPolicy;

  TableNameMap<TableLockSet> m_sets;
  TableMarkSet m_marks;
  bool m_readsWorkspace = false;
  int32_t m_writeLocks = 0;
  int32_t m_exclusiveSchemaLocks = 0;
};

// Holds one count of a lock, taken from the manager itself, from Acquire to the end of the scope.
class LockHolder {
 public:
  LockHolder(LockManager* manager, std::u16string_view table, LockKind kind)
      : m_manager(manager), m_table(table), m_requested(kind) {}
  LockHolder(const LockHolder&) = delete;
  LockHolder& operator=(const LockHolder&) = delete;
  ~LockHolder() { Release(); }

  HRESULT Acquire();
  HRESULT Release();

 private:
  LockManager* m_manager;
  std::u16string m_table;
  LockKind m_requested;
  LockKind m_held = LockKind::kNone;
};

}  // namespace tabrinx
