#include "catalog/datasets/settle.h"

#include <algorithm>

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "catalog/tables/folder_survey.h"
#include "system/result_codes.h"
#include "xml/contexts/field_contexts.h"
#include "xml/stored_definition.h"

namespace tabrinx {
namespace {

using namespace XMLImplementation;

HRESULT DeleteItemAndRelationships(ExtendedCatalog& catalog, const CatalogItem& item) {
  RETURN_IF_FAILED(catalog.GetItems().DeleteFoundItem(item));
  return catalog.GetRelationships().DeleteRelationshipsOfItem(item);
}

// kErrTableNotFound when the list has no such table.
HRESULT FindTableName(Catalog& catalog, int32_t tableId, std::u16string* name) {
  std::vector<ListedTable> tables;
  RETURN_IF_FAILED(catalog.ListTables(&tables));
  for (const ListedTable& table : tables) {
    if (table.entry.id == tableId) return StoreResult(name, table.name);
  }
  return kErrTableNotFound;
}

// S_FALSE for a table that is there although it was not found by its name: a power cut can leave
// the list with an old index. Its definition could not be made again, so the rows of the list tell.
HRESULT HasEnded(Catalog& catalog, TextView name) {
  std::vector<ListedTable> tables;
  RETURN_IF_FAILED(catalog.ListTables(&tables));
  const auto hasName = [&](const ListedTable& table) { return EqualsNoCase(table.name, name); };
  const auto table = std::ranges::find_if(tables, hasName);
  if (table == tables.end()) return S_OK;
  return ListDeletedTables(Path(catalog.GetPath())).contains(table->entry.id) ? S_OK : S_FALSE;
}

// An item that lies nowhere keeps the directory that its path names.
HRESULT FindContainerPath(ExtendedCatalog& catalog, const CatalogItem& item, std::u16string* path) {
  *path = WorkspacePath(item.path).GetDirectory(/*withSeparator=*/false);
  CatalogRelationship containment;
  const HRESULT contained =
      catalog.GetRelationships().FindRelationshipsByDestination(item, &containment);
  if (contained != S_OK) return contained;
  CatalogItem container;
  const HRESULT found = catalog.GetItems().FindItemByUUID(containment.originId, &container);
  if (SUCCEEDED(found)) *path = container.path;
  return found == kErrItemNotFound ? S_OK : found;
}

// Runs `work` on a stored definition. S_FALSE when that is damaged, which no repetition would mend.
template <class Work>
HRESULT UnlessDamaged(Work work) {
  const HRESULT result = CatchXmlException([&] {
    work();
    return S_OK;
  });
  return FAILED(result) && result != E_OUTOFMEMORY ? S_FALSE : result;
}

// Changes the text only where it is wrong, so that a settled item is not written again.
void SettleDefinition(TextView name, TextView path, const FieldSet* fields,
                      std::string* definition) {
  const StoredDefinitionContext stored(*definition);
  if (stored.GetName() != name || stored.GetCatalogPath() != path) {
    *definition = RegisteredTableUpdateNameAndPath(path, name, *definition).GetStoredXml();
  }
  if (fields == nullptr) return;
  for (const std::u16string& field : stored.GetFieldNames()) {
    if (fields->Find(field) != kNoPosition) continue;
    *definition = DeleteFieldContext(field, *definition).GetStoredXml();
  }
}

// `fields` is null where they are not known. `item` is as it is stored, before and after.
HRESULT SettleItemRow(ExtendedCatalog& catalog, const std::u16string& name, const FieldSet* fields,
                      CatalogItem* item) {
  std::u16string containerPath;
  RETURN_IF_FAILED(FindContainerPath(catalog, *item, &containerPath));
  const std::u16string path = JoinItemPath(containerPath, name);
  const std::string stored = DefinitionOf(*item);
  std::string definition = stored;
  RETURN_IF_FAILED(UnlessDamaged([&] { SettleDefinition(name, path, fields, &definition); }));
  if (name == item->name && path == item->path && definition == stored) return S_OK;

  item->name = name;
  item->path = path;
  item->definition = XmlStringToByteVariant(definition);
  return catalog.GetItems().UpdateFoundItem(*item);
}

HRESULT SettleDomains(ExtendedCatalog& catalog, const CatalogItem& item) {
  std::vector<std::u16string> names;
  const HRESULT read =
      UnlessDamaged([&] { names = StoredDefinitionContext(DefinitionOf(item)).GetDomainNames(); });
  if (read != S_OK) return read;
  std::vector<GUID> unlinked;
  for (const std::u16string& name : names) {
    CatalogItem domain;
    const HRESULT found = FindDomain(catalog, name, &domain);
    if (found == kErrDomainNotFound) continue;
    RETURN_IF_FAILED(found);
    unlinked.push_back(domain.uuid);
  }

  KVTRelationshipsTableManager& relationships = catalog.GetRelationships();
  constexpr GUID kTypes[] = {kRelationDomainInDataset};
  std::vector<CatalogRelationship> rows;
  RETURN_IF_FAILED(relationships.FindRelationships(item, RelationshipEnd::kOrigin, kTypes, &rows));
  for (const CatalogRelationship& row : rows) {
    const bool isWanted = std::erase(unlinked, row.destId) > 0;
    if (!isWanted) RETURN_IF_FAILED(relationships.DeleteRelationship(row));
  }
  for (const GUID& domain : unlinked) {
    RETURN_IF_FAILED(relationships.InsertRelationship(
        MakeRelationship(kRelationDomainInDataset, item.uuid, domain)));
  }
  return S_OK;
}

HRESULT SettleTable(ExtendedCatalog& catalog, int32_t tableId, CatalogItem& item) {
  std::u16string name = item.name;
  if (tableId != ChangeNote::kNoTable) {
    const HRESULT found = FindTableName(catalog, tableId, &name);
    if (found == kErrTableNotFound) return DeleteItemAndRelationships(catalog, item);
    RETURN_IF_FAILED(found);
  }
  // It needs no lock, which a writer of rows would refuse: fields change only in a DatasetChange.
  DatafilePtr table;
  const HRESULT opened = OpenDatafile(&catalog, name, OpenMode::kReadOnly, &table);
  if (opened == kErrTableNotFound) {
    const HRESULT ended = HasEnded(catalog, name);
    RETURN_IF_FAILED(ended);
    if (ended == S_OK) return DeleteItemAndRelationships(catalog, item);
  }

  const FieldSet* fields = SUCCEEDED(opened) ? table->GetSchema().fields.Get() : nullptr;
  RETURN_IF_FAILED(SettleItemRow(catalog, name, fields, &item));
  RETURN_IF_FAILED(SettleDomains(catalog, item));
  return SUCCEEDED(opened) ? S_OK : S_FALSE;
}

HRESULT SettleFeatureDataset(ExtendedCatalog& catalog, CatalogItem& item) {
  RETURN_IF_FAILED(SettleItemRow(catalog, item.name, nullptr, &item));
  std::vector<CatalogItem> members;
  RETURN_IF_FAILED(FindMembers(catalog, item, &members));
  for (CatalogItem& member : members) {
    RETURN_IF_FAILED(SettleItemRow(catalog, member.name, nullptr, &member));
  }
  return S_OK;
}

}  // namespace

HRESULT Settle(ExtendedCatalog& catalog, const ChangeNote& note) {
  CatalogItem item;
  const HRESULT found = catalog.GetItems().FindItemByUUID(note.item, &item);
  if (found == kErrItemNotFound) {
    item.uuid = note.item;
    return catalog.GetRelationships().DeleteRelationshipsOfItem(item);
  }
  RETURN_IF_FAILED(found);
  if (item.type == kItemTypeFeatureDataset) return SettleFeatureDataset(catalog, item);
  return IsTableItemType(item.type) ? SettleTable(catalog, note.tableId, item) : S_OK;
}

}  // namespace tabrinx
