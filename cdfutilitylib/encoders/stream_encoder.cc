/*
 * Turns a sequence of integers and nulls into Huffman-coded categories plus the bits these leave
 * open. Adding only collects; Analyze weighs three ways to make the numbers small and leaves the
 * winner in m_tree, m_isDelta and m_base. WriteHeader must come before the first encoded value,
 * since it fetches the codes and sets m_next and m_reference, which EncodeNextValue then moves
 * along. Nothing may be added in between, as the tree covers only what was counted.
 */
#include "cdfutilitylib/encoders/stream_encoder.h"

#include <algorithm>
#include <array>
#include <cassert>

namespace tabrinx::cdf {
namespace {

// Subtracts as unsigned, since signed overflow is undefined. For int32_t, 2147483647 less -1 gives
// -2147483648, and adding -1 with the same wrapping restores the value.
template <typename T>
T WrappingDifference(T a, T b) {
  using Unsigned = std::make_unsigned_t<T>;
  return static_cast<T>(static_cast<Unsigned>(a) - static_cast<Unsigned>(b));
}

// The category gives the top bit of the magnitude.
int ExtraBits(int category) { return std::max(category / 4 - 1, 0); }

// Nulls are charged the extra bits of their category, though none are written. That only makes
// the forms with fewer nulls look better.
uint64_t ExtraBitsOfAll(std::span<const uint32_t> counts) {
  uint64_t bits = 0;
  for (size_t category = 0; category < counts.size(); ++category) {
    bits += uint64_t{counts[category]} * ExtraBits(static_cast<int>(category));
  }
  return bits;
}

}  // namespace

template <typename T>
void StreamEncoder<T>::Reset() {
  m_values.clear();
  m_nulls.clear();
  m_nullCount = 0;
  m_analysedCount.reset();
  m_next = 0;
}

template <typename T>
void StreamEncoder<T>::AddAll(std::span<const T> values) {
  m_values.insert(m_values.end(), values.begin(), values.end());
}

template <typename T>
void StreamEncoder<T>::AddNull() {
  m_values.push_back(0);
  // Fills in a 0 for each value added since the last null: 5, 6, null gives 0, 0, 1.
  m_nulls.resize(m_values.size());
  m_nulls.back() = 1;
  ++m_nullCount;
}

// A sum of 64-bit values can wrap. That gives a poor base, but any base gives the values back.
template <typename T>
T StreamEncoder<T>::Mean() const {
  if (m_nullCount == Count()) return 0;
  uint64_t sum = 0;
  for (const T value : m_values) sum += static_cast<uint64_t>(int64_t{value});
  // Nulls are stored as 0 and add nothing to the sum, so the divisor leaves them out: 10, null, 13
  // gives 23 / 2 = 11.
  return static_cast<T>(static_cast<int64_t>(sum) / static_cast<int64_t>(Count() - m_nullCount));
}

template <typename T>
uint64_t StreamEncoder<T>::Analyze() {
  m_analysedCount = Count();
  using Histogram = std::array<uint32_t, kCategoryCount>;
  Histogram fromZero = {};
  // No value shares this category: for int32_t a magnitude has at most 30 bits, so values end at 3
  // + 4 * 30 = 123, while nulls take 127.
  fromZero[kNullCategory] = static_cast<uint32_t>(m_nullCount);
  if (m_values.empty()) fromZero[ValueCategory<T>(0)] = 1;
  if (m_nullCount != 0 && m_nullCount == Count()) {
    m_isDelta = true;
    m_base = 0;
    return m_tree.Build(fromZero);
  }

  Histogram fromMean = fromZero;
  Histogram fromPrevious = fromZero;
  const T mean = Mean();
  // Nulls do not move it, just as they leave m_reference alone in EncodeNextValue. If the two
  // differed, the tree could lack a code that is needed.
  T previous = 0;
  for (size_t i = 0; i < Count(); ++i) {
    if (IsNull(i)) continue;
    const T value = m_values[i];
    ++fromZero[ValueCategory(value)];
    ++fromMean[ValueCategory(WrappingDifference(value, mean))];
    ++fromPrevious[ValueCategory(WrappingDifference(value, previous))];
    previous = value;
  }

  struct Coding {
    const Histogram* counts;
    bool isDelta;
    T base;
    uint64_t cost = 0;
  };
  // Of equal costs the first is taken.
  Coding codings[] = {{&fromZero, false, 0}, {&fromMean, false, mean}, {&fromPrevious, true, 0}};
  // For 1000, 1001, 1002 the extra bits are 24 from zero, none from the mean 1001, and 8 from the
  // previous value.
  for (Coding& coding : codings) {
    coding.cost = m_tree.Build(*coding.counts) + ExtraBitsOfAll(*coding.counts);
  }
  const Coding& best = *std::ranges::min_element(codings, {}, &Coding::cost);
  // The loop left the tree of the last coding behind.
  m_tree.Build(*best.counts);
  m_isDelta = best.isDelta;
  m_base = best.base;
  return best.cost;
}

template <typename T>
void StreamEncoder<T>::WriteHeader(CdfWrtBitStream* writer) {
  if (m_analysedCount != Count()) Analyze();
  m_codes = m_tree.Codes();
  m_next = 0;
  m_reference = m_base;

  writer->WriteBit(false);
  writer->WriteBit(m_nullCount != 0);
  if (m_nullCount != 0) writer->WriteVarUint(m_tree.LeafIndex(kNullCategory));
  writer->WriteBit(!m_isDelta);
  if (!m_isDelta) writer->WriteVarUint(static_cast<std::make_unsigned_t<T>>(m_base));
  writer->WriteBit(false);
  m_tree.Write(writer);
}

template <typename T>
void StreamEncoder<T>::EncodeNextValue(CdfWrtBitStream* writer) {
  assert(m_next < Count());
  const size_t index = m_next++;
  if (IsNull(index)) {
    writer->WriteBits(m_codes[kNullCategory].bits, m_codes[kNullCategory].length);
    return;
  }
  const T difference = WrappingDifference(m_values[index], m_reference);
  const int category = ValueCategory(difference);
  writer->WriteBits(m_codes[category].bits, m_codes[category].length);
  // A difference of 13 has magnitude 6, binary 110, and category 13. The category implies the top
  // bit, so 13 / 4 - 1 = 2 bits remain.
  writer->WriteBits64(Magnitude(difference), ExtraBits(category));
  if (m_isDelta) m_reference = m_values[index];
}

template <typename T>
void StreamEncoder<T>::EncodeRemainingValues(CdfWrtBitStream* writer) {
  while (m_next < Count()) EncodeNextValue(writer);
}

template class StreamEncoder<int32_t>;
template class StreamEncoder<int64_t>;

}  // namespace tabrinx::cdf
