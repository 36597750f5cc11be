/*
 * Compares, searches, composes and hashes names. Loose comparison folds one character at a time,
 * either to its lower-case value or to a mark that it is ignored, and one template serves both
 * 8-bit and UTF-16 text. The prefix variants first count the significant characters of one text
 * and use that as the limit, which makes the tail of the other irrelevant. Keywords have a
 * stricter fold of their own, in which no character is skipped.
 */
#include "coordsys/runtime/names.h"

#include <array>
#include <climits>
#include <type_traits>

#include "coordsys/runtime/utf_text.h"

namespace tabrinx {
namespace {

// What a character counts as in a loose comparison, or kIgnored.
constexpr int kIgnored = -1;

constexpr auto kFoldedBytes = [] {
  std::array<int16_t, UCHAR_MAX + 1> folded{};
  for (int c = 0; c <= UCHAR_MAX; ++c) {
    folded[c] = static_cast<int16_t>(kx_name_is_significant(c) ? kx_tolower(c) : kIgnored);
  }
  return folded;
}();

// Plain char may be signed, and a byte such as 0xE9 would then index before the table.
int Fold(char c) { return kFoldedBytes[static_cast<unsigned char>(c)]; }

int Fold(char16_t c) { return c == '-' || c == '_' || kx_isspace(c) ? kIgnored : kx_tolower(c); }

template <typename Char>
const Char* OrEmpty(const Char* text) {
  static constexpr Char kEmpty = 0;
  return text != nullptr ? text : &kEmpty;
}

template <typename Char>
int CompareKeywords(const Char* a, const Char* b) {
  // Unsigned values keep characters from 0x80 up above ASCII, as strcmp orders them.
  const auto fold = [](std::make_unsigned_t<Char> c) { return c == '-' ? '_' : kx_toupper(c); };
  for (a = OrEmpty(a), b = OrEmpty(b);; ++a, ++b) {
    const int difference = fold(*a) - fold(*b);
    if (difference != 0 || *a == 0) return difference;
  }
}

// "WGS_84" and "wgs 84" both run through w, g, s, 8, 4 and the terminator, so the result is 0. The
// terminator folds to 0 and not to kIgnored, which stops the skipping loops inside the text. A
// limit of 0 makes any two texts equal.
template <typename Char>
int CompareNames(const Char* a, const Char* b, int limit) {
  for (a = OrEmpty(a), b = OrEmpty(b); limit > 0; --limit) {
    int left, right;
    while ((left = Fold(*a++)) == kIgnored) continue;
    while ((right = Fold(*b++)) == kIgnored) continue;
    if (left != right || left == 0) return left - right;
  }
  return 0;
}

template <typename Char>
int SignificantLength(const Char* text) {
  int length = 0;
  for (text = OrEmpty(text); *text != 0; ++text) length += Fold(*text) != kIgnored;
  return length;
}

void WriteWithRemark(char16_t* output, const char16_t* text, const char16_t* remark) {
  // Each copy reports the units it wrote, so the next piece starts on the terminator of the last.
  output += kx_wcs_copy_n(output, text, KX_NAME_MAX);
  output += kx_wcs_copy(output, u" (");
  output += kx_wcs_copy_n(output, remark, KX_NAME_MAX);
  kx_wcs_copy(output, u")");
}

}  // namespace

int kx_keyword_compare(const char* a, const char* b) { return CompareKeywords(a, b); }

int kx_wcs_keyword_compare(const char16_t* a, const char16_t* b) { return CompareKeywords(a, b); }

int kx_name_compare(const char* a, const char* b) { return CompareNames(a, b, INT_MAX); }

int kx_name_compare_n(const char* a, const char* b, int n) { return CompareNames(a, b, n); }

int kx_name_compare_len1(const char* a, const char* b) {
  // The rest of b is not looked at: "WGS84" against "WGS 84 / UTM" gives 0, and so does an empty
  // a.
  return CompareNames(a, b, SignificantLength(a));
}

int kx_name_compare_len2(const char* a, const char* b) {
  return CompareNames(a, b, SignificantLength(b));
}

int kx_wcs_name_compare(const char16_t* a, const char16_t* b) {
  return CompareNames(a, b, INT_MAX);
}

int kx_wcs_name_compare_n(const char16_t* a, const char16_t* b, int n) {
  return CompareNames(a, b, n);
}

int kx_wcs_name_compare_len1(const char16_t* a, const char16_t* b) {
  return CompareNames(a, b, SignificantLength(a));
}

int kx_wcs_name_compare_len2(const char16_t* a, const char16_t* b) {
  return CompareNames(a, b, SignificantLength(b));
}

const char* kx_name_find(const char* text, const char* name) {
  if (text == nullptr || kx_str_is_empty(name)) return text;
  const int length = SignificantLength(name);
  const int first = kx_tolower(*name);
  for (; *text != '\0'; ++text) {
    // Without the test of the first character the loose comparison would accept a place too early:
    // for "utm" in "a /UTM" the blank before the slash instead of the U.
    if (kx_tolower(*text) == first && CompareNames(text, name, length) == 0) return text;
  }
  return nullptr;
}

char16_t* kx_display_name_compose(char16_t* output, const char* name, const char16_t* displayName,
                                  int mode) {
  if (output == nullptr) return nullptr;
  char16_t wideName[KX_NAME_MAX];
  // Definition texts of older programs hold Latin-1 names.
  const auto widen = kx_str_is_utf8(name) ? kx_utf8_to_wcs_n : kx_str_to_wcs_n;
  widen(wideName, name, KX_NAME_MAX);
  if (kx_wcs_length(displayName) == 0) {
    mode = KX_COMPOSE_NAME;
  } else if (kx_str_is_empty(name)) {
    mode = KX_COMPOSE_DISPLAY;
  }

  switch (mode) {
    case KX_COMPOSE_DISPLAY:
      kx_wcs_copy_n(output, displayName, KX_NAME_MAX);
      break;
    case KX_COMPOSE_NAME:
      kx_wcs_copy(output, wideName);
      break;
    case KX_COMPOSE_DISPLAY_NAME:
      WriteWithRemark(output, displayName, wideName);
      break;
    case KX_COMPOSE_NAME_DISPLAY:
      WriteWithRemark(output, wideName, displayName);
      break;
    default:
      *output = 0;
  }
  return output;
}

// Unlike the loose comparisons it counts case and ignored characters, so names that compare equal
// can hash differently. The sum wraps modulo 2^32; "AB" gives 65 * 65599 + 66 = 4264001.
uint32_t kx_str_hash(const char* text) {
  constexpr uint32_t kMultiplier = 65599;
  uint32_t hash = 0;
  for (text = OrEmpty(text); *text != '\0'; ++text) {
    hash = hash * kMultiplier + static_cast<unsigned char>(*text);
  }
  return hash;
}

}  // namespace tabrinx
