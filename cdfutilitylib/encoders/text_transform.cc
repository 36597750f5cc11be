/*
 * Sorts the symbols of a text by the suffixes that follow them, which brings like symbols
 * together, and then describes the resulting runs by distances. TransformText does the first step
 * through SuffixSort, and EncodeDistances the second, walking the runs from left to right. Both
 * need symbols from 0 to kTextAlphabetSize - 1.
 */
#include "cdfutilitylib/encoders/text_transform.h"

#include <algorithm>
#include <array>
#include <cassert>

#include "cdfutilitylib/encoders/suffix_sort.h"

namespace tabrinx::cdf {

TransformedText TransformText(std::span<const int32_t> text) {
  assert(!text.empty());
  const std::vector<int32_t> order = SuffixSort(text, kTextAlphabetSize);
  TransformedText result;
  result.symbols.resize(text.size());
  for (size_t row = 0; row < text.size(); ++row) {
    const int32_t start = order[row + 1];  // The empty suffix has no row.
    if (start == 0) result.primaryIndex = static_cast<int32_t>(row);
    // For the text 1, 2, 0 the suffixes start at 2, 0, 1 in ascending order, which gives the
    // symbols 2, 0, 1 and a primaryIndex of 1.
    result.symbols[row] = start == 0 ? text.back() : text[start - 1];
  }
  return result;
}

DistanceCode EncodeDistances(std::span<const int32_t> text) {
  constexpr int32_t kNowhere = -1;
  std::array<int32_t, kTextAlphabetSize> first;
  first.fill(kNowhere);
  std::vector<int32_t> nextOccurrence(text.size());
  std::vector<int32_t> lastOccurrences;  // descending
  for (auto position = static_cast<int32_t>(text.size()) - 1; position >= 0; --position) {
    nextOccurrence[position] = first[text[position]];
    if (nextOccurrence[position] == kNowhere) lastOccurrences.push_back(position);
    first[text[position]] = position;
  }

  DistanceCode code;
  for (int32_t symbol = 0; symbol < kTextAlphabetSize; ++symbol) {
    if (first[symbol] != kNowhere) code.alphabet.push_back(symbol);
  }
  if (code.alphabet.size() < 2) return code;

  // Where each symbol occurs next, descending. A symbol mostly comes back soon, so that a claim
  // moves few of the others. It returns how many of them lie before the new one.
  std::vector<int32_t> claimed;
  const auto claim = [&](int32_t position) {
    claimed.push_back(position);
    size_t place = claimed.size() - 1;
    for (; place > 0 && claimed[place - 1] < position; --place) claimed[place] = claimed[place - 1];
    claimed[place] = position;
    return static_cast<int32_t>(claimed.size() - 1 - place);
  };

  for (const int32_t symbol : code.alphabet) {
    code.distances.push_back(first[symbol] - claim(first[symbol]));
  }
  // Some symbol must stand at 0. If none of the lower ones does, it is the highest, so its
  // distance would tell nothing new.
  if (first[code.alphabet.back()] == 0) code.distances.pop_back();
  code.distances.push_back(lastOccurrences.back());

  // One claim is held for each symbol still to come. The lowest began the present run and the next
  // lowest ends it, since no other symbol occurs sooner. The text 2 2 1 2 gives the distances 2,
  // 2, 0, 0.
  while (claimed.size() > 1) {
    claimed.pop_back();
    const int32_t runEnd = claimed.back();
    const int32_t again = nextOccurrence[runEnd - 1];
    if (again != kNowhere) {
      code.distances.push_back(again - runEnd - claim(again));
    } else {
      lastOccurrences.pop_back();
      code.distances.push_back(lastOccurrences.back() - runEnd);
    }
  }
  return code;
}

}  // namespace tabrinx::cdf
