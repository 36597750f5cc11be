#pragma once

#include <string_view>

#include "storage/catalog_path.h"

namespace tabrinx {

// Reads EXTCLSID and, from there on, EditorTrackingEnabled among the children of a definition's
// root. A text that is no XML has neither.
DatasetExtensionInfo ReadDatasetExtensionInfo(std::string_view definition);

}  // namespace tabrinx
