#include "cdfutilitylib/decoders/distance_coding.h"

#include <algorithm>
#include <array>
#include <functional>

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// The symbols that will come again, ordered by where. A symbol mostly comes back before all but a
// few of the others, so a sorted array that is searched from the front beats a tree.
class PendingSymbols {
 public:
  struct Run {
    uint32_t start;
    uint16_t symbol;
  };

  explicit PendingSymbols(size_t textLength) : m_textLength(textLength) {}

  size_t Count() const { return m_runs.size() - m_first; }
  const Run& First() const { return m_runs[m_first]; }
  Run TakeFirst() { return m_runs[m_first++]; }

  // Lets the symbol begin at the free position that has `distance` free ones between it and `from`.
  void Place(uint16_t symbol, uint32_t from, uint32_t distance) {
    uint64_t start = uint64_t{from} + distance;
    size_t slot = --m_first;
    for (; slot + 1 < m_runs.size() && m_runs[slot + 1].start <= start; ++slot, ++start) {
      m_runs[slot] = m_runs[slot + 1];
    }
    if (start >= m_textLength) ThrowError("a distance leads beyond the text");
    m_runs[slot] = {static_cast<uint32_t>(start), symbol};
  }

 private:
  std::array<Run, kTextSymbolCount> m_runs;
  size_t m_first = kTextSymbolCount;  // the runs lie at the end of the array
  size_t m_textLength;
};

bool IsValidAlphabet(std::span<const int32_t> alphabet) {
  return !alphabet.empty() && alphabet.front() >= 0 &&
         alphabet.back() < static_cast<int32_t>(kTextSymbolCount) &&
         std::ranges::adjacent_find(alphabet, std::greater_equal()) == alphabet.end();
}

}  // namespace

size_t DecodeDistances(std::span<const int32_t> alphabet, std::span<const int32_t> distances,
                       std::span<uint16_t> text) {
  if (!IsValidAlphabet(alphabet)) ThrowError("the alphabet of a text is damaged");
  if (alphabet.size() == 1) {
    std::ranges::fill(text, alphabet[0]);
    return 0;
  }

  size_t used = 0;
  const auto nextDistance = [&] {
    if (used == distances.size()) ThrowError("a text has too few distances");
    if (distances[used] < 0) ThrowError("a distance is negative");
    return static_cast<uint32_t>(distances[used++]);
  };

  PendingSymbols pending(text.size());
  for (const int32_t symbol : alphabet) {
    const bool mustBeginText = symbol == alphabet.back() && pending.First().start != 0;
    pending.Place(static_cast<uint16_t>(symbol), 0, mustBeginText ? 0 : nextDistance());
  }

  uint64_t nextLastOccurrence = nextDistance();
  while (pending.Count() > 1) {
    const PendingSymbols::Run run = pending.TakeFirst();
    const uint32_t end = pending.First().start;
    std::fill(text.data() + run.start, text.data() + end, run.symbol);
    if (end <= nextLastOccurrence) {
      pending.Place(run.symbol, end, nextDistance());
    } else {
      nextLastOccurrence = uint64_t{end} + nextDistance();
    }
  }
  std::ranges::fill(text.subspan(pending.First().start), pending.First().symbol);
  return used;
}

}  // namespace tabrinx::cdf
