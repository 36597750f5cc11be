#pragma once

#include <vector>

#include "storage/datafile.h"
#include "storage/rows/row_decoder.h"

namespace tabrinx {

// Tests rows against the where clause and the spatial predicate of one query, as those stood when
// it was made. Owned by the query's cursor. `Row` is as storage/rows/row_decoder.h describes it.
class RowFilter {
 public:
  RowFilter(const Datafile& table, const QueryContext& query);

  bool PassesAll() const { return m_where == nullptr && !m_isSpatial; }
  // Appends the fields that Test reads. E_INVALIDARG unless each column of the where clause has
  // one.
  HRESULT ListFields(const TableSchema& schema, std::vector<int32_t>* fields) const;

  // S_OK when the row passes, S_FALSE when it does not. A failure ends the query.
  template <class Row>
  HRESULT Test(const QueryContext& query, const Row& row) {
    if (m_where != nullptr) {
      for (size_t i = 0; i < m_whereFields.size(); ++i) {
        row.GetComparableValue(m_whereFields[i], m_whereValues[i]);
      }
      if (const HRESULT result = TestWhereValues(); result != S_OK) return result;
    }
    return m_isSpatial ? EvaluateSpatialFilter(query, row) : S_OK;
  }

 private:
  template <class Row>
  HRESULT EvaluateSpatialFilter(const QueryContext& query, const Row& row) {
    const SpatialPredicate& predicate = query.m_spatialPredicate;
    const int32_t field = row.Schema().shapeField;
    if (row.IsNull(field)) return S_FALSE;
    if (predicate.m_envelopeDisjointTest || predicate.m_emptyEnvelopeTest) {
      WKSEnvelope envelope;
      RETURN_IF_FAILED(row.GetShapeEnvelope(&envelope));
      if (predicate.m_envelopeDisjointTest && !envelope.IsDisjoint(m_candidateArea) &&
          envelope.IsDisjoint(predicate.m_filterEnvelope)) {
        // So near a miss that only the points can tell.
        RETURN_IF_FAILED(row.ComputeShapeEnvelope(&envelope));
      }
      if (predicate.m_envelopeDisjointTest ? envelope.IsDisjoint(predicate.m_filterEnvelope)
                                           : envelope.IsEmpty()) {
        return S_FALSE;
      }
    }
    if (!NeedsExactTest(predicate)) return S_OK;
    RETURN_IF_FAILED(m_shapeDecoder.GetFieldValue(row, field, m_shape));
    return TestShape(query);
  }

  static bool NeedsExactTest(const SpatialPredicate& predicate);
  // Judges m_whereValues.
  HRESULT TestWhereValues();
  // Judges m_shape.
  HRESULT TestShape(const QueryContext& query);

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
