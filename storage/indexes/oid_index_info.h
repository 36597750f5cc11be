#pragma once

#include <string>

#include "storage/indexes/index_info.h"
#include "storage/indexes/integer_ranges.h"

namespace tabrinx {

// The index of the object-id field. It has no file: the table knows which ids have rows.
class OIDIndexInfo final : public IndexInfo {
 public:
  OIDIndexInfo(IndexedTable* table, int32_t field, std::u16string_view fieldName)
      : IndexInfo({field}), m_table(table), m_fieldName(fieldName) {}

  HRESULT Search(SqlNodeWhere& where, IndexAnswer* answer) override;
  HRESULT GetMinValue(Variant* value) override;
  HRESULT GetMaxValue(Variant* value) override;

 private:
  HRESULT FindRows(IntegerRange range, const MTReceiver& receiver);

  IndexedTable* const m_table;
  const std::u16string m_fieldName;
};

}  // namespace tabrinx
