#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "catalog/locks/lock_file.h"
#include "catalog/locks/name_hash.h"
#include "platform/file_sharing.h"
#include "platform/hresult.h"

namespace tabrinx {

inline bool IsLockKind(LockKind kind) {
  return kind >= LockKind::kRead && kind <= LockKind::kExclusiveSchema;
}
inline bool IsSchemaLockType(LockKind kind) {
  return kind == LockKind::kSharedSchema || kind == LockKind::kExclusiveSchema;
}

// The two bytes of the marker file that are not any table's; table_lock_set.cc has the layout.
inline constexpr int64_t kWorkspaceReaderByte = 4096;
inline constexpr int64_t kAnyWriterByte = kWorkspaceReaderByte + 1;
// The bytes of the names follow, and then those of table_mark.cc.
inline constexpr int64_t kFirstTableByte = kAnyWriterByte + 1;
inline constexpr int64_t kBytesPerTable = 3;
inline constexpr int64_t kFirstMarkByte = kFirstTableByte + (kBytesPerTable << kTableNameHashBits);

// The result code of SetByteLock or TestByteLock: a conflict is kErrLockConflict.
HRESULT ResultFromByteLock(int error);

// The locks that one LockManager holds on one table: how often each kind is held, and the bytes of
// the marker file that keep other processes out accordingly.
class TableLockSet {
 public:
  TableLockSet(std::u16string_view table, const Path& folder, const LockOwner& owner);

  // As it was spelled in the first request.
  const std::u16string& GetTableName() const { return m_table; }
  void SetFolder(const Path& folder, const LockOwner& owner);
  // Has the labels lean on that of `workspace`'s shared schema lock; see LockFile::SetAnchor.
  void AnchorLabels(const TableLockSet& workspace);

  int32_t GetCount(LockKind kind) const { return m_files[IndexOf(kind)].GetCount(); }
  bool IsHeld(LockKind kind) const { return GetCount(kind) > 0; }

  // `marker` is the descriptor of the marker file, or -1 where there are no locks to be had.
  // Adds one count, and takes all the bytes that go with it or none.
  HRESULT Acquire(int marker, LockKind kind);
  // Changes the count of a kind that is held; at 0 the bytes are given back.
  void SetCount(int marker, LockKind kind, int32_t count);
  // Whether no other manager holds any lock on the table.
  bool IsOnlyHolder(int marker) const;

 private:
  static constexpr size_t kKindCount = 5;
  static constexpr size_t kByteCount = kBytesPerTable;
  using ByteLocks = std::array<ByteLock, kByteCount>;

  static size_t IndexOf(LockKind kind) { return static_cast<size_t>(kind) - 1; }
  ByteLocks NeededBytes(LockKind added = LockKind::kNone) const;
  HRESULT SetBytes(int marker, const ByteLocks& wanted);

  std::u16string m_table;
  int64_t m_firstByte;
  ByteLocks m_bytes = {};
  std::array<LockFile, kKindCount> m_files;
};

}  // namespace tabrinx
