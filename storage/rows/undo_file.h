#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "storage/records/table_subfile.h"
#include "system/files/file.h"

namespace tabrinx {

// The old records of a row that is being changed in several table files.
struct RowUndo {
  int32_t objectId = 0;  // 0 when there is no such row
  // By the number of their table file. An empty one stands for no record.
  std::map<uint32_t, std::vector<uint8_t>> records;
};

// Makes an update that spans table files take effect in one step: as long as this file holds a
// RowUndo, those records count and not the ones in the table files. undo_file.cc has the layout.
//
// Owned by the TableFiles, and changed only under the write lock. Failures leave a FileError in
// GetLastError().
class UndoFile {
 public:
  UndoFile() = default;
  // `rowFile` outlives this object, and is open whenever something is written.
  explicit UndoFile(const TableSubfile& rowFile);

  // Reads what another process may have left for these table files. `mayBeTorn` after a power cut,
  // which nobody can tell from a restart that has killed a writer.
  bool Load(std::span<const std::unique_ptr<TableSubfile>> tableFiles, bool mayBeTorn);
  bool IsLoaded() const { return m_isLoaded; }
  // After Load: whether the file holds nothing at all.
  bool IsEmpty() const { return m_isEmpty; }
  const RowUndo& Pending() const { return m_pending; }

  // Nothing may be pending, and nothing is after a failure.
  bool Save(RowUndo undo);
  // From here on the table files count again.
  bool Clear();

  const std::u16string& GetName() const { return m_file.GetName(); }
  int32_t GetLastError() const { return m_file.GetErrorCode(); }

 private:
  bool Read(File& file, std::span<const std::unique_ptr<TableSubfile>> tableFiles, bool mayBeTorn);
  bool OpenForWriting();

  File m_file;
  const TableSubfile* m_rowFile = nullptr;
  RowUndo m_pending;
  bool m_isLoaded = true;
  // False when it may hold the remains of a Save that was cut short.
  bool m_isEmpty = false;
};

}  // namespace tabrinx
