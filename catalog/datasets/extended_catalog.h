#pragma once

#include "catalog/items/items_table.h"
#include "catalog/items/relationships_table.h"
#include "catalog/items/type_tables.h"
#include "catalog/tables/catalog.h"

namespace tabrinx {

// The catalogue that the API holds for an open Cartovault: a Catalog that also describes what the
// workspace contains, as items with XML definitions and as relationships between them. A process
// has one for each open folder. One thread at a time.
class ExtendedCatalog : public Catalog {
 public:
  // Touches no file.
  explicit ExtendedCatalog(const Path& folder = {});

  HRESULT Open() override;

  // Usable after Create or Open.
  KVTItemsTableManager& GetItems() { return m_items; }
  KVTRelationshipsTableManager& GetRelationships() { return m_relationships; }

 protected:
  // The built-in types, the root folder and the hidden item with the workspace's own definition.
  HRESULT FillSystemTables(Release release) override;

 private:
  HRESULT OpenManagers();
  HRESULT InsertWorkspaceItem(Release release);

  KVTRelationshipsTableManager m_relationships;
  KVTItemsTableManager m_items;
  KVTRelationshipTypesTableManager m_relationshipTypes;
  KVTItemTypesTableManager m_itemTypes;
};

}  // namespace tabrinx
