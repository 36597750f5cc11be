#pragma once

#include <vector>

#include "storage/query_context.h"
#include "storage/rows/row_decoder.h"

namespace tabrinx {

// Tests rows against the where clause and the spatial predicate of one query, as those stood when
// it was made. Owned by the query's cursor.
class RowFilter {
 public:
  RowFilter(const RowFormat& format, const QueryContext& query);

  bool PassesAll() const { return m_where == nullptr && !m_isSpatial; }
  // Appends the fields that Test reads. E_INVALIDARG unless each column of the where clause has
  // one.
  HRESULT ListFields(const RowFormat& format, std::vector<int32_t>* fields) const;
  // S_OK when the row passes, S_FALSE when it does not. A failure ends the query.
  HRESULT Test(const RowFormat& format, const QueryContext& query, const StoredRow& row);

 private:
  HRESULT EvaluateWhereClause(const RowFormat& format, const StoredRow& row);
  HRESULT EvaluateSpatialFilter(const RowFormat& format, const QueryContext& query,
                                const StoredRow& row);

  // Null when it lets every row pass.
  SqlNodeWhere* const m_where;
  const bool m_isSpatial;
  const WKSEnvelope m_candidateArea;  // Of the filter's envelope.
  const std::vector<int32_t> m_whereFields;
  std::vector<Variant> m_whereValues;
  std::vector<const VARIANT*> m_wherePointers;
  // For the exact spatial test.
  RowDecoder m_shapeDecoder{/*noCopy=*/true};
  Variant m_shape;
};

// Projects the geometry in `shape`, if there is one, into the query's output spatial reference.
HRESULT ProjectForOutput(const QueryContext& query, const Variant& shape);

}  // namespace tabrinx
