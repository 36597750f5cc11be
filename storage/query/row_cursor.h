#pragma once

#include <memory>
#include <vector>

#include "storage/datafile.h"
#include "storage/query/row_filter.h"
#include "storage/rows/delta_rows.h"
#include "storage/rows/row_decoder.h"
#include "storage/rows/table_files.h"

namespace tabrinx {

class SqlNodeSelectSublist;

// Whether `fieldMap` leads from the fields of `schema` to slots that `values` has, and `values` was
// not made for another schema.
bool FitsSchema(const TableSchema& schema, const FieldValues& values, FieldMap fieldMap);

// The slot of a field; negative when it has none.
inline int32_t SlotOf(FieldMap fieldMap, int32_t field) {
  return fieldMap.empty() ? field : fieldMap[field];
}

// The cursor of a StandardDatafile: what it reads of each row, and the row on which it stands. The
// query context owns it. It keeps its memory from row to row, so a scan allocates nothing.
class StandardContext final : public FormatSpecificContext {
 public:
  // E_INVALIDARG when the field map or the query names fields that the table lacks.
  static HRESULT Create(const RowFormat& format, QueryContext& query, FieldMap fieldMap);

 private:
  friend class RowCursor;

  struct Expression {
    int32_t slot;
    SqlNodeSelectSublist* item;
  };

  StandardContext(const RowFormat& format, const QueryContext& query);
  void FindExpressions(const QueryContext& query);

  const uint64_t m_schemaGeneration;
  const size_t m_tableFileCount;
  RowPortion m_portion;
  RowFilter m_filter;
  int32_t m_filterFieldCount = 0;  // The filter reads no field beyond these leading ones.
  const bool m_idsOnly;
  std::vector<Expression> m_expressions;
  std::vector<Variant> m_expressionValues;
  RowDecoder m_decoder;
  StoredRow m_row;
  bool m_holdsRow = false;
};

// Moves a query's StandardContext over the rows of a table. Made for one call.
class RowCursor {
 public:
  // `delta` is null unless the table tracks changes.
  RowCursor(const RowFormat& format, const TableFiles& files, const DeltaRows* delta,
            QueryContext& query);

  // E_FAIL when the table is closed or the query has no cursor of this kind, E_UNEXPECTED when the
  // table's fields have changed since that was made. The others may be called only after S_OK.
  HRESULT Check() const;

  // To the next row that passes the filters, or kEndOfRows.
  HRESULT MoveToNextRow();
  // To the row of the query's object id, or kNoRowAtObjectId.
  HRESULT ReadCurrentRow() { return ReadRow(/*applyFilter=*/false); }

  // These read the row on which the cursor stands.
  HRESULT GetValues(FieldValues& values, FieldMap fieldMap);
  HRESULT ProjectShape(FieldValues& values, FieldMap fieldMap) const;
  HRESULT EvaluateSelectExpressions(FieldValues& values);
  HRESULT GetShapeEnvelope(WKSEnvelope* envelope) const;

 private:
  HRESULT MoveToNextCandidate();
  // S_FALSE for a row that the filter refuses, of which only the fields it tests are parsed.
  HRESULT ReadRow(bool applyFilter);

  const RowFormat& m_format;
  const TableFiles& m_files;
  const DeltaRows* const m_delta;
  QueryContext& m_query;
  StandardContext* m_context = nullptr;
};

}  // namespace tabrinx
