// The two tables of types. They are written once, when a workspace is created.
#pragma once

#include "catalog/items/table_manager.h"

namespace tabrinx {

struct NamedType {
  GUID uuid;
  std::u16string name;
};

// The fields of both tables begin with the object id, the UUID and the name.
class TypeTableManager : public TableManager {
 public:
  // Appends all types in the order of their rows.
  HRESULT ListTypes(std::vector<NamedType>* types) const;
  // Names match exactly. S_FALSE when no type has this one.
  HRESULT FindTypeByName(TextView name, GUID* uuid) const;

 protected:
  using TableManager::TableManager;
};

// KVT_ItemTypes: the tree of the kinds of items.
class KVTItemTypesTableManager : public TypeTableManager {
 public:
  KVTItemTypesTableManager();
  HRESULT WriteBuiltinTypes();
};

// KVT_ItemRelationshipTypes: the kinds of relationships, and the item types at their two ends.
class KVTRelationshipTypesTableManager : public TypeTableManager {
 public:
  KVTRelationshipTypesTableManager();
  HRESULT WriteBuiltinTypes();
};

}  // namespace tabrinx
