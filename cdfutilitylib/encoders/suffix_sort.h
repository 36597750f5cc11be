#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tabrinx::cdf {

// The starts of all suffixes of `text` in ascending order, in linear time. A suffix that begins
// another comes before it, so the first is the empty one, at text.size(). The symbols are from 0 to
// `alphabetSize` - 1, and there are fewer than 2^31 - 1 of them.
std::vector<int32_t> SuffixSort(std::span<const int32_t> text, int32_t alphabetSize);

}  // namespace tabrinx::cdf
