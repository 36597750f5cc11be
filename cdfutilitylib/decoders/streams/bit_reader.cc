/*
 * Holds the slower paths of the bit reader: numbers of varying length, runs of bytes, and loads
 * near the end of the buffer, where eight bytes can no longer be read at once.
 */
#include "cdfutilitylib/decoders/streams/bit_reader.h"

namespace tabrinx::cdf {

unsigned CdfRdBitStream::ReadWidth() {
  const uint32_t width = ReadVarUint();
  if (width > 32) ThrowError("a field is wider than 32 bits");
  return width;
}

void CdfRdBitStream::AppendBytes(uint64_t count, std::vector<uint8_t>* bytes) {
  Require(count * 8);
  uint8_t* out = ByteWriter(bytes).Extend(count);
  for (; count >= sizeof(uint32_t); count -= sizeof(uint32_t), out += sizeof(uint32_t)) {
    StoreLittleEndian<uint32_t>(out, ReadWord32());
  }
  for (; count > 0; --count) *out++ = static_cast<uint8_t>(ReadBits(8));
}

uint64_t CdfRdBitStream::LoadLastBytes(std::span<const uint8_t> bytes, size_t first) {
  uint64_t word = 0;
  // Goes from the last byte down, so the bytes 0x11 0x22 give 0x2211 and the missing high bytes
  // stay 0. From a position past the end the result is 0.
  for (size_t i = bytes.size(); i > first; --i) word = word << 8 | bytes[i - 1];
  return word;
}

uint64_t CdfRdBitStream::ReadGroups(unsigned groupBits, unsigned resultBits) {
  const unsigned valueBits = groupBits - 1;
  const uint32_t more = uint32_t{1} << valueBits;
  // Reads on a copy, so that a number that fails halfway leaves the position unchanged.
  CdfRdBitStream ahead = *this;
  uint64_t value = 0;
  // With groups of 6 bits, 100 is stored as 36 and 3: 36 is 4 plus the bit for more, and 4 + (3 <<
  // 5) is 100. A result of 32 bits allows at most 7 such groups.
  for (unsigned shift = 0; shift < resultBits; shift += valueBits) {
    const uint32_t group = ahead.ReadBits(groupBits);
    value |= uint64_t{group & ~more} << shift;
    if ((group & more) == 0) {
      *this = ahead;
      return value;
    }
  }
  ThrowError("a number has too many groups");
}

}  // namespace tabrinx::cdf
