// From the definition of an index to the objects that do its work.

#pragma once

#include <memory>
#include <vector>

#include "schema/index.h"
#include "storage/indexes/definitions.h"
#include "storage/indexes/index_info.h"

namespace tabrinx {

// One index of a table.
struct TableIndex {
  IndexDefinition definition;
  // The definition as callers see it, over the table's own field objects. A key with a function is
  // a copy of its field that is named after the whole key text.
  InterfacePtr<Index> index;
  // One for each key of an attribute index, else one.
  std::vector<std::unique_ptr<IndexInfo>> descriptors;
};

// The kind that a new index with these keys gets.
IndexKind ChooseIndexKind(IndexedTable* table, std::span<const std::u16string> keyTexts);

// Binds `definition` to the table's fields; opens no file. E_FAIL for an unknown kind or field
// and for keys that do not suit the kind, E_UNEXPECTED for a field that cannot be a key, and
// kErrGridSizeRatio.
HRESULT MakeDescriptors(IndexedTable* table, std::u16string_view tableFile,
                        const IndexDefinition& definition, TableIndex* made);

}  // namespace tabrinx
