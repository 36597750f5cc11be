/*
 * Moves a query from candidate to candidate and narrows the set they come from. A result set takes
 * precedence over an enumerator, which takes precedence over counting up.
 */
#include "storage/query_context.h"

#include <limits>

#include "schema/fid_set.h"
#include "sql/statements.h"
#include "storage/query/record_groups.h"

namespace tabrinx {

void SpatialPredicate::SetEnvelopeFilter(const WKSEnvelope& envelope) {
  m_active = true;
  m_envelopeDisjointTest = true;
  m_emptyEnvelopeTest = true;
  m_filterEnvelope = envelope;
  m_exactTest = false;
  m_spatialRel = qarvSpatialRelIndexIntersects;
}

QueryContext::QueryContext(int32_t objectId) : m_objectId(objectId) {}

QueryContext::~QueryContext() = default;

HRESULT QueryContext::AdvanceObjectId() {
  int32_t next = -1;
  if (m_indexResultSet != nullptr) {
    RETURN_IF_FAILED(m_indexResultSet->Next(&next));
  } else if (m_enumerator) {
    RETURN_IF_FAILED(m_enumerator->NextRow(&next));
  } else if (m_objectId < std::numeric_limits<int32_t>::max()) {
    next = m_objectId + 1;
  }
  // At the end the object id stays that of the last candidate.
  if (next < 0) return kEndOfRows;
  m_objectId = next;
  return S_OK;
}

HRESULT QueryContext::NarrowCandidates(InterfacePtr<IFIDSet> found) {
  if (found == nullptr) return S_OK;
  // Narrowing twice keeps only ids found both times.
  if (m_indexResultSet != nullptr) {
    InterfacePtr<IFIDSet> both;
    RETURN_IF_FAILED(FIDSet::From(found)->Intersect(m_indexResultSet, &both));
    found = both;
  }
  m_indexResultSet = found;
  return found->Reset();
}

}  // namespace tabrinx
