#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "storage/datafile.h"
#include "storage/query/sort_element.h"
#include "system/files/external_sort.h"

namespace tabrinx {

class SqlSelectStatement;

// Answers ORDER BY and DISTINCT: reads the selected rows once, sorts them in bounded memory and
// then names them in order. Rows that compare equal come in the order of their ids. DISTINCT drops
// a row only when its sort keys, too, equal those of an earlier one.
//
// Where a row's wanted values are few and plain they travel with its key, which spares reading the
// table again at random. They are used only for as long as nobody has written to the table.
//
// The query context owns it as its enumerator. One thread at a time.
class RecordSorter final : public RowEnumerator {
 public:
  // For the SELECT of `context`, whose rows will be read with `fieldMap`. Uses up the context's
  // filters.
  HRESULT Prepare(Datafile& table, QueryContext& context, FieldMap fieldMap);

  HRESULT NextRow(int32_t* objectId) override;
  bool MayBeReadAhead() const override { return m_carriedFields.empty(); }

  // The next row from the values that were carried along. S_FALSE, without a step forward, when
  // the table must be asked for it, and at the end.
  HRESULT NextCarriedRow(const Datafile& table, QueryContext& context, FieldValues& values,
                         FieldMap fieldMap);

 private:
  struct Key {
    int32_t field;
    SortOrder order;
  };

  HRESULT BuildSortKeys(const FieldSet& fields, const SqlSelectStatement& statement);
  HRESULT FindDistinctFields(const FieldSet& fields, const SqlSelectStatement& statement);
  void ChooseCarriedFields(const FieldSet& fields, const QueryContext& context, FieldMap fieldMap);
  HRESULT AddRow(int32_t objectId, const FieldValues& row);
  HRESULT PeekElement();

  std::vector<Key> m_keys;
  std::vector<int32_t> m_distinctFields;  // empty without DISTINCT
  std::vector<int32_t> m_carriedFields;
  uint64_t m_tableChangeCount = 0;

  ExternalSort m_externalSort;
  std::vector<uint8_t> m_element;  // the one that is being built

  // The element that comes next, once it has been looked at.
  bool m_hasPeeked = false;
  int32_t m_objectId = -1;
  std::span<const uint8_t> m_carriedValues;
  // Keys and digest of the element before, for DISTINCT.
  std::vector<uint8_t> m_lastDigest;
  Variant m_unwantedValue;
};

}  // namespace tabrinx
