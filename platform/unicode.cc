#include "platform/unicode.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <type_traits>

#include "platform/unicode_tables.h"

namespace tabrinx {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

// The code point at `*index`, which moves past it. A lone surrogate comes back as it is.
char32_t NextCodePoint(TextView text, size_t* index) {
  const char32_t c = text[(*index)++];
  if (!IsHighSurrogate(c) || *index == text.size() || !IsLowSurrogate(text[*index])) return c;
  return 0x10000 + ((c - 0xD800) << 10) + (text[(*index)++] - 0xDC00);
}

char16_t* PutCodePoint(char32_t c, char16_t* out) {
  if (c > 0x10FFFF) c = kReplacement;
  if (c >= 0x10000) {
    *out++ = static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
    c = 0xDC00 + (c & 0x3FF);
  }
  *out++ = static_cast<char16_t>(c);
  return out;
}

int Utf8Bytes(char32_t c) { return c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4; }

// Reads the sequence that starts with a byte above 0x7F. Of a broken one it takes only the bytes
// that could have belonged to it, so that the next character survives.
char32_t NextUtf8Sequence(std::string_view text, size_t* index) {
  const uint8_t lead = text[(*index)++];
  if (lead < 0xC2 || lead > 0xF4) return kReplacement;
  const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  // The second byte's range excludes overlong forms, surrogates and codes above U+10FFFF.
  uint8_t low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  char32_t c = lead & (0x3F >> following);
  for (int i = 0; i < following; ++i, low = 0x80, high = 0xBF) {
    const uint8_t byte = *index < text.size() ? text[*index] : 0;
    if (byte < low || byte > high) return kReplacement;
    c = c << 6 | (byte & 0x3F);
    ++*index;
  }
  return c;
}

// Most texts are long runs of characters that are the same number in every encoding: those below
// `kLimit`. Blocks of a fixed length let the compiler take each in a few instructions.
constexpr size_t kBlockLength = 16;
constexpr uint32_t kAsciiLimit = 0x80;
// A power of two below the surrogates.
constexpr uint32_t kOneUnitLimit = 0x8000;

template <uint32_t kLimit, class Char>
bool IsPlainBlock(const Char* block) {
  std::make_unsigned_t<Char> bits = 0;
  for (size_t i = 0; i < kBlockLength; ++i) bits |= block[i];
  return bits < kLimit;
}

template <class From, class To>
void CopyBlock(const From* __restrict block, To* __restrict out) {
  for (size_t i = 0; i < kBlockLength; ++i) out[i] = static_cast<To>(block[i]);
}

// Walks `text`. Each plain block goes to `takeBlock`. Elsewhere `takeOne` is called with the index
// of a character, and moves it past that.
template <uint32_t kLimit, class Char>
void WalkInBlocks(std::basic_string_view<Char> text, auto takeBlock, auto takeOne) {
  for (size_t i = 0; i < text.size();) {
    if (text.size() - i >= kBlockLength && IsPlainBlock<kLimit>(text.data() + i)) {
      takeBlock(text.data() + i);
      i += kBlockLength;
      continue;
    }
    for (const size_t end = std::min(i + kBlockLength, text.size()); i < end;) takeOne(&i);
  }
}

// The same into `out`, which `putOne` is given too and returns moved on. Returns the end.
template <uint32_t kLimit, class From, class To>
To* ConvertInBlocks(std::basic_string_view<From> text, To* out, auto putOne) {
  const auto copy = [&](const From* block) {
    CopyBlock(block, out);
    out += kBlockLength;
  };
  WalkInBlocks<kLimit>(text, copy, [&](size_t* index) { out = putOne(index, out); });
  return out;
}

char* PutUtf8Sequence(char32_t c, char* out) {
  if (IsHighSurrogate(c) || IsLowSurrogate(c)) c = kReplacement;
  const int following = Utf8Bytes(c) - 1;
  *out++ = static_cast<char>(0xFF80 >> following | c >> 6 * following);
  for (int shift = 6 * (following - 1); shift >= 0; shift -= 6) {
    *out++ = static_cast<char>(0x80 | (c >> shift & 0x3F));
  }
  return out;
}

template <class Run>
const Run* FindRun(std::span<const Run> runs, char16_t c) {
  const auto run = std::ranges::lower_bound(runs, c, {}, &Run::last);
  return run != runs.end() && run->first <= c ? &*run : nullptr;
}

char16_t MapCase(std::span<const unicode_internal::CaseRun> runs, char16_t c) {
  const auto* run = FindRun(runs, c);
  return run != nullptr && (c - run->first) % run->step == 0 ? c + run->shift : c;
}

}  // namespace

