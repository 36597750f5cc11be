// The index-definition file of a table, "<row file's base name>.kvtindexes". A table without
// indexes has none.
//
//   u32   number of records
//   each record:
//     text   index name
//     u32    IndexKind
//     u16    0xFFFF when unique, else 0
//     u32    number of keys
//     text   for each key: a field name, or FUNCTION(field name)
//     u32, text   only in a record of kind 5
//
//   text:   u32 length in UTF-16 units; unless that is 0, the units and a zero unit
//
// A file with more than kMaxIndexes, or of more than 16 MB, counts as one that cannot be read.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/hresult.h"

namespace tabrinx {

enum class IndexKind : uint32_t {
  kAttribute = 2,  // one file for each key
  kOlderGrid = 3,
  kGrid = 4,
  kXml = 5,  // never made; such records are passed over
  kTwoLong = 6,
  kObjectId = 16,  // no file
};

struct IndexDefinition {
  bool IsSpatial() const { return kind == IndexKind::kGrid || kind == IndexKind::kOlderGrid; }

  std::u16string name;
  IndexKind kind = IndexKind::kAttribute;
  bool isUnique = false;
  std::vector<std::u16string> keyTexts;
};

// The parts of a key text, as views of it. Without a pair of parentheses it is all field name.
struct KeyText {
  explicit KeyText(std::u16string_view text);

  std::u16string_view function;
  std::u16string_view fieldName;
};

// No table has more indexes, or others could not read their definitions. An index over several
// fields counts once for each. The few bytes for an index in a file from elsewhere would otherwise
// cost a file here, and a part of every change of a row.
inline constexpr int32_t kMaxIndexes = 1000;
bool AreTooMany(std::span<const IndexDefinition> definitions);
// kErrNotSupported, recorded with the limit.
HRESULT ReportTooManyIndexes();

// The records that stand before the first damaged one. Reading ends as soon as they are too many.
std::vector<IndexDefinition> ParseIndexDefinitions(std::span<const uint8_t> bytes);
// No bytes for no definitions.
std::vector<uint8_t> SerializeIndexDefinitions(std::span<const IndexDefinition> definitions);

// A missing file has no bytes.
HRESULT ReadIndexDefinitionFile(std::u16string_view path, std::vector<uint8_t>* bytes);
// Replaces the file in one step, or deletes it when there are no bytes. The new one gets the rights
// of the row file, whose descriptor is given. S_FALSE as from SyncName.
HRESULT WriteIndexDefinitionFile(std::u16string_view path, std::span<const uint8_t> bytes,
                                 int rowFile);

// The files of an index, in key order, named after any other file of its table:
//   <base>.spx                        a spatial index
//   <base>.<index name>.atx           an index with one file
//   <base>.<index name>.<key>.atx     an attribute index with several keys
// Slashes and control characters in the names are written as %XX.
std::vector<std::u16string> MakeIndexPaths(std::u16string_view tableFile,
                                           const IndexDefinition& definition);
// MakeIndexPaths, but a file whose name differs only in case is preferred to one that is not there.
// Throws an HRESULT when the folder cannot be searched for it.
std::vector<std::u16string> FindIndexFiles(std::u16string_view tableFile,
                                           const IndexDefinition& definition);
// The file with the definitions of a table's indexes, found in the same way.
std::u16string FindIndexDefinitionFile(std::u16string_view tableFile);
// The name that a new file of index definitions gets.
std::u16string MakeIndexDefinitionPath(std::u16string_view tableFile);

}  // namespace tabrinx
