// How the library compares keywords and object names. Null texts count as empty.

#pragma once

#include <cstdint>

#include "coordsys/runtime/text_util.h"

namespace tabrinx {

// Keywords: case does not count and '-' equals '_'. The result orders like strcmp.
int kx_keyword_compare(const char* a, const char* b);
int kx_wcs_keyword_compare(const char16_t* a, const char16_t* b);

// Names compare loosely: case does not count, nor do the characters refused here.
constexpr bool kx_name_is_significant(int c) {
  return c != '_' && c != '-' && c != '(' && c != ')' && c != '/' && !kx_isspace(c);
}

int kx_name_compare(const char* a, const char* b);
// Over at most `n` significant characters.
int kx_name_compare_n(const char* a, const char* b, int n);
// 0 when b begins with a.
int kx_name_compare_len1(const char* a, const char* b);
// 0 when a begins with b.
int kx_name_compare_len2(const char* a, const char* b);

// The same for display names, in which '(', ')' and '/' do count.
int kx_wcs_name_compare(const char16_t* a, const char16_t* b);
int kx_wcs_name_compare_n(const char16_t* a, const char16_t* b, int n);
int kx_wcs_name_compare_len1(const char16_t* a, const char16_t* b);
int kx_wcs_name_compare_len2(const char16_t* a, const char16_t* b);

// The first place in `text` where `name` begins loosely, or null. An empty name gives `text`.
const char* kx_name_find(const char* text, const char* name);

// Modes of kx_display_name_compose.
inline constexpr int KX_COMPOSE_DISPLAY = 0;
inline constexpr int KX_COMPOSE_NAME = 1;
inline constexpr int KX_COMPOSE_DISPLAY_NAME = 2;  // display (name)
inline constexpr int KX_COMPOSE_NAME_DISPLAY = 3;  // name (display)
// Units, with the terminator, of the longest composed name.
inline constexpr int KX_COMPOSED_MAX = 162;

// What a user interface shows for an object. When only one of the two names exists the mode does
// not matter; an unknown mode gives "". Returns `output`.
char16_t* kx_display_name_compose(char16_t* output, const char* name, const char16_t* displayName,
                                  int mode);

uint32_t kx_str_hash(const char* text);

}  // namespace tabrinx
