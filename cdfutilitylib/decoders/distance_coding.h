// Distance coding describes a text of long runs by where each symbol comes next. A position is free
// while no symbol is known to begin a run there. The distances are, in this order:
//
//   for each symbol of the alphabet, the number of free positions before its first occurrence;
//     left out for the last symbol when no other begins at position 0
//   the earliest position at which any symbol occurs for the last time
//   for each run but the last, counted from the position after it:
//     the number of free positions before its symbol comes again, or, if it never does,
//     the distance to the next position at which a symbol occurs for the last time
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tabrinx::cdf {

// The bytes, and the mark of a null.
inline constexpr size_t kTextSymbolCount = 257;

// Fills `text`, which is shorter than 2^31, and returns the number of distances used. Takes time in
// proportion to the text. Throws Error unless the alphabet has symbols below kTextSymbolCount in
// rising order and the distances describe a text of this length.
size_t DecodeDistances(std::span<const int32_t> alphabet, std::span<const int32_t> distances,
                       std::span<uint16_t> text);

}  // namespace tabrinx::cdf
