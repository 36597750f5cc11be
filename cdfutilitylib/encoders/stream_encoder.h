// An NL stream, the form of every sequence of integers in a chunk or an index page. Its header:
//
//   1 bit          0
//   1 bit          there are nulls; if so:
//     6-bit groups   the place of the null category among the leaves of the tree
//   1 bit          values are relative to a base, not to the value before them; if so:
//     6-bit groups   the base, as an unsigned number of the stream's width
//   1 bit          0
//   tree           over the categories (huffman_builder.h)
//
// A value is the code of the category of its difference, then the bits of the difference that the
// category leaves open. A null is the code of the last category. The values need not follow the
// header, and those of several streams can take turns. Their number is not stored.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>
#include <vector>

#include "cdfutilitylib/encoders/bit_writer.h"
#include "cdfutilitylib/encoders/huffman_builder.h"

namespace tabrinx::cdf {

// The value without its sign and its lowest bit. A negative one is complemented, not negated.
template <typename T>
constexpr std::make_unsigned_t<T> Magnitude(T value) {
  return static_cast<std::make_unsigned_t<T>>(value < 0 ? ~value : value) >> 1;
}

// Bit 0 is the lowest bit of the value and bit 1 its sign; above them is the length of its
// magnitude in bits.
template <typename T>
constexpr int ValueCategory(T value) {
  const int length = static_cast<int>(std::bit_width(Magnitude(value)));
  return static_cast<int>(value & 1) + (value < 0 ? 2 : 0) + 4 * length;
}

// Collects one sequence of int32_t or int64_t and writes it: Add for each value,
// WriteHeader, then the values in the order in which they were added. Part of a compressor, and
// used by its thread.
template <typename T>
class StreamEncoder {
 public:
  // Begins a new sequence and keeps the room.
  void Reset();

  void Add(T value) { m_values.push_back(value); }
  void AddAll(std::span<const T> values);
  void AddNull();

  size_t Count() const { return m_values.size(); }
  size_t NullCount() const { return m_nullCount; }
  bool IsNull(size_t index) const { return index < m_nulls.size() && m_nulls[index] != 0; }
  // With a 0 for each null.
  std::span<const T> Values() const { return m_values; }

  // Chooses the cheapest coding and returns its cost in bits: no less than the values will take,
  // with an estimate for the tree. A sequence without values is analysed as one 0.
  uint64_t Analyze();

  // Analyses the sequence unless that was done. Throws Error if a code would be too long.
  void WriteHeader(CdfWrtBitStream* writer);
  // The next value or null.
  void EncodeNextValue(CdfWrtBitStream* writer);
  void EncodeRemainingValues(CdfWrtBitStream* writer);

 private:
  static constexpr int kCategoryCount = 32 * sizeof(T);
  static constexpr int kNullCategory = kCategoryCount - 1;

  T Mean() const;

  std::vector<T> m_values;
  std::vector<uint8_t> m_nulls;  // up to the last null
  size_t m_nullCount = 0;

  std::optional<size_t> m_analysedCount;
  bool m_isDelta = false;
  T m_base = 0;
  HuffTree m_tree;

  std::vector<HuffmanCode> m_codes;
  size_t m_next = 0;
  T m_reference = 0;  // what the next value is relative to
};

extern template class StreamEncoder<int32_t>;
extern template class StreamEncoder<int64_t>;

}  // namespace tabrinx::cdf
