#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "catalog/tables/datafile_ptr.h"
#include "storage/datafile.h"

namespace tabrinx {

class Catalog;
class SqlNodeTable;
class SqlSelectStatement;

// The columns of the result of a SELECT, and where their values come from.
struct ResultColumns {
  // A field that the select list names again: its value is copied from the earlier column.
  struct Repeat {
    int32_t column;
    int32_t firstColumn;
  };

  InterfacePtr<FieldSet> fields;
  // For each field of the table the first column that shows it, or FieldValues::kNoSlot.
  std::vector<int32_t> fieldMap;
  std::vector<Repeat> repeats;
};

// Takes one SELECT, UPDATE or DELETE from its tree to a cursor on its table, and runs the
// subqueries that the table meets on the way. It takes no lock on the statement's own table.
// The catalogue and the statement must outlive its use; one thread at a time.
class CatalogQuery final : private SubqueryRunner {
 public:
  // `enclosing` is given for a subquery: the query of the statement in which it stands.
  explicit CatalogQuery(Catalog* catalog, const CatalogQuery* enclosing = nullptr)
      : m_catalog(catalog), m_enclosing(enclosing) {}

  // Checks the statement, enters it in `context` and opens its table. E_UNEXPECTED for another kind
  // of statement and for several tables.
  HRESULT PrepareQuery(SqlStatement& statement, OpenMode mode, QueryContext& context,
                       DatafilePtr* table);
  // PrepareQuery for a text, whose statement `context` then owns.
  HRESULT ExecuteSelect(std::u16string_view sql, OpenMode mode, QueryContext& context,
                        DatafilePtr* table);

  // Starts the cursor of a prepared statement; read it with Datafile::NextResultRow.
  HRESULT OpenSortedEnumerator(Datafile& table, QueryContext& context, FieldMap fieldMap);

  // Also types the expressions of the select list.
  static HRESULT BuildResultFields(const Datafile& table, SqlSelectStatement& statement,
                                   ResultColumns* columns);

  // Whether this query or one around it calls its table so: by the alias, if it gives one.
  bool KnowsTable(std::u16string_view name) const;

 private:
  HRESULT RunSubquery(SqlNode& node) override;

  Catalog* const m_catalog;
  const CatalogQuery* const m_enclosing;
  const SqlNodeTable* m_table = nullptr;
};

// Parses and resolves one statement; kErrInvalidSql, recorded with the text, when it cannot.
HRESULT ParseStatement(std::u16string_view sql, std::unique_ptr<SqlStatement>* statement);

}  // namespace tabrinx
