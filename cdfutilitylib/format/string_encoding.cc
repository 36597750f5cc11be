/*
 * Turns texts stored in units of 2 or 4 bytes into UTF-16, one unit at a time; the overload that
 * returns a string makes room for the most units possible, lets the other one fill it and cuts it
 * to the count returned.
 */
#include "cdfutilitylib/format/string_encoding.h"

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

constexpr char32_t kFirstPairedCharacter = 0x10000;
constexpr char32_t kLastCharacter = 0x10FFFF;

char32_t LoadUnit(std::span<const uint8_t> unit, bool bigEndian) {
  char32_t value = 0;
  for (size_t i = 0; i < unit.size(); ++i) {
    // Takes the highest byte first in either order: little-endian 41 00 is read from its end and
    // gives 0x41.
    value = value << 8 | unit[bigEndian ? i : unit.size() - 1 - i];
  }
  return value;
}

}  // namespace

std::u16string ConvertEncodedText(std::span<const uint8_t> bytes, StringEncoding encoding) {
  std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
  text.resize(ConvertEncodedText(bytes, encoding, text.data()));
  return text;
}

size_t ConvertEncodedText(std::span<const uint8_t> bytes, StringEncoding encoding, char16_t* out) {
  if (!IsValidEncoding(encoding)) ThrowError("unknown string encoding");
  const size_t atomSize = AtomSizeOfEncoding(encoding);
  const bool bigEndian =
      encoding == StringEncoding::kBigEndian16 || encoding == StringEncoding::kBigEndian32;

  size_t count = 0;
  for (; bytes.size() >= atomSize; bytes = bytes.subspan(atomSize)) {
    const char32_t c = LoadUnit(bytes.first(atomSize), bigEndian);
    if (c < kFirstPairedCharacter) {
      // Units of 2 bytes all end here, so surrogates in them are copied as they are.
      out[count++] = static_cast<char16_t>(c);
    } else if (c <= kLastCharacter) {
      // U+1F600 gives 0xD800 | 0x3D = 0xD83D, then 0xDC00 | 0x200 = 0xDE00.
      out[count++] = static_cast<char16_t>(0xD800 | (c - kFirstPairedCharacter) >> 10);
      out[count++] = static_cast<char16_t>(0xDC00 | (c & 0x3FF));
    } else {
      out[count++] = u'\uFFFD';
    }
  }
  return count;
}

}  // namespace tabrinx::cdf
