/*
 * Frames the decoding of one column: it checks the record count, charges the budget, lets the
 * derived class's Read fill the column, and then checks the end of the stream. Decode enters with
 * a whole chunk, DecodeFrom with a stream that is already under way.
 */
#include "cdfutilitylib/decoders/bit_stream_decompressor.h"

#include <algorithm>

namespace tabrinx::cdf {
namespace {

// The longest value of fixed size is a GUID.
constexpr size_t kBytesForRecord = sizeof(GUID) + 1;

}  // namespace

Column BitStreamDecompressor::Decode(std::span<const uint8_t> chunk, int32_t recordCount,
                                     SizeBudget& budget) {
  CdfRdBitStream bits(chunk);
  bits.Skip(32);
  return DecodeFrom(bits, recordCount, budget);
}

Column BitStreamDecompressor::DecodeFrom(CdfRdBitStream& bits, int32_t recordCount,
                                         SizeBudget& budget) {
  if (recordCount < 0 || recordCount > kMaxRecordsInBlock) ThrowError("too many records");
  budget.Take(recordCount, kBytesForRecord);
  Column column;
  column.recordCount = recordCount;
  Read(bits, budget, &column);
  bits.CheckEnd();
  return column;
}

// The range is half open: `first` 3 and `end` 5 mark records 3 and 4. The bytes are made for the
// whole column at once, so later calls find them.
void SetNulls(Column* column, size_t first, size_t end) {
  if (column->nulls.empty()) column->nulls.resize(column->recordCount);
  std::fill(column->nulls.data() + first, column->nulls.data() + end, 1);
}

}  // namespace tabrinx::cdf
