#pragma once

#include <cstdint>

namespace tabrinx {

// A text in a row of a generated table: its offset in a block that holds all the texts, each with
// its terminator. Offsets, unlike pointers, need no work when the library is loaded, and so the
// pages of the tables are shared between processes.
template <const char* Block>
struct TextInBlock {
  uint32_t offset;

  const char* c_str() const { return Block + offset; }
  operator const char*() const { return c_str(); }
};

extern const char kBuiltinTextBlock[];

// A text of the built-in database.
using BuiltinText = TextInBlock<kBuiltinTextBlock>;

}  // namespace tabrinx
