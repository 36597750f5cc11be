#include "coordsys/runtime/utf_text.h"

#include <algorithm>
#include <climits>
#include <string>

#include "platform/unicode.h"

namespace tabrinx {
namespace {

constexpr char32_t kReplacement = '?';
constexpr char32_t kFirstNonAscii = 0x80;
constexpr char32_t kFirstSupplementary = 0x10000;
constexpr char32_t kLastCharacter = 0x10ffff;
constexpr char16_t kFirstHighSurrogate = 0xd800;
constexpr char16_t kFirstLowSurrogate = 0xdc00;
// The smallest character that needs 1, 2, 3 and 4 bytes.
constexpr char32_t kSmallestOfLength[] = {0, kFirstNonAscii, 0x800, kFirstSupplementary};

bool IsContinuation(char byte) { return (byte & 0xc0) == 0x80; }

// The next character of a UTF-8 text; 0 at its end, and for a sequence that the end cuts off.
char32_t NextOfUtf8(const char*& text) {
  while (IsContinuation(*text)) ++text;
  if (*text == '\0') return 0;
  const auto lead = static_cast<unsigned char>(*text++);
  if (lead < kFirstNonAscii) return lead;
  if (lead >= 0xf8) return kReplacement;

  const int continuations = lead < 0xe0 ? 1 : lead < 0xf0 ? 2 : 3;
  char32_t value = lead & (0x3f >> continuations);
  for (int i = 0; i < continuations; ++i) {
    if (!IsContinuation(*text)) return *text == '\0' ? 0 : kReplacement;
    value = value << 6 | (*text++ & 0x3f);
  }
  // An overlong form could smuggle in a quote or a terminator.
  return value < kSmallestOfLength[continuations] || value > kLastCharacter ? kReplacement : value;
}

char32_t NextOfUtf16(const char16_t*& text) {
  const char32_t unit = *text++;
  if (IsHighSurrogate(unit) && IsLowSurrogate(*text)) {
    return kFirstSupplementary + ((unit - kFirstHighSurrogate) << 10) +
           (*text++ - kFirstLowSurrogate);
  }
  return IsHighSurrogate(unit) || IsLowSurrogate(unit) ? kReplacement : unit;
}

// The two converters only count when `destination` is null.

int Decode(char16_t* destination, const char* source, int n) {
  int length = 0;
  const auto put = [&](char32_t unit) {
    if (destination != nullptr) destination[length] = static_cast<char16_t>(unit);
    ++length;
  };
  while (const char32_t c = source != nullptr ? NextOfUtf8(source) : 0) {
    const bool startsPair = c >= kFirstSupplementary || IsHighSurrogate(c);
    if (length + (startsPair ? 2 : 1) >= n) break;
    if (c < kFirstSupplementary) {
      put(c);
    } else {
      put(kFirstHighSurrogate + ((c - kFirstSupplementary) >> 10));
      put(kFirstLowSurrogate + (c & 0x3ff));
    }
  }
  if (destination != nullptr) destination[length] = 0;
  return length;
}

int Encode(char* destination, const char16_t* source, int n) {
  constexpr unsigned char kLeadBits[] = {0, 0xc0, 0xe0, 0xf0};
  int length = 0;
  while (char32_t c = source != nullptr ? NextOfUtf16(source) : 0) {
    const auto bytes =
        static_cast<int>(std::ranges::upper_bound(kSmallestOfLength, c) - kSmallestOfLength);
    if (length + bytes >= n) break;
    if (destination != nullptr) {
      for (int i = bytes - 1; i > 0; --i, c >>= 6) {
        destination[length + i] = static_cast<char>(0x80 | (c & 0x3f));
      }
      destination[length] = static_cast<char>(kLeadBits[bytes - 1] | c);
    }
    length += bytes;
  }
  if (destination != nullptr) destination[length] = '\0';
  return length;
}

// 0 for a unit that has no 8-bit form.
char Narrow(char16_t unit) {
  struct Folding {
    std::u16string_view units;
    char byte;
  };
  static constexpr Folding kFoldings[] = {
      {u"\u02b9\u2018\u2019\u201b\u2032\u2035", '\''},
      {u"\u02ba\u02bb\u02bc\u02bd\u02dd\u201c\u201d\u201f\u2033\u2036", '"'},
      {u"\u02da", '^'},
      {u"\u2010\u2011\u2013", '_'},
      {u"\u2212", '-'},
  };
  if (unit <= UCHAR_MAX) return static_cast<char>(unit);
  for (const Folding& folding : kFoldings) {
    if (folding.units.find(unit) != std::u16string_view::npos) return folding.byte;
  }
  return '\0';
}

template <typename Char>
bool IsAscii(const Char* text) {
  for (; text != nullptr && *text != 0; ++text) {
    if (static_cast<char32_t>(*text) >= kFirstNonAscii) return false;
  }
  return true;
}

}  // namespace

int kx_wcs_length(const char16_t* text) {
  return text != nullptr ? static_cast<int>(std::char_traits<char16_t>::length(text)) : 0;
}

int kx_wcs_copy(char16_t* destination, const char16_t* source) {
  return kx_wcs_copy_n(destination, source, INT_MAX);
}

int kx_wcs_copy_n(char16_t* destination, const char16_t* source, int n) {
  if (destination == nullptr || n < 1) return 0;
  if (source == nullptr) source = u"";
  int length = 0;
  for (; length < n - 1 && source[length] != 0; ++length) destination[length] = source[length];
  if (length > 0 && IsHighSurrogate(source[length - 1]) && IsLowSurrogate(source[length])) --length;
  destination[length] = 0;
  return length;
}

int kx_str_to_wcs_n(char16_t* destination, const char* source, int n) {
  if (destination == nullptr || n < 1) return 0;
  int length = 0;
  for (; source != nullptr && length < n - 1 && source[length] != '\0'; ++length) {
    destination[length] = static_cast<unsigned char>(source[length]);
  }
  destination[length] = 0;
  return length;
}

int kx_wcs_to_str_n(char* destination, const char16_t* source, int n) {
  if (destination == nullptr || n < 1) return 0;
  int length = 0;
  for (; source != nullptr && length < n - 1 && *source != 0; ++source) {
    if (const char byte = Narrow(*source)) destination[length++] = byte;
  }
  destination[length] = '\0';
  return length;
}

int kx_utf8_to_wcs_n(char16_t* destination, const char* source, int n) {
  return destination != nullptr && n >= 1 ? Decode(destination, source, n) : 0;
}

int kx_wcs_to_utf8_n(char* destination, const char16_t* source, int n) {
  return destination != nullptr && n >= 1 ? Encode(destination, source, n) : 0;
}

int kx_utf8_length(const char* text) { return Decode(nullptr, text, INT_MAX); }

int kx_wcs_utf8_length(const char16_t* text) { return Encode(nullptr, text, INT_MAX); }

int kx_utf8_character_size(const char* text) {
  if (text == nullptr || IsContinuation(*text)) return 0;
  const char* end = text;
  const char32_t c = NextOfUtf8(end);
  const bool malformed = c == 0 || (c == kReplacement && *text != '?');
  if (malformed || IsHighSurrogate(c) || IsLowSurrogate(c) || c == 0xfffe || c == 0xffff) return 0;
  return static_cast<int>(end - text);
}

bool kx_str_is_utf8(const char* text) {
  while (const int size = kx_utf8_character_size(text)) text += size;
  return text == nullptr || *text == '\0';
}

bool kx_str_is_ascii(const char* text) { return IsAscii(text); }

bool kx_wcs_is_ascii(const char16_t* text) { return IsAscii(text); }

}  // namespace tabrinx
