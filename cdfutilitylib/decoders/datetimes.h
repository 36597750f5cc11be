// A column of dates, in either format:
//
//   1 bit    all null; then nothing follows
//   1 bit    has milliseconds; then 1 bit: they are a value stream
//   header   seconds, 64 bits wide
//   header   milliseconds; only when they are a value stream
//   align
//   each record's seconds, and unless null its milliseconds: of their stream, or as 10 bits
#pragma once

#include <cstdint>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// Makes columns of datetime_t.
class DatetimeDecompressor final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  ValueStream<int64_t> m_seconds;
  ValueStream<int32_t> m_fractions;
};

}  // namespace tabrinx::cdf
