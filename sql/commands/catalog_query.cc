/*
 * Takes a SELECT, UPDATE or DELETE to an open table and a filled query context, and works out the
 * fields of a SELECT's result. PrepareQuery has to come before OpenSortedEnumerator, which needs
 * the statement in the context; ExecuteSelect parses a text and then goes the same way. The query
 * passes itself to the table as the runner of subqueries and on to each subquery command, and
 * KnowsTable follows the chain of enclosing queries outwards. BuildResultFields is static and uses
 * none of this state.
 */
#include "sql/commands/catalog_query.h"

#include "catalog/tables/catalog.h"
#include "sql/commands/subquery_command.h"
#include "sql/parser/parser.h"
#include "sql/select_labels.h"
#include "sql/walk.h"
#include "storage/query/input.h"
#include "system/objects/clone.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// Null unless the statement searches exactly one table.
const SqlNodeTable* SearchedTable(const SqlStatement& statement) {
  if (const auto* update = statement.As<SqlUpdateStatement>()) return update->table.get();
  if (const auto* deletion = statement.As<SqlDeleteStatement>()) return deletion->table.get();
  const auto* select = statement.As<SqlSelectStatement>();
  // A SELECT from several tables and a statement of another kind both give null, which
  // PrepareQuery turns into E_UNEXPECTED.
  if (select == nullptr || select->tables->tables.size() != 1) return nullptr;
  return select->tables->tables[0].get();
}

// The result's fields are due before any subquery has run, so its type would not be known.
bool HoldsSubquery(SqlNodeSelectList& list) {
  bool found = false;
  for (const auto& item : list.sublists) {
    SqlWalk(item->expression, [&found](SqlNodePtr& node) {
      found |= GetSubquery(*node) != nullptr;
      return !found;
    });
  }
  return found;
}

// Binds the columns to the table's fields first and then resolves the statement again, so that the
// expressions are typed from those fields. The positions are wanted by the call but not used here.
HRESULT TypeExpressions(const FieldSet& fields, SqlSelectStatement& statement) {
  std::vector<int32_t> positions;
  RETURN_IF_FAILED(BindColumnsToFields(fields, *statement.columnRefs, &positions));
  // The subquery test stands first, so a select list that holds one fails without being resolved.
  const bool isValid =
      !HoldsSubquery(*statement.selectList) && statement.Resolve() == SqlStatus::kOk;
  return isValid ? S_OK : ReportError(kErrInvalidSql, TrimSpace(statement.selectList->GetSql()));
}

// The table's own field if the column has its name, else a copy. A table alters its definitions of
// shapes and rasters in place, while other threads may be reading those of a result.
HRESULT GetColumnField(Field* source, const std::u16string& name, Field** field) {
  const bool isAlteredInPlace =
      source->Type() == qarvFieldTypeGeometry || source->Type() == qarvFieldTypeRaster;
  InterfacePtr<Field> shown = source;
  // The names are compared exactly, so a difference in case alone also makes a copy. Renaming the
  // source instead would rename the table's own field.
  if (isAlteredInPlace || source->Name().View() != name) {
    shown = CloneObject(source);
    if (shown == nullptr) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(shown->put_Name(name.c_str()));
  }
  return shown.CopyTo(field);
}

// The result has the table's fields in their own order, so the field map is the identity. A
// qualifier goes in front of each name: with T.*, the field NAME is shown as T.NAME.
HRESULT ShowAllFields(const FieldSet& source, const std::u16string& qualifier,
                      ResultColumns* columns) {
  const std::u16string prefix = qualifier.empty() ? qualifier : qualifier + u'.';
  RETURN_IF_FAILED(columns->fields->put_FieldCount(source.Count()));
  for (int32_t column = 0; column < source.Count(); ++column) {
    Field* const shown = source.At(column);
    const std::u16string name = std::u16string(prefix).append(shown->Name());
    InterfacePtr<Field> field;
    RETURN_IF_FAILED(GetColumnField(shown, name, &field));
    RETURN_IF_FAILED(columns->fields->putref_Field(column, field));
    columns->fieldMap[column] = column;
  }
  return S_OK;
}

// Appends the result column for a field of the table.
HRESULT ShowField(const FieldSet& source, const SqlNodeSelectSublist& item, int32_t column,
                  ResultColumns* columns) {
  const auto& named = *item.expression->As<SqlNodeColumn>();
  const int32_t position = FindColumnField(source, named);
  if (position == kNoField) return ReportError(kErrFieldNotFound, named.columnName);
  InterfacePtr<Field> field;
  RETURN_IF_FAILED(GetColumnField(
      source.At(position), item.alias.empty() ? named.GetQualifiedName() : item.alias, &field));

  // A reference into the map, so the assignment below records the column. The map has room for one
  // column per field, and later ones go to `repeats`: for SELECT A, B, A the entry of A stays 0
  // and {2, 0} is added.
  int32_t& firstColumn = columns->fieldMap[position];
  if (firstColumn == FieldValues::kNoSlot) {
    firstColumn = column;
  } else {
    columns->repeats.push_back({column, firstColumn});
    // A field set has one field of each of these types.
    if (field->Type() == qarvFieldTypeOID || field->Type() == qarvFieldTypeGlobalID) {
      // `field` may still be the table's own object, so it is cloned before its type is changed.
      // The repeated column then holds the same values as a plain integer or GUID.
      field = CloneObject(field.Get());
      if (field == nullptr) return E_OUTOFMEMORY;
      field->put_Type(field->Type() == qarvFieldTypeOID ? qarvFieldTypeInteger : qarvFieldTypeGUID);
    }
  }
  return columns->fields->putref_Field(column, field);
}

