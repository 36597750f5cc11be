#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/unicode.h"

namespace tabrinx {

inline constexpr int kTableNameHashBits = 60;

// The 60-bit FNV-1a hash of a table name in lower case, taken over its code units. Processes find
// each other's locks by it, so it can never change.
inline uint64_t HashTableName(std::u16string_view name) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const char16_t c : name) hash = (hash ^ ToLower(c)) * 0x100000001B3;
  return (hash ^ (hash >> kTableNameHashBits)) & ((uint64_t{1} << kTableNameHashBits) - 1);
}

struct TableNameHash {
  using is_transparent = void;
  size_t operator()(std::u16string_view name) const { return HashTableName(name); }
};

struct TableNameEqual {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const {
    return std::ranges::equal(a, b,
                              [](char16_t x, char16_t y) { return ToLower(x) == ToLower(y); });
  }
};

// Finds by a name in any case, and without allocating: tables and locks must also be given back
// when memory has run out.
template <class Value>
using TableNameMap = std::unordered_map<std::u16string, Value, TableNameHash, TableNameEqual>;

}  // namespace tabrinx
