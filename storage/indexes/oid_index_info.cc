#include "storage/indexes/oid_index_info.h"

#include <algorithm>

namespace tabrinx {

HRESULT OIDIndexInfo::Search(SqlNodeWhere& where, IndexAnswer* answer) {
  for (const IndexCondition& condition : IndexConditionsOn(where, m_fieldName)) {
    const auto ranges = IntegerRangesOf(condition);
    if (!ranges) continue;
    RETURN_IF_FAILED(answer->Narrow(condition.clauses, [&](const MTReceiver& receiver) {
      for (const IntegerRange range : *ranges) RETURN_IF_FAILED(FindRows(range, receiver));
      return S_OK;
    }));
  }
  return S_OK;
}

HRESULT OIDIndexInfo::FindRows(IntegerRange range, const MTReceiver& receiver) {
  int32_t id = std::max(range.low, 1) - 1;
  while (id < range.high) {
    const HRESULT found = m_table->FindObjectId(id + 1, &id);
    RETURN_IF_FAILED(found);
    if (found != S_OK || id > range.high) break;
    const HRESULT taken = receiver(id);
    if (FAILED(taken) || taken == kEnoughKeys) return taken;
  }
  return S_OK;
}

HRESULT OIDIndexInfo::GetMinValue(Variant* value) {
  int32_t id = 0;
  const HRESULT found = m_table->FindObjectId(1, &id);
  RETURN_IF_FAILED(found);
  *value = found == S_OK ? Variant(id) : Variant::Null();
  return S_OK;
}

HRESULT OIDIndexInfo::GetMaxValue(Variant* value) {
  int32_t id = 0;
  RETURN_IF_FAILED(m_table->TrimToLastObjectId(&id));
  *value = id > 0 ? Variant(id) : Variant::Null();
  return S_OK;
}

}  // namespace tabrinx
