// The keys of a compressed table's indexes, and their order. Plain values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

inline constexpr size_t kMaxKeyFields = 6;
inline constexpr size_t kMaxKeyFields9x0 = 1;

// What an index file does not say about itself.
struct IndexLayout {
  std::vector<CdfFieldType> keyTypes;
  bool format9x0 = false;  // the table is of the older format
};

// Numbers, object ids, dates, texts and GlobalIDs can be keys; GUIDs, blobs and the rest cannot.
bool IsKeyType(CdfFieldType type);

// Throws Error without a key field, with too many, or with one that cannot be a key.
void CheckLayout(const IndexLayout& layout);

// The value of one key field. An index gives:
//
//   int64_t          for integers and object ids, and for dates the value of their datetime_t
//   double           for doubles, and for floats the float widened again
//   std::u16string   for texts, and for GlobalIDs their GuidToText, which is in upper case
//
// Numbers are ordered by value, with NaN after all others and equal to itself. Either kind of
// number may be searched for in any numeric field: the comparison is exact, so a bound of 2.5 or
// 1e30 on a 16-bit field means what it says. Texts are ordered by their UTF-16 units.
using KeyValue = std::variant<int64_t, double, std::u16string>;

// Values of the first key fields, or of all. A shorter key equals every key that begins with it.
using Key = std::vector<KeyValue>;

// One key field of many entries, in the width that pages store.
using KeyColumn =
    std::variant<std::vector<int32_t>, std::vector<int64_t>, std::vector<double>, Texts>;

// An empty column for a type that IsKeyType.
KeyColumn MakeKeyColumn(CdfFieldType type);

// Entries of one level of an index, column by column.
struct IndexEntries {
  explicit IndexEntries(const IndexLayout& layout);

  size_t Count() const { return records.size(); }
  Key KeyAt(size_t entry) const;
  // Negative, 0 or positive as the entry lies before, at or after the key. Throws Error when a
  // text meets a number.
  int Compare(size_t entry, std::span<const KeyValue> key) const;
  // Whether no key is less than the one before it.
  bool AreInOrder() const;
  // The memory that they hold beside this object.
  size_t ByteSize() const;

  std::vector<KeyColumn> keys;
  std::vector<int32_t> records;
  std::vector<int32_t> children;  // page numbers; empty on the level of the leaves
};

}  // namespace tabrinx::cdf
