#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "cdfutilitylib/reader/record_set.h"

namespace tabrinx::cdf {

// Copies of some fields of records that are wanted in an order of their own. Read one by one, each
// could cost a block once the table outgrows the cache; a batch visits each block once. It belongs
// to a cursor and takes about as much memory as the cache.
class RecordBatch {
 public:
  // No field may be listed twice.
  explicit RecordBatch(std::vector<int32_t> fields) : m_fields(std::move(fields)) {}

  // How many records the next batch should have.
  size_t Capacity(const CDFTable& table) const;
  // Replaces the batch. It leaves out kNoRecord, the records of damaged blocks and those that it
  // has no room for: the caller reads these from the table, and so learns of the damage.
  void Gather(const CDFTable& table, std::span<const int32_t> records);

  // By the place in `records`.
  bool Has(size_t place) const { return m_indexes[place] >= 0; }
  Cell CellOf(size_t place, int32_t field) const { return {m_columns[field], m_indexes[place]}; }

 private:
  bool Copy(const CDFTable& table, CDFRecordSet& records);

  const std::vector<int32_t> m_fields;
  std::vector<Column> m_columns;   // by field, with the records in their own order
  std::vector<int32_t> m_indexes;  // into those, by place
  size_t m_copiedBytes = 0;
  int32_t m_copiedCount = 0;
};

}  // namespace tabrinx::cdf
