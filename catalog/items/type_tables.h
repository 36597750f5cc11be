// The two tables of types. They are written once, when a workspace is created.
#pragma once

#include "catalog/items/table_manager.h"

namespace tabrinx {

// KVT_ItemTypes: the tree of the kinds of items.
class KVTItemTypesTableManager : public TableManager {
 public:
  KVTItemTypesTableManager();
  HRESULT WriteBuiltinTypes();
};

// KVT_ItemRelationshipTypes: the kinds of relationships, and the item types at their two ends.
class KVTRelationshipTypesTableManager : public TableManager {
 public:
  KVTRelationshipTypesTableManager();
  HRESULT WriteBuiltinTypes();
};

}  // namespace tabrinx
