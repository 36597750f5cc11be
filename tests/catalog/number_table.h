// A table of one number a row, for tests of the catalogue that need any table at all.
#pragma once

#include <vector>

#include "catalog/tables/catalog.h"
#include "catalog/tables/table_use.h"
#include "schema/field_set.h"

namespace tabrinx {

inline InterfacePtr<FieldSet> NumberFields() {
  InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  fields->AddField(MakeField(u"OBJECTID", qarvFieldTypeOID));
  fields->AddField(MakeField(u"N", qarvFieldTypeInteger));
  return fields;
}

// The table takes the write lock for this one row, unless its catalogue holds it.
inline HRESULT InsertNumber(Datafile* table, int32_t number) {
  const std::unique_ptr<FieldValues> row = table->CreateRowValues(/*fillDefaults=*/true);
  row->Change(1).SetInteger(number);
  int32_t objectId = 0;
  return table->InsertRow(*row, &objectId);
}

inline HRESULT ReadNumbers(Catalog& catalog, std::u16string_view name,
                           std::vector<int32_t>* numbers) {
  numbers->clear();
  TableUse table(&catalog, name, OpenMode::kReadOnly);
  RETURN_IF_FAILED(table.Begin());
  RETURN_IF_FAILED(table.ForEachRow(2, [&](const FieldValues& row) {
    numbers->push_back(row[1].value.lVal);
    return S_OK;
  }));
  return table->GetRowCount() == std::ssize(*numbers) ? S_OK : E_FAIL;
}

}  // namespace tabrinx
