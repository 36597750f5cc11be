#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "storage/datafile.h"
#include "storage/table_catalog.h"

namespace tabrinx {

// A table that is open and locked, for reading or for writing, from Begin to the end of the scope.
class TableUse {
 public:
  TableUse(TableCatalog* catalog, std::u16string_view name, OpenMode mode);

  HRESULT Begin();
  // Gives the lock back early, and tells whether the changes could be flushed.
  HRESULT End() { return m_lock.Release(); }

  Datafile* operator->() const { return m_table; }
  Datafile& operator*() const { return *m_table; }

  // Calls `visit` with each row in the order of the ids, and stops at its first failure. E_FAIL for
  // a table with fewer than `fieldCount` fields.
  HRESULT ForEachRow(int32_t fieldCount, const std::function<HRESULT(const FieldValues&)>& visit);

 private:
  TableCatalog* m_catalog;
  std::u16string m_name;
  OpenMode m_mode;
  Datafile* m_table = nullptr;
  std::optional<DatafileHolder> m_holder;
  TableLockHolder m_lock;
};

}  // namespace tabrinx
