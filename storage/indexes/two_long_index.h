#pragma once

#include "storage/indexes/integer_ranges.h"
#include "storage/indexes/mtree_ng.h"

namespace tabrinx {

// The index over two integer fields a and b, with the 64-bit key a * 2^32 + (b as unsigned). It
// answers conditions that fix a, and may restrict b.
class TwoLongIndex final : public AttributeIndexInfo {
 public:
  TwoLongIndex(std::u16string_view path, const std::vector<int32_t>& positions, Field* first,
               Field* second)
      : AttributeIndexInfo(positions, path, MTKeyFormat(mtTypeInt64)),
        m_first(first),
        m_second(second) {}

  // S_FALSE when the index is of no use.
  HRESULT Search(SqlNodeWhere& where, IndexAnswer* answer) override;

 private:
  HRESULT MakeKey(int32_t objectId, const RowKeys& keys, MTKey* key) const override;
  HRESULT FindRows(int32_t first, IntegerRange second, const MTReceiver& receiver);

  const InterfacePtr<Field> m_first;
  const InterfacePtr<Field> m_second;
};

}  // namespace tabrinx
