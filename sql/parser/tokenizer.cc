/*
 * Cuts SQL text into tokens, one per call of NextToken. It skips separators, picks the kind of
 * token from the first character or two, and lets a Measure function find the length; a length of
 * 0 means malformed input and makes the call fail. Tokens are views of the text, which has to
 * outlive them, and only GetText makes a copy, without quotes. The text still to be read is the
 * only state and moves on only after success.
 */
#include "sql/parser/tokenizer.h"

#include <cstdint>

#include "platform/unicode.h"
#include "sql/parser/parser.h"

namespace tabrinx {
namespace {

// Some ASCII characters.
class CharacterSet {
 public:
  // One bit per character in two words: "+" (43) is bit 43 of the first, "E" (69) is bit 5 of the
  // second. Members must be below 128, or the index leaves the array.
  constexpr explicit CharacterSet(std::u16string_view members) {
    for (const char16_t c : members) m_bits[c / 64] |= uint64_t{1} << c % 64;
  }
  constexpr bool Has(char16_t c) const { return c < 128 && (m_bits[c / 64] >> c % 64 & 1) != 0; }

 private:
  uint64_t m_bits[2] = {};
};

constexpr CharacterSet kOperatorStarts(u"()*+,-./=?<>|");
constexpr CharacterSet kQuotesAndEnd(u"\"';");
// These cannot begin a word but may stand inside one: a#b is a single word, #a is malformed.
constexpr CharacterSet kNeverFirst(u"!#%&[]^{}~@`");
constexpr CharacterSet kExponentMarkers(u"EeDd");
constexpr CharacterSet kSigns(u"+-");
constexpr CharacterSet kNationalMarkers(u"Nn");

// Past the end it gives NUL, which is no digit, sign or quote and does end a word, so the scans
// below need no bounds checks.
char16_t At(std::u16string_view text, size_t position) {
  return position < text.size() ? text[position] : u'\0';
}

size_t SkipDigits(std::u16string_view text, size_t position) {
  while (IsDigit(At(text, position))) ++position;
  return position;
}

// Each Measure function returns the length of the token at the start of `text`, or 0 when it is
// malformed.

size_t MeasureNumber(std::u16string_view text) {
  size_t end = SkipDigits(text, 0);
  if (At(text, end) == u'.') end = SkipDigits(text, end + 1);
  // A second point makes the number malformed, as in 1.2.3.
  if (At(text, end) == u'.') return 0;
  if (!kExponentMarkers.Has(At(text, end))) return end;
  // The exponent counts only if a digit follows the marker and its optional sign. 1e+5 has length
  // 4, but in 1ex the number is just 1 and ex becomes the next token.
  const size_t digits = end + (kSigns.Has(At(text, end + 1)) ? 2 : 1);
  return IsDigit(At(text, digits)) ? SkipDigits(text, digits) : end;
}

size_t MeasureQuoted(std::u16string_view text) {
  const char16_t quote = text.front();
  // A doubled quote is part of the text, so the search resumes behind the pair. In 'it''s' the
  // marks at 3 and 4 are skipped, and the one at 6 gives length 7. Without a closing mark the loop
  // runs out.
  for (size_t end = text.find(quote, 1); end != text.npos; end = text.find(quote, end + 2)) {
    if (At(text, end + 1) != quote) return end + 1;
  }
  return 0;
}

size_t MeasureOperator(std::u16string_view text) {
  // Pairs go first, or <= would be read as < and =. A single | is no operator.
  for (std::u16string_view pair : {u"<=", u"<>", u">=", u"||"}) {
    if (text.starts_with(pair)) return pair.size();
  }
  return text.front() == u'|' ? 0 : 1;
}

size_t MeasureWord(std::u16string_view text) {
  if (kNeverFirst.Has(text.front())) return 0;
  const auto endsWord = [](char16_t c) {
    return !IsAlnum(c) &&
           (SqlParser::IsSeparator(c) || kOperatorStarts.Has(c) || kQuotesAndEnd.Has(c));
  };
  size_t end = 1;
  while (!endsWord(At(text, end))) ++end;
  return end;
}

}  // namespace

bool SqlToken::IsWord(std::u16string_view word) const {
  return IsWord() && EqualsNoCase(spelling, word);
}

std::u16string SqlToken::GetText() const {
  if (!IsString() && type != tokenDelimitedIdentifier) return std::u16string(spelling);
  std::u16string text;
  // A quoted spelling has at least its two delimiters, so this cannot wrap.
  text.reserve(spelling.size() - 2);
  for (size_t i = 1; i + 1 < spelling.size(); ++i) {
    text += spelling[i];
    // MeasureQuoted lets a quote inside the token pass only when doubled, so the second of each
    // pair can be skipped.
    if (spelling[i] == spelling.front()) ++i;
  }
  return text;
}

bool SqlTokenizer::NextToken(SqlToken* token) {
  while (!m_rest.empty() && SqlParser::IsSeparator(m_rest.front())) m_rest.remove_prefix(1);
  // Nothing is consumed at the end or at a semicolon, so further calls give the end token again.
  if (m_rest.empty() || m_rest.front() == u';') {
    *token = {};
    return true;
  }

  const bool isNational = kNationalMarkers.Has(m_rest.front()) && At(m_rest, 1) == u'\'';
  // The N of N'x' is left out of the spelling, so both kinds of string begin with their quote.
  const std::u16string_view text = m_rest.substr(isNational ? 1 : 0);
  const char16_t first = text.front();
  if (first == u'\'') {
    *token = {isNational ? tokenNationalString : tokenString, text.substr(0, MeasureQuoted(text))};
  } else if (first == u'"') {
    *token = {tokenDelimitedIdentifier, text.substr(0, MeasureQuoted(text))};
  } else if (IsDigit(first) || (first == u'.' && IsDigit(At(text, 1)))) {
    *token = {tokenNumber, text.substr(0, MeasureNumber(text))};
  } else if (kOperatorStarts.Has(first)) {
    *token = {tokenOperator, text.substr(0, MeasureOperator(text))};
  } else {
    const std::u16string_view word = text.substr(0, MeasureWord(text));
    *token = {SqlParser::IsReservedWord(word) ? tokenKeyword : tokenIdentifier, word};
  }

  const size_t length = token->spelling.size();
  // An empty delimited name is refused, while the empty string '' is a valid token.
  if (length == 0 || token->spelling == u"\"\"") return false;
  // The limit applies to the text without delimiters and doubled quotes. That text is never longer
  // than the spelling, so the copy is made only when the spelling is over the limit.
  if (length > kMaxSqlTokenLength && token->GetText().size() > kMaxSqlTokenLength) return false;
  m_rest = text.substr(length);
  return true;
}

}  // namespace tabrinx
