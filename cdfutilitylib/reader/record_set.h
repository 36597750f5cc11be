#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "cdfutilitylib/reader/table.h"

namespace tabrinx::cdf {

inline constexpr int32_t kNoRecord = -1;

// Where one value lies.
struct Cell {
  bool IsNull() const { return column.IsNull(index); }

  const Column& column;
  int32_t index;
};

// Stands on one record of a table, and holds those columns of its block that were asked for. It
// gets the table at each call, so either may be destroyed first. One thread at a time.
class CDFRecordSet {
 public:
  // The first record of a walk that is not below the argument, or kNoRecord.
  using Upcoming = std::function<int32_t(int32_t record)>;

  // `fields` are prefetched in the first block; later, those that the block before was asked for.
  CDFRecordSet(const CDFTable& table, std::vector<int32_t> fields);

  // To a record that the table has. Decodes nothing. True when it lies in another block.
  bool MoveTo(const CDFTable& table, int32_t record) {
    const bool isOutside = record < m_firstRecord || record >= m_endRecord;
    if (isOutside) EnterBlock(table, table.BlockOfRecord(record));
    m_index = record - m_firstRecord;
    return isOutside;
  }
  // MoveTo for a walk in record order, whose next blocks it has decoded ahead.
  template <class FindUpcoming>
  void WalkTo(const CDFTable& table, int32_t record, const FindUpcoming& upcoming) {
    if (MoveTo(table, record)) Prefetch(table, upcoming);
  }
  // MoveTo for a walk over all records, whose next blocks it has decoded ahead.
  void WalkTo(const CDFTable& table, int32_t record) {
    WalkTo(table, record, [](int32_t next) { return next; });
  }

  // Valid until the record set leaves the block, or this throws: Error for a damaged chunk, and
  // when the columns of the block take too much memory.
  Cell CellOf(const CDFTable& table, int32_t field) {
    std::shared_ptr<const Column>& column = m_columns[field];
    if (!column) [[unlikely]] {
      column = LoadColumn(table, field);
    }
    return {*column, m_index};
  }

 private:
  void EnterBlock(const CDFTable& table, int32_t block);
  std::shared_ptr<const Column> LoadColumn(const CDFTable& table, int32_t field);
  void Prefetch(const CDFTable& table, const Upcoming& upcoming) const;

  int32_t m_block = -1;
  int32_t m_firstRecord = 0;
  int32_t m_endRecord = 0;
  int32_t m_index = 0;
  std::vector<std::shared_ptr<const Column>> m_columns;  // by field

  std::vector<int32_t> m_expectedFields;
  size_t m_expectedBytes = 0;  // of their columns in one block; 0 while that is not known
};

}  // namespace tabrinx::cdf
