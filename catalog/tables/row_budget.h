#pragma once

#include <cstdint>

#include "storage/datafile.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

// In a folder from elsewhere, thousands of ids of a system table may lead to one long record, and
// the file may be a hole. So whoever reads such a table stops when the rows have more than it can
// hold.
class RowBudget {
 public:
  explicit RowBudget(const Datafile& table) : m_table(table) {}

  HRESULT Take(const FieldValues& row) {
    // An archive of a few kilobytes can hold so much without any trick. Below that, no table
    // depends on what a file system says of its holes.
    constexpr int64_t kAlwaysTaken = 1 << 20;
    // A record can have two ids after a power cut, and a GUID has 16 bytes there and 38 characters
    // here. These tables hold no long runs of zeros.
    constexpr int64_t kMostGrowth = 2 * 3;
    for (int32_t i = 0; i < row.Count(); ++i) {
      const Variant& value = row[i].value;
      m_size += 1 + value.Text().size() + value.Bytes().size();  // Null takes memory, too.
    }
    if (m_size <= kAlwaysTaken) return S_OK;
    // Only now is the table surely open.
    if (m_bytesOnDisk == 0) m_bytesOnDisk = m_table.CountBytesOutsideHoles();
    return m_size / kMostGrowth <= m_bytesOnDisk ? S_OK : ReportError(E_FAIL, m_table.GetName());
  }

 private:
  const Datafile& m_table;
  int64_t m_bytesOnDisk = 0;
  int64_t m_size = 0;
};

}  // namespace tabrinx
