#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "cdfutilitylib/index/cursor.h"
#include "cdfutilitylib/reader/table.h"
#include "cdfutilitylib/table/table_metadata.h"
#include "schema/index_set.h"
#include "storage/indexes/index_info.h"

namespace tabrinx {

// "<document>.<index name>.kvttabidx", beside the document.
Path MakeCompressedIndexPath(const Path& document, TextView indexName);
// The file of a listed index; empty when its name leads out of the folder.
Path FindCompressedIndexFile(const cdf::TableInfo& table, const Path& document,
                             const IndexEntry& entry);

// The position of the field of that name: exactly, or else ignoring case. kNoField for none.
int32_t FindCompressedField(const cdf::TableDriver& table, TextView name);
cdf::IndexLayout MakeIndexLayout(const cdf::TableDriver& table, std::span<const int32_t> fields);

// Those indexes of a compressed table that can be used, with their files open. Owned by the open
// table and replaced with its document; one thread at a time.
class CompressedIndexList {
 public:
  // Leaves out an index whose fields or file are missing.
  CompressedIndexList(const cdf::TableDriver& table, const TableMetadata& metadata);

  InterfacePtr<IndexSet> MakeIndexSet(const FieldSet& fields) const;

  // Proposes candidates, but resolves no condition. An index that fails proposes nothing.
  HRESULT Search(SqlNodeWhere& where, IndexAnswer* answer);
  // From an index on that field alone, and in the field's type; VT_NULL when it has no keys. E_FAIL
  // when no index can tell. Throws cdf::Error for a damaged one.
  HRESULT GetEndValue(int32_t field, bool highest, Variant* value);

 private:
  struct MultiIndexInfoEx {
    std::u16string name;
    std::vector<int32_t> fields;
    std::unique_ptr<cdf::IndexCursor> cursor;
  };

  HRESULT SearchIndex(const MultiIndexInfoEx& index, SqlNodeWhere& where, IndexAnswer* answer);

  const cdf::TableDriver& m_table;
  std::vector<MultiIndexInfoEx> m_indexes;
};

}  // namespace tabrinx
