#include "catalog/items/items_table.h"

#include <algorithm>

#include "catalog/items/item_types.h"
#include "catalog/system_names.h"
#include "catalog/tables/row_search.h"
#include "system/files/paths.h"
#include "system/result_codes.h"
#include "xml/stored_definition.h"

namespace tabrinx {
namespace {

enum Column {
  kObjectId,
  kUuid,
  kType,
  kName,
  kPhysicalName,
  kPath,
  kDatasetSubtype1,
  kDatasetSubtype2,
  kDatasetInfo1,
  kDatasetInfo2,
  kUrl,
  kDefinition,
  kDocumentation,
  kItemInfo,
  kProperties,
  kDefaults,
  kShape,
  kColumnCount
};
constexpr const char16_t* kFieldNames[kColumnCount] = {kObjectIDField,
                                                       kUUIDField,
                                                       kTypeField,
                                                       kNameField,
                                                       kPhysicalNameField,
                                                       kPathField,
                                                       kDatasetSubtype1Field,
                                                       kDatasetSubtype2Field,
                                                       kDatasetInfo1Field,
                                                       kDatasetInfo2Field,
                                                       kURLField,
                                                       kDefinitionField,
                                                       kDocumentationField,
                                                       kItemInfoField,
                                                       kPropertiesField,
                                                       kDefaultsField,
                                                       kShapeField};

std::vector<GUID> TypeList(const GUID& type) {
  if (type != kItemTypeAbstractTable) return {type};
  return {kItemTypeTable, kItemTypeFeatureClass, kItemTypeRasterDataset, kItemTypeRasterCatalog};
}

std::vector<GUID> DomainTypes() { return {kItemTypeRangeDomain, kItemTypeCodedValueDomain}; }

Variant SubtypeValue(int32_t subtype) {
  return subtype == CatalogItem::kNoSubtype ? Variant::Null() : Variant(subtype);
}

int32_t SubtypeOf(const Variant& value) {
  return value.vt == VT_I4 ? value.lVal : CatalogItem::kNoSubtype;
}

Variant InfoValue(TextView info) { return info.empty() ? Variant::Null() : Variant(info); }

// For two names or paths. The list of tables goes by the lower case, in which the two Greek sigmas
// differ: by the upper case alone, a table could be given the item of another.
bool NameOneTable(TextView a, TextView b) {
  return ToLower(WorkspacePath(a).GetFileName()) == ToLower(WorkspacePath(b).GetFileName());
}

}  // namespace

bool IsTableItemType(const GUID& type) {
  return std::ranges::count(TypeList(kItemTypeAbstractTable), type) > 0;
}

// What an item is looked up by.
struct KVTItemsTableManager::Key {
  Column column;
  TextView text;
  std::vector<GUID> types;
};

KVTItemsTableManager::KVTItemsTableManager() : TableManager(kItemsTable, kFieldNames) {}

TableManager::Row KVTItemsTableManager::ItemToRow(const CatalogItem& item) {
  Row row(kColumnCount);
  row[kType] = GuidValue(item.type);
  row[kName].SetText(item.name);
  row[kPhysicalName].SetText(ToUpper(item.physicalName.empty() ? item.name : item.physicalName));
  row[kPath].SetText(item.path);
  row[kDatasetSubtype1] = SubtypeValue(item.datasetSubtype1);
  row[kDatasetSubtype2] = SubtypeValue(item.datasetSubtype2);
  row[kDatasetInfo1] = InfoValue(item.datasetInfo1);
  row[kDatasetInfo2] = InfoValue(item.datasetInfo2);
  row[kUrl].SetText(item.url);
  row[kDefinition] = ValueOrNull(item.definition);
  row[kDocumentation] = ValueOrNull(item.documentation);
  row[kItemInfo].SetNull();
  row[kProperties] = PropertiesValue(item.isVisible);
  row[kDefaults].SetNull();
  row[kShape] = item.shape != nullptr ? Variant(item.shape.Get()) : Variant::Null();
  return row;
}

CatalogItem KVTItemsTableManager::RowToItem(const Row& row) {
  CatalogItem item;
  item.objectId = row[kObjectId].lVal;
  item.uuid = GuidOf(row[kUuid]);
  item.type = GuidOf(row[kType]);
  item.isVisible = SaysVisible(row[kProperties]);
  item.name = row[kName].Text();
  item.physicalName = row[kPhysicalName].Text();
  item.path = row[kPath].Text();
  item.url = row[kUrl].Text();
  item.datasetSubtype1 = SubtypeOf(row[kDatasetSubtype1]);
  item.datasetSubtype2 = SubtypeOf(row[kDatasetSubtype2]);
  item.datasetInfo1 = row[kDatasetInfo1].Text();
  item.datasetInfo2 = row[kDatasetInfo2].Text();
  item.definition = row[kDefinition];
  item.documentation = row[kDocumentation];
  return item;
}

TableManager::Row KVTItemsTableManager::DefinitionChange(std::string_view definition) {
  Row changes(kColumnCount);
  changes[kDefinition] = ValueOrNull(XmlStringToByteVariant(definition));
  return changes;
}

TableManager::Row KVTItemsTableManager::NameAndPathChange(TextView name, TextView path) {
  Row changes(kColumnCount);
  changes[kName].SetText(name);
  changes[kPhysicalName].SetText(ToUpper(name));
  changes[kPath].SetText(path);
  return changes;
}

HRESULT KVTItemsTableManager::FindItem(const Key& key, CatalogItem* item) const {
  const std::u16string upperText = ToUpper(key.text);
  std::vector<Row> rows;
  RETURN_IF_FAILED(Select(TextCondition(u"UPPER", kFieldNames[key.column], upperText) + u" AND " +
                              GuidCondition(kTypeField, key.types),
                          &rows));
  for (const Row& row : rows) {
    const TextView text = row[key.column].Text();
    if (ToUpper(text) != upperText) continue;
    if (IsTableItemType(GuidOf(row[kType])) && !NameOneTable(text, key.text)) continue;
    return StoreResult(item, RowToItem(row));
  }
  return kErrItemNotFound;
}

HRESULT KVTItemsTableManager::UpdateItem(const Key& key, const Row& changes) {
  return WithWriteLock([&] {
    CatalogItem item;
    RETURN_IF_FAILED(FindItem(key, &item));
    return Update(item.objectId, changes);
  });
}

HRESULT KVTItemsTableManager::DeleteItem(const Key& key) {
  return WithWriteLock([&] {
    CatalogItem item;
    RETURN_IF_FAILED(FindItem(key, &item));
    return Delete(item.objectId);
  });
}

HRESULT KVTItemsTableManager::FindItemByUUID(const GUID& uuid, CatalogItem* item) const {
  std::vector<Row> rows;
  RETURN_IF_FAILED(Select(GuidCondition(kUUIDField, uuid), &rows));
  return rows.empty() ? kErrItemNotFound : StoreResult(item, RowToItem(rows.front()));
}

HRESULT KVTItemsTableManager::FindItemByName(TextView name, const GUID& type,
                                             CatalogItem* item) const {
  return FindItem({kName, name, TypeList(type)}, item);
}

HRESULT KVTItemsTableManager::FindItemByPath(TextView path, const GUID& type,
                                             CatalogItem* item) const {
  return FindItem({kPath, path, TypeList(type)}, item);
}

HRESULT KVTItemsTableManager::FindDomainItemByName(TextView name, CatalogItem* item) const {
  return FindItem({kName, name, DomainTypes()}, item);
}

HRESULT KVTItemsTableManager::ListItems(std::vector<CatalogItem>* items) const {
  std::vector<Row> rows;
  RETURN_IF_FAILED(SelectAll(&rows));
  for (const Row& row : rows) items->push_back(RowToItem(row));
  return S_OK;
}

HRESULT KVTItemsTableManager::InsertItem(CatalogItem* item) {
  Row row = ItemToRow(*item);
  std::u16string physicalName(row[kPhysicalName].Text());
  RETURN_IF_FAILED(Insert({&row, 1}));
  item->objectId = row[kObjectId].lVal;
  item->uuid = GuidOf(row[kUuid]);
  item->physicalName = std::move(physicalName);
  return S_OK;
}

HRESULT KVTItemsTableManager::InsertRootItem() {
  CatalogItem root;
  root.type = kItemTypeFolder;
  root.path = kRootItemPath;
  return InsertItem(&root);
}

HRESULT KVTItemsTableManager::ChooseIdentity(CatalogItem* item) const {
  item->uuid = CreateGuid();
  return GetNextObjectId(&item->objectId);
}

HRESULT KVTItemsTableManager::InsertChosenItem(const CatalogItem& item) {
  Row row = ItemToRow(item);
  row[kUuid] = GuidValue(item.uuid);
  return Insert({&row, 1}, {.assignGlobalIds = false});
}

HRESULT KVTItemsTableManager::UpdateFoundItem(const CatalogItem& item) {
  Row changes = NameAndPathChange(item.name, item.path);
  changes[kDefinition] = ValueOrNull(item.definition);
  return Update(item.objectId, changes);
}

HRESULT KVTItemsTableManager::DeleteFoundItem(const CatalogItem& item) {
  return Delete(item.objectId);
}

HRESULT KVTItemsTableManager::UpdateItemByPath(std::string_view definition, const GUID& type,
                                               TextView path) {
  return UpdateItem({kPath, path, TypeList(type)}, DefinitionChange(definition));
}

HRESULT KVTItemsTableManager::UpdateItemByName(TextView name, const GUID& type,
                                               std::string_view definition) {
  return UpdateItem({kName, name, TypeList(type)}, DefinitionChange(definition));
}

HRESULT KVTItemsTableManager::UpdateDomainItem(TextView name, std::string_view definition) {
  return UpdateItem({kName, name, DomainTypes()}, DefinitionChange(definition));
}

HRESULT KVTItemsTableManager::UpdateItemNameAndPath(TextView oldPath, const GUID& type,
                                                    TextView newName, TextView newPath,
                                                    std::string_view definition) {
  Row changes = NameAndPathChange(newName, newPath);
  changes[kDefinition] = ValueOrNull(XmlStringToByteVariant(definition));
  return UpdateItem({kPath, oldPath, TypeList(type)}, changes);
}

HRESULT KVTItemsTableManager::UpdateDocumentation(TextView tableName,
                                                  std::string_view documentation) {
  Row changes(kColumnCount);
  changes[kDocumentation] = ValueOrNull(XmlStringToByteVariant(documentation));
  HRESULT updated = E_FAIL;
  const HRESULT unlocked = WithWriteLock([&] {
    updated = UpdateItem({kName, tableName, TypeList(kItemTypeAbstractTable)}, changes);
    return updated;
  });
  // Giving the lock back writes as well. A failure of that does not take the text back.
  return SUCCEEDED(updated) ? updated : unlocked;
}

HRESULT KVTItemsTableManager::DeleteItemByPath(TextView path, const GUID& type) {
  return DeleteItem({kPath, path, TypeList(type)});
}

HRESULT KVTItemsTableManager::DeleteDomainItem(TextView name) {
  return DeleteItem({kName, name, DomainTypes()});
}

}  // namespace tabrinx
