/*
 * Decodes the lengths of a column of blobs and sums them into offsets. A column that is not inline
 * is finished with these locations; an inline one also copies the bytes of its values into a pool,
 * which the offsets then index.
 */
#include "cdfutilitylib/decoders/blobs.h"

#include <utility>
#include <vector>

namespace tabrinx::cdf {

void BlobDecompressor::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  const bool hasNulls = bits.ReadBit();
  // The second bit exists only after a set first one, so the short circuit also decides whether it
  // is read.
  const bool isAllNull = hasNulls && bits.ReadBit();
  if (isAllNull) return;
  if (bits.ReadBit()) ThrowError("a blob column has an unknown compression");
  m_lengths.Init(bits);
  bits.AlignToByte();

  std::vector<BlobLocation> locations(column->recordCount);
  uint64_t total = 0;
  for (size_t record = 0; record < locations.size(); ++record) {
    const int32_t length = m_lengths.Next();
    // A null record gets an offset too but adds nothing: the lengths 5, null, 3 give the offsets
    // 0, 5, 5 and a total of 8.
    locations[record].offset = total;
    if (m_lengths.LastWasNull()) {
      if (!hasNulls) ThrowError("a blob column without nulls has a null length");
      SetNull(column, record);
      continue;
    }
    if (length < 0) ThrowError("a blob has a negative length");
    locations[record].length = length;
    total += length;
  }
  if (!m_isInline) {
    column->values = std::move(locations);
    return;
  }

  // Charged before the pool grows, so that a damaged length meets the budget first.
  budget.Take(total, 1);
  budget.Take(locations.size(), sizeof(InlineBlobs::Entry));
  InlineBlobs& blobs = StartValues<InlineBlobs>(column);
  bits.AppendBytes(total, &blobs.pool);
  blobs.entries.reserve(locations.size());
  for (const auto& [offset, length] : locations) {
    blobs.entries.push_back({static_cast<uint32_t>(offset), static_cast<uint32_t>(length)});
  }
}

}  // namespace tabrinx::cdf
