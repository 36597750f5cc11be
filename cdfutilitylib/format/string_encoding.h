// The texts of the older format: units of 2 or 4 bytes ("atoms") in either byte order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

// The bytes of one unit; 1 for a code that is none of the four encodings.
constexpr size_t AtomSizeOfEncoding(StringEncoding encoding) {
  switch (encoding) {
    case StringEncoding::kBigEndian16:
    case StringEncoding::kLittleEndian16:
      return 2;
    case StringEncoding::kBigEndian32:
    case StringEncoding::kLittleEndian32:
      return 4;
    default:
      return 1;
  }
}

constexpr bool IsValidEncoding(StringEncoding encoding) { return AtomSizeOfEncoding(encoding) > 1; }

// To UTF-16. A character above U+FFFF becomes a surrogate pair, a number above U+10FFFF becomes
// U+FFFD, and bytes after the last whole unit are dropped. Throws Error for an invalid encoding.
std::u16string ConvertEncodedText(std::span<const uint8_t> bytes, StringEncoding encoding);

// Converts into the caller's memory, which has room for bytes.size() / 2 units. Returns the number
// of units written.
size_t ConvertEncodedText(std::span<const uint8_t> bytes, StringEncoding encoding, char16_t* out);

}  // namespace tabrinx::cdf
