// The two steps that turn the symbols of many texts into small numbers.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tabrinx::cdf {

// The bytes, and one more symbol that stands for a null.
inline constexpr int32_t kTextAlphabetSize = 257;

struct TransformedText {
  // For each suffix in ascending order the symbol before it; for the whole text its last symbol.
  std::vector<int32_t> symbols;
  // The place of the whole text among its suffixes.
  int32_t primaryIndex = 0;
};

// The Burrows-Wheeler transform of a text that is not empty.
TransformedText TransformText(std::span<const int32_t> text);

struct DistanceCode {
  // The symbols that occur, ascending.
  std::vector<int32_t> alphabet;
  // None for a text of one symbol. Distances skip the positions that a symbol has already claimed:
  //  - the first position of each symbol, but not that of the highest if it is 0;
  //  - the earliest position at which some symbol occurs for the last time;
  //  - for each run but the last, how far from its end its symbol occurs again; if it does not, how
  //    far the next last occurrence is, skipping nothing.
  std::vector<int32_t> distances;
};

DistanceCode EncodeDistances(std::span<const int32_t> text);

}  // namespace tabrinx::cdf
