// Bit streams are packed from the least significant bit: bit i of a stream is bit i % 8 of its byte
// i / 8. Numbers of variable length are groups, lowest first, whose top bit says that more follow.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tabrinx::cdf {

// Collects the bits of one chunk or index page in a buffer that grows as needed. Owned by whoever
// calls the encoders; one thread at a time.
class CdfWrtBitStream {
 public:
  // Begins a new stream and keeps the room.
  void Reset();

  void WriteBit(bool bit) { WriteBits(bit ? 1 : 0, 1); }
  // The low `count` bits of `value`: at most 32, and at most 64.
  void WriteBits(uint32_t value, int count) {
    assert(count >= 0 && count <= kWordBits);
    m_pending |= (value & ((uint64_t{1} << count) - 1)) << m_pendingCount;
    m_pendingCount += count;
    if (m_pendingCount >= kWordBits) CompleteWord();
  }
  void WriteBits64(uint64_t value, int count);

  void WriteUint32(uint32_t value) { WriteBits(value, 32); }
  void WriteUint64(uint64_t value) { WriteBits64(value, 64); }
  // With the most significant byte first.
  void WriteUint32BE(uint32_t value);
  void WriteUint64BE(uint64_t value);
  void WriteBytes(std::span<const uint8_t> bytes);

  // In groups of 6 bits, and of 8 bits.
  void WriteVarUint(uint64_t value) { WriteGroups(value, 5); }
  void WriteVluint7(uint64_t value) { WriteGroups(value, 7); }

  // Pads with zero bits.
  void AlignToByte() { WriteBits(0, -m_pendingCount & 7); }

  uint64_t GetBitPosition() const { return uint64_t{m_completeSize} * 8 + m_pendingCount; }

  // Makes all that was written visible in GetBuffer. Later writes go on within the last byte.
  void Flush();
  // The stream as of the last Flush, valid until the next write.
  std::span<const uint8_t> GetBuffer() const { return {m_buffer.data(), m_flushedSize}; }
  size_t GetSize() const { return m_flushedSize; }

 private:
  static constexpr int kWordBits = 32;

  void WriteGroups(uint64_t value, int valueBits);
  void StorePendingWord();
  void CompleteWord();

  std::vector<uint8_t> m_buffer;
  size_t m_completeSize = 0;  // the bytes of the words that are full
  size_t m_flushedSize = 0;
  uint64_t m_pending = 0;  // the bits after those; zero above m_pendingCount
  int m_pendingCount = 0;
};

}  // namespace tabrinx::cdf
