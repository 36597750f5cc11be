// The first stage of reading WKT, and the last stage of writing it.

#pragma once

#include <cstdint>

#include "coordsys/runtime/kinds.h"

namespace tabrinx {

inline constexpr int KX_TOKENS_MAX = 256;

struct kx_token {
  const char* text;  // without its quotes
  int depth;         // a keyword has the depth of the level it stands in, its values one more
};

// The tokens of one object. They point into `text`, so the table cannot be copied. It needs no
// initialisation.
struct kx_tokens {
  char text[KX_BUFFER_MAX];
  kx_token tokens[KX_TOKENS_MAX];
  int count;
  // The problem found, for the caller to report under its own name.
  int severity;
  int code;
  char message[KX_MESSAGE_MAX];
};

// The first place outside quotes where `keyword` stands (loosely, and perhaps as the start of a
// longer word) before an opening bracket; null when there is none.
const char* kx_wkt_find_keyword(const char* text, const char* keyword);

// Cuts the first object that begins with `keyword` (when empty: the one at the start of the text)
// into tokens. Returns 0, or -1 with the problem in the table. Missing closing brackets are only
// a warning, whose message is their number.
int kx_wkt_tokenize(kx_tokens* tokens, const char* text, const char* keyword);

// Whether the text ends before the first bracket in it is closed.
bool kx_wkt_is_unclosed(const char* text);

// What follows the last closing bracket, from its first character that is not white space.
const char* kx_wkt_tail(const char* text);

// Terminates the token at `*position` and returns its delimiter: '[', ']', ',' or 0 at the end.
char kx_wkt_next_token(char** position, char** next);

// Writes KEYWORD["name" and returns its length.
int kx_wkt_put_keyword(char* buffer, const char* keyword, const char* name);

// The writer options that ask for a text on several lines.
inline constexpr uint32_t KX_WKT_INDENT_SPACES = 0x100;
inline constexpr uint32_t KX_WKT_INDENT_TABS = 0x200;

// Lays a finished text out with one clause a line, cut to `limit` - 1 characters. `input` and
// `output` may be the same buffer. Returns `output`.
char* kx_wkt_pretty_print(const char* input, const char* prefix, uint32_t options, int limit,
                          char* output);
// The length of that layout when nothing is cut.
int kx_wkt_pretty_length(const char* input, const char* prefix);

}  // namespace tabrinx