size_t EncodeUtf8(TextView text, char* out) {
  const auto putOne = [text](size_t* index, char* next) {
    if (text[*index] >= kAsciiLimit) return PutUtf8Sequence(NextCodePoint(text, index), next);
    *next = static_cast<char>(text[(*index)++]);
    return next + 1;
  };
  return ConvertInBlocks<kAsciiLimit>(text, out, putOne) - out;
}

size_t DecodeUtf8(std::string_view text, char16_t* out) {
  const auto putOne = [text](size_t* index, char16_t* next) {
    if (static_cast<uint8_t>(text[*index]) >= kAsciiLimit) {
      return PutCodePoint(NextUtf8Sequence(text, index), next);
    }
    *next = text[(*index)++];
    return next + 1;
  };
  return ConvertInBlocks<kAsciiLimit>(text, out, putOne) - out;
}

size_t Utf8Length(TextView text) {
  size_t length = 0;
  WalkInBlocks<kAsciiLimit>(
      text, [&](const char16_t*) { length += kBlockLength; },
      [&](size_t* index) { length += Utf8Bytes(NextCodePoint(text, index)); });
  return length;
}

std::string ToUtf8(TextView text) {
  std::string result(Utf8Length(text), '\0');
  EncodeUtf8(text, result.data());
  return result;
}

std::u16string FromUtf8(std::string_view text) {
  std::u16string result(text.size(), u'\0');
  result.resize(DecodeUtf8(text, result.data()));
  return result;
}

void AssignWide(TextView text, std::wstring* out) {
  out->resize(text.size());
  const auto putOne = [text](size_t* index, wchar_t* next) {
    *next = static_cast<wchar_t>(NextCodePoint(text, index));
    return next + 1;
  };
  out->resize(ConvertInBlocks<kOneUnitLimit>(text, out->data(), putOne) - out->data());
}

std::wstring ToWide(TextView text) {
  std::wstring result;
  AssignWide(text, &result);
  return result;
}

size_t Utf16Length(std::wstring_view text) {
  size_t length = text.size();
  const auto countOne = [&](size_t* index) {
    const wchar_t c = text[(*index)++];
    length += c >= 0x10000 && c <= 0x10FFFF;
  };
  WalkInBlocks<kOneUnitLimit>(
      text, [](const wchar_t*) {}, countOne);
  return length;
}

size_t EncodeUtf16(std::wstring_view text, char16_t* out) {
  const auto putOne = [text](size_t* index, char16_t* next) {
    return PutCodePoint(static_cast<char32_t>(text[(*index)++]), next);
  };
  return ConvertInBlocks<kOneUnitLimit>(text, out, putOne) - out;
}

std::u16string FromWide(std::wstring_view text) {
  std::u16string result(Utf16Length(text), u'\0');
  EncodeUtf16(text, result.data());
  return result;
}

namespace unicode_internal {

char16_t ToLowerBeyondAscii(char16_t c) { return MapCase(kToLower, c); }
char16_t ToUpperBeyondAscii(char16_t c) { return MapCase(kToUpper, c == u'ς' ? u'σ' : c); }
bool IsAlphaBeyondAscii(char16_t c) { return FindRun<LetterRun>(kLetters, c) != nullptr; }

}  // namespace unicode_internal

std::u16string ToLower(TextView text) {
  std::u16string result(text);
  for (char16_t& c : result) c = ToLower(c);
  return result;
}

std::u16string ToUpper(TextView text) {
  std::u16string result(text);
  for (char16_t& c : result) c = ToUpper(c);
  return result;
}

int CompareNoCase(TextView a, TextView b) {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    if (a[i] == b[i]) continue;
    if (const int difference = FoldCase(a[i]) - FoldCase(b[i]); difference != 0) return difference;
  }
  return (a.size() > common) - (b.size() > common);
}

TextView TrimSpace(TextView text) {
  while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
  return text;
}

}  // namespace tabrinx
