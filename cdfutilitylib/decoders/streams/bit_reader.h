// Bit i of a stream is bit i % 8 of byte i / 8, and a field of several bits has its first bit in
// bit 0. A number of varying length comes in groups, lowest first, whose top bit says that another
// group follows: groups of 6 bits (called "var" in the layouts) or of 8 bits ("var8").
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"

namespace tabrinx::cdf {

// Reads bits from bytes that stay the caller's. The bytes count as filled up with zeros to a whole
// 32-bit word; a read beyond that throws Error and moves nothing. Cheap to copy.
class CdfRdBitStream {
 public:
  // How many bits of Peek() are the stream's.
  static constexpr unsigned kPeekBits = 57;

  explicit CdfRdBitStream(std::span<const uint8_t> bytes)
      : m_bytes(bytes), m_end((uint64_t{bytes.size()} + 3) / 4 * 32) {}

  // The next bits, without moving on. Those beyond the end are 0.
  uint64_t Peek() const {
    const size_t byte = m_position / 8;
    const uint64_t word = byte + sizeof(uint64_t) <= m_bytes.size()
                              ? LoadLittleEndian<uint64_t>(m_bytes.data() + byte)
                              : LoadLastBytes(m_bytes, byte);
    return word >> m_position % 8;
  }

  void Skip(uint64_t count) {
    Require(count);
    m_position += count;
  }

  void AlignToByte() { m_position = BytesConsumed() * 8; }

  bool ReadBit() { return ReadBits(1) != 0; }
  uint32_t ReadWord32() { return ReadBits(32); }

  uint32_t ReadBits(unsigned count) {
    assert(count <= 32);
    const uint64_t bits = Peek();
    Skip(count);
    return static_cast<uint32_t>(bits & ((uint64_t{1} << count) - 1));
  }

  uint64_t ReadBits64(unsigned count) {
    if (count <= 32) return ReadBits(count);
    Require(count);
    const uint64_t low = ReadWord32();
    return low | uint64_t{ReadBits(count - 32)} << 32;
  }

  uint32_t ReadVarUint() { return static_cast<uint32_t>(ReadGroups(6, 32)); }
  uint64_t ReadVarUint64() { return ReadGroups(6, 64); }
  uint32_t ReadVarUint8() { return static_cast<uint32_t>(ReadGroups(8, 32)); }

  // A var that gives the width of later fields, and so must be fit for ReadBits.
  unsigned ReadWidth();

  // Appends bytes of 8 bits each, at any alignment. Allocates only if they are there.
  void AppendBytes(uint64_t count, std::vector<uint8_t>* bytes);

  // Throws unless so many bits are left: the test before allocating for a stored count.
  void Require(uint64_t count) const {
    if (count > m_end - m_position) ThrowError("end of buffer");
  }

  // A byte that is partly read counts whole.
  size_t BytesConsumed() const { return (m_position + 7) / 8; }

  // Throws if any of the filling zeros has been read, which no whole stream needs.
  void CheckEnd() const {
    if (BytesConsumed() > m_bytes.size()) ThrowError("end of buffer");
  }

 private:
  // Static, so that a local reader can stay in registers.
  [[gnu::cold]] static uint64_t LoadLastBytes(std::span<const uint8_t> bytes, size_t first);
  uint64_t ReadGroups(unsigned groupBits, unsigned resultBits);

  std::span<const uint8_t> m_bytes;
  uint64_t m_position = 0;  // in bits, as is m_end
  uint64_t m_end;
};

}  // namespace tabrinx::cdf
