#pragma once

#include <cstdint>
#include <string_view>

#include "platform/unicode.h"

namespace tabrinx {

// The 60-bit FNV-1a hash of a table name in lower case, taken over its code units. Processes find
// each other's locks by it, so it can never change.
inline uint64_t HashTableName(std::u16string_view name) {
  constexpr int kBits = 60;
  uint64_t hash = 0xCBF29CE484222325;
  for (const char16_t c : name) hash = (hash ^ ToLower(c)) * 0x100000001B3;
  return (hash ^ (hash >> kBits)) & ((uint64_t{1} << kBits) - 1);
}

}  // namespace tabrinx
