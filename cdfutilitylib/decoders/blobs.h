// A column of blobs, or of rasters that are stored inline:
//
//   1 bit    has nulls; then 1 bit: all null, after which nothing follows
//   1 bit    0
//   header   lengths
//   align
//   each record's length
//   only inline: the bytes of all values, not aligned
//
// The bytes of a blob follow the chunk in the table file.
#pragma once

#include <cstdint>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// Makes columns of BlobLocation, or of InlineBlobs.
class BlobDecompressor final : public BitStreamDecompressor {
 public:
  explicit BlobDecompressor(bool isInline) : m_isInline(isInline) {}

 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  const bool m_isInline;
  ValueStream<int32_t> m_lengths;
};

}  // namespace tabrinx::cdf
