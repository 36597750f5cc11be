// The numbers of the older format. A column of integers:
//
//   header   repeat counts, as wide as the values; only if the field's method has runs
//   header   values
//   align
//   each record's value; in runs, a value and how many more records have it, until all are done
//
// A column of floats or doubles:
//
//   1 bit    all null; then nothing follows
//   4 bits   15: raw
//   header   mantissas, 64 bits wide
//   header   exponents
//   align
//   each record's mantissa, and unless null its exponent
//
// A value is its mantissa times ten to its exponent; a raw one is joined as in ../doubles.h.
#pragma once

#include <cstdint>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/integers.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// Makes columns of int32_t or int64_t.
template <class Int>
class NLDecompressor9x0 final : public BitStreamDecompressor {
 public:
  explicit NLDecompressor9x0(bool inRuns) : m_inRuns(inRuns) {}

 private:
  void Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) override {
    if (m_inRuns) m_repeats.Init(bits);
    m_values.Init(bits);
    bits.AlignToByte();
    // A column of nulls alone need not have its runs.
    if (m_inRuns && !m_values.IsAllNull()) {
      ReadIntegerRuns(m_values, m_repeats, column);
    } else {
      ReadPlainIntegers(m_values, column);
    }
  }

  const bool m_inRuns;
  ValueStream<Int> m_values;
  ValueStream<Int> m_repeats;
};

// Reads doubles as mantissas and exponents: those of a column, and the M values of shapes.
class DoubleStream9x0 {
 public:
  // Reads the four bits and the two headers.
  void Init(CdfRdBitStream& bits);
  // A null has the exponent 0, and the mantissa that its stream gives for a null.
  double Next();
  bool LastWasNull() const { return m_mantissas.LastWasNull(); }

 private:
  bool m_isRaw = false;
  ValueStream<int64_t> m_mantissas;
  ValueStream<int32_t> m_exponents;
};

// Makes columns of double.
class DoubleDecompressor9x0 final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) override;

  DoubleStream9x0 m_doubles;
};

}  // namespace tabrinx::cdf
