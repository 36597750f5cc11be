// UTF-16 and UTF-8 texts in fixed buffers. A limit `n` counts the terminator, a null source is the
// empty text and a null destination gives 0. Results are the units or bytes written; no function
// cuts a text inside a character.

#pragma once

namespace tabrinx {

// The most bytes of UTF-8 that one UTF-16 unit needs.
inline constexpr int KX_UTF8_PER_UNIT = 3;

int kx_wcs_length(const char16_t* text);
int kx_wcs_copy(char16_t* destination, const char16_t* source);
int kx_wcs_copy_n(char16_t* destination, const char16_t* source, int n);

// Widens each byte to one unit.
int kx_str_to_wcs_n(char16_t* destination, const char* source, int n);
// Keeps units below 256, folds typographic quotes and dashes to ASCII and drops the rest.
int kx_wcs_to_str_n(char* destination, const char16_t* source, int n);

// A malformed sequence becomes '?'. Surrogates encoded one by one, as older texts hold them, are
// accepted.
int kx_utf8_to_wcs_n(char16_t* destination, const char* source, int n);
// Always writes valid UTF-8: half of a surrogate pair becomes '?'.
int kx_wcs_to_utf8_n(char* destination, const char16_t* source, int n);

// What the two conversions above would write without a limit.
int kx_utf8_length(const char* text);
int kx_wcs_utf8_length(const char16_t* text);

// The bytes of the character that the text begins with. 0 at the end, and for what no XML parser
// would take: a malformed sequence, a surrogate, U+FFFE or U+FFFF.
int kx_utf8_character_size(const char* text);
// Whether the text consists of such characters.
bool kx_str_is_utf8(const char* text);

bool kx_str_is_ascii(const char* text);
bool kx_wcs_is_ascii(const char16_t* text);

}  // namespace tabrinx
