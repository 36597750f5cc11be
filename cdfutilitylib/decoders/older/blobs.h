// A column of blobs in the older format:
//
//   32 bits  K; with 0 all values are null, and nothing follows
//   32 bits  K times, not used
//   1 bit    has nulls
//   1 bit    compressed
//   var      the number of bytes in all values
//   the header of the null flags (bit_vector.h); only with nulls
//   only when compressed: a dictionary of symbols (dictionary.h), align, and the null flags if any
//   for each value that no flag makes null: align, var8 length, and the bytes or their codes
//
// Without compression the null flags themselves are missing. A blob of no bytes is null.
#pragma once

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/older/bit_vector.h"
#include "cdfutilitylib/decoders/older/dictionary.h"

namespace tabrinx::cdf {

// Makes columns of InlineBlobs.
class CdfBlob9x0 final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  CdfBitDecompressor m_nullFlags;
  Dictionary9x0 m_dictionary;
};

}  // namespace tabrinx::cdf
