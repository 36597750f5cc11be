/*
 * Cuts a text into owned tokens in one pass, as many as CountTokens finds.
 */
#include "system/text/delimited_list.h"

#include <algorithm>

#include "system/assertion.h"

namespace tabrinx {

DelimitedList::DelimitedList(const char16_t* text, TextView delimiters, bool trim, bool skipEmpty)
    : m_delimiters(delimiters) {
  const TextView whole(text);
  size_t start = 0;
  for (int32_t left = CountTokens(text); left > 0; --left) {
    // The last token has no delimiter after it, so npos is cut to the text's length. "a,,b" gives
    // the ranges 0-1, 2-2 and 3-4.
    const size_t end = std::min(whole.find_first_of(delimiters, start), whole.size());
    String token = whole.substr(start, end - start);
    start = end + 1;
    // Tested before trimming, so a token of blanks alone stays in the list as an empty one.
    if (skipEmpty && token.IsEmpty()) continue;
    if (trim) {
      token.TrimLeft();
      token.TrimRight();
    }
    m_tokens.push_back(std::move(token));
  }
}

DelimitedList::DelimitedList(const String& text, char16_t delimiter, bool trim)
    : DelimitedList(text.c_str(), TextView(&delimiter, 1), trim, true) {}

const char16_t* DelimitedList::GetToken(int32_t index) const {
  const bool inList = index >= 0 && index < GetCount();
  TABRINX_ASSERT(inList);
  return inList ? m_tokens[index].c_str() : nullptr;
}

int32_t DelimitedList::CountTokens(const char16_t* text) const {
  if (text == nullptr || m_delimiters.IsEmpty()) return 0;
  // One more than the delimiters: "a,,b" has 3 tokens.
  int32_t count = 1;
  for (const char16_t c : TextView(text)) count += m_delimiters.Find(c) >= 0;
  return count;
}

}  // namespace tabrinx
