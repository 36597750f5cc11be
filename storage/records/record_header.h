#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "platform/little_endian.h"
#include "storage/records/record_file.h"

namespace tabrinx {

// The bytes before the data of a record; record_file.cc has their layout.
class RecordHeader {
 public:
  static RecordHeader Live(const FileHeader& file, size_t length, int32_t objectId) {
    return RecordHeader(file, static_cast<int32_t>(length), objectId);
  }
  // Covers `size` bytes, itself included. Has no bytes when they are too few for that. One that
  // covers nothing else must not look like an empty record.
  static RecordHeader Deleted(const FileHeader& file, int32_t size) {
    RecordHeader header(file, std::min(file.RecordHeaderLength() - size, -1), 0);
    if (size < file.RecordHeaderLength()) header.m_size = 0;
    return header;
  }

  std::span<const uint8_t> Bytes() const { return {m_bytes.data(), m_size}; }

 private:
  RecordHeader(const FileHeader& file, int32_t storedLength, int32_t objectId)
      : m_size(file.RecordHeaderLength()) {
    StoreLittleEndian<int32_t>(m_bytes.data(), storedLength);
    StoreLittleEndian<int64_t>(m_bytes.data() + sizeof(int32_t), objectId);
  }

  std::array<uint8_t, sizeof(int32_t) + sizeof(int64_t)> m_bytes;
  size_t m_size;
};

}  // namespace tabrinx
