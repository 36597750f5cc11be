// A chunk of blobs:
//
//   32 bits          the chunk marker
//   1 bit            there are nulls; if so:
//     1 bit            all are null, and nothing follows
//   1 bit            0: the bytes are not compressed
//   stream header    of the lengths
//   padding          to the next byte
//   values           a length or a null for each record
//   bytes            if they are inline: those of all blobs, not aligned
//
// A chunk of rasters is by the field's storage kind one of texts (0), one of inline blobs (2), or
// one of identifiers:
//
//   32 bits          the chunk marker
//   1 bit            all are null, and nothing follows
//   1 bit            there are nulls
//   1 bit            1
//   stream header    of the identifiers
//   padding          to the next byte
//   values           an identifier or a null for each record
#pragma once

#include <cstdint>
#include <memory>

#include "cdfutilitylib/encoders/compressor.h"

namespace tabrinx::cdf {

// Encodes columns of InlineBlobs. Without `inlineBytes` the chunk holds only their lengths, and
// the caller puts the bytes behind it.
class BlobCompressor final : public ICDFCompressor {
 public:
  explicit BlobCompressor(bool inlineBytes) : m_inlineBytes(inlineBytes) {}

  CdfFieldType GetFieldType() const override { return CdfFieldType::kBlob; }

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;

  bool m_inlineBytes;
};

// Encodes columns of texts, 32-bit identifiers or InlineBlobs, as the storage kind says.
class RasterCompressor final : public ICDFCompressor {
 public:
  explicit RasterCompressor(uint32_t storageKind);

  CdfFieldType GetFieldType() const override { return CdfFieldType::kRaster; }

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;

  std::unique_ptr<ICDFCompressor> m_inner;  // null for identifiers
};

}  // namespace tabrinx::cdf
