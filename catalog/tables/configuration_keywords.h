// Configuration keywords: named sets of storage parameters for new tables, kept in KVT_DBTune.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/table_catalog.h"

namespace tabrinx {

// What a keyword is meant for.
enum class KeywordType { kGeneral = 1, kNetwork = 2, kTopology = 3, kTerrain = 5, kMosaic = 6 };

struct StoredParameter {
  std::u16string name;
  std::u16string value;
};

struct StoredKeyword {
  std::u16string name;
  std::u16string description;
  std::u16string comment;
  KeywordType type = KeywordType::kGeneral;
  std::vector<StoredParameter> parameters;
};

// Replaces all rows of KVT_DBTune by the built-in keywords of that catalogue version.
HRESULT PopulateKeywords(TableCatalog* catalog, int32_t catalogVersion);

// The stored keywords that have a description and are not hidden, in the order of the table.
HRESULT LoadKeywords(TableCatalog* catalog, std::vector<StoredKeyword>* keywords);

// Reads the comment and the parameters that are stored under the name of `keyword`.
HRESULT LoadKeywordDetails(TableCatalog* catalog, StoredKeyword* keyword);

// Takes each value from the keyword, else from the stored DEFAULTS, else from the built-in ones.
// Of the keyword only the text before "::" counts. S_FALSE when nothing stored could be used.
HRESULT ResolveStorageParameters(TableCatalog* catalog, std::u16string_view keyword,
                                 StorageParameters* parameters);

}  // namespace tabrinx
