#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "platform/filemapping.h"
#include "storage/subfilemode.h"
#include "system/files.h"
#include "system/paths.h"

namespace tabrinx {

// Maps the object ids of a table to the positions of their records; rowoffsetindex.cc has the
// layout of its file. Also keeps, in memory only, the ids that are reserved for rows to come.
//
// Owned by a TableSubfile, which alone opens and changes it; the object-id index reads it. Failures
// leave a FileError in GetLastError(). One thread at a time.
class RowOffsetIndex {
 public:
  bool IsOpen() const { return m_file.IsOpen(); }
  int32_t GetLastError() const { return m_lastError; }

  // Whether the id has an entry slot or is within the reserved range.
  bool IsValidRecordNumber(int32_t objectId) const;
  // True also for an invalid id and for an entry that cannot be read.
  bool IsRowDeleted(int32_t objectId);
  // Whether the id has a row or is reserved.
  bool HasEntry(int32_t objectId) { return IsReserved(objectId) || !IsRowDeleted(objectId); }
  // The lowest id above `after` that has a row, or 0 at the end. Leaps over absent blocks.
  bool FindNextObjectID(int32_t after, int32_t* objectId);

  // With `trim`, the highest id that has a row; a writable table then uses the ids above it again.
  int32_t GetMaxObjectID(bool trim = false);
  // -1 without rows.
  int32_t GetMinObjectID();
  // -1 when the ids are used up.
  int32_t GetNextObjectID();

  // -1 when the ids are used up.
  int32_t ReserveObjectID();
  bool IsReserved(int32_t objectId) const { return m_reserved.contains(objectId); }
  void Unreserve(int32_t objectId);
  void ClearReserved();
  int32_t GetReservedCount() const { return static_cast<int32_t>(m_reserved.size()); }

 private:
  File m_file;
  std::set<int32_t> m_reserved;
  int32_t m_lastError = kFileOk;
};

}  // namespace tabrinx
