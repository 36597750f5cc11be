// A column of floats or doubles:
//
//   var      decimals d, as a signed 32-bit number whose sign is ignored; from 127 on: raw
//   header   mantissas, 64 bits wide
//   header   exponents; only when raw, and the mantissas have a class besides the null class
//   align
//   each record's mantissa, and when raw and not null its exponent
//
// A value is its mantissa times 1 / 10^d. A raw one has its low 52 bits in the mantissa and its
// high 12 in the exponent.
#pragma once

#include <bit>
#include <cstdint>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

inline double JoinRawDouble(int64_t mantissa, int32_t exponent) {
  constexpr unsigned kMantissaBits = 52;
  return std::bit_cast<double>(static_cast<uint64_t>(mantissa) | static_cast<uint64_t>(exponent)
                                                                     << kMantissaBits);
}

// Makes columns of double.
class DblDecompressor final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  ValueStream<int64_t> m_mantissas;
  ValueStream<int32_t> m_exponents;
};

}  // namespace tabrinx::cdf
