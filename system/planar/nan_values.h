#pragma once

#include <bit>
#include <cstdint>

namespace tabrinx {

// What the engine writes for a missing coordinate, origin, scale or tolerance. Its exact bits
// reach files and callers. Any NaN counts as missing, so test with std::isnan.
inline constexpr double NaNDouble = std::bit_cast<double>(uint64_t{0x7FF8000000000001});

inline constexpr double InfiniteDouble = std::bit_cast<double>(uint64_t{0x7FF0000000000000});

}  // namespace tabrinx
