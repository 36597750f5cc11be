#pragma once

#include <cstdint>

#include "platform/filesharing.h"

namespace tabrinx {

// How the files of a TableSubfile are open.
enum SubfileMode { eReadOnly = 0, eReadWrite = 1 };

inline FileAccess AccessFor(SubfileMode mode) {
  return mode == eReadWrite ? FileAccess::kReadWrite : FileAccess::kRead;
}

// The offset width is the number of bytes in which a position in the data file is stored.
inline bool IsValidOffsetWidth(int64_t width) { return width >= 4 && width <= 7; }
inline int64_t MaxFileSizeFor(int32_t offsetWidth) { return int64_t{1} << (8 * offsetWidth); }

}  // namespace tabrinx
