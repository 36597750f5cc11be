// What the three files of a TableSubfile have in common.
#pragma once

#include <cstdint>

#include "platform/file_sharing.h"

namespace tabrinx {

enum SubfileMode { eReadOnly = 0, eReadWrite = 1 };

inline FileAccess AccessFor(SubfileMode mode) {
  return mode == eReadWrite ? FileAccess::kReadWrite : FileAccess::kRead;
}

// The offset width is the number of bytes in which a position in the data file is stored.
inline bool IsValidOffsetWidth(int64_t width) { return width >= 4 && width <= 7; }
inline int64_t MaxFileSizeFor(int32_t offsetWidth) { return int64_t{1} << (8 * offsetWidth); }

inline int64_t LoadOffset(const uint8_t* bytes, int32_t width) {
  int64_t value = 0;
  for (int32_t i = 0; i < width; ++i) value |= int64_t{bytes[i]} << (8 * i);
  return value;
}

inline void StoreOffset(uint8_t* bytes, int32_t width, int64_t value) {
  for (int32_t i = 0; i < width; ++i) bytes[i] = static_cast<uint8_t>(value >> (8 * i));
}

// The kernel copies a write page by page, and a kill can stop it between two pages but not within
// one. No machine has smaller pages than these.
inline constexpr int64_t kSmallestPageSize = 4096;
inline bool IsWrittenAtomically(int64_t position, int64_t size) {
  return position % kSmallestPageSize + size <= kSmallestPageSize;
}

// Setting up a mapping costs about as much as this many writes, so short runs do without.
inline constexpr int64_t kWritesBeforeMapping = 32;

}  // namespace tabrinx
