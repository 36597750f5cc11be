// A column of integers or object ids:
//
//   1 bit    in runs
//   header   values
//   header   repeat counts, 32 bits wide; only in runs
//   align
//   each record's value; in runs, a value and how many more records have it, until all are done
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// What follows the alignment, in its two forms. The older format has the same.
template <class Int>
void ReadPlainIntegers(ValueStream<Int>& stream, Column* column) {
  if (stream.IsAllNull()) return;
  stream.DecodeBlock(column->recordCount, &StartValues<std::vector<Int>>(column),
                     stream.HasNullClass() ? &column->nulls : nullptr);
}

template <class Int, class Count>
void ReadIntegerRuns(ValueStream<Int>& stream, ValueStream<Count>& repeats, Column* column) {
  const size_t count = column->recordCount;
  auto& values = StartValues<std::vector<Int>>(column);
  values.resize(count);
  for (size_t record = 0; record < count;) {
    const Int value = stream.Next();
    const size_t end = EndOfRun(*column, record, repeats.NextCount());
    std::fill(values.data() + record, values.data() + end, value);
    if (stream.LastWasNull()) SetNulls(column, record, end);
    record = end;
  }
}

// Makes columns of int32_t or int64_t.
template <class Int>
class NLDecompressor final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) override {
    const bool inRuns = bits.ReadBit();
    m_values.Init(bits);
    if (inRuns) m_repeats.Init(bits);
    bits.AlignToByte();
    if (inRuns) {
      ReadIntegerRuns(m_values, m_repeats, column);
    } else {
      ReadPlainIntegers(m_values, column);
    }
  }

  ValueStream<Int> m_values;
  ValueStream<int32_t> m_repeats;
};

using NL32Decompressor = NLDecompressor<int32_t>;
using NL64Decompressor = NLDecompressor<int64_t>;

}  // namespace tabrinx::cdf
