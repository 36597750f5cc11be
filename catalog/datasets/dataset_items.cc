#include "catalog/datasets/dataset_items.h"

#include <algorithm>

#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "catalog/system_names.h"
#include "system/objects/error_manager.h"
#include "xml/stored_definition.h"

namespace tabrinx {

std::string DefinitionOf(const CatalogItem& item) {
  std::string definition;
  ByteVariantToXmlString(item.definition, &definition);
  return definition;
}

std::u16string JoinItemPath(TextView containerPath, TextView name) {
  WorkspacePath path(containerPath.empty() ? kRootItemPath : containerPath);
  path.Append(name);
  return path.Text();
}

HRESULT CheckItemPath(TextView path) {
  // An unpaired double quote hides the separator before it, so nothing could be opened by this
  // path.
  if (WorkspacePath(path).GetFileName().find(u'\\') != path.npos) {
    return ReportError(kErrTableNameInvalid, path);
  }
  return std::ssize(path) <= kMaxItemPathLength ? S_OK : ReportError(kErrRowBadValue, path);
}

CatalogRelationship MakeRelationship(const GUID& type, const GUID& origin,
                                     const GUID& destination) {
  CatalogRelationship relationship;
  relationship.type = type;
  relationship.originId = origin;
  relationship.destId = destination;
  return relationship;
}

CatalogRelationship Container::Containing(const GUID& dataset) const {
  const bool isFolder = item.type == kItemTypeFolder;
  return MakeRelationship(isFolder ? kRelationDatasetInFolder : kRelationDatasetInFeatureDataset,
                          item.uuid, dataset);
}

HRESULT FindContainer(ExtendedCatalog& catalog, TextView path, Container* container) {
  if (path.ends_with(u'\\')) path.remove_suffix(1);
  KVTItemsTableManager& items = catalog.GetItems();
  if (path.empty()) return items.FindItemByPath(kRootItemPath, kItemTypeFolder, &container->item);
  const HRESULT found = items.FindItemByPath(path, kItemTypeFeatureDataset, &container->item);
  return found == kErrItemNotFound ? ReportError(found, path) : found;
}

HRESULT CheckSpatialReference(const Container& container, std::string_view tableDefinition) {
  if (container.item.type == kItemTypeFolder ||
      !SpatialReferencesDiffer(tableDefinition, DefinitionOf(container.item))) {
    return S_OK;
  }
  return ReportError(kErrSpatialReferenceInvalid,
                     u"Spatial Reference mismatch between feature class and feature dataset");
}

HRESULT FindMembers(ExtendedCatalog& catalog, const CatalogItem& featureDataset,
                    std::vector<CatalogItem>* members) {
  std::vector<GUID> uuids;
  RETURN_IF_FAILED(catalog.GetRelationships().FindRelationshipsByOrigin(featureDataset, &uuids));
  for (const GUID& uuid : uuids) {
    // A folder from elsewhere may say thousands of times that one long item belongs to it.
    if (std::ranges::count(*members, uuid, &CatalogItem::uuid) > 0) continue;
    CatalogItem member;
    const HRESULT found = catalog.GetItems().FindItemByUUID(uuid, &member);
    if (found == kErrItemNotFound) continue;
    RETURN_IF_FAILED(found);
    members->push_back(std::move(member));
  }
  return S_OK;
}

HRESULT LockOpenTable(Datafile& table, TableLockHolder& lock) {
  if (table.IsRetired()) return kErrTableNotFound;
  RETURN_IF_FAILED(lock.Acquire());
  return table.IsOpen() ? S_OK : table.Open(table.GetOpenMode());
}

HRESULT FindDomain(ExtendedCatalog& catalog, TextView name, CatalogItem* domain) {
  const HRESULT found = catalog.GetItems().FindDomainItemByName(name, domain);
  return found == kErrItemNotFound ? kErrDomainNotFound : found;
}

HRESULT RequireDomain(ExtendedCatalog& catalog, TextView name) {
  if (name.empty()) return S_OK;
  CatalogItem domain;
  const HRESULT found = FindDomain(catalog, name, &domain);
  return found == kErrDomainNotFound ? ReportError(found, name) : found;
}

HRESULT PrepareTableName(ExtendedCatalog& catalog, DatasetChange& change, TextView name) {
  if (FAILED(ValidateTableName(name)) || IsDeltaTableName(name)) {
    return ReportError(kErrTableNameInvalid, name);
  }
  TableEntry entry;
  const HRESULT listed = catalog.LookUpTable(name, &entry);
  RETURN_IF_FAILED(listed);
  if (listed == S_OK) return ReportError(kErrTableExists, name);

  CatalogItem orphan;
  const HRESULT found = catalog.GetItems().FindItemByName(name, kItemTypeAbstractTable, &orphan);
  if (found == kErrItemNotFound) return S_OK;
  RETURN_IF_FAILED(found);
  RETURN_IF_FAILED(change.Repair({orphan.uuid}));
  const HRESULT remains = catalog.GetItems().FindItemByUUID(orphan.uuid, &orphan);
  return remains == kErrItemNotFound ? S_OK : E_FAIL;
}

HRESULT DeleteTableAndItem(ExtendedCatalog& catalog, DatasetChange& change, TextView name,
                           TextView path) {
  const auto deleteTable = [&] { return catalog.Catalog::DeleteTable(name); };
  CatalogItem item;
  const HRESULT found = catalog.GetItems().FindItemByName(name, kItemTypeAbstractTable, &item);
  const bool hasItem = found != kErrItemNotFound;
  if (hasItem) RETURN_IF_FAILED(found);
  // A table that was made by SQL has none, and lies at the top.
  const std::u16string itsPath = hasItem ? item.path : JoinItemPath({}, name);
  if (!path.empty() && !EqualsNoCase(itsPath, path)) return ReportError(kErrItemNotFound, path);
  if (!hasItem) return deleteTable();
  if (FAILED(change.GetRecoveryResult())) {
    // The item may be that of a table which has been renamed, and must then outlive this call.
    TableEntry entry;
    if (catalog.LookUpTable(name, &entry) != S_OK) return change.GetRecoveryResult();
  }
  return change.Run({item.uuid}, deleteTable);
}

}  // namespace tabrinx
