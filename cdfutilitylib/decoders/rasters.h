// A column of rasters holds, by the field's storage kind, texts (strings.h), inline blobs
// (blobs.h) or identifiers:
//
//   1 bit    all null; then nothing follows
//   1 bit    has nulls, which the stream says too
//   1 bit    not used
//   header   identifiers
//   align
//   each record's identifier
#pragma once

#include <cstdint>
#include <memory>

#include "cdfutilitylib/decoders/decompressor.h"

namespace tabrinx::cdf {

// Its columns are of Texts, of InlineBlobs or of int32_t.
std::unique_ptr<ICDFDecompressor> CreateRasterDecompressor(uint32_t storageKind);

}  // namespace tabrinx::cdf
