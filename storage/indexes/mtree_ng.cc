#include "storage/indexes/mtree_ng.h"

#include <algorithm>

namespace tabrinx {

HRESULT AttributeIndexInfo::InsertRowKeys(int32_t objectId, const RowKeys& keys) {
  MTKey key;
  const HRESULT made = MakeKey(objectId, keys, &key);
  return Changed(made == S_OK ? m_index.InsertKey(key, objectId) : made);
}

HRESULT AttributeIndexInfo::DeleteRowKeys(int32_t objectId, const RowKeys& keys) {
  MTKey key;
  const HRESULT made = MakeKey(objectId, keys, &key);
  if (made != S_OK) return Changed(made);
  bool wasPresent = false;
  RETURN_IF_FAILED(Changed(m_index.DeleteKey(key, objectId, &wasPresent)));
  // The tree is out of order or out of step. The key may be in it all the same, and would go on
  // vouching for a value that the row no longer has.
  return wasPresent ? S_OK : Changed(E_UNEXPECTED);
}

HRESULT AttributeIndexInfo::UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys,
                                          const RowKeys& newKeys) {
  const MTKeyFormat& format = m_index.GetKeyFormat();
  MTKey oldKey;
  MTKey newKey;
  if (MakeKey(objectId, oldKeys, &oldKey) == S_OK && MakeKey(objectId, newKeys, &newKey) == S_OK &&
      format.Compare(format.View(oldKey), format.View(newKey)) == 0) {
    return S_OK;
  }
  RETURN_IF_FAILED(DeleteRowKeys(objectId, oldKeys));
  return InsertRowKeys(objectId, newKeys);
}

std::optional<MTKeyFormat> MTreeNG::KeyFormatOf(const Field& field) {
  switch (field.Type()) {
    case qarvFieldTypeSmallInteger:
      return MTKeyFormat(mtTypeShort);
    case qarvFieldTypeInteger:
    case qarvFieldTypeOID:
      return MTKeyFormat(mtTypeLong);
    case qarvFieldTypeSingle:
      return MTKeyFormat(mtTypeFloat);
    case qarvFieldTypeDouble:
    case qarvFieldTypeDate:
      return MTKeyFormat(mtTypeDouble);
    case qarvFieldTypeString:
      return MTKeyFormat(mtTypeWChar, field.Length());
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID: {
      constexpr int32_t kGuidTextLength = 38;
      return MTKeyFormat(mtTypeChar, std::max(field.Length(), kGuidTextLength));
    }
    default:
      return std::nullopt;
  }
}

MTreeNG::MTreeNG(std::u16string_view path, int32_t position, Field* field, bool lowerCase)
    : AttributeIndexInfo({position}, path, *KeyFormatOf(*field)),
      m_field(field),
      m_lowerCase(lowerCase) {}

HRESULT MTreeNG::MakeKey(int32_t objectId, const RowKeys& keys, MTKey* key) const {
  const MTKeyFormat& format = m_index.GetKeyFormat();
  if (m_field->Type() == qarvFieldTypeOID) return format.Encode(Variant(objectId), key);
  const VARIANT* value = KeyValue(keys, GetFieldIndexes()[0]);
  if (value == nullptr) return S_FALSE;
  if (!m_lowerCase) return format.Encode(*value, key);
  if (value->vt != VT_BSTR) return DISP_E_TYPEMISMATCH;
  format.EncodeText(ToLower(BstrView(value->bstrVal).substr(0, format.TextLength())), key);
  return S_OK;
}

HRESULT MTreeNG::Search(SqlNodeWhere& where, IndexAnswer* answer) {
  for (const IndexCondition& condition : IndexConditionsOn(where, m_field->Name(), m_lowerCase)) {
    // Rows with NULL satisfy NOT IN, and have no key.
    if (condition.relation == SEARCH_NOT_IN && m_field->IsNullable()) continue;
    if (!m_index.CanSearch(condition.relation, condition.values)) continue;
    RETURN_IF_FAILED(answer->Narrow(condition.clauses, [&](const MTReceiver& receiver) {
      return Read(
          m_index.Search(condition.relation, condition.values, condition.tolerance, receiver));
    }));
  }
  return S_OK;
}

HRESULT MTreeNG::GetMinValue(Variant* value) { return GetEndValue(&MTIndexNG::GetMinValue, value); }

HRESULT MTreeNG::GetMaxValue(Variant* value) { return GetEndValue(&MTIndexNG::GetMaxValue, value); }

HRESULT MTreeNG::CountEachKey(int32_t rowCount, std::vector<MTKeyCount>* counts) {
  const MTKeyType type = m_index.GetKeyFormat().Type();
  if (type != mtTypeShort && type != mtTypeLong) return E_FAIL;
  return Read(m_index.CountEachKey(rowCount, counts));
}

HRESULT MTreeNG::GetEndValue(HRESULT (MTIndexNG::*get)(Variant*), Variant* value) {
  if (m_index.GetKeyFormat().IsTruncated()) return E_FAIL;
  value->SetNull();
  RETURN_IF_FAILED(Read((m_index.*get)(value)));
  return S_OK;
}

}  // namespace tabrinx
