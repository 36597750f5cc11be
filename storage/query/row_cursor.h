// The way from candidates to the caller's values, which is the same for every kind of table. A kind
// of table brings a row source, made for one call:
//
//   HRESULT Check()             whether the query has a cursor that fits; due before the others
//   CursorContext& Context()    that cursor
//   HRESULT MoveToCandidate()   to the next one; kNoRowAtObjectId for one to skip, or kEndOfRows
//   HRESULT MoveToObjectId()    to the row of the query's object id, or kNoRowAtObjectId
//   HRESULT PrepareTest()       makes the fields of the filter readable
//   HRESULT Accept(bool tested) makes all fields readable, and the row's id that of the query
//   bool Has(int32_t field)     whether the cursor reads that field
//   Row()                       the values of the row, as storage/rows/row_decoder.h describes them
#pragma once

#include <vector>

#include "storage/datafile.h"
#include "storage/query/row_filter.h"
#include "storage/rows/row_decoder.h"

namespace tabrinx {

class SqlNodeSelectSublist;

// Whether `fieldMap` leads from the fields of `schema` to slots that `values` has, and `values` was
// not made for another schema.
bool FitsSchema(const TableSchema& schema, const FieldValues& values, FieldMap fieldMap);

// The slot of a field; negative when it has none.
inline int32_t SlotOf(FieldMap fieldMap, int32_t field) {
  return fieldMap.empty() ? field : fieldMap[field];
}

// The fields that a cursor reads. A field may be listed more than once.
struct CursorFields {
  std::vector<int32_t> tested;  // by the filter
  std::vector<int32_t> all;
};

// What the cursors of all kinds of table keep. The query context owns it. It keeps its memory from
// row to row, so a scan allocates nothing.
class CursorContext : public FormatSpecificContext {
 public:
  // E_INVALIDARG when the field map or the query names fields that the table lacks.
  HRESULT ListFields(const TableSchema& schema, const QueryContext& query, FieldMap fieldMap,
                     CursorFields* fields) const;
  bool WasMadeFor(const TableSchema& schema) const {
    return m_schemaGeneration == schema.generation;
  }
  bool IsIdsOnly() const { return m_idsOnly; }
  bool PassesAllRows() const { return m_filter.PassesAll(); }

 protected:
  CursorContext(const Datafile& table, const QueryContext& query);

 private:
  template <class Source>
  friend class RowCursor;

  struct Expression {
    int32_t slot;
    SqlNodeSelectSublist* item;
  };

  void FindExpressions(const QueryContext& query);
  // From m_expressionValues.
  HRESULT EvaluateExpressions(const QueryContext& query, FieldValues& values);

  const uint64_t m_schemaGeneration;
  RowFilter m_filter;
  const bool m_idsOnly;
  std::vector<Expression> m_expressions;
  std::vector<Variant> m_expressionValues;
  RowDecoder m_decoder;
  bool m_holdsRow = false;
};

// Moves a query's cursor over the rows of a source. Made for one call.
template <class Source>
class RowCursor {
 public:
  RowCursor(const TableSchema& schema, QueryContext& query, Source source)
      : m_schema(schema), m_query(query), m_source(source) {}

  // Datafile::NextRow.
  HRESULT NextRow(FieldValues& values, FieldMap fieldMap) {
    RETURN_IF_FAILED(Check());
    if (!FitsSchema(m_schema, values, fieldMap)) return E_INVALIDARG;
    if (const HRESULT result = MoveToNextRow(); result != S_OK) return result;
    RETURN_IF_FAILED(GetValues(values, fieldMap));
    RETURN_IF_FAILED(ProjectShape(values, fieldMap));
    return EvaluateSelectExpressions(values);
  }

  // Datafile::FetchRow.
  HRESULT FetchRow(FieldValues& values, FieldMap fieldMap) {
    RETURN_IF_FAILED(Check());
    if (!FitsSchema(m_schema, values, fieldMap)) return E_INVALIDARG;
    Context().m_holdsRow = false;
    const HRESULT result = m_source.MoveToObjectId();
    if (result != S_OK) return FAILED(result) ? result : S_FALSE;
    RETURN_IF_FAILED(Accept(/*tested=*/false));
    return GetValues(values, fieldMap);
  }

  // E_FAIL when the table is closed or the query has no cursor of this kind, E_UNEXPECTED when the
  // table's fields have changed since that was made. MoveToNextRow and GetShapeEnvelope may be
  // called only after S_OK.
  HRESULT Check() const { return m_source.Check(); }

  // To the next row that passes the filters, or kEndOfRows.
  HRESULT MoveToNextRow() {
    RowFilter& filter = Context().m_filter;
    const bool isFiltered = !filter.PassesAll();
    for (;;) {
      HRESULT result = m_source.MoveToCandidate();
      if (result == kEndOfRows) return result;
      Context().m_holdsRow = false;
      if (result == S_OK && isFiltered) {
        RETURN_IF_FAILED(m_source.PrepareTest());
        result = filter.Test(m_query, m_source.Row());
      }
      if (result == S_OK) return Accept(isFiltered);
      RETURN_IF_FAILED(result);
    }
  }

  // Of the row on which the cursor stands.
  HRESULT GetShapeEnvelope(WKSEnvelope* envelope) {
    const int32_t field = m_schema.shapeField;
    if (!Context().m_holdsRow || Context().m_idsOnly) return E_FAIL;
    if (field != kNoField && !m_source.Has(field)) return E_FAIL;
    return m_source.Row().GetShapeEnvelope(envelope);
  }

 private:
  CursorContext& Context() const { return m_source.Context(); }

  HRESULT Accept(bool tested) {
    RETURN_IF_FAILED(m_source.Accept(tested));
    Context().m_holdsRow = true;
    return S_OK;
  }

  HRESULT GetValues(FieldValues& values, FieldMap fieldMap) {
    CursorContext& context = Context();
    for (int32_t field = 0; field < m_schema.fieldCount; ++field) {
      const int32_t slot = SlotOf(fieldMap, field);
      if (slot < 0) continue;
      Variant& value = values[slot].value;
      if (field == m_schema.oidField) {
        value.SetInteger(m_query.GetObjectId());
      } else if (!context.m_idsOnly) {
        if (!m_source.Has(field)) return E_INVALIDARG;
        RETURN_IF_FAILED(context.m_decoder.GetFieldValue(m_source.Row(), field, value));
      }
    }
    return S_OK;
  }

  HRESULT ProjectShape(FieldValues& values, FieldMap fieldMap) const {
    const int32_t field = m_schema.shapeField;
    if (!m_query.m_projectGeometries || field == kNoField || Context().m_idsOnly) return S_OK;
    const int32_t slot = SlotOf(fieldMap, field);
    return slot < 0 ? S_OK : ProjectForOutput(m_query, values[slot].value);
  }

  HRESULT EvaluateSelectExpressions(FieldValues& values) {
    CursorContext& context = Context();
    if (context.m_expressions.empty()) return S_OK;
    const std::vector<ExpressionColumn>& columns = m_query.m_expressionColumns;
    if (m_query.m_statement == nullptr || columns.size() != context.m_expressionValues.size()) {
      return E_UNEXPECTED;
    }
    for (size_t i = 0; i < columns.size(); ++i) {
      m_source.Row().GetComparableValue(columns[i].field, context.m_expressionValues[i]);
    }
    return context.EvaluateExpressions(m_query, values);
  }

  const TableSchema& m_schema;
  QueryContext& m_query;
  Source m_source;
};

}  // namespace tabrinx
