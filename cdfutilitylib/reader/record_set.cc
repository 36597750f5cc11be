/*
 * Moves a record set between blocks and loads its columns on demand. On leaving a block,
 * EnterBlock turns the columns loaded there into the forecast for the next ones, and Prefetch
 * requests those fields for as many coming blocks as the cache budget allows.
 */
#include "cdfutilitylib/reader/record_set.h"

#include <algorithm>
#include <utility>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/reader/column_loader.h"

namespace tabrinx::cdf {
namespace {

constexpr size_t kMostBlocksAhead = 9;

}  // namespace

CDFRecordSet::CDFRecordSet(const CDFTable& table, std::vector<int32_t> fields)
    : m_columns(table.Fields().size()), m_expectedFields(std::move(fields)) {
  m_expectedFields.reserve(m_columns.size());
}

void CDFRecordSet::EnterBlock(const CDFTable& table, int32_t block) {
  // On the first entry the constructor's fields stay, as no column is loaded yet.
  if (m_block >= 0) m_expectedFields.clear();
  m_expectedBytes = 0;
  for (int32_t field = 0; field < std::ssize(m_columns); ++field) {
    if (!m_columns[field]) continue;
    m_expectedFields.push_back(field);
    m_expectedBytes += ByteSizeOf(*m_columns[field]);
    m_columns[field].reset();
  }
  m_block = block;
  m_firstRecord = table.Blocks()[block].minRecord;
  m_endRecord = m_firstRecord + table.Blocks()[block].recordCount;
}

// A row that fails needs its other columns no more, and another query may need their memory.
std::shared_ptr<const Column> CDFRecordSet::LoadColumn(const CDFTable& table, int32_t field) {
  try {
    return table.GetColumn(m_block, field);
  } catch (const Error&) {
    std::ranges::fill(m_columns, nullptr);
    throw;
  }
}

void CDFRecordSet::Prefetch(const CDFTable& table, const Upcoming& upcoming) const {
  // More than half the cache would push out columns that have not been read yet.
  const size_t fitting = m_expectedBytes == 0 ? 1 : table.CacheBudget() / 2 / m_expectedBytes;
  const int32_t recordCount = table.Header().recordCount;
  int32_t end = m_endRecord;
  // With a budget of 64 MB and 4 MB expected per block, 8 blocks fit. Columns larger than half the
  // budget give 0, so nothing is prefetched.
  for (size_t left = std::min(fitting, kMostBlocksAhead); left > 0 && end < recordCount; --left) {
    const int32_t record = upcoming(end);
    if (record < 0 || record >= recordCount) return;
    const int32_t block = table.BlockOfRecord(record);
    table.Prefetch(block, m_expectedFields);
    // Continuing from the block's end makes the next lookup skip its remaining records, so no
    // block is requested twice.
    end = table.Blocks()[block].minRecord + table.Blocks()[block].recordCount;
  }
}

}  // namespace tabrinx::cdf
