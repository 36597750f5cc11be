/*
 * Writes the chunks of blob and raster columns. BlobCompressor goes through its column twice:
 * first for the lengths, whose null count decides the flags, then for the bytes if they are
 * inline. RasterCompressor hands the whole column to a text or blob encoder, or writes identifiers
 * itself, with the two null flags in the opposite order.
 */
#include "cdfutilitylib/encoders/blob_compressor.h"

#include <limits>

#include "cdfutilitylib/encoders/chunk_parts.h"
#include "cdfutilitylib/encoders/text_compressor.h"

namespace tabrinx::cdf {
namespace {

constexpr uint32_t kRasterAsText = 0;
constexpr uint32_t kRasterAsBlob = 2;
constexpr size_t kMaxBlobSize = std::numeric_limits<int32_t>::max();

using Blob = std::optional<std::span<const uint8_t>>;

void WriteAligned(StreamEncoder<int32_t>* stream, CdfWrtBitStream* writer) {
  stream->WriteHeader(writer);
  writer->AlignToByte();
  stream->EncodeRemainingValues(writer);
}

}  // namespace

void BlobCompressor::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  StreamEncoder<int32_t> lengths;
  ForEachValue<InlineBlobs>(column, [&](Blob blob) {
    if (!blob) return lengths.AddNull();
    // The lengths go into a 32-bit signed stream, so this must come before the cast.
    if (blob->size() > kMaxBlobSize) ThrowError("a blob is too long");
    lengths.Add(static_cast<int32_t>(blob->size()));
  });

  writer->WriteUint32(kChunkMarker);
  const bool hasNulls = lengths.NullCount() != 0;
  writer->WriteBit(hasNulls);
  if (hasNulls) {
    const bool allNull = lengths.NullCount() == lengths.Count();
    writer->WriteBit(allNull);
    if (allNull) return;
  }
  writer->WriteBit(false);
  WriteAligned(&lengths, writer);
  if (!m_inlineBytes) return;
  ForEachValue<InlineBlobs>(column, [&](Blob blob) {
    if (blob) writer->WriteBytes(*blob);
  });
}

// Any other storage kind leaves m_inner null, which WriteChunk takes to mean identifiers.
RasterCompressor::RasterCompressor(uint32_t storageKind) {
  if (storageKind == kRasterAsText) {
    m_inner = std::make_unique<BWTCompressor>();
  } else if (storageKind == kRasterAsBlob) {
    m_inner = std::make_unique<BlobCompressor>(/*inlineBytes=*/true);
  }
}

void RasterCompressor::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  // Compress resets the writer, so nothing may be written before this call. The second Flush, by
  // the outer Compress, changes nothing.
  if (m_inner != nullptr) return m_inner->Compress(column, writer);

  StreamEncoder<int32_t> identifiers;
  LoadIntegers(column, &identifiers);
  // Also true for a column without records, whose chunk then ends after this flag. A blob chunk
  // without records has no null flag set and goes on to its stream.
  const bool allNull = identifiers.NullCount() == identifiers.Count();
  writer->WriteUint32(kChunkMarker);
  writer->WriteBit(allNull);
  if (allNull) return;
  writer->WriteBit(identifiers.NullCount() != 0);
  writer->WriteBit(true);
  WriteAligned(&identifiers, writer);
}

}  // namespace tabrinx::cdf
