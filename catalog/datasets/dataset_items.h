// What the dataset operations share: finding items, and the checks that come before a change.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "catalog/datasets/dataset_change.h"
#include "catalog/items/catalog_item.h"

namespace tabrinx {

// The stored definition; empty for an item that has none.
std::string DefinitionOf(const CatalogItem& item);

// An empty container path stands for the root folder.
std::u16string JoinItemPath(TextView containerPath, TextView name);
// Refuses a path that is too long to be stored, or from which its table's name cannot be told. Due
// before a deciding step after which Settle must store it.
HRESULT CheckItemPath(TextView path);

CatalogRelationship MakeRelationship(const GUID& type, const GUID& origin, const GUID& destination);

// The root folder or a feature dataset, as the place of a dataset.
struct Container {
  // The row that puts a dataset into it.
  CatalogRelationship Containing(const GUID& dataset) const;

  CatalogItem item;
};

// The root folder for an empty path too. kErrItemNotFound.
HRESULT FindContainer(ExtendedCatalog& catalog, TextView path, Container* container);
// kErrSpatialReferenceInvalid, with a record, when a table of that definition may not lie there.
HRESULT CheckSpatialReference(const Container& container, std::string_view tableDefinition);
// The items in a feature dataset, oldest member first.
HRESULT FindMembers(ExtendedCatalog& catalog, const CatalogItem& featureDataset,
                    std::vector<CatalogItem>* members);

// Takes a lock on a table that a caller hands in, and leaves the table open and current.
// kErrTableNotFound for one that has been deleted.
HRESULT LockOpenTable(Datafile& table, TableLockHolder& lock);

// kErrDomainNotFound.
HRESULT FindDomain(ExtendedCatalog& catalog, TextView name, CatalogItem* domain);
// For a domain that is to be used. kErrDomainNotFound, with a record of the name, unless there is
// one. The empty name passes.
HRESULT RequireDomain(ExtendedCatalog& catalog, TextView name);

// kErrTableNameInvalid or kErrTableExists unless a table can be given the name. An item of that
// name whose table is gone is deleted, or the table would inherit it.
HRESULT PrepareTableName(ExtendedCatalog& catalog, DatasetChange& change, TextView name);

// Deletes a table with its item, if it has one. kErrTableNotFound also after it has deleted an item
// whose table was gone already. kErrItemNotFound when a `path` is given and the item has another.
HRESULT DeleteTableAndItem(ExtendedCatalog& catalog, DatasetChange& change, TextView name,
                           TextView path = {});

}  // namespace tabrinx
