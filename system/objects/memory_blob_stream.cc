/*
 * Implements a stream over one growable heap block, or over a borrowed block that is copied to the
 * heap when it has to grow. Reading, writing and seeking share one position. Write and the size
 * setter go through SetSize and Reserve, which keep the size within the capacity. Loading and
 * attaching replace the data and put the position back to 0.
 */
#include "system/objects/memory_blob_stream.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "platform/unicode.h"
#include "system/files/file.h"

namespace tabrinx {

MemoryBlobStream::~MemoryBlobStream() {
  if (m_owned) std::free(m_block);
}

HRESULT MemoryBlobStream::Reserve(uint32_t capacity) {
  if (capacity <= m_capacity) return S_FALSE;
  // With a null pointer realloc acts as malloc, so a borrowed block is not resized but copied
  // below. On failure the old block and the fields stay as they were.
  auto* block = static_cast<uint8_t*>(std::realloc(m_owned ? m_block : nullptr, capacity));
  if (block == nullptr) return E_OUTOFMEMORY;
  if (!m_owned) std::copy_n(m_block, m_size, block);
  m_block = block;
  m_capacity = capacity;
  m_owned = true;
  return S_OK;
}

HRESULT MemoryBlobStream::SetSize(uint64_t size) {
  if (size > UINT32_MAX) return E_OUTOFMEMORY;
  RETURN_IF_FAILED(Reserve(static_cast<uint32_t>(size)));
  // New bytes from realloc are undefined, and a stream that was shrunk still holds old ones, so
  // the added range is cleared.
  if (m_owned && size > m_size) std::fill(m_block + m_size, m_block + size, 0);
  m_size = static_cast<uint32_t>(size);
  return S_OK;
}

HRESULT MemoryBlobStream::Read(void* destination, uint32_t count, uint32_t* countRead) {
  if (destination == nullptr) return E_INVALIDARG;
  // Asking for too much is no error: with 3 bytes left, a request for 10 copies 3 and returns
  // S_OK.
  count = std::min(count, BytesLeft());
  if (count > 0) std::memcpy(destination, m_block + m_position, count);
  m_position += count;
  if (countRead != nullptr) *countRead = count;
  return S_OK;
}

HRESULT MemoryBlobStream::Write(const void* source, uint32_t count, uint32_t* countWritten) {
  if (countWritten != nullptr) *countWritten = 0;
  if (!m_owned && m_capacity != 0) return E_FAIL;
  // Added in 64 bits, because the sum of two 32-bit values could wrap.
  const uint64_t end = uint64_t{m_position} + count;
  if (end > UINT32_MAX) return E_OUTOFMEMORY;
  // The extra step saves reallocations: 100 bytes written to an empty stream reserve 2148 with the
  // default step of 2048.
  if (end > m_capacity) {
    RETURN_IF_FAILED(
        Reserve(static_cast<uint32_t>(std::min<uint64_t>(end + m_growBy, UINT32_MAX))));
  }
  // When the position lies beyond the data, this also fills the gap before it with zeros.
  if (end > m_size) RETURN_IF_FAILED(SetSize(end));
  if (count > 0) std::memmove(m_block + m_position, source, count);
  m_position += count;
  if (countWritten != nullptr) *countWritten = count;
  return S_OK;
}

HRESULT MemoryBlobStream::Seek(int64_t move, uint32_t origin, uint64_t* newPosition) {
  if (origin > STREAM_SEEK_END) return E_INVALIDARG;
  const uint32_t bases[] = {0, m_position, m_size};
  // Unsigned arithmetic handles backward moves: from position 10, a move of -4 adds 4294967292 and
  // wraps to 6.
  m_position = bases[origin] + static_cast<uint32_t>(move);
  if (newPosition != nullptr) *newPosition = m_position;
  return S_OK;
}

HRESULT MemoryBlobStream::CopyTo(IStream* target, uint64_t count, uint64_t* countRead,
                                 uint64_t* countWritten) {
  if (target == nullptr) return STG_E_INVALIDPOINTER;
  const auto available = static_cast<uint32_t>(std::min<uint64_t>(count, BytesLeft()));
  // Through a copy, because the target may be this very stream.
  const std::unique_ptr<uint8_t[]> bytes(new (std::nothrow) uint8_t[available]);
  if (bytes == nullptr) return E_OUTOFMEMORY;
  Read(bytes.get(), available, nullptr);
  uint32_t written = 0;
  target->Write(bytes.get(), available, &written);
  if (countRead != nullptr) *countRead = available;
  if (countWritten != nullptr) *countWritten = written;
  return written == count ? S_OK : E_FAIL;
}

HRESULT MemoryBlobStream::Stat(STATSTG* status, uint32_t flag) {
  if (status == nullptr) return STG_E_INVALIDPOINTER;
  *status = {std::nullopt, STGTY_STREAM, m_size};
  if (flag != STATFLAG_NONAME) status->name.emplace();
  return S_OK;
}

HRESULT MemoryBlobStream::SaveToFile(const char16_t* path) {
  File file{TextView(path)};
  const bool saved =
      file.Open(FileAccess::kReadWrite, FileShare::kRead, FileDisposition::kCreateAlways) &&
      file.Write(m_block, m_size);
  return saved ? S_OK : E_FAIL;
}

HRESULT MemoryBlobStream::LoadFromFile(const char16_t* path) {
  File file{TextView(path)};
  int64_t size = 0;
  if (!file.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenFollowing) ||
      !file.GetSize(&size) || size > UINT32_MAX) {
    return E_FAIL;
  }
  RETURN_IF_FAILED(SetSize(size));
  m_position = 0;
  return file.ReadAt(0, m_block, m_size) ? S_OK : E_FAIL;
}

HRESULT MemoryBlobStream::AttachBuffer(uint8_t* block, uint32_t size, bool owned) {
  // CopyFromBuffer may pass the block that is already held; freeing it here would destroy the new
  // data.
  if (m_owned && m_block != block) std::free(m_block);
  m_block = block;
  m_size = m_capacity = size;
  m_position = 0;
  m_owned = owned;
  return S_OK;
}

HRESULT MemoryBlobStream::CopyFromBuffer(const uint8_t* block, uint32_t size) {
  const bool fits = m_owned && size <= m_capacity;
  // Asks for at least one byte, since malloc may return null for zero. The old block is freed
  // after the copy, so the source may lie inside it.
  auto* copy = fits ? m_block : static_cast<uint8_t*>(std::malloc(std::max(size, 1u)));
  if (copy == nullptr && size > 0) return E_OUTOFMEMORY;
  if (size > 0) std::memmove(copy, block, size);
  return AttachBuffer(copy, size, true);
}

// The pointer is good until the block is reallocated or replaced.
HRESULT MemoryBlobStream::GetBuffer(uint8_t** block, uint32_t* size) {
  if (block == nullptr || size == nullptr) return E_POINTER;
  *block = m_block;
  *size = m_size;
  return S_OK;
}

// With a step of 0, Write reserves just what it needs.
HRESULT MemoryBlobStream::put_GrowBy(uint32_t step) {
  m_growBy = step;
  return S_OK;
}

}  // namespace tabrinx
