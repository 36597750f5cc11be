/*
 * Cuts WKT into a flat table of tokens with their depths, and lays finished WKT out over several
 * lines. Tokenizing has a fixed order: find the keyword, copy one object in a normal form into the
 * table's own text, then cut that copy in place. The tokens point into this copy, so they live
 * only as long as the table, and the caller's text stays unchanged. The layout functions share one
 * routine that hands out pieces, either to be written or just to be counted.
 */
#include "coordsys/text/wkt_tokens.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

// The two styles are not matched against each other: '(' may be closed by ']'.
bool IsOpeningBracket(char c) { return c == '[' || c == '('; }
bool IsClosingBracket(char c) { return c == ']' || c == ')'; }

const char* SkipWord(const char* text) {
  while (kx_isalpha(*text) || kx_isspace(*text) || *text == '_' || *text == '-') ++text;
  return text;
}

// Leaves a problem in the table; returns false for the callers to pass on.
bool Report(kx_tokens* table, int severity, int code, const char* message = nullptr) {
  table->severity = severity;
  table->code = code;
  if (message != nullptr) {
    kx_str_copy_n(table->message, message, KX_MESSAGE_MAX);
  } else {
    kx_msg_text(table->message, code);
  }
  return false;
}

// The number is the whole message. The reader relies on this to learn how many brackets are
// missing.
bool ReportNumber(kx_tokens* table, int severity, int code, int number) {
  char text[KX_NUMBER_MAX];
  return Report(table, severity, code, kx_int_to_string(number, text));
}

// Copies the object at `input` into the table: square brackets only, no backslashes, and no white
// space but that inside names.
bool Normalize(kx_tokens* table, const char* input) {
  char* out = table->text;
  // Leaves room for the terminator. One test per pass is enough, because a pass writes at most one
  // character.
  const char* const full = table->text + KX_BUFFER_MAX - 1;
  bool quoted = false;
  int depth = 0;
  while (char c = *input++) {
    if (c == '\\') continue;
    if (out == full) {
      *out = '\0';
      return ReportNumber(table, KX_SEVERITY_ERROR, KX_ERR_WKT_TOO_LONG, KX_BUFFER_MAX - 1);
    }
    if (c == '"') {
      // Spaces next to either quote are dropped, those between words stay: " a  b " becomes "a
      // b". The opening quote stops the backward loop.
      quoted = !quoted;
      while (!quoted && out[-1] == ' ') --out;
      *out++ = c;
      input = kx_str_skip_space(input);
      // A closing quote must be followed directly by a comma or a closing bracket, so the end of
      // the text is an error here too. kx_wkt_next_token() depends on this when it takes the
      // character behind the quote as the delimiter.
      if (!quoted && *input != ',' && !IsClosingBracket(*input)) {
        return Report(table, KX_SEVERITY_ERROR, KX_ERR_WKT_EXPECTING_DELIMITER);
      }
    } else if (quoted) {
      *out++ = kx_isspace(c) ? ' ' : c;
    } else if (IsClosingBracket(c)) {
      // A closing bracket without a partner ends the object, as does the one that brings the depth
      // back to 0. Whatever follows is ignored.
      if (depth == 0) break;
      *out++ = ']';
      if (--depth == 0) break;
    } else if (!kx_isspace(c)) {
      if (out > table->text && out[-1] == ']' && c != ',') {
        return Report(table, KX_SEVERITY_ERROR, KX_ERR_WKT_EXPECTING_DELIMITER);
      }
      if (IsOpeningBracket(c)) {
        c = '[';
        ++depth;
      }
      *out++ = c;
    }
  }
  *out = '\0';
  if (quoted) return Report(table, KX_SEVERITY_ERROR, KX_ERR_WKT_UNBALANCED_QUOTES);
  // Only a warning, so the tokens are still cut. GEOGCS["a",UNIT["d",1 gives the message 2.
  if (depth > 0) ReportNumber(table, KX_SEVERITY_WARNING, KX_ERR_WKT_MISSING_BRACKETS, depth);
  return true;
}

