// Keeping the indexes in step with the rows.

#include <exception>

#include "schema/field_set.h"
#include "storage/indexes/index_info.h"
#include "storage/indexes/index_manager.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// When memory runs out halfway through a row, nobody knows which indexes have its keys.
class AbandonOnException {
 public:
  explicit AbandonOnException(std::span<IndexInfo* const> descriptors)
      : m_descriptors(descriptors) {}
  ~AbandonOnException() {
    if (std::uncaught_exceptions() == m_exceptionsBefore) return;
    for (IndexInfo* descriptor : m_descriptors) descriptor->Abandon();
  }

 private:
  const std::span<IndexInfo* const> m_descriptors;
  const int m_exceptionsBefore = std::uncaught_exceptions();
};

// What does not equal itself is NaN, and all NaN are one key.
bool IsSameKey(const Variant& a, const Variant& b) { return a == b || (a != a && b != b); }

}  // namespace

HRESULT IndexManager::InsertRowKeys(int32_t objectId, const RowKeys& keys) {
  if (m_loadOnly) return S_OK;
  const AbandonOnException guard(m_descriptors);
  for (size_t i = 0; i < m_descriptors.size(); ++i) {
    HRESULT result = m_descriptors[i]->InsertRowKeys(objectId, keys);
    // The row is stored already, so the build takes it in.
    if (result == kErrIndexNotFound) result = RebuildIndex(m_descriptors[i]);
    if (SUCCEEDED(result)) continue;
    while (i-- > 0) m_descriptors[i]->DeleteRowKeys(objectId, keys);
    return result;
  }
  return S_OK;
}

HRESULT IndexManager::DeleteRowKeys(int32_t objectId, const RowKeys& keys) {
  if (m_loadOnly) return E_UNEXPECTED;
  const AbandonOnException guard(m_descriptors);
  HRESULT firstFailure = S_OK;
  for (IndexInfo* descriptor : m_descriptors) {
    HRESULT result = descriptor->DeleteRowKeys(objectId, keys);
    // Deleting many rows from a full disk must not cost a vain build for each.
    if (result == kErrIndexNotFound && !m_buildFailed) result = RebuildIndex(descriptor);
    if (FAILED(result) && SUCCEEDED(firstFailure)) firstFailure = result;
  }
  return firstFailure;
}

HRESULT IndexManager::UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys,
                                    const RowKeys& newKeys) {
  if (m_loadOnly) return CheckUpdate(oldKeys, newKeys);
  const AbandonOnException guard(m_descriptors);
  for (size_t i = 0; i < m_descriptors.size(); ++i) {
    const HRESULT result = m_descriptors[i]->UpdateRowKeys(objectId, oldKeys, newKeys);
    if (SUCCEEDED(result) || result == kErrIndexNotFound) continue;
    while (i-- > 0) m_descriptors[i]->UpdateRowKeys(objectId, newKeys, oldKeys);
    return result;
  }
  return S_OK;
}

HRESULT IndexManager::CheckUpdate(const RowKeys& oldKeys, const RowKeys& newKeys) const {
  if (!m_loadOnly) return S_OK;
  const FieldSet* fields = FieldSet::From(m_boundFields);
  for (int32_t field = 0; field < fields->Count(); ++field) {
    const qarvFieldType type = fields->At(field)->Type();
    if (!IsFieldIndexed(field) || type == qarvFieldTypeOID) continue;
    if (type == qarvFieldTypeGeometry) {
      if (!oldKeys.envelope.IsEmpty() && oldKeys.envelope != newKeys.envelope) return E_UNEXPECTED;
    } else if (const VARIANT* oldValue = KeyValue(oldKeys, field)) {
      const VARIANT* newValue = KeyValue(newKeys, field);
      if (newValue == nullptr || !IsSameKey(*oldValue, *newValue)) return E_UNEXPECTED;
    }
  }
  return S_OK;
}

}  // namespace tabrinx
