// Locks are granted by locking bytes of the marker file, beyond its end:
//
//   4096                shared by the holders of a read lock on the whole workspace
//   4097                shared by the holders of a write or exclusive schema lock on any table
//   4098 + 3 * hash     three bytes for each table, by the hash of its name:
//
//                         edit        rows        schema
//     read                            shared      shared
//     write               exclusive   exclusive   shared
//     edit                exclusive               shared
//     shared schema                               shared
//     exclusive schema                            exclusive
//
// In this order the bytes of a read lock are neighbours, and take one system call.

#include "catalog/locks/table_lock_set.h"

#include <algorithm>
#include <cerrno>

#include "catalog/locks/name_hash.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

using enum ByteLock;

// In the order of LockKind.
constexpr ByteLock kBytesOfKind[][3] = {{kNone, kShared, kShared},
                                        {kExclusive, kExclusive, kShared},
                                        {kExclusive, kNone, kShared},
                                        {kNone, kNone, kShared},
                                        {kNone, kNone, kExclusive}};

}  // namespace

HRESULT ResultFromByteLock(int error) {
  return error == 0 ? S_OK : error == EBUSY ? kErrLockConflict : E_FAIL;
}

TableLockSet::TableLockSet(std::u16string_view table, const Path& folder, const LockOwner& owner)
    : m_table(table), m_firstByte(kFirstTableByte + kByteCount * HashTableName(table)) {
  SetFolder(folder, owner);
}

void TableLockSet::SetFolder(const Path& folder, const LockOwner& owner) {
  for (size_t i = 0; i < kKindCount; ++i) {
    m_files[i].SetPath(folder / LockFileName(m_table, static_cast<LockKind>(i + 1), owner));
  }
}

void TableLockSet::AnchorLabels(const TableLockSet& workspace) {
  for (LockFile& file : m_files)
    file.SetAnchor(&workspace.m_files[IndexOf(LockKind::kSharedSchema)]);
}

TableLockSet::ByteLocks TableLockSet::NeededBytes(LockKind added) const {
  ByteLocks needed = {};
  for (size_t kind = 0; kind < kKindCount; ++kind) {
    if (!m_files[kind].IsHeld() && kind != IndexOf(added)) continue;
    for (size_t i = 0; i < kByteCount; ++i) needed[i] = std::max(needed[i], kBytesOfKind[kind][i]);
  }
  return needed;
}

// Neighbours that want the same take one call. Stops at the first refusal, which only a raise
// meets.
HRESULT TableLockSet::SetBytes(int marker, const ByteLocks& wanted) {
  for (size_t i = 0; i < kByteCount && marker >= 0; ++i) {
    if (wanted[i] == m_bytes[i]) continue;
    size_t count = 1;
    while (i + count < kByteCount && wanted[i + count] == wanted[i]) ++count;
    RETURN_IF_FAILED(ResultFromByteLock(SetByteLock(marker, m_firstByte + i, count, wanted[i])));
    std::fill_n(m_bytes.begin() + i, count, wanted[i]);
  }
  return S_OK;
}

HRESULT TableLockSet::Acquire(int marker, LockKind kind) {
  if (const HRESULT result = SetBytes(marker, NeededBytes(kind)); FAILED(result)) {
    SetBytes(marker, NeededBytes());
    return result;
  }
  m_files[IndexOf(kind)].SetCount(GetCount(kind) + 1);
  return S_OK;
}

void TableLockSet::SetCount(int marker, LockKind kind, int32_t count) {
  m_files[IndexOf(kind)].SetCount(count);
  SetBytes(marker, NeededBytes());
}

// Every kind of lock takes the last byte.
bool TableLockSet::IsOnlyHolder(int marker) const {
  return TestByteLock(marker, m_firstByte + kByteCount - 1, 1) == 0;
}

}  // namespace tabrinx
