/*
 * Holds three encoder steps against expected results: sorting the suffixes of a number sequence,
 * taking the symbol before each sorted suffix, and coding symbol positions as distances. The sort
 * is compared with a plain comparison sort on random texts, the other two with small fixed cases.
 * The generator has a fixed seed, so a failing trial number comes back on the next run.
 */
#include "cdfutilitylib/encoders/text_transform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "cdfutilitylib/encoders/suffix_sort.h"

namespace tabrinx::cdf {
namespace {

using Numbers = std::vector<int32_t>;

Numbers SortByComparing(const Numbers& text) {
  // The extra entry is the empty suffix, which sorts first: {1, 0, 1} gives 3, 1, 2, 0.
  Numbers order(text.size() + 1);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, [&](int32_t a, int32_t b) {
    return std::lexicographical_compare(text.begin() + a, text.end(), text.begin() + b, text.end());
  });
  return order;
}

TEST(SuffixSort, AgreesWithComparingTheSuffixes) {
  EXPECT_EQ(SuffixSort(Numbers{1, 0, 1}, 2), (Numbers{3, 1, 2, 0}));
  std::mt19937 random(3);
  for (int trial = 0; trial < 3000; ++trial) {
    const int32_t alphabetSize = trial % 5 == 0 ? 257 : 1 + trial % 4;
    const size_t period = 1 + random() % 40;  // Repetitions make the sort recurse.
    Numbers text(random() % 150);
    for (size_t i = 0; i < text.size(); ++i) {
      const bool repeats = i >= period && random() % 50 != 0;
      text[i] = repeats ? text[i - period] : static_cast<int32_t>(random() % alphabetSize);
    }
    ASSERT_EQ(SuffixSort(text, alphabetSize), SortByComparing(text)) << trial;
  }
}

TEST(TransformText, GivesTheSymbolBeforeEachSuffix) {
  const TransformedText one = TransformText(Numbers{'b', 'a', 0});
  // Suffix 0 has no symbol before it and takes the last one, here 0; primaryIndex is its place in
  // the order 2, 1, 0.
  EXPECT_EQ(one.symbols, (Numbers{'a', 'b', 0}));
  EXPECT_EQ(one.primaryIndex, 2);
  const TransformedText two = TransformText(Numbers{'a', 'b', 0, 'b', 0});
  EXPECT_EQ(two.symbols, (Numbers{'b', 'b', 0, 0, 'a'}));
  EXPECT_EQ(two.primaryIndex, 2);
}

TEST(EncodeDistances, SkipsClaimedPositions) {
  const struct {
    Numbers text, alphabet, distances;
  } cases[] = {
      {{1, 2, 1, 2}, {1, 2}, {0, 0, 2, 0, 0, 0}},
      {{1, 1, 2, 2, 1}, {1, 2}, {0, 1, 3, 1, 0}},
      {{256, 256, 0, 0, 97}, {0, 97, 256}, {2, 3, 1, 1, 0}},  // The highest symbol comes first.
      {{7, 7, 7}, {7}, {}},
  };
  for (const auto& c : cases) {
    const DistanceCode code = EncodeDistances(c.text);
    EXPECT_EQ(code.alphabet, c.alphabet);
    EXPECT_EQ(code.distances, c.distances);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