bool CutTokens(kx_tokens* table) {
  int count = 0;
  int depth = 0;
  char previous = '\0';
  char* next = table->text;
  do {
    char* token = next;
    const char delimiter = kx_wkt_next_token(&token, &next);
    // An empty value between two commas keeps its position, but the nothing between ']' and the
    // next delimiter is no token. In A["x",,B[1],2] one empty token is kept, the one before B.
    const bool keepsEmpty = delimiter == '[' || (delimiter == ',' && previous != ']');
    if (*token != '\0' || keepsEmpty) {
      if (count == KX_TOKENS_MAX) {
        return ReportNumber(table, KX_SEVERITY_ERROR, KX_ERR_WKT_TOO_MANY_TOKENS, KX_TOKENS_MAX);
      }
      // Stored before the bracket raises the depth, so a keyword has the depth of its neighbours:
      // UNIT["m",1] gives UNIT at 0, then m and 1 at 1.
      table->tokens[count++] = {token, depth};
    }
    if (delimiter == '[') ++depth;
    if (delimiter == ']') --depth;
    previous = delimiter;
  } while (depth > 0 && *next != '\0');
  // Set only on success; after a failure the count is still the 0 from kx_wkt_tokenize().
  table->count = count;
  return true;
}

bool Tokenize(kx_tokens* table, const char* text, const char* keyword) {
  if (!kx_str_is_empty(keyword)) {
    text = kx_wkt_find_keyword(text, keyword);
    if (!text) return Report(table, KX_SEVERITY_ERROR, KX_ERR_WKT_KEYWORD_NOT_FOUND, keyword);
  }
  text = kx_str_skip_space(text);
  // Although only a warning, this returns false, since there is nothing to cut.
  if (kx_str_is_empty(text)) return Report(table, KX_SEVERITY_WARNING, KX_ERR_WKT_EMPTY_STRING);
  if (!kx_isalpha(*text)) {
    return Report(table, KX_SEVERITY_ERROR, KX_ERR_WKT_MUST_START_WITH_LETTER);
  }
  return Normalize(table, text) && CutTokens(table);
}

// A stretch of text up to and including a comma outside quotes.
struct Segment {
  std::string_view text;
  bool opensClause = false;
  int depthChange = 0;
};

Segment NextSegment(const char* input) {
  Segment segment;
  const char* end = input;
  for (bool quoted = false; *end != '\0';) {
    const char c = *end++;
    if (c == '"') quoted = !quoted;
    if (quoted) continue;
    if (c == ',') break;
    segment.opensClause |= c == '[';
    // In UNIT["m",1]], the first segment is UNIT["m", with a change of 1, and the second is 1]],
    // with a change of -2.
    segment.depthChange += (c == '[') - (c == ']');
  }
  segment.text = {input, end};
  return segment;
}

// Hands the pieces of the layout to `put`, in order.
template <typename Put>
void LayOut(const char* input, const char* prefix, std::string_view indent, Put put) {
  if (prefix == nullptr) prefix = "";
  put(prefix);
  int depth = 0;
  for (const char* rest = input; !kx_str_is_empty(rest);) {
    const Segment segment = NextSegment(rest);
    // Each inner clause starts a line, indented by the depth in front of it, and values follow
    // after a space. GEOGCS["a",UNIT["d",1]] breaks once, before UNIT, and ends in "d", 1]].
    if (segment.opensClause && depth > 0) {
      put("\n");
      put(prefix);
      for (int level = 0; level < depth; ++level) put(indent);
    } else if (!segment.opensClause && rest != input) {
      put(" ");
    }
    put(segment.text);
    depth += segment.depthChange;
    rest += segment.text.size();
  }
}

}  // namespace

const char* kx_wkt_find_keyword(const char* text, const char* keyword) {
  if (text == nullptr || kx_str_is_empty(keyword)) return text;
  const int first = kx_tolower(*keyword);
  // Quotes before the first bracket enclose no name: they belong to whatever surrounds the WKT.
  bool inClause = false;
  bool quoted = false;
  while (*text != '\0') {
    if (!quoted && kx_tolower(*text) == first && kx_name_compare_len2(text, keyword) == 0) {
      const char* end = SkipWord(text);
      if (IsOpeningBracket(*end)) return text;
      // Moves on by at least one character, even where SkipWord() stops at once; otherwise the
      // loop could stand still.
      text = std::max(end, text + 1);
      continue;
    }
    inClause |= IsOpeningBracket(*text);
    if (*text++ == '"' && inClause) quoted = !quoted;
  }
  return nullptr;
}

