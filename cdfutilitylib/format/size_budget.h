#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/format/page_alloc.h"
#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

// The memory in which one chunk or index page is decoded, as a part of what its table may have. A
// few bits can ask for any amount, so a decoder takes from its budget before it allocates or loops.
// One thread at a time.
class SizeBudget {
 public:
  // The budget of a chunk that belongs to no table.
  SizeBudget() : SizeBudget(std::make_shared<PageAlloc>()) {}
  explicit SizeBudget(std::shared_ptr<PageAlloc> memory, uint64_t limit = kMaxTableMemory)
      : m_memory(std::move(memory)), m_scratch(m_memory.get()), m_bytesLeft(limit) {}
  SizeBudget(const SizeBudget&) = delete;
  SizeBudget& operator=(const SizeBudget&) = delete;
  ~SizeBudget() { m_memory->Return(m_claimed); }

  // For memory that the decoder gets elsewhere. Throws Error when there is not so much left.
  void Take(uint64_t count, uint64_t bytesEach) {
    const uint64_t bytes = TakeFromLimit(count, bytesEach);
    if (bytes > m_unused) [[unlikely]] {
      ClaimMore(bytes - m_unused);
    }
    m_unused -= bytes;
  }

  // Elements without a value, which go when this is destroyed. Throws as Take does.
  template <class T>
  std::span<T> MakeScratch(size_t count) {
    void* memory = m_scratch.Alloc(TakeFromLimit(count, sizeof(T)));
    if (memory == nullptr) Refuse();
    return {static_cast<T*>(memory), count};
  }

  // Makes the outcome, which takes `size` bytes, an object that stays claimed for as long as it
  // lives. The rest is given back when this is destroyed.
  template <class T>
  std::shared_ptr<const T> Share(T outcome, uint64_t size) {
    if (size > m_claimed) ClaimMore(size - m_claimed);
    auto object = std::make_unique<const T>(std::move(outcome));
    const auto destroy = [memory = m_memory, size](const T* value) {
      delete value;
      memory->Return(size);
    };
    m_claimed -= size;
    return {object.release(), destroy};
  }

  // Whether the table had no memory left, so that another try may succeed once it has.
  bool WasRefused() const { return m_wasRefused; }

 private:
  uint64_t TakeFromLimit(uint64_t count, uint64_t bytesEach) {
    uint64_t bytes;
    if (__builtin_mul_overflow(count, bytesEach, &bytes) || bytes > m_bytesLeft) {
      ThrowError("a chunk decodes to too many bytes");
    }
    m_bytesLeft -= bytes;
    return bytes;
  }

  // Decoders take little by little, and the count is shared between threads.
  void ClaimMore(uint64_t bytes) {
    constexpr uint64_t kStep = 64 << 10;
    const uint64_t claim = std::max(bytes, kStep);
    if (!m_memory->Claim(claim)) Refuse();
    m_claimed += claim;
    m_unused += claim;
  }

  [[noreturn]] void Refuse() {
    m_wasRefused = true;
    ThrowError("the decoded columns of the table take too much memory");
  }

  const std::shared_ptr<PageAlloc> m_memory;
  MemAllocator m_scratch;
  uint64_t m_bytesLeft;
  uint64_t m_claimed = 0;  // beside the scratch
  uint64_t m_unused = 0;   // of that
  bool m_wasRefused = false;
};

}  // namespace tabrinx::cdf
