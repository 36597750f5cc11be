#pragma once

#include <cstdint>
#include <vector>

#include "storage/btree/mt_index.h"
#include "storage/datafile.h"
#include "storage/query/aggregate_state.h"
#include "storage/query/grouping_plan.h"

namespace tabrinx {

// Answers a SELECT with GROUP BY, HAVING or aggregates: reads the selected rows once, or an index
// in their place, keeps all groups in memory, and hands out one row for each. Without ORDER BY they
// come in the order of their first rows. The query context owns it. One thread at a time.
class RecordSortData {
 public:
  // For the SELECT of `context`. Uses up the context's filters, and needs the table no more.
  HRESULT Prepare(Datafile& table, QueryContext& context);

  // Stores item i of the select list in slot i; kEndOfRows after the last group.
  HRESULT NextRow(FieldValues& values);

 private:
  bool TakeAnswerFromTable(Datafile& table);
  bool TakeGroupsFromIndex(Datafile& table);
  HRESULT CollectRows(Datafile& table, QueryContext& context);
  void AddGroup();
  void AddRow(size_t group, const FieldValues& row);

  HRESULT ChooseResultGroups();
  // S_OK when the group passes, S_FALSE when it does not.
  HRESULT TestHaving(const FieldValues& output) const;
  void GetOutput(size_t group, FieldValues& output) const;

  GroupingPlan m_plan;
  size_t m_groupCount = 0;
  // The groups, when they come from an index. m_groupValues and m_states are empty then.
  std::vector<MTKeyCount> m_countedValues;
  bool m_countsShortIntegers = false;
  // Group after group, one entry for each of the plan's group fields and aggregates.
  std::vector<Variant> m_groupValues;
  std::vector<AggregateState> m_states;

  std::vector<size_t> m_resultGroups;
  size_t m_nextResult = 0;
};

}  // namespace tabrinx
