#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "catalog/items/catalog_item.h"
#include "catalog/items/table_manager.h"

namespace tabrinx {

enum class RelationshipEnd { kOrigin, kDestination };

// Reads and writes KVT_ItemRelationships. The finds append to their lists, oldest first.
class KVTRelationshipsTableManager : public TableManager {
 public:
  KVTRelationshipsTableManager();

  // kErrRelationshipNotFound when there is none.
  HRESULT FindRelationshipByUUID(const GUID& uuid, CatalogRelationship* relationship) const;
  // Those that have the item at either end.
  HRESULT FindRelationshipsOfItem(const GUID& itemUuid, std::vector<int32_t>* objectIds) const;
  // The UUIDs of the datasets in a feature dataset.
  HRESULT FindRelationshipsByOrigin(const CatalogItem& item, std::vector<GUID>* members) const;
  // What ties a dataset to its folder or feature dataset; S_FALSE when it lies in neither.
  HRESULT FindRelationshipsByDestination(const CatalogItem& item,
                                         CatalogRelationship* relationship) const;
  // Those of the given types that have the item at the given end.
  HRESULT FindRelationships(const CatalogItem& item, RelationshipEnd end,
                            std::span<const GUID> types,
                            std::vector<CatalogRelationship>* relationships) const;
  // Those of any type that lead from the item.
  HRESULT FindRelationshipsFrom(const CatalogItem& origin,
                                std::vector<CatalogRelationship>* relationships) const;

  HRESULT InsertRelationship(const CatalogRelationship& relationship);
  // Gives it the type and the ends of `wanted`, in one write. Goes by the object id, so
  // `relationship` must come from one of the finds.
  HRESULT UpdateRelationship(const CatalogRelationship& relationship,
                             const CatalogRelationship& wanted);
  // Goes by the object id, so `relationship` must come from one of the finds.
  HRESULT DeleteRelationship(const CatalogRelationship& relationship);
  HRESULT DeleteRelationshipsOfItem(const CatalogItem& item);

 private:
  HRESULT FindAll(std::u16string_view condition, std::vector<CatalogRelationship>* found) const;
};

}  // namespace tabrinx
