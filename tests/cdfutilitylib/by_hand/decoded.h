// Gives what a decoder makes of an assembled chunk in a form that is easy to compare.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cdfutilitylib/decoders/decompressor.h"
#include "tests/cdfutilitylib/by_hand/assembler.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf::by_hand {

template <class T>
T ValueOf(const std::vector<T>& values, size_t record) {
  return values[record];
}
inline std::u16string ValueOf(const Texts& texts, size_t record) {
  return std::u16string(texts.TextAt(record));
}
inline Bytes ValueOf(const PooledValues<uint8_t>& values, size_t record) {
  return {values.At(record).begin(), values.At(record).end()};
}

// A field and its table.
struct Source {
  template <class Values>
  auto Decode(const Assembler& chunk, int32_t count) const {
    const Column column = DecodeChunk(*CreateDecompressor(table, field), chunk.Finish(), count);
    std::vector<std::optional<decltype(ValueOf(Values(), 0))>> values(count);
    for (int32_t i = 0; i < count; ++i) {
      if (!column.IsNull(i)) values[i] = ValueOf(std::get<Values>(column.values), i);
    }
    return values;
  }

  TableInfo table;
  field_info_t field;
};

}  // namespace tabrinx::cdf::by_hand
