// Standard containers on the library's heap. They throw std::bad_alloc, which their user catches
// before it reaches a kx_ function's caller.

#pragma once

#include <new>
#include <string>
#include <utility>
#include <vector>

#include "coordsys/runtime/memory.h"

namespace tabrinx {

template <class T>
struct HeapAllocator {
  using value_type = T;

  HeapAllocator() = default;
  template <class Other>
  HeapAllocator(const HeapAllocator<Other>&) {}

  T* allocate(size_t count) {
    void* block = kx_mem_alloc(count * sizeof(T));
    if (block == nullptr) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t /*count*/) { kx_mem_free(block); }
  bool operator==(const HeapAllocator&) const = default;
};

template <class T>
using HeapVector = std::vector<T, HeapAllocator<T>>;
using HeapString = std::basic_string<char, std::char_traits<char>, HeapAllocator<char>>;

// Owns one object and, unlike HeapBlock, runs its destructor.
struct HeapObjectDeleter {
  template <class T>
  void operator()(T* object) const {
    object->~T();
    kx_mem_free(object);
  }
};
template <class T>
using HeapObject = std::unique_ptr<T, HeapObjectDeleter>;

template <class T, class... Arguments>
HeapObject<T> MakeHeapObject(Arguments&&... arguments) {
  HeapBlock<void> block(HeapAllocator<T>().allocate(1));
  HeapObject<T> object(new (block.get()) T(std::forward<Arguments>(arguments)...));
  block.release();
  return object;
}

}  // namespace tabrinx
