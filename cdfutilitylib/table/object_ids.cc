#include "cdfutilitylib/table/object_ids.h"

#include <algorithm>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/reader/value_convertor.h"

namespace tabrinx {
namespace {

constexpr char kRepeatedId[] = "two records have one object id";

}  // namespace

int32_t ObjectIdMap::IdIn(const cdf::Cell& cell) {
  const int64_t id = cell.IsNull() ? -1 : cdf::IntegerOf(cell);
  if (id < 0 || id > INT32_MAX) cdf::ThrowError("a record has no valid object id");
  return static_cast<int32_t>(id);
}

std::vector<ObjectIdMap::Run> ObjectIdMap::ReadRuns() const {
  const int32_t recordCount = m_table.Header().recordCount;
  if (recordCount == 0) return {};
  if (m_field == kNoField) return {{1, recordCount, 0}};

  std::vector<Run> runs;
  cdf::CDFRecordSet records(m_table, {m_field});
  int64_t previous = INT32_MIN;
  for (int32_t record = 0; record < recordCount; ++record) {
    records.WalkTo(m_table, record);
    const int32_t id = IdIn(records.CellOf(m_table, m_field));
    // At once, since a few bits can repeat an id until the memory is full.
    if (id == previous) cdf::ThrowError(kRepeatedId);
    if (id != previous + 1) runs.push_back({id, id, record});
    runs.back().lastId = id;
    previous = id;
  }
  std::ranges::sort(runs, {}, &Run::firstId);
  const auto overlap = [](const Run& a, const Run& b) { return a.lastId >= b.firstId; };
  if (std::ranges::adjacent_find(runs, overlap) != runs.end()) cdf::ThrowError(kRepeatedId);
  return runs;
}

const std::vector<ObjectIdMap::Run>& ObjectIdMap::Runs() {
  if (!m_runs) m_runs = ReadRuns();
  return *m_runs;
}

int32_t ObjectIdMap::RecordOf(int32_t objectId) {
  const std::vector<Run>& runs = Runs();
  const auto run = std::ranges::lower_bound(runs, objectId, {}, &Run::lastId);
  return run != runs.end() && run->firstId <= objectId ? run->RecordOf(objectId) : cdf::kNoRecord;
}

int32_t ObjectIdMap::HighestId() { return Runs().empty() ? 0 : Runs().back().lastId; }

HRESULT ObjectIdMap::FindCandidates(IntegerRange ids, const MTReceiver& receiver) {
  const std::vector<Run>& runs = Runs();
  auto run = std::ranges::lower_bound(runs, ids.low, {}, &Run::lastId);
  for (; run != runs.end() && run->firstId <= ids.high; ++run) {
    const int32_t last = run->RecordOf(std::min(ids.high, run->lastId));
    for (int32_t record = run->RecordOf(std::max(ids.low, run->firstId)); record <= last;
         ++record) {
      const HRESULT taken = receiver(CandidateOfRecord(record));
      if (FAILED(taken) || taken == kEnoughKeys) return taken;
    }
  }
  return S_OK;
}

}  // namespace tabrinx
