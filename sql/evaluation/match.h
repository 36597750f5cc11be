// How SQL compares and matches texts. The row filter and the indexes both use these functions, so
// that a query answers alike with an index and without one.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string_view>

namespace tabrinx {

// The part of a text that counts in comparisons.
inline std::u16string_view WithoutTrailingBlanks(std::u16string_view text) {
  while (!text.empty() && text.back() == u' ') text.remove_suffix(1);
  return text;
}

// -1, 0 or 1. Trailing blanks are cut from both texts; the rest is compared code unit by code
// unit, case-sensitively. This is a strict weak order.
int SqlCompareText(std::u16string_view a, std::u16string_view b);

// SqlCompareText for the first `count` code units of each text.
int SqlCompareTextN(std::u16string_view a, std::u16string_view b, size_t count);

// True when the whole text matches: '%' stands for any run of code units, '_' for one, and
// `escape` (0: none) makes the next pattern character literal. Case and trailing blanks count.
bool SqlLikeMatch(std::u16string_view text, std::u16string_view pattern, char16_t escape = 0);

// A compiled SIMILAR TO pattern: a POSIX extended regular expression over code points that must
// match the whole text. For one thread at a time.
class SqlSimilarToPattern {
 public:
  // Null when the pattern is invalid, or has so many anchors that compiling it would overflow the
  // stack.
  static std::unique_ptr<SqlSimilarToPattern> Compile(std::u16string_view pattern);

  virtual ~SqlSimilarToPattern() = default;

  // No answer when the match is too complex to finish within a fixed number of steps.
  virtual std::optional<bool> Match(std::u16string_view text) = 0;
};

// Compiles and matches in one go; false for an invalid pattern or a match that is too complex.
bool SqlSimilarToMatch(std::u16string_view text, std::u16string_view pattern);

}  // namespace tabrinx
