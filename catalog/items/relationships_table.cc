#include "catalog/items/relationships_table.h"

#include "catalog/items/item_types.h"
#include "catalog/system_names.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

enum Column { kObjectId, kUuid, kOriginId, kDestId, kType, kAttributes, kProperties, kColumnCount };
constexpr const char16_t* kFieldNames[kColumnCount] = {
    kObjectIDField, kUUIDField,       kOriginIDField,  kDestIDField,
    kTypeField,     kAttributesField, kPropertiesField};

CatalogRelationship RowToRelationship(std::span<const Variant> row) {
  CatalogRelationship relationship;
  relationship.objectId = row[kObjectId].lVal;
  relationship.uuid = GuidOf(row[kUuid]);
  relationship.type = GuidOf(row[kType]);
  relationship.isVisible = SaysVisible(row[kProperties]);
  relationship.originId = GuidOf(row[kOriginId]);
  relationship.destId = GuidOf(row[kDestId]);
  return relationship;
}

std::vector<Variant> TypeAndEndsToRow(const CatalogRelationship& relationship) {
  std::vector<Variant> row(kColumnCount);
  row[kOriginId] = GuidValue(relationship.originId);
  row[kDestId] = GuidValue(relationship.destId);
  row[kType] = GuidValue(relationship.type);
  return row;
}

}  // namespace

KVTRelationshipsTableManager::KVTRelationshipsTableManager()
    : TableManager(kItemRelationshipsTable, kFieldNames) {}

HRESULT KVTRelationshipsTableManager::FindAll(std::u16string_view condition,
                                              std::vector<CatalogRelationship>* found) const {
  std::vector<Row> rows;
  RETURN_IF_FAILED(Select(condition, &rows));
  for (const Row& row : rows) found->push_back(RowToRelationship(row));
  return S_OK;
}

HRESULT KVTRelationshipsTableManager::FindRelationshipByUUID(
    const GUID& uuid, CatalogRelationship* relationship) const {
  std::vector<CatalogRelationship> found;
  RETURN_IF_FAILED(FindAll(GuidCondition(kUUIDField, uuid), &found));
  return found.empty() ? kErrRelationshipNotFound : StoreResult(relationship, found.front());
}

HRESULT KVTRelationshipsTableManager::FindRelationshipsOfItem(
    const GUID& itemUuid, std::vector<int32_t>* objectIds) const {
  std::vector<CatalogRelationship> found;
  RETURN_IF_FAILED(FindAll(
      GuidCondition(kOriginIDField, itemUuid) + u" OR " + GuidCondition(kDestIDField, itemUuid),
      &found));
  for (const CatalogRelationship& each : found) objectIds->push_back(each.objectId);
  return S_OK;
}

HRESULT KVTRelationshipsTableManager::FindRelationshipsByOrigin(const CatalogItem& item,
                                                                std::vector<GUID>* members) const {
  constexpr GUID kTypes[] = {kRelationDatasetInFeatureDataset};
  std::vector<CatalogRelationship> found;
  RETURN_IF_FAILED(FindRelationships(item, RelationshipEnd::kOrigin, kTypes, &found));
  for (const CatalogRelationship& each : found) members->push_back(each.destId);
  return S_OK;
}

HRESULT KVTRelationshipsTableManager::FindRelationshipsByDestination(
    const CatalogItem& item, CatalogRelationship* relationship) const {
  constexpr GUID kTypes[] = {kRelationDatasetInFolder, kRelationDatasetInFeatureDataset};
  std::vector<CatalogRelationship> found;
  RETURN_IF_FAILED(FindRelationships(item, RelationshipEnd::kDestination, kTypes, &found));
  return found.empty() ? S_FALSE : StoreResult(relationship, found.front());
}

HRESULT KVTRelationshipsTableManager::FindRelationships(
    const CatalogItem& item, RelationshipEnd end, std::span<const GUID> types,
    std::vector<CatalogRelationship>* relationships) const {
  const char16_t* endField = end == RelationshipEnd::kOrigin ? kOriginIDField : kDestIDField;
  return FindAll(GuidCondition(endField, item.uuid) + u" AND " + GuidCondition(kTypeField, types),
                 relationships);
}

HRESULT KVTRelationshipsTableManager::FindRelationshipsFrom(
    const CatalogItem& origin, std::vector<CatalogRelationship>* relationships) const {
  return FindAll(GuidCondition(kOriginIDField, origin.uuid), relationships);
}

HRESULT KVTRelationshipsTableManager::InsertRelationship(const CatalogRelationship& relationship) {
  Row row = TypeAndEndsToRow(relationship);
  row[kAttributes] = ValueOrNull(relationship.attributes);
  row[kProperties] = PropertiesValue(relationship.isVisible);
  return Insert({&row, 1});
}

HRESULT KVTRelationshipsTableManager::UpdateRelationship(const CatalogRelationship& relationship,
                                                         const CatalogRelationship& wanted) {
  return Update(relationship.objectId, TypeAndEndsToRow(wanted));
}

HRESULT KVTRelationshipsTableManager::DeleteRelationship(const CatalogRelationship& relationship) {
  return Delete(relationship.objectId);
}

HRESULT KVTRelationshipsTableManager::DeleteRelationshipsOfItem(const CatalogItem& item) {
  return WithWriteLock([&] {
    std::vector<int32_t> objectIds;
    RETURN_IF_FAILED(FindRelationshipsOfItem(item.uuid, &objectIds));
    for (const int32_t objectId : objectIds) RETURN_IF_FAILED(Delete(objectId));
    return S_OK;
  });
}

}  // namespace tabrinx
