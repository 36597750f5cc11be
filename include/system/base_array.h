#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <stdexcept>
#include <type_traits>

#include "system/assertion.h"

namespace tabrinx {

// A growable array of plain values that reports a lack of memory by its result (only constructors
// throw) and gives memory back as it shrinks. An array of pointers does not own what they point to.
// Owned and used by one thread at a time.
//
// An index out of range is reported to the assertion handler; the operation then answers false, and
// operator[] throws std::out_of_range.
template <class T>
class BaseArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  // Empty, with room for at least `initialCount` elements.
  explicit BaseArray(int32_t initialCount = 0) {
    if (!Allocate(initialCount, true)) throw std::bad_alloc();
  }

  BaseArray(const BaseArray& other) {
    if (!Reallocate(other.m_capacity * kElementSize)) throw std::bad_alloc();
    m_count = other.m_count;
    std::copy_n(other.GetData(), m_count, GetData());
  }

  BaseArray& operator=(const BaseArray&) = delete;

  int32_t GetCount() const { return m_count; }
  int32_t GetCapacity() const { return m_capacity; }
  T* GetData() { return m_data.get(); }
  const T* GetData() const { return m_data.get(); }

  T& operator[](int32_t index) { return m_data[Checked(index)]; }
  const T& operator[](int32_t index) const { return m_data[Checked(index)]; }

  bool IsValid() const {
    return m_count >= 0 && m_capacity >= m_count && (m_data != nullptr) == (m_capacity > 0);
  }

  // Inserts before `index`; a negative index appends.
  bool InsertAt(T value, int32_t index) {
    if (index < 0) index = m_count;
    TABRINX_ASSERT(index <= m_count);
    if (index > m_count || m_count == INT32_MAX) return false;
    if (m_count == m_capacity && !Reallocate(GetAllocSize(m_capacity + 1, false))) return false;
    std::copy_backward(GetData() + index, GetData() + m_count, GetData() + m_count + 1);
    m_data[index] = value;
    ++m_count;
    return true;
  }

  // Removes `count` elements from `index` on. A negative index, or a run that would pass the end,
  // means the last `count` elements.
  bool RemoveAt(int32_t count, int32_t index) {
    if (count == 0) return true;
    const bool inRange = count > 0 && count <= m_count && index < m_count;
    TABRINX_ASSERT(inRange);
    if (!inRange) return false;
    if (index < 0 || index > m_count - count) index = m_count - count;
    std::copy(GetData() + index + count, GetData() + m_count, GetData() + index);
    m_count -= count;

    const bool wasteful =
        m_count + kLargeStep / kElementSize < m_capacity && int64_t{m_count} * 3 / 2 < m_capacity;
    return !wasteful || Reallocate(GetAllocSize(m_count, true));
  }

  // Also frees the buffer.
  void RemoveAll() {
    m_data.reset();
    m_count = m_capacity = 0;
  }

  // Replaces the contents; `source` may lie in the array. With `reuse` a large enough buffer stays.
  bool Assign(const T* source, int32_t count, bool reuse) {
    TABRINX_ASSERT(count >= 0);
    if (count < 0) return false;
    std::unique_ptr<T[]> oldBuffer;
    if (!reuse || m_capacity < count) {
      oldBuffer = std::move(m_data);
      RemoveAll();
      if (!Reallocate(GetAllocSize(count, false))) return false;
    }
    if (source != GetData()) std::copy_n(source, count, GetData());
    m_count = count;
    return true;
  }

  // Empties the array and gives it room for `count` elements, with `always` in a new buffer.
  bool Allocate(int32_t count, bool always) {
    m_count = 0;
    if (!always && m_capacity >= count) return true;
    RemoveAll();
    return Reallocate(GetAllocSize(count, true));
  }

  // The bytes to allocate for `count` elements: `rounded` for a fresh buffer, else for growth.
  static int64_t GetAllocSize(int32_t count, bool rounded) {
    TABRINX_ASSERT(count >= 0);
    const int64_t elements = std::max(count, 0);
    if (!rounded) {
      return std::max(elements * 3 / 2 * kElementSize, RoundUp(kSmallStep, kElementSize));
    }
    const int64_t step = elements <= kLargeStep / kElementSize ? kSmallStep : kLargeStep;
    return RoundUp((elements + 1) * kElementSize, step);
  }

 private:
  static constexpr int64_t kElementSize = sizeof(T);
  static constexpr int64_t kSmallStep = 64;
  static constexpr int64_t kLargeStep = 1024;

  static int64_t RoundUp(int64_t bytes, int64_t step) { return (bytes + step - 1) / step * step; }

  int32_t Checked(int32_t index) const {
    TABRINX_ASSERT(index >= 0 && index < m_count);
    if (index < 0 || index >= m_count) throw std::out_of_range("BaseArray index");
    return index;
  }

  // Moves the elements to a buffer of `bytes`; nothing changes when it cannot be had.
  bool Reallocate(int64_t bytes) {
    const auto capacity = static_cast<int32_t>(std::min<int64_t>(bytes / kElementSize, INT32_MAX));
    if (capacity == 0) return true;
    std::unique_ptr<T[]> data(new (std::nothrow) T[capacity]);
    if (!data) return false;
    std::copy_n(GetData(), m_count, data.get());
    m_data = std::move(data);
    m_capacity = capacity;
    return true;
  }

  std::unique_ptr<T[]> m_data;
  int32_t m_count = 0;
  int32_t m_capacity = 0;
};

}  // namespace tabrinx
