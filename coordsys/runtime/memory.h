// The allocator behind every block of the coordinate-system library.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace tabrinx {

using kx_alloc_hook = void* (*)(void* userData, size_t size);
using kx_realloc_hook = void* (*)(void* userData, void* block, size_t size);
using kx_free_hook = void (*)(void* userData, void* block);

// Replaces the standard heap. Ignored when a hook is null or when the library has allocated
// already, so that no block is ever freed into another heap than its own. Call it before other
// threads use the library.
void kx_mem_set_hooks(void* userData, kx_alloc_hook allocate, kx_realloc_hook reallocate,
                      kx_free_hook release);

// These report nothing: callers turn null into KX_ERR_NO_MEMORY.
void* kx_mem_alloc(size_t size);
void* kx_mem_realloc(void* block, size_t size);
void kx_mem_free(void* block);

// How often this thread has lacked memory, or a descriptor for a file of definitions. It tells a
// null for want of them from one that means "there is none".
uint64_t kx_shortages();
// Counts a failed call, whose errno value this is, if that tells of such a lack.
void kx_note_shortage(int error);

// Owns a block of this heap. No destructor is run.
struct HeapBlockDeleter {
  void operator()(void* block) const { kx_mem_free(block); }
};
template <class T>
using HeapBlock = std::unique_ptr<T, HeapBlockDeleter>;

// A record of zeros on this heap, or null.
template <class T>
T* NewHeapRecord() {
  void* block = kx_mem_alloc(sizeof(T));
  return block ? new (block) T{} : nullptr;
}

// The same heap under the names offered to host programs.
inline void* kx_malloc(size_t size) { return kx_mem_alloc(size); }
inline void* kx_realloc(void* block, size_t size) { return kx_mem_realloc(block, size); }
inline void kx_free(void* block) { kx_mem_free(block); }

}  // namespace tabrinx
