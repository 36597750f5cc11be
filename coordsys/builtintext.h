#pragma once

#include <cstdint>

namespace tabrinx {

// All texts of the built-in definitions, one after the other, each with its terminator.
extern const char kBuiltinTextBlock[];

// A text in a row of the built-in tables. Rows hold offsets instead of pointers, so that the
// tables need no work when the library is loaded and their pages are shared between processes.
struct BuiltinText {
  uint32_t offset;

  operator const char*() const { return kBuiltinTextBlock + offset; }
};

}  // namespace tabrinx
