/*
 * Decodes the blobs of a column into one shared pool, with an offset and a length for each record.
 * The early returns leave the column without values, before any entry is made.
 */
#include "cdfutilitylib/decoders/older/blobs.h"

namespace tabrinx::cdf {
namespace {

// The pool grows by doubling.
constexpr size_t kCopiesOfBlob = 3;

}  // namespace

void CdfBlob9x0::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  const size_t count = column->recordCount;
  // Held in 64 bits so that the multiplication by 32 cannot overflow.
  const uint64_t unusedWords = bits.ReadWord32();
  if (unusedWords == 0) return;
  bits.Skip(unusedWords * 32);
  const bool hasNulls = bits.ReadBit();
  const bool isCompressed = bits.ReadBit();
  const uint64_t byteCount = bits.ReadVarUint();
  if (hasNulls) m_nullFlags.Init(bits);
  if (isCompressed) {
    const bool hasWords =
        m_dictionary.Read(bits, Dictionary9x0::Kind::kSymbols, /*atomSize=*/1, budget);
    if (!hasWords) return;
    bits.AlignToByte();
    if (hasNulls) column->nulls = m_nullFlags.DecodeBits(count);
  }

  // The limit is the stated total and one byte more per record: 10 bytes in 3 records allow 13. As
  // each length is tested before its bytes are added, the subtraction below cannot wrap.
  const uint64_t room = byteCount + count;
  InlineBlobs& blobs = StartValues<InlineBlobs>(column);
  blobs.entries.resize(count);
  for (size_t record = 0; record < count; ++record) {
    if (column->IsNull(record)) continue;
    bits.AlignToByte();
    const uint32_t length = bits.ReadVarUint8();
    if (length > room - blobs.pool.size()) ThrowError("the blobs of a column pass their size");
    budget.Take(length, kCopiesOfBlob);
    blobs.entries[record] = {static_cast<uint32_t>(blobs.pool.size()), length};
    if (length == 0) {
      SetNull(column, record);
    } else if (isCompressed) {
      for (uint32_t i = 0; i < length; ++i) {
        // The atom size is 1, so the first byte is the whole symbol.
        blobs.pool.push_back(m_dictionary.BytesOf(m_dictionary.ReadWord(bits))[0]);
      }
    } else {
      bits.AppendBytes(length, &blobs.pool);
    }
  }
  blobs.pool.shrink_to_fit();
}

}  // namespace tabrinx::cdf
