// The members of SqlParser that deal with words and names.

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "platform/unicode.h"
#include "sql/parser/parser.h"
#include "sql/parser/tokenizer.h"

namespace tabrinx {
namespace {

// In alphabetical order.
constexpr std::u16string_view kReservedWords[] = {
    u"ADD",    u"ALTER",  u"AND",    u"BETWEEN", u"BY",     u"COLUMN", u"CREATE",
    u"DELETE", u"DROP",   u"EXISTS", u"FOR",     u"FROM",   u"GROUP",  u"IN",
    u"INSERT", u"INTO",   u"IS",     u"LIKE",    u"NOT",    u"NULL",   u"OR",
    u"ORDER",  u"SELECT", u"SET",    u"TABLE",   u"UPDATE", u"VALUES", u"WHERE"};

// Doubles each quote inside the text, so that ab"c becomes "ab""c" with the quote mark as
// delimiter. SqlToken::GetText undoes this.
std::u16string Quote(std::u16string_view text, char16_t quote) {
  std::u16string quoted(1, quote);
  for (const char16_t c : text) quoted.append(c == quote ? 2 : 1, c);
  return quoted += quote;
}

// Collects up to one part per output and stops at the first token that does not continue the name;
// what follows is ignored. The parts are aligned to the right: "a.b" with four outputs gives two
// empty strings, then a and b.
bool SplitName(std::u16string_view name, bool allowsStar,
               std::initializer_list<std::u16string*> outputs) {
  std::vector<std::u16string> parts;
  SqlTokenizer tokenizer(name);
  SqlToken token;
  while (parts.size() < outputs.size() && tokenizer.NextToken(&token) &&
         (token.IsName() || (allowsStar && token.IsOperator(u"*")))) {
    parts.emplace_back(token.spelling);
    if (!tokenizer.NextToken(&token) || !token.IsOperator(u".")) break;
  }
  const bool found = !parts.empty();
  // The loop never reads more parts than there are outputs, so the difference cannot wrap.
  // Afterwards there is exactly one part for each output.
  parts.insert(parts.begin(), outputs.size() - parts.size(), u"");
  auto part = parts.begin();
  // The outputs are written only after the name has been read to the end and its parts copied, so
  // the name may be a view of one of them.
  for (std::u16string* output : outputs) *output = std::move(*part++);
  return found;
}

}  // namespace

bool SqlParser::SplitQualifiedName(std::u16string_view name, std::u16string& database,
                                   std::u16string& owner, std::u16string& table,
                                   std::u16string& column) {
  return SplitName(name, /*allowsStar=*/true, {&database, &owner, &table, &column});
}

bool SqlParser::SplitTableName(std::u16string_view name, std::u16string& database,
                               std::u16string& owner, std::u16string& table) {
  return SplitName(name, /*allowsStar=*/false, {&database, &owner, &table});
}

std::u16string SqlParser::QuoteIdentifier(std::u16string_view name) { return Quote(name, u'"'); }

std::u16string SqlParser::QuoteString(std::u16string_view text) { return Quote(text, u'\''); }

bool SqlParser::IsReservedWord(std::u16string_view word) {
  // An empty word has no first character to look up.
  if (word.empty()) return false;
  const auto initialOf = [](TextView text) { return FoldCase(text.front()); };
  // A binary search on the folded initial narrows the table, then the few words left are compared
  // in full: "insert" is checked against IN, INSERT, INTO and IS. This needs kReservedWords to
  // stay sorted by initial.
  return std::ranges::any_of(
      std::ranges::equal_range(kReservedWords, initialOf(word), {}, initialOf),
      [word](TextView reserved) { return EqualsNoCase(reserved, word); });
}

std::span<const std::u16string_view> SqlParser::GetReservedWords() { return kReservedWords; }

std::u16string_view SqlParser::GetInvalidNameCharacters() {
  return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:; \r\n";
}

// The characters of GetInvalidNameCharacters and the digits, since the tokenizer reads a word that
// begins with a digit as a number. A change to one list belongs in the other too.
std::u16string_view SqlParser::GetInvalidLeadingCharacters() {
  return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:;0123456789 \r\n";
}

bool SqlParser::IsSeparator(char16_t character) {
  // NUL counts as a control character here, and the tokenizer relies on that to end a word at the
  // end of the text.
  const bool isControl = character < 0x20 || (character >= 0x7F && character <= 0x9F);
  return isControl || IsSpace(character);
}

std::u16string_view SqlParser::GetSpecialCharacter(SpecialCharacter which) {
  switch (which) {
    case SpecialCharacter::kAnyRun:
      return u"%";
    case SpecialCharacter::kAnyCharacter:
      return u"_";
    case SpecialCharacter::kNamePrefix:
    // One mark both opens and closes a delimited name, the same that QuoteIdentifier writes.
    case SpecialCharacter::kNameSuffix:
      return u"\"";
  }
  return {};
}

}  // namespace tabrinx
