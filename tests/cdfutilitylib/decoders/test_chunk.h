#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cdfutilitylib/decoders/decompressor.h"

namespace tabrinx::cdf {

// Lists what a bit stream holds, in its order. Value streams are named by any number; each gets the
// base 0 and a lopsided tree of the classes that its values need.
class TestChunk {
 public:
  // With the word that opens a chunk.
  static TestChunk Opened() { return TestChunk().Field(0x00ABCDEF, 32); }

  // "1 0 01": first bit first; blanks mean nothing.
  TestChunk& Bits(std::string_view bits);
  TestChunk& Field(uint64_t value, int width);
  TestChunk& Double(double value) { return Field(std::bit_cast<uint64_t>(value), 64); }
  TestChunk& Var(uint64_t value, int groupBits = 6);
  TestChunk& Var8(uint64_t value) { return Var(value, 8); }
  TestChunk& Align();
  TestChunk& Header(int stream, bool isWide = false);
  TestChunk& Values(int stream, std::initializer_list<std::optional<int64_t>> values);

  std::vector<uint8_t> Bytes() const;

 private:
  struct Item {
    enum { kField, kAlign, kHeader, kValue } kind;
    int widthOrStream = 0;
    std::optional<int64_t> value = {};  // of a header, whether it is wide
  };

  std::vector<int> LengthCodesOf(int stream) const;
  TestChunk WithStreamsAsFields() const;

  std::vector<Item> m_items;
};

inline constexpr std::nullopt_t kNull = std::nullopt;

template <class T>
using Nullables = std::vector<std::optional<T>>;
using ByteList = std::vector<uint8_t>;

// The values of a column of `Values`, each made a `T`.
template <class T, class Values = std::vector<T>>
Nullables<T> ValuesOf(const Column& column) {
  Nullables<T> result(column.recordCount);
  for (size_t i = 0; i < result.size(); ++i) {
    if (column.IsNull(i)) continue;
    const Values& values = std::get<Values>(column.values);
    if constexpr (std::is_same_v<Values, std::vector<T>>) {
      result[i] = values.at(i);
    } else {
      result[i].emplace(values.At(i).begin(), values.At(i).end());
    }
  }
  return result;
}

// Decodes the chunk. It also tests that every cut of it is refused, that changed copies end in
// Error or a column that is safe to read, and that all this leaves no trace in the decoder.
Column DecodeAndDamage(ICDFDecompressor& decoder, const TestChunk& chunk, int32_t recordCount);

// The text of the Error that the chunk ends in; empty if there is none.
std::string ErrorOf(ICDFDecompressor& decoder, const TestChunk& chunk, int32_t recordCount);

}  // namespace tabrinx::cdf
