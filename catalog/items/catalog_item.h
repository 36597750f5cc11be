// The rows of KVT_Items and KVT_ItemRelationships in memory. Plain values: they never refer back to
// their table, and writing them is the work of the table's manager.
#pragma once

#include <cstdint>
#include <string>

#include "platform/guid.h"
#include "system/geometry/geometry.h"
#include "system/objects/interface_ptr.h"
#include "system/objects/variant.h"

namespace tabrinx {

// What items and relationships have in common.
struct CatalogObject {
  // kErrItemVisibility for an object that is stored already.
  HRESULT put_Visible(bool visible);

  int32_t objectId = -1;  // given by the table
  // Given by the table; null while the object is not stored.
  GUID uuid = GUID_NULL;
  GUID type = GUID_NULL;  // one of catalog/items/item_types.h
  bool isVisible = true;
};

// A folder, dataset or domain, or the workspace itself.
struct CatalogItem : CatalogObject {
  static constexpr int32_t kNoSubtype = -1;
  // The first subtype of a feature class: its features are plain ones.
  static constexpr int32_t kSimpleFeatures = 1;

  // The physical name, but spelled like the name as far as that is a part of it.
  std::u16string get_DisplayName() const;

  std::u16string name;
  std::u16string physicalName;  // stored in upper case; the name takes the place of an empty one
  std::u16string path;          // backslash-separated; no file path
  std::u16string url;
  int32_t datasetSubtype1 = kNoSubtype;
  int32_t datasetSubtype2 = kNoSubtype;
  std::u16string datasetInfo1;
  std::u16string datasetInfo2;
  InterfacePtr<IGeometry> shape;  // written, but never read back
  // XML in the byte form of xml/stored_definition.h, or else empty or null.
  Variant definition;
  Variant documentation;
};

// Joins two items, which it names by their UUIDs.
struct CatalogRelationship : CatalogObject {
  GUID originId = GUID_NULL;
  GUID destId = GUID_NULL;
  Variant attributes;  // XML; written, but never read back
};

}  // namespace tabrinx
