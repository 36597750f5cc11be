// Helpers for the zero-terminated 8-bit texts and fixed buffers of the coordinate-system library.
// A limit `n` always counts the terminator, and a null source is the empty text.

#pragma once

#include <cstdarg>
#include <cstddef>

#include "coordsys/runtime/kinds.h"

namespace tabrinx {

// ASCII only: the order of every sorted table depends on these, so the host's locale must not.
constexpr bool kx_isdigit(int c) { return c >= '0' && c <= '9'; }
constexpr bool kx_islower(int c) { return c >= 'a' && c <= 'z'; }
constexpr bool kx_isupper(int c) { return c >= 'A' && c <= 'Z'; }
constexpr bool kx_isalpha(int c) { return kx_islower(c) || kx_isupper(c); }
constexpr bool kx_isalnum(int c) { return kx_isalpha(c) || kx_isdigit(c); }
constexpr bool kx_isspace(int c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr int kx_tolower(int c) { return kx_isupper(c) ? c + ('a' - 'A') : c; }
constexpr int kx_toupper(int c) { return kx_islower(c) ? c - ('a' - 'A') : c; }
constexpr bool kx_isxdigit(int c) {
  return kx_isdigit(c) || (kx_tolower(c) >= 'a' && kx_tolower(c) <= 'f');
}

constexpr bool kx_str_is_empty(const char* text) { return text == nullptr || *text == '\0'; }

// The copies return the length written. kx_str_copy_n never cuts inside a UTF-8 character.
int kx_str_copy(char* destination, const char* source);
int kx_str_copy_n(char* destination, const char* source, int n);
int kx_str_toupper(char* destination, const char* source);
int kx_str_tolower(char* destination, const char* source);

// printf into a bounded buffer; returns the number of characters written.
int kx_snprintf(char* buffer, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
int kx_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);

// These two work in place and return `text`.
char* kx_str_trim_right(char* text);
char* kx_str_trim(char* text);
// The first character that is not white space; null for null. The text is not changed.
const char* kx_str_skip_space(const char* text);

// True when the text holds nothing but digits and signs (and white space, if allowed).
bool kx_str_is_integer(const char* text, bool allowSpace);

inline constexpr int KX_LIST_FIELDS_MAX = 256;

// A text split into fields. The fields point into `text`, so the record cannot be copied.
struct kx_strlist {
  char text[KX_BUFFER_MAX];
  const char* field[KX_LIST_FIELDS_MAX];
  int count;
};

// Splits at the first character of `separators` (at white space when there is none), but not
// inside double quotes. Fields are trimmed and lose one pair of enclosing quotes; the last of
// `maxFields` (below 1: no limit but the record's) keeps the rest. Returns the number of fields,
// or -1 when the text does not fit.
int kx_str_split_list(kx_strlist* list, const char* text, const char* separators, int maxFields);
const char* kx_list_field(const kx_strlist* list, int index, const char* fallback);

// '?' is any character and '*' any run; case does not count. An empty name never matches, an
// empty pattern always.
bool kx_wildcard_match(const char* name, const char* pattern);
bool kx_wcs_wildcard_match(const char16_t* name, const char* pattern);

}  // namespace tabrinx
