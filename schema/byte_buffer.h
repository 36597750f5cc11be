#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "system/assertion.h"

namespace tabrinx {

// The bytes in which records and headers are built and read. It grows on request, in steps of 1024
// bytes, never shrinks and leaves new bytes as they are, so reusing it costs nothing. Numbers go in
// and out through platform/little_endian.h. Neither copied nor moved; one thread at a time.
class ByteBuffer {
 public:
  ByteBuffer() = default;
  // Works in the caller's memory until it has to grow.
  explicit ByteBuffer(std::span<uint8_t> storage)
      : m_data(storage.data()), m_bufferLength(storage.size()) {}
  ByteBuffer(const ByteBuffer&) = delete;
  ByteBuffer& operator=(const ByteBuffer&) = delete;

  // Makes the capacity at least `size`. When memory runs out it answers false, and the buffer is
  // as it was with `keepContents`, else empty.
  [[nodiscard]] bool Reserve(size_t size, bool keepContents) {
    return size <= m_bufferLength || Grow(size, keepContents);
  }

  size_t Capacity() const { return m_bufferLength; }
  uint8_t* Data() { return m_data; }
  const uint8_t* Data() const { return m_data; }
  uint8_t* At(size_t index) {
    TABRINX_ASSERT(index < m_bufferLength);
    return m_data + index;
  }

  // The part in use, which is the user's to set, up to the capacity.
  size_t Length() const { return m_length; }
  void SetLength(size_t length) { m_length = length; }
  std::span<const uint8_t> Bytes() const { return {m_data, m_length}; }

 private:
  bool Grow(size_t size, bool keepContents);

  struct Free {
    void operator()(uint8_t* storage) const;
  };

  std::unique_ptr<uint8_t, Free> m_owned;  // Null while the storage is borrowed.
  uint8_t* m_data = nullptr;
  size_t m_bufferLength = 0;
  size_t m_length = 0;
};

}  // namespace tabrinx
