#include "sql/evaluation/match.h"

#include <algorithm>

namespace tabrinx {
namespace {

constexpr size_t kNone = std::u16string_view::npos;

}  // namespace

int SqlCompareText(std::u16string_view a, std::u16string_view b) {
  const int order = WithoutTrailingBlanks(a).compare(WithoutTrailingBlanks(b));
  return (order > 0) - (order < 0);
}

int SqlCompareTextN(std::u16string_view a, std::u16string_view b, size_t count) {
  return SqlCompareText(a.substr(0, count), b.substr(0, count));
}

// Whatever an earlier '%' could absorb, the last one can absorb as well, so a mismatch only ever
// goes back to the last '%'. The work is at most text length times pattern length.
bool SqlLikeMatch(std::u16string_view text, std::u16string_view pattern, char16_t escape) {
  const auto isEscape = [escape](char16_t c) { return escape != 0 && c == escape; };
  const auto isAnyRun = [&](char16_t c) { return c == u'%' && !isEscape(c); };

  size_t t = 0;
  size_t p = 0;
  size_t afterRun = kNone;  // Pattern position behind the last '%'.
  size_t runEnd = 0;        // Text position behind what that '%' has absorbed.
  while (t < text.size()) {
    if (p < pattern.size()) {
      const char16_t wanted = pattern[p];
      if (isAnyRun(wanted)) {
        if (++p == pattern.size()) return true;
        afterRun = p;
        runEnd = t;
        continue;
      }
      const bool escaped = isEscape(wanted);
      if (escaped ? p + 1 < pattern.size() && pattern[p + 1] == text[t]
                  : wanted == text[t] || wanted == u'_') {
        p += escaped ? 2 : 1;
        ++t;
        continue;
      }
    }
    if (afterRun == kNone) return false;
    ++runEnd;
    if (const char16_t first = pattern[afterRun]; first != u'_' && !isEscape(first)) {
      runEnd = text.find(first, runEnd);
      if (runEnd == kNone) return false;
    }
    p = afterRun;
    t = runEnd;
  }
  return std::ranges::all_of(pattern.substr(p), isAnyRun);
}

}  // namespace tabrinx
