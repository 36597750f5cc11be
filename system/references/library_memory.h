#pragma once

#include <new>

#include "coordsys/runtime/memory.h"

namespace tabrinx {

// Runs calls of the coordinate-system library and throws std::bad_alloc if it ran out of memory in
// them, or of descriptors for the files of a user's definitions. By itself it then answers as if
// there were no such code, outline or vertical part, or takes a coarser way, and a table would be
// stored with another text, grid or index than it should have. The result should own what it holds.
template <class Calls>
auto WithLibraryMemory(Calls calls) {
  const uint64_t shortagesBefore = kx_shortages();
  auto result = calls();
  if (kx_shortages() != shortagesBefore) throw std::bad_alloc();
  return result;
}

// A copy of a library object; null only for null.
template <class Owned>
Owned CopyOfLibraryObject(const Owned& source) {
  return WithLibraryMemory([&] { return source; });
}

}  // namespace tabrinx
