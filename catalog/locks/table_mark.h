#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/file_sharing.h"
#include "platform/hresult.h"

namespace tabrinx {

class LockManager;

// The bytes of the marker file that say which tables a catalogue has open, and how often it holds
// each. Owned by the LockManager, and used through TableMark.
class TableMarkSet {
 public:
  // `marker` is the descriptor of the marker file, or -1 where there are no locks to be had.
  HRESULT Add(int marker, int64_t byte, ByteLock lock);
  void Remove(int marker, int64_t byte, ByteLock lock);
  void Clear() { m_counts.clear(); }

 private:
  struct Counts {
    int32_t& Of(ByteLock lock) { return lock == ByteLock::kExclusive ? exclusive : shared; }
    ByteLock Needed() const;

    int32_t shared = 0;
    int32_t exclusive = 0;
  };

  std::unordered_map<int64_t, Counts> m_counts;
};

// A catalogue's word to all others that it has a table open (a shared mark), or that nobody else
// has and nobody may open it (an exclusive one), from Acquire to the end of the object.
//
// The table's files cannot tell that: whoever is idle while they are replaced holds only the old
// ones. Nor can its locks, which go by the name and are held only during work. The marks of one
// manager never conflict. Movable; the manager must outlive it.
class TableMark {
 public:
  TableMark() = default;
  TableMark(TableMark&& other) noexcept;
  TableMark& operator=(TableMark&& other) noexcept;
  ~TableMark() { Release(); }

  // A delta companion has a mark of its own. A refusal is kErrSchemaLockConflict, without a record.
  HRESULT Acquire(LockManager* manager, int32_t tableId, bool isDelta, ByteLock lock);
  void Release();

 private:
  LockManager* m_manager = nullptr;  // null while nothing is held
  int64_t m_byte = 0;
  ByteLock m_lock = ByteLock::kNone;
};

}  // namespace tabrinx
