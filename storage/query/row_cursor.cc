/*
 * Readies a query's cursor for its rows and computes the expressions of the select list. The
 * constructor fixes the filter, the ids-only mode and the list of expressions from the query as it
 * then stands, and ListFields tells which fields the cursor must read. For each row RowCursor
 * fills m_expressionValues, and EvaluateExpressions binds them to the statement's columns and
 * writes the results into the caller's slots.
 */
#include "storage/query/row_cursor.h"

#include <algorithm>

#include "sql/statements.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

bool FitsSchema(const TableSchema& schema, const FieldValues& values, FieldMap fieldMap) {
  // Generation 0 marks values that are tied to no schema, so only the counts below decide.
  if (values.SchemaGeneration() != 0 && values.SchemaGeneration() != schema.generation)
    return false;
  if (fieldMap.empty()) return values.Count() >= schema.fieldCount;
  // The largest slot decides: the map {0, -1, 1} needs two values, and the -1 asks for nothing.
  // The empty map has to be handled before, as max needs an element.
  return std::ssize(fieldMap) == schema.fieldCount && std::ranges::max(fieldMap) < values.Count();
}

CursorContext::CursorContext(const Datafile& table, const QueryContext& query)
    : m_schemaGeneration(table.GetSchema().generation),
      m_filter(table, query),
      m_idsOnly(query.m_idsOnly && m_filter.PassesAll()),
      m_expressionValues(query.m_expressionColumns.size()),
      m_decoder(query.m_noCopy) {
  FindExpressions(query);
}

void CursorContext::FindExpressions(const QueryContext& query) {
  const auto* select = query.m_statement ? query.m_statement->As<SqlSelectStatement>() : nullptr;
  if (select == nullptr || m_idsOnly) return;
  const SqlNodeSelectList& list = *select->selectList;
  // Beside a "*" the positions in the list are not those of the result's columns.
  if (list.HasAggregates() || list.FindSelectAllColumn() != nullptr) return;
  for (int32_t position = 0; position < std::ssize(list.sublists); ++position) {
    SqlNodeSelectSublist* item = list.sublists[position].get();
    if (item->IsExpression()) m_expressions.push_back({position, item});
  }
}

HRESULT CursorContext::ListFields(const TableSchema& schema, const QueryContext& query,
                                  FieldMap fieldMap, CursorFields* fields) const {
  if (!fieldMap.empty() && std::ssize(fieldMap) != schema.fieldCount) return E_INVALIDARG;
  RETURN_IF_FAILED(m_filter.ListFields(schema, &fields->tested));
  std::vector<int32_t>& all = fields->all;
  // The tested fields are part of the full list, so the range check at the end covers them as
  // well.
  all = fields->tested;
  for (int32_t field = 0; field < schema.fieldCount; ++field) {
    if (SlotOf(fieldMap, field) >= 0) all.push_back(field);
  }
  for (const ExpressionColumn& column : query.m_expressionColumns) all.push_back(column.field);
  if (query.m_shapeRequired && schema.shapeField != kNoField) all.push_back(schema.shapeField);

  const auto exists = [&](int32_t field) { return field >= 0 && field < schema.fieldCount; };
  return std::ranges::all_of(all, exists) ? S_OK : E_INVALIDARG;
}

HRESULT CursorContext::EvaluateExpressions(const QueryContext& query, FieldValues& values) {
  SqlColumnRefs* columns = query.m_statement->columnRefs.get();
  // Every column is bound before the first evaluation, because one expression may refer to
  // several. The values run parallel to m_expressionColumns, whose length RowCursor has compared
  // beforehand.
  for (size_t i = 0; i < m_expressionValues.size(); ++i) {
    const int32_t column = query.m_expressionColumns[i].columnIndex;
    if (!columns->BindValue(column, m_expressionValues[i])) return E_FAIL;
  }
  for (const auto& [slot, item] : m_expressions) {
    if (slot >= values.Count()) return E_INVALIDARG;
    if (!item->Evaluate(columns)) {
      RETURN_IF_FAILED(columns->ReportAbandonedMatch());
      return ReportError(E_FAIL, u"Cannot compute" + item->GetSql());
    }
    if (!item->GetValue(&values[slot].value)) return E_OUTOFMEMORY;
  }
  return S_OK;
}

}  // namespace tabrinx
