/*
 * Gathers bits in a 64-bit accumulator and moves them to the buffer as little-endian 32-bit words.
 * The other writers come down to WriteBits, which calls CompleteWord once 32 bits are pending;
 * fewer than 32 thus remain, and the next 32 fit. Flush stores the remainder without using it up,
 * so writing can go on after it.
 */
#include "cdfutilitylib/encoders/bit_writer.h"

#include <algorithm>

#include "platform/little_endian.h"

namespace tabrinx::cdf {
namespace {

constexpr size_t kWordSize = sizeof(uint32_t);
constexpr size_t kFirstBufferSize = 256;

}  // namespace

void CdfWrtBitStream::Reset() {
  m_completeSize = 0;
  m_flushedSize = 0;
  m_pending = 0;
  m_pendingCount = 0;
}

void CdfWrtBitStream::WriteBits64(uint64_t value, int count) {
  WriteBits(static_cast<uint32_t>(value), std::min(count, kWordBits));
  if (count > kWordBits) WriteBits(static_cast<uint32_t>(value >> kWordBits), count - kWordBits);
}

void CdfWrtBitStream::WriteUint32BE(uint32_t value) {
  for (int shift = 24; shift >= 0; shift -= 8) WriteBits(value >> shift, 8);
}

void CdfWrtBitStream::WriteUint64BE(uint64_t value) {
  WriteUint32BE(static_cast<uint32_t>(value >> kWordBits));
  WriteUint32BE(static_cast<uint32_t>(value));
}

void CdfWrtBitStream::WriteBytes(std::span<const uint8_t> bytes) {
  for (const uint8_t byte : bytes) WriteBits(byte, 8);
}

// Zero still takes one group. With 7 value bits, 300 becomes the groups 172 (44 plus the top bit)
// and 2.
void CdfWrtBitStream::WriteGroups(uint64_t value, int valueBits) {
  do {
    WriteBits(static_cast<uint32_t>(value), valueBits);
    value >>= valueBits;
    WriteBit(value != 0);
  } while (value != 0);
}

void CdfWrtBitStream::Flush() {
  StorePendingWord();
  // A begun byte counts as whole: 9 pending bits add 2 bytes.
  m_flushedSize = m_completeSize + (m_pendingCount + 7) / 8;
}

void CdfWrtBitStream::StorePendingWord() {
  if (m_buffer.size() < m_completeSize + kWordSize) {
    // One doubling is enough, because the size and m_completeSize are multiples of the word size
    // and only one word is added.
    m_buffer.resize(std::max(kFirstBufferSize, 2 * m_buffer.size()));
  }
  // Stores a full word even if fewer bits are pending. The bits above them are zero, which pads
  // the last byte and overwrites what an earlier stream left there.
  StoreLittleEndian<uint32_t>(&m_buffer[m_completeSize], static_cast<uint32_t>(m_pending));
}

void CdfWrtBitStream::CompleteWord() {
  StorePendingWord();
  m_completeSize += kWordSize;
  m_pending >>= kWordBits;
  m_pendingCount -= kWordBits;
}

}  // namespace tabrinx::cdf
