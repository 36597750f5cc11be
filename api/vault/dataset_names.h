// How callers name datasets and their types.
#pragma once

#include <string>
#include <string_view>

#include "api/values/conversions.h"
#include "catalog/items/items_table.h"
#include "platform/unicode.h"
#include "system/files/paths.h"

namespace tabrinx {

inline constexpr std::wstring_view kFeatureDatasetTypeName = L"Feature Dataset";
inline constexpr std::wstring_view kWorkspaceTypeName = L"Workspace";

inline bool IsTableTypeName(std::wstring_view type) {
  return type == L"Table" || type == L"Feature Class" || type == L"AbstractTable" ||
         type == L"Raster Dataset" || type == L"Raster Catalog";
}

// The path as the catalogue knows it. Callers may leave out the backslash at its start.
inline std::u16string DatasetPath(const std::wstring& path) {
  const bool isWhole = path.empty() || path.starts_with(L'\\');
  return (isWhole ? u"" : kRootItemPath) + FromWide(path);
}

// The name of the table at a path: its last part.
inline std::u16string QueryName(TextView path) { return WorkspacePath(path).GetFileName(); }

}  // namespace tabrinx
