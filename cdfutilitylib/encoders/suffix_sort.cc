// Sorting by induction. A suffix "rises" if it is smaller than the next one, and "falls" otherwise.
// A "valley" is a rising suffix after a falling one. The order of the valleys gives that of all
// suffixes in two scans, and is itself found by sorting a text of at most half the length.

#include "cdfutilitylib/encoders/suffix_sort.h"

#include <algorithm>
#include <numeric>

namespace tabrinx::cdf {
namespace {

class InducedSort {
 public:
  InducedSort(std::span<const int32_t> text, int32_t alphabetSize)
      : m_text(text),
        m_size(static_cast<int32_t>(text.size())),
        m_rises(text.size()),
        m_bucketStarts(alphabetSize + 1),
        m_order(text.size() + 1) {
    // The last suffix falls, to the empty one.
    for (int32_t i = m_size - 2; i >= 0; --i) {
      m_rises[i] = text[i] == text[i + 1] ? m_rises[i + 1] : text[i] < text[i + 1];
    }
    m_bucketStarts[0] = 1;  // after the empty suffix
    for (const int32_t symbol : text) ++m_bucketStarts[symbol + 1];
    std::partial_sum(m_bucketStarts.begin(), m_bucketStarts.end(), m_bucketStarts.begin());
  }

  std::vector<int32_t> Run() && {
    std::vector<int32_t> valleys;
    for (int32_t i = 1; i < m_size; ++i) {
      if (IsValley(i)) valleys.push_back(i);
    }
    Induce(valleys);
    if (valleys.size() > 1) Induce(SortValleys(valleys));
    return std::move(m_order);
  }

 private:
  bool IsValley(int32_t i) const { return i > 0 && m_rises[i] && !m_rises[i - 1]; }

  // Fills m_order. If `valleys` are not in order, the suffixes are sorted only as far as to their
  // next valley. An empty place holds 0, like the suffix that has no predecessor to place.
  void Induce(std::span<const int32_t> valleys) {
    std::ranges::fill(m_order, 0);
    m_order[0] = m_size;

    std::vector<int32_t> next(m_bucketStarts.begin() + 1, m_bucketStarts.end());
    for (auto valley = valleys.rbegin(); valley != valleys.rend(); ++valley) {
      m_order[--next[m_text[*valley]]] = *valley;
    }
    next.assign(m_bucketStarts.begin(), m_bucketStarts.end() - 1);
    for (int32_t row = 0; row <= m_size; ++row) {
      const int32_t before = m_order[row] - 1;
      if (before >= 0 && !m_rises[before]) m_order[next[m_text[before]]++] = before;
    }
    next.assign(m_bucketStarts.begin() + 1, m_bucketStarts.end());
    for (int32_t row = m_size; row > 0; --row) {
      const int32_t before = m_order[row] - 1;
      if (before >= 0 && m_rises[before]) m_order[--next[m_text[before]]] = before;
    }
  }

  // Whether the text is the same from both valleys up to and including the next ones.
  bool BeginAlike(int32_t a, int32_t b) const {
    while (m_text[a++] == m_text[b++]) {
      if (a == m_size || b == m_size) return false;
      if (IsValley(a) || IsValley(b)) return IsValley(a) && IsValley(b) && m_text[a] == m_text[b];
    }
    return false;
  }

  // `valleys` are in the order of the text, and m_order was induced from them.
  std::vector<int32_t> SortValleys(std::span<const int32_t> valleys) const {
    std::vector<int32_t> sorted;
    sorted.reserve(valleys.size());
    std::vector<int32_t> ranks(m_size / 2 + 1);  // by half the position: valleys never touch
    int32_t rankCount = 0;
    for (int32_t row = 1; row <= m_size; ++row) {
      const int32_t start = m_order[row];
      if (!IsValley(start)) continue;
      if (sorted.empty() || !BeginAlike(sorted.back(), start)) ++rankCount;
      ranks[start / 2] = rankCount - 1;
      sorted.push_back(start);
    }
    if (rankCount == std::ssize(valleys)) return sorted;

    std::vector<int32_t> shorterText(valleys.size());
    for (size_t i = 0; i < valleys.size(); ++i) shorterText[i] = ranks[valleys[i] / 2];
    const std::vector<int32_t> order = SuffixSort(shorterText, rankCount);
    for (size_t i = 0; i < valleys.size(); ++i) sorted[i] = valleys[order[i + 1]];
    return sorted;
  }

  std::span<const int32_t> m_text;
  int32_t m_size;
  std::vector<uint8_t> m_rises;
  std::vector<int32_t> m_bucketStarts;  // the first row of the suffixes that begin with a symbol
  std::vector<int32_t> m_order;
};

}  // namespace

std::vector<int32_t> SuffixSort(std::span<const int32_t> text, int32_t alphabetSize) {
  return InducedSort(text, alphabetSize).Run();
}

}  // namespace tabrinx::cdf
