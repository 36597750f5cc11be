/*
 * Sends the library's heap requests through three replaceable functions that share one user
 * pointer. Allocating and reallocating first raise a flag, after which the functions can no longer
 * be exchanged, and then count a null result as a shortage of the calling thread. Failed system
 * calls can be added to the same count by their errno value.
 */
#include "coordsys/runtime/memory.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>

namespace tabrinx {
namespace {

struct Heap {
  void* userData = nullptr;
  kx_alloc_hook allocate = [](void*, size_t size) { return std::malloc(size); };
  kx_realloc_hook reallocate = [](void*, void* block, size_t size) {
    return std::realloc(block, size);
  };
  kx_free_hook release = [](void*, void* block) { std::free(block); };
};

constinit Heap g_heap;
constinit std::atomic<bool> g_allocationBegun = false;
constinit thread_local uint64_t t_shortages = 0;

void NoteAllocation() {
  // Reading first keeps threads from taking the cache line from each other on every allocation.
  if (!g_allocationBegun.load(std::memory_order_relaxed)) g_allocationBegun = true;
}

void* NoteResult(void* block, size_t size) {
  // For zero bytes malloc and realloc may answer null without any lack, so only larger requests
  // count.
  if (block == nullptr && size > 0) ++t_shortages;
  return block;
}

}  // namespace

void kx_mem_set_hooks(void* userData, kx_alloc_hook allocate, kx_realloc_hook reallocate,
                      kx_free_hook release) {
  if (g_allocationBegun || !allocate || !reallocate || !release) return;
  g_heap = {userData, allocate, reallocate, release};
}

void* kx_mem_alloc(size_t size) {
  NoteAllocation();
  return NoteResult(g_heap.allocate(g_heap.userData, size), size);
}

void* kx_mem_realloc(void* block, size_t size) {
  NoteAllocation();
  return NoteResult(g_heap.reallocate(g_heap.userData, block, size), size);
}

void kx_mem_free(void* block) {
  // A release hook is spared null, while the reallocate hook does get a null block when a record
  // array first grows.
  if (block != nullptr) g_heap.release(g_heap.userData, block);
}

uint64_t kx_shortages() { return t_shortages; }

void kx_note_shortage(int error) {
  if (error == ENOMEM || error == EMFILE || error == ENFILE) ++t_shortages;
}

}  // namespace tabrinx
