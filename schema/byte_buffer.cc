/*
 * Grows the buffer with realloc, and moves from borrowed storage into an own block the first time.
 */
#include "schema/byte_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace tabrinx {
namespace {

constexpr size_t kGrowthStep = 1024;
// Leaves room to round up to the next step without overflow.
constexpr size_t kLargestSize = std::numeric_limits<ptrdiff_t>::max() - kGrowthStep;

}  // namespace

void ByteBuffer::Free::operator()(uint8_t* storage) const { std::free(storage); }

bool ByteBuffer::Grow(size_t size, bool keepContents) {
  if (!keepContents) {
    m_owned.reset();
    m_data = nullptr;
    m_bufferLength = 0;
  }
  const size_t capacity = (size + kGrowthStep - 1) / kGrowthStep * kGrowthStep;
  auto* storage =
      static_cast<uint8_t*>(size <= kLargestSize ? std::realloc(m_owned.get(), capacity) : nullptr);
  if (storage == nullptr) {
    if (!keepContents) m_length = 0;
    return false;
  }
  const bool wasBorrowed = m_owned.release() == nullptr;  // realloc has taken an own block.
  // realloc started from null here, so borrowed bytes must be copied by hand. Without
  // `keepContents` the length is 0 by now.
  if (wasBorrowed) std::copy_n(m_data, m_bufferLength, storage);
  m_owned.reset(storage);
  m_data = storage;
  m_bufferLength = capacity;
  return true;
}

}  // namespace tabrinx
