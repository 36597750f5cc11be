// Reading tokens, and the limits on a text.

#include "sql/parser/grammar.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/number_text.h"

namespace tabrinx {

// Reads the whole text up front. m_tokens does not change afterwards, so the references that Peek
// and Take hand out stay valid as long as the grammar lives. Even an empty text yields one token,
// the end token.
SqlGrammar::SqlGrammar(std::u16string_view sql) {
  constexpr size_t kUsualTokenCount = 32;
  m_tokens.reserve(kUsualTokenCount);
  SqlTokenizer tokenizer(sql);
  do {
    if (!tokenizer.NextToken(&m_tokens.emplace_back())) throw Error();
  } while (m_tokens.back().type != tokenEnd);

  // Pairs the parentheses with a stack: in "((a))" tokens 0 and 1 get the closers 4 and 3. A ")"
  // without a partner is passed over here and stays for the parse to meet; an unclosed "(" throws
  // at once.
  m_closers.resize(m_tokens.size());
  std::vector<size_t> open;
  for (size_t i = 0; i < m_tokens.size(); ++i) {
    if (m_tokens[i].IsOperator(u"(")) open.push_back(i);
    if (!m_tokens[i].IsOperator(u")") || open.empty()) continue;
    m_closers[open.back()] = i;
    open.pop_back();
  }
  if (!open.empty()) throw Error();
  m_rewindBudget = m_tokens.size() + kMaxSqlHeight;
}

SqlGrammar::Nesting::Nesting(SqlGrammar& grammar) : m_grammar(grammar) {
  // The test comes before the count is raised, because the destructor does not run when a
  // constructor throws and m_depth would stay too high.
  if (grammar.m_depth == kMaxSqlNesting) throw Error{.isOverLimit = true};
  grammar.m_height = std::max(grammar.m_height, ++grammar.m_depth);
}

const SqlToken& SqlGrammar::Peek(size_t ahead) const {
  // Looking past the last token gives the end token, so callers need no bounds check.
  return m_tokens[std::min(m_position + ahead, m_tokens.size() - 1)];
}

const SqlToken& SqlGrammar::Take() {
  const SqlToken& token = Peek();
  if (token.type != tokenEnd) ++m_position;
  return token;
}

const SqlToken& SqlGrammar::PeekBehindParentheses() const {
  // To be called only while the current token is "(". The constructor has found its closer, and at
  // least the end token stands behind that, so the index is in range.
  return m_tokens[m_closers[m_position] + 1];
}

// Rewinds within rewinds could take exponential time; the budget keeps the whole parse linear.
void SqlGrammar::Rewind(size_t position) {
  // The position must not lie ahead of m_position, since the distance is unsigned. Testing before
  // subtracting keeps the budget from wrapping around.
  if (m_position - position > m_rewindBudget) throw Error{.isOverLimit = true};
  m_rewindBudget -= m_position - position;
  m_position = position;
}

bool SqlGrammar::AcceptKeyword(std::u16string_view word) {
  if (!Peek().IsWord(word)) return false;
  Take();
  return true;
}

bool SqlGrammar::AcceptOperator(std::u16string_view symbol) {
  if (!Peek().IsOperator(symbol)) return false;
  Take();
  return true;
}

std::optional<SqlOperator> SqlGrammar::AcceptOneOf(std::span<const OperatorSymbol> operators) {
  if (Peek().type != tokenOperator) return std::nullopt;
  for (const auto& [symbol, opCode] : operators) {
    if (AcceptOperator(symbol)) return opCode;
  }
  return std::nullopt;
}

void SqlGrammar::ExpectEnd() const {
  if (Peek().type != tokenEnd) throw Error();
}

void SqlGrammar::ExpectKeyword(std::u16string_view word) {
  if (!AcceptKeyword(word)) throw Error();
}

void SqlGrammar::ExpectOperator(std::u16string_view symbol) {
  if (!AcceptOperator(symbol)) throw Error();
}

std::u16string SqlGrammar::ExpectIdentifier() {
  if (!Peek().IsName()) throw Error();
  return Take().GetText();
}

std::unique_ptr<SqlNodeString> SqlGrammar::ExpectString() {
  const SqlToken& token = Take();
  if (!token.IsString()) throw Error();
  return std::make_unique<SqlNodeString>(token.GetText(), token.type == tokenNationalString);
}

int32_t SqlGrammar::ExpectUnsignedInteger() {
  // Rules out a sign, a point and an exponent. The end token passes with its empty spelling, but
  // ExpectNumber then throws because of its type.
  if (!std::ranges::all_of(Peek().spelling, IsDigit)) throw Error();
  const double number = ExpectNumber();
  // A double holds every int32_t exactly, so 2147483647 passes and 2147483648 throws before a cast
  // that would be undefined.
  if (number > std::numeric_limits<int32_t>::max()) throw Error();
  return static_cast<int32_t>(number);
}

double SqlGrammar::ExpectNumber() {
  const bool isNegative = AcceptOperator(u"-");
  if (!isNegative) AcceptOperator(u"+");
  const SqlToken& token = Take();
  if (token.type != tokenNumber) throw Error();

  const size_t marker = token.spelling.find_first_of(u"EeDd");
  double number;
  if (marker == std::u16string_view::npos) {
    number = ParseDoublePrefix(token.spelling);
  } else {
    std::u16string spelling(token.spelling);
    // 1D5 is read as 1e5. The change needs a copy, as the spelling is only a view.
    spelling[marker] = u'e';
    number = ParseDoublePrefix(spelling);
  }
  // A zero is an underflow only if a nonzero digit stands before the marker: 1e-400 throws, while
  // 0e5 is a plain zero. Without a marker the whole spelling is searched.
  const bool isUnderflow = number == 0 && token.spelling.find_first_of(u"123456789") < marker;
  if (isUnderflow || std::isinf(number)) throw Error();
  return isNegative ? -number : number;
}

SqlGrammar::DottedName SqlGrammar::ParseDottedName(int maxParts, bool allowsStar) {
  DottedName name;
  for (int part = 0; part < maxParts; ++part) {
    const SqlToken& token = Take();
    if (!token.IsName() && !(allowsStar && part > 0 && token.IsOperator(u"*"))) throw Error();
    // For a.b.c the qualifier grows from empty to "a" to "a.b" while last moves on to "c". The
    // second part adds no dot, because the qualifier is still empty then.
    if (part > 1) name.qualifier += u'.';
    if (part > 0) name.asWritten += u'.';
    name.qualifier += name.last;
    name.last = token.GetText();
    name.asWritten += token.spelling;
    if (!AcceptOperator(u".")) break;
  }
  return name;
}

}  // namespace tabrinx
