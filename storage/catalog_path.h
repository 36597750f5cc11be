#pragma once

#include <string>

namespace tabrinx {

// The key by which the catalogue finds the item that describes a table.
struct CatalogPath {
  std::u16string path;  // compared without case
};

// What the XML definition of an item says about who may edit it. The texts are UTF-8.
struct DatasetExtensionInfo {
  bool hasExtensionClassId = false;
  std::string extensionClassId;
  bool hasEditorTracking = false;
  std::string editorTracking;
};

}  // namespace tabrinx
