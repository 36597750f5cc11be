#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <memory>
#include <new>
#include <vector>

#include "include/system/merge_sort.h"
#include "include/system/sort_function.h"
#include "system/assertion.h"

namespace tabrinx {

// An array of plain values in pages of a fixed size: it grows without ever moving an element.
// Owned and used by one thread at a time.
template <class T>
class BlockArray {
 public:
  using CompareFunction = int32_t (*)(const T& a, const T& b);

  // `pageSize` is raised to a power of two, at least 2. The page table grows by `pageTableGrowth`
  // slots at a time.
  BlockArray(uint32_t initialElements, uint32_t pageSize, uint32_t pageTableGrowth)
      : m_logPageSize(std::bit_width(std::clamp(pageSize, 2u, 1u << 31) - 1)),
        m_pageTableGrowth(std::max(pageTableGrowth, 1u)) {
    m_pages.reserve((uint64_t{initialElements} + GetPageSize() - 1) >> m_logPageSize);
    while (m_valid && GetCapacity() < initialElements) m_valid = AddPage();
  }

  // Whether the pages for the initial elements could be allocated.
  bool IsValid() const { return m_valid; }

  uint32_t GetCount() const { return m_elementCount; }
  uint32_t GetPageSize() const { return 1u << m_logPageSize; }
  uint64_t GetCapacity() const { return uint64_t{m_pages.size()} << m_logPageSize; }

  // Returns the stored element, or null when memory runs out.
  T* Add(const T& element) {
    if (m_elementCount == UINT32_MAX) return nullptr;
    if (m_elementCount == GetCapacity() && !AddPage()) return nullptr;
    return &(Element(m_elementCount++) = element);
  }

  // Null, after a report to the assertion handler, for an index that is out of range.
  T* At(uint32_t arrayIndex) {
    TABRINX_ASSERT(arrayIndex < m_elementCount);
    return arrayIndex < m_elementCount ? &Element(arrayIndex) : nullptr;
  }

  // Forgets the elements and keeps the pages.
  void Reset() { m_elementCount = 0; }

  // The order for Sort without a function. Not owned.
  void SetComparator(SortFunction<T>* comparator) { m_comparator = comparator; }

  // Stable. False when the array is empty, no order was given or memory runs out.
  bool Sort(CompareFunction compare = nullptr) {
    if (m_elementCount == 0 || (compare == nullptr && m_comparator == nullptr)) return false;
    const std::unique_ptr<T[]> work(new (std::nothrow) T[size_t{2} * m_elementCount]);
    if (!work) return false;
    const std::span<T> elements(work.get(), m_elementCount);
    const std::span<T> scratch(work.get() + m_elementCount, m_elementCount);
    for (uint32_t i = 0; i < m_elementCount; ++i) elements[i] = Element(i);
    MergeSort(elements, scratch, [&](const T& a, const T& b) {
      return (compare ? compare(a, b) : m_comparator->Compare(a, b)) < 0;
    });
    for (uint32_t i = 0; i < m_elementCount; ++i) Element(i) = elements[i];
    return true;
  }

 private:
  T& Element(uint32_t index) {
    return m_pages[index >> m_logPageSize][index & (GetPageSize() - 1)];
  }

  bool AddPage() try {
    if (m_pages.size() == m_pages.capacity()) m_pages.reserve(m_pages.size() + m_pageTableGrowth);
    m_pages.push_back(std::make_unique_for_overwrite<T[]>(GetPageSize()));
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }

  std::vector<std::unique_ptr<T[]>> m_pages;
  uint32_t m_logPageSize;
  uint32_t m_pageTableGrowth;
  uint32_t m_elementCount = 0;
  bool m_valid = true;
  SortFunction<T>* m_comparator = nullptr;
};

}  // namespace tabrinx
