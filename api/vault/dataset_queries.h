#pragma once

#include <vector>

#include "catalog/items/catalog_item.h"

namespace tabrinx {

class ExtendedCatalog;

// The datasets in the root folder or a feature dataset, oldest first; those of one item type unless
// `typeName` is empty. kErrItemNotFound when nothing has that path. Needs the folder's mutex.
HRESULT FindChildItems(ExtendedCatalog& catalog, TextView parentPath, TextView typeName,
                       std::vector<CatalogItem>* children);

// The text of an item's definition or documentation; empty when that is null.
std::string XmlOf(const Variant& value);

}  // namespace tabrinx
