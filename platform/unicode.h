// Encodings, character classes and the one case mapping of the library. Nothing here depends on
// the host's locale: mapped texts are stored in index files.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <type_traits>

namespace tabrinx {

// The parameter type for engine text: any text converts to it, and a null pointer is the empty
// text. It need not end in a NUL.
struct TextView : std::u16string_view {
  constexpr TextView() : std::u16string_view(u"") {}
  constexpr TextView(const char16_t* text) : std::u16string_view(text != nullptr ? text : u"") {}
  constexpr TextView(std::nullptr_t) : TextView() {}
  constexpr TextView(const char16_t* text, size_t length) : std::u16string_view(text, length) {}
  template <class Text>
  requires std::is_class_v<Text> && std::is_convertible_v<const Text&, std::u16string_view>
  constexpr TextView(const Text& text) : std::u16string_view(text.operator std::u16string_view()) {}
  constexpr TextView(std::u16string_view text) : std::u16string_view(text) {}
  constexpr TextView(const TextView&) = default;
  constexpr TextView& operator=(const TextView&) = default;
};

constexpr bool IsHighSurrogate(char32_t c) { return c >= 0xD800 && c <= 0xDBFF; }
constexpr bool IsLowSurrogate(char32_t c) { return c >= 0xDC00 && c <= 0xDFFF; }

// Conversions to and from UTF-8 never fail: an unpaired surrogate or an invalid byte sequence
// becomes U+FFFD.
std::string ToUtf8(TextView text);
std::u16string FromUtf8(std::string_view text);

// ToUtf8 into the caller's memory, which needs room for 3 * text.size() bytes (or Utf8Length).
// Returns the number of bytes written.
size_t EncodeUtf8(TextView text, char* out);
// FromUtf8 into the caller's memory, which needs room for text.size() characters. Returns the
// number of characters written.
size_t DecodeUtf8(std::string_view text, char16_t* out);
size_t Utf8Length(TextView text);

// To and from the UTF-32 of std::wstring. Lone surrogates pass unchanged both ways.
std::wstring ToWide(TextView text);
void AssignWide(TextView text, std::wstring* out);  // reuses the memory of `out`
std::u16string FromWide(std::wstring_view text);
size_t Utf16Length(std::wstring_view text);
size_t EncodeUtf16(std::wstring_view text, char16_t* out);  // `out` has room for Utf16Length

namespace unicode_internal {
char16_t ToLowerBeyondAscii(char16_t c);
char16_t ToUpperBeyondAscii(char16_t c);
bool IsAlphaBeyondAscii(char16_t c);
}  // namespace unicode_internal

// One code unit to one code unit.
inline char16_t ToLower(char16_t c) {
  if (c >= 0x80) return unicode_internal::ToLowerBeyondAscii(c);
  return c >= u'A' && c <= u'Z' ? c + 32 : c;
}
inline char16_t ToUpper(char16_t c) {
  if (c >= 0x80) return unicode_internal::ToUpperBeyondAscii(c);
  return c >= u'a' && c <= u'z' ? c - 32 : c;
}
std::u16string ToLower(TextView text);
std::u16string ToUpper(TextView text);

// What comparisons without case compare: the lower case, with both Greek sigmas as one.
inline char16_t FoldCase(char16_t c) { return c == u'ς' ? u'σ' : ToLower(c); }

// Negative, 0 or positive, by folded code units.
int CompareNoCase(TextView a, TextView b);
inline bool EqualsNoCase(TextView a, TextView b) {
  return a.size() == b.size() && CompareNoCase(a, b) == 0;
}
inline bool StartsWithNoCase(TextView text, TextView prefix) {
  return EqualsNoCase(text.substr(0, prefix.size()), prefix);
}

constexpr bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }  // ASCII only
inline bool IsAlpha(char16_t c) {                                      // a letter of any script
  if (c >= 0x80) return unicode_internal::IsAlphaBeyondAscii(c);
  return (c | 0x20) >= u'a' && (c | 0x20) <= u'z';
}
inline bool IsAlnum(char16_t c) { return IsDigit(c) || IsAlpha(c); }
constexpr bool IsSpace(char16_t c) {
  if (c < 0x80) return c == u' ' || (c >= u'\t' && c <= u'\r');
  return c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A) || c == 0x2028 ||
         c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

// Without the white space at either end.
TextView TrimSpace(TextView text);

}  // namespace tabrinx
