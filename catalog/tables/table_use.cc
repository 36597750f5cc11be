/*
 * Opens a table by name, keeps it held and locked while the object lives, and walks its rows under
 * a budget. Begin must succeed before ForEachRow, which uses the table pointer that Begin sets.
 */
#include "catalog/tables/table_use.h"

#include "catalog/tables/row_budget.h"

namespace tabrinx {

TableUse::TableUse(TableCatalog* catalog, std::u16string_view name, OpenMode mode)
    : m_catalog(catalog),
      m_name(name),
      m_mode(mode),
      m_lock(catalog, name, mode == OpenMode::kReadWrite ? LockKind::kWrite : LockKind::kRead) {}

HRESULT TableUse::Begin() {
  RETURN_IF_FAILED(m_catalog->OpenDatafile(m_name, m_mode, &m_table));
  m_holder.emplace(m_catalog, m_name);
  // m_lock is declared after m_holder and so destroyed before it, while the table is still held.
  return m_lock.Acquire();
}

HRESULT TableUse::ForEachRow(int32_t fieldCount,
                             const std::function<HRESULT(const FieldValues&)>& visit) {
  if (m_table->GetSchema().fieldCount < fieldCount) return E_FAIL;
  QueryContext context;
  // This one object is filled anew for each row, so `visit` must copy whatever it wants to keep.
  const std::unique_ptr<FieldValues> row = m_table->CreateRowValues(/*fillDefaults=*/false);
  RETURN_IF_FAILED(m_table->CreateContext(context, {}));
  HRESULT result = S_OK;
  RowBudget budget(*m_table);
  while ((result = m_table->NextRow(context, *row, {})) == S_OK) {
    RETURN_IF_FAILED(budget.Take(*row));
    RETURN_IF_FAILED(visit(*row));
  }
  return result == kEndOfRows ? S_OK : result;
}

}  // namespace tabrinx
