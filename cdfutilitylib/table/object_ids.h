#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cdfutilitylib/reader/record_set.h"
#include "storage/btree/mt_index.h"
#include "storage/indexes/integer_ranges.h"
#include "storage/table_schema.h"

namespace tabrinx {

// The candidates of a query are its records, each as its number + 1: sets of ids have no 0.
constexpr int32_t CandidateOfRecord(int32_t record) { return record + 1; }
constexpr int32_t RecordOfCandidate(int32_t candidate) { return candidate - 1; }

// Between the records of a compressed table and their object ids, which need not ascend with them.
// Without a field of ids, the first record has the id 1. The way from an id reads the whole column
// on first need. Every member throws cdf::Error for an id that is null, negative or repeated.
// Owned by the open table; one thread at a time.
class ObjectIdMap {
 public:
  // `field` may be kNoField.
  ObjectIdMap(const cdf::CDFTable& table, int32_t field) : m_table(table), m_field(field) {}

  // `cellOf` gives the value of a field in that record.
  template <class CellOf>
  int32_t IdOf(int32_t record, const CellOf& cellOf) const {
    return m_field == kNoField ? record + 1 : IdIn(cellOf(m_field));
  }
  // cdf::kNoRecord for an id that no record has.
  int32_t RecordOf(int32_t objectId);
  // 0 without records.
  int32_t HighestId();
  // Gives the receiver the candidate of each record whose id is in the range.
  HRESULT FindCandidates(IntegerRange ids, const MTReceiver& receiver);

 private:
  // Records that follow each other, as do their ids.
  struct Run {
    int32_t RecordOf(int32_t id) const { return firstRecord + (id - firstId); }

    int32_t firstId;
    int32_t lastId;
    int32_t firstRecord;
  };

  static int32_t IdIn(const cdf::Cell& cell);
  const std::vector<Run>& Runs();
  std::vector<Run> ReadRuns() const;

  const cdf::CDFTable& m_table;
  const int32_t m_field;
  std::optional<std::vector<Run>> m_runs;  // in the order of their ids
};

}  // namespace tabrinx
