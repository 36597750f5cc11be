// Every chunk is a bit stream (streams/bit_reader.h) that opens with a 32-bit word of no meaning.
// The layouts at the top of the decoders' headers begin after that word. In them, "header" is the
// header of a value stream (streams/value_stream.h), and "align" leads to the next whole byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "cdfutilitylib/decoders/decompressor.h"
#include "cdfutilitylib/decoders/streams/bit_reader.h"

namespace tabrinx::cdf {

// What the decoders of all stored forms have in common.
class BitStreamDecompressor : public ICDFDecompressor {
 public:
  Column Decode(std::span<const uint8_t> chunk, int32_t recordCount, SizeBudget& budget) final;

  // For a column in the middle of a stream, as in an index page. `bits` stands where a chunk's
  // first word would end, and is left right after the column's last bit. Throws Error for damage,
  // and for a count below 0 or above kMaxRecordsInBlock.
  Column DecodeFrom(CdfRdBitStream& bits, int32_t recordCount, SizeBudget& budget);

 protected:
  // Fills the values and nulls of a column that comes as all null, with its record count set. The
  // budget has been charged for a null byte and 16 more bytes for each record.
  virtual void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) = 0;
};

// Gives the column its kind of values, and returns them.
template <class Values>
Values& StartValues(Column* column) {
  return column->values.emplace<Values>();
}

// Returns the end of a run: of the record `first` and `repeats` more. Throws Error when the run
// does not end within the column.
inline size_t EndOfRun(const Column& column, size_t first, uint32_t repeats) {
  const size_t end = first + 1 + repeats;
  if (end > static_cast<size_t>(column.recordCount)) ThrowError("a run passes the last record");
  return end;
}

// Makes the records from `first` up to `end` null. A column gets null bytes only once it needs any.
void SetNulls(Column* column, size_t first, size_t end);
inline void SetNull(Column* column, size_t record) { SetNulls(column, record, record + 1); }

}  // namespace tabrinx::cdf