int kx_wkt_tokenize(kx_tokens* tokens, const char* text, const char* keyword) {
  tokens->count = 0;
  tokens->severity = KX_SEVERITY_NONE;
  tokens->code = KX_ERR_NONE;
  tokens->message[0] = '\0';
  return Tokenize(tokens, text, keyword) ? 0 : -1;
}

bool kx_wkt_is_unclosed(const char* text) {
  int depth = 0;
  for (bool quoted = false; *text != '\0'; ++text) {
    if (*text == '"') quoted = !quoted;
    if (quoted) continue;
    if (IsOpeningBracket(*text)) ++depth;
    // Decided by the first bracket that closes the outermost clause; later text does not matter.
    // A["x",B[1] ends at depth 1 and is unclosed.
    if (IsClosingBracket(*text) && --depth <= 0) return false;
  }
  return depth > 0;
}

const char* kx_wkt_tail(const char* text) {
  // A text without any closing bracket is returned whole, apart from leading white space.
  const char* tail = text + std::strlen(text);
  while (tail > text && !IsClosingBracket(tail[-1])) --tail;
  return kx_str_skip_space(tail);
}

char kx_wkt_next_token(char** position, char** next) {
  char* end = *position;
  if (*end == '"') {
    *position = ++end;
    while (*end != '\0' && *end != '"') ++end;
    if (*end != '\0') *end++ = '\0';
  } else {
    while (*end != '\0' && *end != ',' && *end != '[' && *end != ']') ++end;
  }
  // Must be saved before the terminator overwrites it. From "m",1] the token is m, the result a
  // comma, and `next` points to 1]. At the end of the text `next` stays on the terminator.
  const char delimiter = *end;
  *end = '\0';
  *next = delimiter != '\0' ? end + 1 : end;
  return delimiter;
}

// Leaves the clause open for the caller to continue and close. The buffer needs both lengths plus
// 4 bytes: unit and metre give UNIT["metre" with 12 characters and a terminator.
int kx_wkt_put_keyword(char* buffer, const char* keyword, const char* name) {
  int length = kx_str_toupper(buffer, keyword);
  length += kx_str_copy(buffer + length, "[\"");
  length += kx_str_copy(buffer + length, name);
  return length + kx_str_copy(buffer + length, "\"");
}

char* kx_wkt_pretty_print(const char* input, const char* prefix, uint32_t options, int limit,
                          char* output) {
  if (output == nullptr || limit < 1) return output;
  char* copy = nullptr;
  // The layout adds characters, so writing in place would overwrite input that has not been read
  // yet. No more than limit - 1 characters can reach the output, so a longer input need not be
  // copied in full.
  if (input == output) {
    const int size = static_cast<int>(strnlen(input, limit - 1)) + 1;
    copy = static_cast<char*>(kx_mem_alloc(size));
    if (copy == nullptr) return output;  // still the whole text, only on one line
    kx_str_copy_n(copy, input, size);
    input = copy;
  }
  size_t length = 0;
  LayOut(input, prefix, options & KX_WKT_INDENT_TABS ? "\t" : " ", [&](std::string_view piece) {
    // Copies only what still fits, so `length` stops at limit - 1 and the terminator always has
    // its place.
    length += piece.copy(output + length, limit - 1 - length);
  });
  output[length] = '\0';
  kx_mem_free(copy);
  return output;
}

int kx_wkt_pretty_length(const char* input, const char* prefix) {
  size_t length = 0;
  // A space stands in for either indent, since a tab is one character as well. The terminator is
  // not counted.
  LayOut(input, prefix, " ", [&](std::string_view piece) { length += piece.size(); });
  return static_cast<int>(length);
}

}  // namespace tabrinx
