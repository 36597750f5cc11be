#pragma once

#include <typeinfo>

#include "storage/query/row_cursor.h"
#include "storage/rows/delta_rows.h"
#include "storage/rows/table_files.h"
#include "storage/standard/number_sieve.h"

namespace tabrinx {

// The cursor of a StandardDatafile: what it reads of each row, and the row on which it stands.
class StandardContext final : public CursorContext {
 public:
  // Makes it the cursor of `query`.
  static HRESULT Create(const Datafile& table, const RowLayout& layout, QueryContext& query,
                        FieldMap fieldMap);

 private:
  friend class StandardRows;

  StandardContext(const Datafile& table, const RowLayout& layout, const QueryContext& query)
      : CursorContext(table, query),
        m_tableFileCount(layout.TableFileCount()),
        m_portion(layout),
        m_sieve(table.GetSchema(), query.m_whereClause) {}

  const size_t m_tableFileCount;
  RowPortion m_portion;
  int32_t m_filterFieldCount = 0;  // The filter reads no field beyond these leading ones.
  const NumberSieve m_sieve;
  // False when the row-offset entry tells all that is asked of a row.
  bool m_readsRecords = true;
  StoredRow m_row;
};

// The row source (storage/query/row_cursor.h) of a StandardDatafile. Of a row that the filter
// refuses, only the fields that it tests are parsed.
class StandardRows {
 public:
  // `delta` is null unless the table tracks changes.
  StandardRows(const RowFormat& format, const TableFiles& files, const DeltaRows* delta,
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

  HRESULT Check() const;
  CursorContext& Context() const { return *m_context; }

  HRESULT MoveToCandidate();
  HRESULT MoveToObjectId();

  HRESULT PrepareTest() {
    return m_format.layout.Parse(&m_context->m_row, m_context->m_filterFieldCount);
  }
  HRESULT Accept(bool tested) {
    const int32_t fieldCount = m_context->m_portion.FieldCount();
    const bool isParsed = tested && fieldCount <= m_context->m_filterFieldCount;
    if (isParsed || !m_context->m_readsRecords) return S_OK;
    return m_format.layout.Parse(&m_context->m_row, fieldCount);
  }

  bool Has(int32_t field) const { return m_context->m_portion.Has(m_format.layout, field); }
  StoredValues Row() const { return {m_format, m_context->m_row}; }

 private:
  bool IsSievedOut(int32_t objectId) const;

  const RowFormat& m_format;
  const TableFiles& m_files;
  const DeltaRows* const m_delta;
  QueryContext& m_query;
  StandardContext* m_context = nullptr;
};

}  // namespace tabrinx
