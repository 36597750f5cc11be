#include "storage/query/row_cursor.h"

#include <algorithm>
#include <typeinfo>

#include "sql/statements.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

bool FitsSchema(const TableSchema& schema, const FieldValues& values, FieldMap fieldMap) {
  if (values.SchemaGeneration() != 0 && values.SchemaGeneration() != schema.generation)
    return false;
  if (fieldMap.empty()) return values.Count() >= schema.fieldCount;
  return std::ssize(fieldMap) == schema.fieldCount && std::ranges::max(fieldMap) < values.Count();
}

StandardContext::StandardContext(const RowFormat& format, const QueryContext& query)
    : m_schemaGeneration(format.schema.generation),
      m_tableFileCount(format.layout.TableFileCount()),
      m_portion(format.layout),
      m_filter(format, query),
      m_idsOnly(query.m_idsOnly && m_filter.PassesAll()),
      m_expressionValues(query.m_expressionColumns.size()),
      m_decoder(query.m_noCopy) {
  FindExpressions(query);
}

void StandardContext::FindExpressions(const QueryContext& query) {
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

HRESULT StandardContext::Create(const RowFormat& format, QueryContext& query, FieldMap fieldMap) {
  const TableSchema& schema = format.schema;
  if (!fieldMap.empty() && std::ssize(fieldMap) != schema.fieldCount) return E_INVALIDARG;
  std::unique_ptr<StandardContext> context(new StandardContext(format, query));

  std::vector<int32_t> fields;
  RETURN_IF_FAILED(context->m_filter.ListFields(format, &fields));
  if (!fields.empty()) context->m_filterFieldCount = std::ranges::max(fields) + 1;
  for (int32_t field = 0; field < schema.fieldCount; ++field) {
    if (SlotOf(fieldMap, field) >= 0) fields.push_back(field);
  }
  for (const ExpressionColumn& column : query.m_expressionColumns) fields.push_back(column.field);
  if (query.m_shapeRequired && schema.shapeField != kNoField) fields.push_back(schema.shapeField);

  for (const int32_t field : fields) {
    if (field < 0 || field >= schema.fieldCount) return E_INVALIDARG;
    context->m_portion.Add(format.layout, field);
  }
  query.m_formatContext = std::move(context);
  return S_OK;
}

RowCursor::RowCursor(const RowFormat& format, const TableFiles& files, const DeltaRows* delta,
                     QueryContext& query)
    : m_format(format),
      m_files(files),
      m_delta(query.m_skipDelta ? nullptr : delta),
      m_query(query) {
  FormatSpecificContext* context = query.m_formatContext.get();
  if (context != nullptr && typeid(*context) == typeid(StandardContext)) {
    m_context = static_cast<StandardContext*>(context);
  }
}

HRESULT RowCursor::Check() const {
  if (m_context == nullptr || !m_files.IsOpen()) return E_FAIL;
  const bool fits = m_context->m_schemaGeneration == m_format.schema.generation &&
                    m_context->m_tableFileCount == m_format.layout.TableFileCount();
  return fits ? S_OK : E_UNEXPECTED;
}

HRESULT RowCursor::ReadRow(bool applyFilter) {
  const int32_t objectId = m_query.GetObjectId();
  StoredRow& row = m_context->m_row;
  m_context->m_holdsRow = false;
  const TableFiles* files = &m_files;
  if (m_delta != nullptr) [[unlikely]] {
    if (const HRESULT chosen = m_delta->ChooseFiles(objectId, &files); chosen != S_OK)
      return chosen;
  }
  if (m_context->m_idsOnly) {
    row.objectId = objectId;
    return files->FindRow(objectId);
  }
  HRESULT result = files->ReadRow(objectId, m_context->m_portion, &row);
  if (result == S_OK && applyFilter) {
    RETURN_IF_FAILED(m_format.layout.Parse(&row, m_context->m_filterFieldCount));
    result = m_context->m_filter.Test(m_format, m_query, row);
  }
  if (result != S_OK) return result;
  if (!applyFilter || m_context->m_portion.FieldCount() > m_context->m_filterFieldCount) {
    RETURN_IF_FAILED(m_format.layout.Parse(&row, m_context->m_portion.FieldCount()));
  }
  m_context->m_holdsRow = true;
  return S_OK;
}

HRESULT RowCursor::MoveToNextCandidate() {
  if (m_query.HasCandidateSource()) return m_query.AdvanceObjectId();
  int32_t next = 0;
  if (!m_files.Main().FindNextObjectID(m_query.GetObjectId(), &next)) return E_FAIL;
  if (m_delta != nullptr && !m_delta->MergeNextObjectID(m_query.GetObjectId(), &next))
    return E_FAIL;
  if (next == 0) return kEndOfRows;
  m_query.SetObjectId(next);
  return S_OK;
}

HRESULT RowCursor::MoveToNextRow() {
  for (;;) {
    if (const HRESULT moved = MoveToNextCandidate(); moved != S_OK) return moved;
    const HRESULT result = ReadRow(/*applyFilter=*/!m_context->m_filter.PassesAll());
    if (result == S_OK || FAILED(result)) return result;
  }
}

HRESULT RowCursor::GetValues(FieldValues& values, FieldMap fieldMap) {
  const RowLayout& layout = m_format.layout;
  for (int32_t field = 0; field < layout.FieldCount(); ++field) {
    const int32_t slot = SlotOf(fieldMap, field);
    if (slot < 0) continue;
    Variant& value = values[slot].value;
    if (field == m_format.schema.oidField) {
      value.SetInteger(m_context->m_row.objectId);
    } else if (!m_context->m_idsOnly) {
      if (!m_context->m_portion.Has(layout, field)) return E_INVALIDARG;
      RETURN_IF_FAILED(
          m_context->m_decoder.GetFieldValue(m_format, m_context->m_row, field, value));
    }
  }
  return S_OK;
}

HRESULT RowCursor::ProjectShape(FieldValues& values, FieldMap fieldMap) const {
  const int32_t field = m_format.schema.shapeField;
  if (!m_query.m_projectGeometries || field == kNoField || m_context->m_idsOnly) return S_OK;
  const int32_t slot = SlotOf(fieldMap, field);
  return slot < 0 ? S_OK : ProjectForOutput(m_query, values[slot].value);
}

HRESULT RowCursor::EvaluateSelectExpressions(FieldValues& values) {
  if (m_context->m_expressions.empty()) return S_OK;
  if (m_query.m_statement == nullptr ||
      m_query.m_expressionColumns.size() != m_context->m_expressionValues.size()) {
    return E_UNEXPECTED;
  }
  SqlColumnRefs* columns = m_query.m_statement->columnRefs.get();
  for (size_t i = 0; i < m_query.m_expressionColumns.size(); ++i) {
    const ExpressionColumn& column = m_query.m_expressionColumns[i];
    Variant& value = m_context->m_expressionValues[i];
    GetComparableValue(m_format, m_context->m_row, column.field, value);
    if (!columns->BindValue(column.columnIndex, value)) return E_FAIL;
  }
  for (const auto& [slot, item] : m_context->m_expressions) {
    if (slot >= values.Count()) return E_INVALIDARG;
    if (!item->Evaluate(columns)) {
      RETURN_IF_FAILED(columns->ReportAbandonedMatch());
      return ReportError(E_FAIL, u"Cannot compute" + item->GetSql());
    }
    if (!item->GetValue(&values[slot].value)) return E_OUTOFMEMORY;
  }
  return S_OK;
}

HRESULT RowCursor::GetShapeEnvelope(WKSEnvelope* envelope) const {
  const int32_t field = m_format.schema.shapeField;
  if (!m_context->m_holdsRow) return E_FAIL;
  if (field != kNoField && !m_context->m_portion.Has(m_format.layout, field)) return E_FAIL;
  return tabrinx::GetShapeEnvelope(m_format, m_context->m_row, envelope);
}

}  // namespace tabrinx
