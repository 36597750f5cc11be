#include "cdfutilitylib/decoders/bit_stream_decompressor.h"

#include <algorithm>

namespace tabrinx::cdf {

Column BitStreamDecompressor::Decode(std::span<const uint8_t> chunk, int32_t recordCount) {
  CdfRdBitStream bits(chunk);
  bits.Skip(32);
  return DecodeFrom(bits, recordCount);
}

Column BitStreamDecompressor::DecodeFrom(CdfRdBitStream& bits, int32_t recordCount) {
  if (recordCount < 0 || recordCount > kMaxRecordsInBlock) ThrowError("too many records");
  Column column;
  column.recordCount = recordCount;
  Read(bits, &column);
  bits.CheckEnd();
  return column;
}

void SetNulls(Column* column, size_t first, size_t end) {
  if (column->nulls.empty()) column->nulls.resize(column->recordCount);
  std::fill(column->nulls.data() + first, column->nulls.data() + end, 1);
}

}  // namespace tabrinx::cdf
