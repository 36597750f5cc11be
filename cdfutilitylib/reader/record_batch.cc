#include "cdfutilitylib/reader/record_batch.h"

#include <algorithm>
#include <utility>

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// Small, since it only tells how large the records are.
constexpr size_t kFirstCapacity = 8;
// What the batch and its caller keep for each record, beside its values.
constexpr size_t kBytesPerPlace = 20;

// Both make the value number `index` of `to`, and return the bytes that this takes.
template <class T>
size_t CopyValue(const std::vector<T>& from, int32_t record, std::vector<T>* to, int32_t index) {
  to->resize(index);
  to->push_back(from[record]);
  return sizeof(T);
}
template <class Element>
size_t CopyValue(const PooledValues<Element>& from, int32_t record, PooledValues<Element>* to,
                 int32_t index) {
  to->entries.resize(index);
  to->Append(from.At(record));
  return sizeof(from.entries[0]) + from.At(record).size_bytes();
}
size_t CopyValue(AllNull, int32_t, AllNull*, int32_t) { return 0; }

// All columns of a field that have values are of one kind. Nulls at the end get no value.
size_t Append(const Cell& cell, Column* to) {
  const int32_t index = to->recordCount++;
  to->nulls.push_back(cell.IsNull());
  if (cell.IsNull()) return 1;
  const auto copy = [&]<class Values>(const Values& from) {
    if (!std::holds_alternative<Values>(to->values)) to->values.emplace<Values>();
    return CopyValue(from, cell.index, &std::get<Values>(to->values), index);
  };
  return 1 + std::visit(copy, cell.column.values);
}

}  // namespace

size_t RecordBatch::Capacity(const CDFTable& table) const {
  if (m_copiedCount == 0) return kFirstCapacity;
  return std::max<size_t>(1,
                          table.CacheBudget() / (kBytesPerPlace + m_copiedBytes / m_copiedCount));
}

void RecordBatch::Gather(const CDFTable& table, std::span<const int32_t> records) {
  m_indexes.assign(records.size(), -1);
  m_columns.assign(table.Fields().size(), Column());
  m_copiedBytes = 0;
  m_copiedCount = 0;

  using Wanted = std::pair<int32_t, int32_t>;  // record and place
  std::vector<Wanted> wanted;
  wanted.reserve(records.size());
  for (int32_t place = 0; place < std::ssize(records); ++place) {
    if (records[place] != kNoRecord) wanted.emplace_back(records[place], place);
  }
  std::ranges::sort(wanted, {}, &Wanted::first);
  const auto upcoming = [&](int32_t record) {
    const auto found = std::ranges::lower_bound(wanted, record, {}, &Wanted::first);
    return found != wanted.end() ? found->first : kNoRecord;
  };

  CDFRecordSet recordSet(table, m_fields);
  int32_t endOfFailedBlock = 0;
  for (const auto& [record, place] : wanted) {
    if (record < endOfFailedBlock) continue;
    // The capacity was a guess from the batch before.
    if (m_copiedBytes > 2 * table.CacheBudget()) return;
    recordSet.WalkTo(table, record, upcoming);
    if (Copy(table, recordSet)) {
      m_indexes[place] = m_copiedCount++;
    } else {
      // Its other records need the same columns, and each try can decode a lot before it fails.
      const BlockInfo& block = table.Blocks()[table.BlockOfRecord(record)];
      endOfFailedBlock = block.minRecord + block.recordCount;
    }
  }
}

// All fields or none.
bool RecordBatch::Copy(const CDFTable& table, CDFRecordSet& records) {
  try {
    for (const int32_t field : m_fields) records.CellOf(table, field);
  } catch (const Error&) {
    return false;
  }
  for (const int32_t field : m_fields) {
    m_copiedBytes += Append(records.CellOf(table, field), &m_columns[field]);
  }
  return true;
}

}  // namespace tabrinx::cdf
