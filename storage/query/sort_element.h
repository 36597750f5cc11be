// Values as byte strings that memcmp can order and tell apart: what ORDER BY, DISTINCT and GROUP BY
// compare. They live in memory and in a sorter's temporary files, never in a table.
//
// A sort key is one byte, 0 for NULL and else 1, and then for a value:
//   integer        4 bytes, big-endian, with the sign bit inverted
//   other number   the double's 8 bytes, big-endian; a negative one has all bits inverted, any
//                  other its sign bit. -0 is written as 0, and every NaN as one above infinity.
//   date           the days since day 0, as such a number
//   text           for each code unit u: u + 1 when u < 0x7F; else u + 0x8000 in two bytes,
//                  big-endian, when u < 0x4000; else 0xC0 and u in two bytes. Then a 0.
//   GUID           its 16 bytes
// A descending key has all its bits inverted. No key is the beginning of another of its column, so
// keys that are joined compare one after the other.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "system/objects/variant.h"

namespace tabrinx {

class SqlNodeSortSpecification;

enum class Collation {
  kCodeUnits,  // BIN and CASE: no locale has a say, so that ORDER BY agrees with "<"
  kNoCase,
  kGuidBytes,  // for texts that are GUIDs
};

struct SortOrder {
  // Nothing for an unknown COLLATE name.
  static std::optional<SortOrder> Of(const SqlNodeSortSpecification& item);

  Collation collation = Collation::kCodeUnits;
  bool isAscending = true;
};

// Of a number or a date.
double NumberToOrderBy(const Variant& value);

// E_UNEXPECTED for a value that has no order: a shape, a blob or XML.
HRESULT AppendSortKey(const Variant& value, SortOrder order, std::vector<uint8_t>& out);

// Bytes that are equal for two values of a column exactly when the values are; also for shapes,
// blobs and XML. Unlike a hash they cannot be made to collide.
HRESULT AppendValueDigest(const Variant& value, std::vector<uint8_t>& out);

}  // namespace tabrinx
