#include "coordsys/runtime/text_util.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>

namespace tabrinx {
namespace {

// The length of text[0, length) without a last UTF-8 sequence that is not complete.
int WithoutCutCharacter(const char* text, int length) {
  constexpr int kLongestSequence = 4;
  for (int present = 1; present < kLongestSequence && present <= length; ++present) {
    const auto byte = static_cast<unsigned char>(text[length - present]);
    if (byte < 0x80) break;
    if (byte < 0xc0) continue;
    const int needed = byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4;
    return present < needed ? length - present : length;
  }
  return length;
}

int CopyMapped(char* destination, const char* source, int (*map)(int)) {
  const int length = kx_str_copy(destination, source);
  std::transform(destination, destination + length, destination, map);
  return length;
}

char* SkipSpace(char* text) { return text + (kx_str_skip_space(text) - text); }

// The separator that ends the field (white space when `separator` is 0), or the end of the text.
char* FindFieldEnd(char* field, char separator) {
  bool quoted = false;
  for (; *field != '\0'; ++field) {
    if (*field == '"') {
      quoted = !quoted;
    } else if (!quoted && (separator != '\0' ? *field == separator : kx_isspace(*field))) {
      break;
    }
  }
  return field;
}

char* Unquote(char* field) {
  const size_t length = std::strlen(field);
  if (length < 2 || (*field != '"' && *field != '\'') || field[length - 1] != *field) return field;
  field[length - 1] = '\0';
  return SkipSpace(kx_str_trim_right(field + 1));
}

template <typename Char>
bool MatchWildcard(const Char* name, const char* pattern) {
  if (name == nullptr || *name == 0) return false;
  if (kx_str_is_empty(pattern)) return true;
  const auto fold = [](auto c) {
    return kx_tolower(static_cast<std::make_unsigned_t<decltype(c)>>(c));
  };

  // Only the last '*' ever needs a longer run, which keeps hostile patterns polynomial.
  const char* afterStar = nullptr;
  const Char* runEnd = nullptr;
  while (*name != 0) {
    if (*pattern == '*') {
      afterStar = ++pattern;
      runEnd = name;
    } else if (*pattern == '?' || fold(*pattern) == fold(*name)) {
      ++pattern;
      ++name;
    } else if (afterStar != nullptr) {
      pattern = afterStar;
      name = ++runEnd;
    } else {
      return false;
    }
  }
  return pattern[std::strspn(pattern, "*")] == '\0';
}

}  // namespace

int kx_str_copy(char* destination, const char* source) {
  return kx_str_copy_n(destination, source, INT_MAX);
}

int kx_str_copy_n(char* destination, const char* source, int n) {
  if (destination == nullptr || n < 1) return 0;
  if (source == nullptr) source = "";
  int length = static_cast<int>(strnlen(source, n - 1));
  if (source[length] != '\0') length = WithoutCutCharacter(source, length);
  std::memmove(destination, source, length);
  destination[length] = '\0';
  return length;
}

int kx_str_toupper(char* destination, const char* source) {
  return CopyMapped(destination, source, kx_toupper);
}

int kx_str_tolower(char* destination, const char* source) {
  return CopyMapped(destination, source, kx_tolower);
}

int kx_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments) {
  if (buffer == nullptr || size == 0) return 0;
  int length = std::max(std::vsnprintf(buffer, size, format, arguments), 0);
  if (static_cast<size_t>(length) >= size) {
    length = WithoutCutCharacter(buffer, static_cast<int>(size - 1));
  }
  buffer[length] = '\0';
  return length;
}

int kx_snprintf(char* buffer, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = kx_vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

char* kx_str_trim_right(char* text) {
  if (text == nullptr) return nullptr;
  size_t length = std::strlen(text);
  while (length > 0 && kx_isspace(text[length - 1])) --length;
  text[length] = '\0';
  return text;
}

char* kx_str_trim(char* text) {
  kx_str_copy(text, kx_str_skip_space(kx_str_trim_right(text)));
  return text;
}

const char* kx_str_skip_space(const char* text) {
  while (text != nullptr && kx_isspace(*text)) ++text;
  return text;
}

bool kx_str_is_integer(const char* text, bool allowSpace) {
  for (; !kx_str_is_empty(text); ++text) {
    if (!kx_isdigit(*text) && *text != '-' && *text != '+' && !(allowSpace && kx_isspace(*text))) {
      return false;
    }
  }
  return true;
}

int kx_str_split_list(kx_strlist* list, const char* text, const char* separators, int maxFields) {
  if (list == nullptr) return -1;
  list->count = 0;
  std::ranges::fill(list->field, "");
  if (text != nullptr && strnlen(text, KX_BUFFER_MAX) == KX_BUFFER_MAX) return -1;
  kx_str_copy(list->text, text);
  if (*kx_str_trim(list->text) == '\0') return 0;
  if (maxFields < 1 || maxFields > KX_LIST_FIELDS_MAX) maxFields = KX_LIST_FIELDS_MAX;

  const char separator = separators != nullptr ? *separators : '\0';
  for (char* field = list->text; field != nullptr;) {
    char* next = nullptr;
    char* end = FindFieldEnd(field, separator);
    if (*end != '\0' && list->count + 1 < maxFields) {
      *end = '\0';
      next = SkipSpace(end + 1);
    }
    list->field[list->count++] = Unquote(kx_str_trim_right(field));
    field = next;
  }
  return list->count;
}

const char* kx_list_field(const kx_strlist* list, int index, const char* fallback) {
  return list != nullptr && index >= 0 && index < list->count ? list->field[index] : fallback;
}

bool kx_wildcard_match(const char* name, const char* pattern) {
  return MatchWildcard(name, pattern);
}

bool kx_wcs_wildcard_match(const char16_t* name, const char* pattern) {
  return MatchWildcard(name, pattern);
}

}  // namespace tabrinx
