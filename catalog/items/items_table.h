#pragma once

#include <string_view>

#include "catalog/items/catalog_item.h"
#include "catalog/items/table_manager.h"

namespace tabrinx {

// The path of the root folder's item.
inline constexpr char16_t kRootItemPath[] = u"\\";

// Whether items of this type are tables: the four subtypes of AbstractTable.
bool IsTableItemType(const GUID& type);

// Reads and writes KVT_Items.
//
// Names and paths match without case, and otherwise exactly; of several items the oldest is taken,
// and without any the answer is kErrItemNotFound. The type AbstractTable stands for its four
// subtypes, any other type for itself alone. Definitions are UTF-8 XML in the stored form.
class KVTItemsTableManager : public TableManager {
 public:
  KVTItemsTableManager();

  HRESULT FindItemByUUID(const GUID& uuid, CatalogItem* item) const;
  HRESULT FindItemByName(TextView name, const GUID& type, CatalogItem* item) const;
  HRESULT FindItemByPath(TextView path, const GUID& type, CatalogItem* item) const;
  HRESULT FindDomainItemByName(TextView name, CatalogItem* item) const;
  // Appends all items, oldest first.
  HRESULT ListItems(std::vector<CatalogItem>* items) const;

  // Gives the item its object id, its UUID and its physical name as stored.
  HRESULT InsertItem(CatalogItem* item);
  HRESULT InsertRootItem();
  // InsertItem in two steps, for an item that must be named before it is stored. Other writers must
  // be kept out in between.
  HRESULT ChooseIdentity(CatalogItem* item) const;
  HRESULT InsertChosenItem(const CatalogItem& item);

  // Stores the item's name, path and definition. Goes by the object id, so the item must come from
  // one of the finds.
  HRESULT UpdateFoundItem(const CatalogItem& item);
  // Goes by the object id, so the item must come from one of the finds.
  HRESULT DeleteFoundItem(const CatalogItem& item);

  // The other updates find the item themselves, and replace its definition.
  HRESULT UpdateItemByPath(std::string_view definition, const GUID& type, TextView path);
  HRESULT UpdateItemByName(TextView name, const GUID& type, std::string_view definition);
  HRESULT UpdateDomainItem(TextView name, std::string_view definition);
  HRESULT UpdateItemNameAndPath(TextView oldPath, const GUID& type, TextView newName,
                                TextView newPath, std::string_view definition);

  // For the table of that name; the empty text is none.
  HRESULT UpdateDocumentation(TextView tableName, std::string_view documentation);

  // The item's relationships stay.
  HRESULT DeleteItemByPath(TextView path, const GUID& type);
  HRESULT DeleteDomainItem(TextView name);

 private:
  struct Key;

  static Row ItemToRow(const CatalogItem& item);
  static CatalogItem RowToItem(const Row& row);
  static Row DefinitionChange(std::string_view definition);
  static Row NameAndPathChange(TextView name, TextView path);

  HRESULT FindItem(const Key& key, CatalogItem* item) const;
  HRESULT UpdateItem(const Key& key, const Row& changes);
  HRESULT DeleteItem(const Key& key);
};

}  // namespace tabrinx
