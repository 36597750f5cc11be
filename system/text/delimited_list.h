#pragma once

#include <cstdint>
#include <vector>

#include "system/text/wide_string.h"

namespace tabrinx {

// The tokens of a text, split at delimiter characters. A value; one thread at a time.
class DelimitedList {
 public:
  // Splits at each of `delimiters`; none, or a null text, gives an empty list. With `trim` each
  // token loses the blanks, tabs and line feeds at its ends, after `skipEmpty` was applied.
  DelimitedList(const char16_t* text, TextView delimiters, bool trim, bool skipEmpty);
  // Skips empty tokens.
  DelimitedList(const String& text, char16_t delimiter, bool trim);

  int32_t GetCount() const { return static_cast<int32_t>(m_tokens.size()); }
  // The list's own text. Null, after a report to the assertion handler, outside the list.
  const char16_t* GetToken(int32_t index) const;
  auto begin() const { return m_tokens.begin(); }
  auto end() const { return m_tokens.end(); }

  // How many tokens `text` has with this list's delimiters, the empty ones included.
  int32_t CountTokens(const char16_t* text) const;
  void Clear() { m_tokens.clear(); }

 private:
  String m_delimiters;
  std::vector<String> m_tokens;
};

}  // namespace tabrinx
