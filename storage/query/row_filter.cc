/*
 * Decides whether a row passes the where clause and the spatial predicate of a query. Test, in the
 * header, loads the compared values and calls TestWhereValues; only a row that passes goes on to
 * the cheap envelope tests, and TestShape comes last because it needs the decoded geometry.
 * S_FALSE rejects a row, while a failure ends the query.
 */
#include "storage/query/row_filter.h"

#include "sql/nodes.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

SqlNodeWhere* UnresolvedWhere(const QueryContext& query) {
  SqlNodeWhere* where = query.m_whereClause;
  return where != nullptr && !where->IsFullyResolved() ? where : nullptr;
}

// The fifth test is "disjoint", the opposite of both kinds of intersection.
HRESULT AskRelation(const SpatialPredicate& predicate, IGeometry* shape, VARIANT_BOOL* answer) {
  IRelationalOperator& filter = *predicate.m_relationalOperator;
  switch (predicate.m_spatialRel) {
    case qarvSpatialRelIntersects:
      return filter.Relation5(shape, answer);
    case qarvSpatialRelEnvelopeIntersects: {
      InterfacePtr<IEnvelope> envelope;
      RETURN_IF_FAILED(shape->GetEnvelope(&envelope));
      return filter.Relation5(envelope, answer);
    }
    case qarvSpatialRelTouches:
      return filter.Relation2(shape, answer);
    case qarvSpatialRelOverlaps:
      return filter.Relation7(shape, answer);
    case qarvSpatialRelCrosses:
      return filter.Relation6(shape, answer);
    case qarvSpatialRelWithin:
      return filter.Relation4(shape, answer);
    case qarvSpatialRelContains:
      return filter.Relation3(shape, answer);
    default:
      return filter.RelationWithArgument(shape, predicate.m_relationText.c_str(), answer);
  }
}

// A test that cannot be made fails the query: its "false" would be a wrong answer.
HRESULT EvaluateSpatialRelation(const SpatialPredicate& predicate, IGeometry* shape) {
  if (predicate.m_relationalOperator == nullptr) return kErrSpatialFilterGeometryInvalid;
  VARIANT_BOOL answer = VARIANT_FALSE;
  RETURN_IF_FAILED(AskRelation(predicate, shape, &answer));
  const bool askedDisjoint = predicate.m_spatialRel == qarvSpatialRelIntersects ||
                             predicate.m_spatialRel == qarvSpatialRelEnvelopeIntersects;
  // The answer is turned round for the two relations that were asked as "disjoint": a shape that
  // meets the filter gives VARIANT_FALSE there, and false != true yields S_OK. For the others a
  // true answer passes.
  return (answer != VARIANT_FALSE) != askedDisjoint ? S_OK : S_FALSE;
}

}  // namespace

RowFilter::RowFilter(const Datafile& table, const QueryContext& query)
    : m_where(UnresolvedWhere(query)),
      m_isSpatial(query.m_spatialPredicate.m_active && table.HasGeometry()),
      m_candidateArea(m_isSpatial ? table.CandidateArea(query.m_spatialPredicate.m_filterEnvelope)
                                  : WKSEnvelope()),
      m_whereFields(m_where != nullptr ? query.m_whereFields : std::vector<int32_t>()),
      m_whereValues(m_whereFields.size()) {
  // The pointers stay good because m_whereValues keeps its size from here on; each row overwrites
  // the values in place.
  for (const Variant& value : m_whereValues) m_wherePointers.push_back(&value);
}

HRESULT RowFilter::ListFields(const TableSchema& schema, std::vector<int32_t>* fields) const {
  // Values reach the condition by position alone, so a missing or surplus field would pair columns
  // with the wrong values.
  if (m_where != nullptr &&
      (!m_where->columnRefs || m_where->columnRefs->columns.size() != m_whereFields.size())) {
    return E_INVALIDARG;
  }
  fields->insert(fields->end(), m_whereFields.begin(), m_whereFields.end());
  if (m_isSpatial) fields->push_back(schema.shapeField);
  return S_OK;
}

bool RowFilter::NeedsExactTest(const SpatialPredicate& predicate) {
  const qarvSpatialRel relation = predicate.m_spatialRel;
  // Without a relation, or with the one that the envelopes settle, a row that got this far passes
  // without its geometry being decoded.
  return predicate.m_exactTest && relation > qarvSpatialRelUndefined &&
         relation <= qarvSpatialRelRelation && relation != qarvSpatialRelIndexIntersects;
}

HRESULT RowFilter::TestWhereValues() { return m_where->Test(m_wherePointers); }

HRESULT RowFilter::TestShape(const QueryContext& query) {
  // The relation is then judged in the output spatial reference, although the envelope tests
  // before it used the stored coordinates.
  if (query.m_projectGeometries) RETURN_IF_FAILED(ProjectForOutput(query, m_shape));
  return EvaluateSpatialRelation(query.m_spatialPredicate,
                                 InterfacePtr<IGeometry>(m_shape.punkVal));
}

HRESULT ProjectForOutput(const QueryContext& query, const Variant& shape) {
  // A NULL shape has nothing to project and is no error. Otherwise the geometry itself is changed,
  // not a copy, which is why a const variant suffices.
  if (shape.vt != VT_UNKNOWN) return S_OK;
  const InterfacePtr<IGeometry5> geometry = shape.punkVal;
  if (geometry == nullptr) return E_NOINTERFACE;
  return geometry->ProjectWithOption(query.m_ipOutputSpatialReference, query.m_projectionOption);
}

}  // namespace tabrinx
