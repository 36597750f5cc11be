// What the indexes of a table can tell a query. A lost index that may not be built tells nothing.

#include "storage/indexes/factory.h"
#include "storage/indexes/index_manager.h"
#include "system/result_codes.h"

namespace tabrinx {

template <class Ask>
HRESULT IndexManager::AskIndex(IndexInfo* descriptor, Ask ask, HRESULT* buildResult) {
  const HRESULT result = ask();
  if (result != kErrIndexNotFound || !MayBuild()) return result;
  const HRESULT built = RebuildIndex(descriptor);
  if (buildResult != nullptr) *buildResult = built;
  return SUCCEEDED(built) ? ask() : built;
}

HRESULT IndexManager::AskAllIndexes(SqlNodeWhere& where, IndexAnswer* answer) {
  for (IndexInfo* descriptor : m_descriptors) {
    HRESULT buildResult = S_OK;
    AskIndex(
        descriptor, [&] { return descriptor->Search(where, answer); }, &buildResult);
    RETURN_IF_FAILED(buildResult);
  }
  return S_OK;
}

HRESULT IndexManager::SearchAttributeIndexes(SqlNodeWhere* where, IFIDSet** objectIds) {
  RETURN_IF_FAILED(StoreResult(objectIds, nullptr));
  if (where == nullptr) return S_OK;
  return AskIndexesInRounds([&](IndexAnswer* answer) { return AskAllIndexes(*where, answer); },
                            objectIds);
}

HRESULT IndexManager::SearchSpatialIndex(const WKSEnvelope& envelope, IFIDSet** objectIds) {
  RETURN_IF_FAILED(StoreResult(objectIds, nullptr));
  const TableIndex* spatial = FindSpatialIndex();
  if (spatial == nullptr) return E_FAIL;
  IndexInfo* descriptor = spatial->descriptors[0].get();
  const HRESULT result =
      AskIndex(descriptor, [&] { return descriptor->SearchEnvelope(envelope, objectIds); });
  return FAILED(result) ? E_FAIL : S_OK;
}

template <class Ask>
HRESULT IndexManager::AskIndexesOver(std::u16string_view keyText, Ask ask) {
  for (const TableIndex& index : m_indexes) {
    for (size_t i = 0; i < index.descriptors.size(); ++i) {
      if (!EqualsNoCase(index.definition.keyTexts[i], keyText)) continue;
      IndexInfo* descriptor = index.descriptors[i].get();
      const HRESULT result = AskIndex(descriptor, [&] { return ask(*descriptor); });
      if (SUCCEEDED(result)) return result;
    }
  }
  return E_FAIL;
}

HRESULT IndexManager::GetMinimumValue(std::u16string_view keyText, VARIANT* value) {
  if (value == nullptr) return E_POINTER;
  Variant lowest;
  RETURN_IF_FAILED(
      AskIndexesOver(keyText, [&](IndexInfo& index) { return index.GetMinValue(&lowest); }));
  return VariantCopy(value, &lowest);
}

HRESULT IndexManager::GetMaximumValue(std::u16string_view keyText, VARIANT* value) {
  if (value == nullptr) return E_POINTER;
  Variant highest;
  RETURN_IF_FAILED(
      AskIndexesOver(keyText, [&](IndexInfo& index) { return index.GetMaxValue(&highest); }));
  return VariantCopy(value, &highest);
}

HRESULT IndexManager::CountEachValue(std::u16string_view keyText, int32_t rowCount,
                                     std::vector<MTKeyCount>* counts) {
  return AskIndexesOver(keyText,
                        [&](IndexInfo& index) { return index.CountEachKey(rowCount, counts); });
}

}  // namespace tabrinx
