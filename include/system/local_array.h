#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <type_traits>

#include "system/assertion.h"

namespace tabrinx {

// A minimal array of plain values whose owner chooses how it grows. New elements have no defined
// value. Owned and used by one thread at a time.
template <class T>
class LocalArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  // Allocates nothing; `capacity` is where the first growth starts from. The capacity doubles, or
  // rises by `growth` elements at a time, or with a growth of 0 to just what is asked for.
  explicit LocalArray(int32_t capacity = 0, int32_t growth = 0, bool doubling = false)
      : m_capacity(std::max(capacity, 0)), m_growth(doubling ? kDoubling : growth) {}
  LocalArray(const LocalArray&) = delete;
  LocalArray& operator=(const LocalArray&) = delete;
  ~LocalArray() { Release(); }

  int32_t GetCount() const { return m_count; }
  int32_t GetCapacity() const { return m_capacity; }
  T* GetData() { return m_data; }

  // Makes the array `count` elements long and returns them; null, and nothing changes, when memory
  // runs out. A `growth` other than 0 replaces the step.
  T* SetSize(int32_t count, int32_t growth = 0) {
    if (count < 0) return nullptr;
    if (growth == 0) growth = m_growth;
    if (m_data == nullptr || count > m_capacity) {
      const int32_t capacity = GrownCapacity(count, growth);
      void* data = std::realloc(m_data, std::max(capacity, 1) * sizeof(T));
      if (data == nullptr) return nullptr;
      m_data = static_cast<T*>(data);
      m_capacity = capacity;
    }
    m_growth = growth;
    m_count = count;
    return m_data;
  }

  // Changes the count within the memory that the array has.
  void SetCount(int32_t count) {
    const bool fits = count >= 0 && count <= (m_data ? m_capacity : 0);
    TABRINX_ASSERT(fits);
    if (fits) m_count = count;
  }

  void Release() {
    std::free(m_data);
    m_data = nullptr;
    m_capacity = m_count = 0;
  }

 private:
  static constexpr int32_t kDoubling = -1;

  int32_t GrownCapacity(int32_t count, int32_t growth) const {
    int64_t capacity = m_capacity;
    if (growth < 0 && capacity != 0) {
      while (capacity <= count) capacity *= 2;
    } else if (growth <= 0) {
      capacity = count;
    } else if (capacity <= count) {
      capacity += ((count - capacity) / growth + 1) * growth;
    }
    return static_cast<int32_t>(std::min<int64_t>(capacity, INT32_MAX));
  }

  T* m_data = nullptr;
  int32_t m_capacity;
  int32_t m_count = 0;
  int32_t m_growth;
};

}  // namespace tabrinx