HRESULT ShowExpression(const SqlNodeSelectSublist& item, int32_t column, ResultColumns* columns) {
  // An item that is always NULL has no type, and keeps this one.
  qarvFieldType type = qarvFieldTypeDouble;
  int32_t length = 0;
  item.GetResultFieldType(type, length);
  // Without an alias the column is named by the text of its expression, with the columns in it
  // qualified.
  const std::u16string name = item.alias.empty() ? item.GetSql(/*qualify=*/true) : item.alias;
  return columns->fields->putref_Field(column, MakeField(name, type, length));
}

}  // namespace

// When parsing fails, a tree may still be there. It serves only to find a sort key that is not
// among the select items, which allows a more helpful message.
HRESULT ParseStatement(std::u16string_view sql, std::unique_ptr<SqlStatement>* statement) {
  if (SqlParser::Parse(sql, statement) == SqlStatus::kOk) return S_OK;
  const auto* select = *statement ? (*statement)->As<SqlSelectStatement>() : nullptr;
  const SqlNode* unselected = select != nullptr ? FindUnselectedSortKey(*select) : nullptr;
  if (unselected != nullptr) {
    // Reported in addition to the error below, which carries the whole text.
    ReportError(kErrInvalidSql,
                FormatText(u"ORDER BY %s names no select item; use the alias if it has one",
                           TrimSpace(unselected->GetSql())));
  }
  // `unselected` points into the tree, so the tree may go only after the key's text has been
  // taken. The caller gets null along with the failure.
  statement->reset();
  return ReportError(kErrInvalidSql, sql);
}

HRESULT CatalogQuery::PrepareQuery(SqlStatement& statement, OpenMode mode, QueryContext& context,
                                   DatafilePtr* table) {
  if (statement.Resolve() != SqlStatus::kOk) return kErrInvalidSql;
  // KnowsTable reads this member, so the query answers to no table name of its own until it has
  // been prepared.
  m_table = SearchedTable(statement);
  if (m_table == nullptr) return E_UNEXPECTED;
  // The context gets plain pointers into the statement and does not own it through them.
  context.m_statement = &statement;
  context.m_whereClause = statement.GetWhere();
  return OpenDatafile(m_catalog, m_table->tableName, mode, table);
}

HRESULT CatalogQuery::ExecuteSelect(std::u16string_view sql, OpenMode mode, QueryContext& context,
                                    DatafilePtr* table) {
  // The context owns the statement before PrepareQuery stores pointers to it there, so they stay
  // valid for as long as the context keeps that statement.
  RETURN_IF_FAILED(ParseStatement(sql, &context.m_ownedStatement));
  return PrepareQuery(*context.m_ownedStatement, mode, context, table);
}

HRESULT CatalogQuery::OpenSortedEnumerator(Datafile& table, QueryContext& context,
                                           FieldMap fieldMap) {
  if (context.m_statement == nullptr) return E_UNEXPECTED;
  return table.OpenSortedEnumerator(context, fieldMap, this);
}

HRESULT CatalogQuery::RunSubquery(SqlNode& node) {
  return SqlSubqueryCommand(m_catalog, node, *this).Execute();
}

bool CatalogQuery::KnowsTable(std::u16string_view name) const {
  // Goes from this query outwards. A table with an alias answers to the alias alone: for FROM
  // Roads r, the name r is known and Roads is not. A query without a table yet is passed over.
  for (const CatalogQuery* query = this; query != nullptr; query = query->m_enclosing) {
    const SqlNodeTable* table = query->m_table;
    if (table != nullptr &&
        EqualsNoCase(table->alias.empty() ? table->tableName : table->alias, name)) {
      return true;
    }
  }
  return false;
}

HRESULT CatalogQuery::BuildResultFields(const Datafile& table, SqlSelectStatement& statement,
                                        ResultColumns* columns) {
  FieldSet* source = table.GetSchema().fields;
  if (source == nullptr) return E_FAIL;
  const SqlNodeSelectList& list = *statement.selectList;
  // Plain columns take their types straight from the table's fields, so only a list with
  // expressions needs this step.
  if (list.HasExpressions()) RETURN_IF_FAILED(TypeExpressions(*source, statement));

  *columns = {};
  // One entry per field of the table, not per result column; fields that the select list leaves
  // out keep kNoSlot.
  columns->fieldMap.assign(source->Count(), FieldValues::kNoSlot);
  columns->fields = MakeObject<FieldSet>();
  if (const SqlNodeColumn* all = list.FindSelectAllColumn()) {
    RETURN_IF_FAILED(ShowAllFields(*source, all->qualifier, columns));
    return columns->fields->ResetFieldMap();
  }
  const auto count = static_cast<int32_t>(list.sublists.size());
  RETURN_IF_FAILED(columns->fields->put_FieldCount(count));
  for (int32_t column = 0; column < count; ++column) {
    const SqlNodeSelectSublist& item = *list.sublists[column];
    RETURN_IF_FAILED(item.IsExpression() ? ShowExpression(item, column, columns)
                                         : ShowField(*source, item, column, columns));
  }
  return columns->fields->ResetFieldMap();
}

}  // namespace tabrinx
