// Conditions and values, loosest binding first:
//
//   condition  = term { OR term }
//   term       = [NOT] test { AND [NOT] test }
//   test       = "(" condition ")" | EXISTS subquery | column IS [NOT] NULL
//              | value comparison value
//              | value [NOT] ( LIKE value [ESCAPE string] | SIMILAR TO string
//                            | IN ( subquery | "(" values ")" ) | BETWEEN value AND value )
//   value      = product { ( "+" | "-" | "||" ) product }
//   product    = [sign] primary { ( "*" | "/" ) [sign] primary }
//   primary    = literal | NULL | "?" | "(" value ")" | subquery | call | case | column

#include <algorithm>
#include <utility>

#include "platform/ole_date.h"
#include "sql/parser/grammar.h"

namespace tabrinx {
namespace {

constexpr int kMaxColumnNameParts = 4;

// Whether the token can follow a value but never a condition.
bool ContinuesPredicate(const SqlToken& token) {
  // A closing parenthesis or a comma can end a whole condition, so neither proves that a value
  // came before it. Other operators, such as ">" or "+", need a value on their left.
  if (token.type == tokenOperator) return !token.IsOperator(u")") && !token.IsOperator(u",");
  // AND, OR and THEN are left out because they can follow a complete condition.
  for (std::u16string_view word : {u"IS", u"NOT", u"LIKE", u"SIMILAR", u"IN", u"BETWEEN"}) {
    if (token.IsWord(word)) return true;
  }
  return false;
}

// The word alone does not make a literal, so ParseLiteral also checks that a string follows it.
std::optional<SqlDatetimeType> DatetimeTypeOf(const SqlToken& token) {
  if (token.IsWord(u"DATE")) return SqlDatetimeType::kDate;
  if (token.IsWord(u"TIME")) return SqlDatetimeType::kTime;
  if (token.IsWord(u"TIMESTAMP")) return SqlDatetimeType::kTimestamp;
  return std::nullopt;
}

}  // namespace

// Starts directly at the condition, so the caller must already have taken the WHERE keyword.
std::unique_ptr<SqlNodeWhere> SqlGrammar::ParseWhere() {
  return std::make_unique<SqlNodeWhere>(ParseSearchCondition());
}

// Precedence comes from the call order: each OR operand is a full AND chain, so "a = 1 OR b = 2
// AND c = 3" groups the last two tests first.
SqlNodePtr SqlGrammar::ParseSearchCondition() {
  return ParseBooleanChain(u"OR", OP_OR, &SqlGrammar::ParseBooleanTerm);
}

SqlNodePtr SqlGrammar::ParseBooleanTerm() {
  return ParseBooleanChain(u"AND", OP_AND, &SqlGrammar::ParseBooleanFactor);
}

// Builds a chain that leans to the right: "a OR b OR c" becomes OR(a, OR(b, c)). The pointer last
// marks the slot of the rightmost operand, which is where the next link goes in. With no operator,
// the single operand is returned unwrapped.
SqlNodePtr SqlGrammar::ParseBooleanChain(std::u16string_view word, SqlOperator opCode,
                                         OperandParser parse) {
  SqlNodePtr chain = (this->*parse)();
  SqlNodePtr* last = &chain;
  while (AcceptKeyword(word)) {
    // The next operand is read before the node takes over the old one, which becomes the left side
    // of the new link.
    auto link = std::make_unique<SqlNodeBoolean>(opCode, std::move(*last), (this->*parse)());
    // Taken before link is moved from. The node itself stays where it is on the heap, so the
    // address remains valid for the next round.
    SqlNodePtr* right = &link->expressionRight;
    *std::exchange(last, right) = std::move(link);
  }
  return chain;
}

// NOT covers just the next test, so "NOT a = 1 AND b = 2" negates the first test alone.
SqlNodePtr SqlGrammar::ParseBooleanFactor() {
  if (!AcceptKeyword(u"NOT")) return ParseBooleanPrimary();
  return std::make_unique<SqlNodeBoolean>(OP_NOT, ParseBooleanPrimary());
}

SqlNodePtr SqlGrammar::ParseBooleanPrimary() {
  // What follows the closing parenthesis tells "(a + b) > c" from "(a > b)". Trying one reading
  // after the other would double the work at every level.
  if (!Peek().IsOperator(u"(") || ContinuesPredicate(PeekBehindParentheses())) {
    return ParsePredicate();
  }
  // Lives until the return, so the whole inner condition is read within this nesting level.
  const Nesting nesting(*this);
  Take();
  SqlNodePtr condition = ParseSearchCondition();
  ExpectOperator(u")");
  return condition;
}

SqlNodePtr SqlGrammar::ParsePredicate() {
  static constexpr OperatorSymbol kComparisons[] = {{u"=", OP_EQ}, {u"<>", OP_NE}, {u"<=", OP_LE},
                                                    {u"<", OP_LT}, {u">=", OP_GE}, {u">", OP_GT}};
  if (AcceptKeyword(u"EXISTS")) return std::make_unique<SqlNodeExists>(ParseSubquery());

  SqlNodePtr left = ParseValueExpression();
  // IS is accepted after a plain column only. The test has no operator of its own: IS NULL becomes
  // OP_EQ and IS NOT NULL becomes OP_NE, each with a SqlNodeNull on the right.
  if (left->As<SqlNodeColumn>() && AcceptKeyword(u"IS")) {
    const SqlOperator opCode = AcceptKeyword(u"NOT") ? OP_NE : OP_EQ;
    ExpectKeyword(u"NULL");
    return std::make_unique<SqlNodeComparison>(opCode, std::move(left),
                                               std::make_unique<SqlNodeNull>());
  }
  if (const std::optional<SqlOperator> opCode = AcceptOneOf(kComparisons)) {
    return std::make_unique<SqlNodeComparison>(*opCode, std::move(left), ParseValueExpression());
  }
  return ParseWordPredicate(std::move(left));
}

// Reads the rest of a test after its left value. NOT comes before the word, so it is taken first
// and then picks the negated operator in whichever branch matches.
SqlNodePtr SqlGrammar::ParseWordPredicate(SqlNodePtr left) {
  const bool isNegated = AcceptKeyword(u"NOT");
  SqlOperator opCode;
  SqlNodePtr right;
  char16_t escape = 0;
  if (AcceptKeyword(u"LIKE")) {
    opCode = isNegated ? OP_NOT_LIKE : OP_LIKE;
    right = ParseValueExpression();
    escape = ParseEscape();
  } else if (AcceptKeyword(u"SIMILAR")) {
    ExpectKeyword(u"TO");
    opCode = isNegated ? OP_NOT_SIMILAR : OP_SIMILAR;
    right = ExpectString();
  } else if (AcceptKeyword(u"IN")) {
    opCode = isNegated ? OP_NOT_IN : OP_IN;
    right = ParseInList();
  } else {
    // The last choice is demanded rather than tried, so a value with no test after it, as in
    // "WHERE a", is rejected here.
    ExpectKeyword(u"BETWEEN");
    opCode = isNegated ? OP_NOT_BETWEEN : OP_BETWEEN;
    right = ParseBounds();
  }
  return std::make_unique<SqlNodeComparison>(opCode, std::move(left), std::move(right), escape);
}

// Both forms return a SqlNodeValues: either subquery is set or values is filled. The look at the
// second token decides before anything is taken, since ParseSubquery reads the opening parenthesis
// itself.
SqlNodePtr SqlGrammar::ParseInList() {
  if (Peek(1).IsWord(u"SELECT")) {
    auto list = std::make_unique<SqlNodeValues>();
    list->subquery = ParseSubquery();
    return list;
  }
  ExpectOperator(u"(");
  SqlNodePtr list = ParseValueList();
  ExpectOperator(u")");
  return list;
}

// Stores the two bounds in written order. The AND between them is taken here, so in "a BETWEEN 1
// AND 5 AND b = 2" only the second AND reaches ParseBooleanTerm.
SqlNodePtr SqlGrammar::ParseBounds() {
  auto bounds = std::make_unique<SqlNodeValues>();
  bounds->values.push_back(ParseValueExpression());
  ExpectKeyword(u"AND");
  bounds->values.push_back(ParseValueExpression());
  return bounds;
}

// Zero means that no escape was given. The string must hold exactly one UTF-16 unit, so an empty
// string, two characters or a surrogate pair is an error.
char16_t SqlGrammar::ParseEscape() {
  if (!AcceptKeyword(u"ESCAPE")) return 0;
  const std::unique_ptr<SqlNodeString> escape = ExpectString();
  if (escape->text.size() != 1) throw Error();
  return escape->text.front();
}

std::unique_ptr<SqlSelectStatement> SqlGrammar::ParseSubquery() {
  const Nesting nesting(*this);
  ExpectOperator(u"(");
  ExpectKeyword(u"SELECT");
  std::unique_ptr<SqlSelectStatement> subquery = ParseSelect();
  ExpectOperator(u")");
  return subquery;
}

SqlNodePtr SqlGrammar::ParseValueExpression() {
  static constexpr OperatorSymbol kOperators[] = {
      {u"+", OP_ADD}, {u"-", OP_SUB}, {u"||", OP_CONCAT}};
  return ParseArithmeticChain(kOperators, &SqlGrammar::ParseTerm);
}

SqlNodePtr SqlGrammar::ParseTerm() {
  static constexpr OperatorSymbol kOperators[] = {{u"*", OP_MUL}, {u"/", OP_DIV}};
  return ParseArithmeticChain(kOperators, &SqlGrammar::ParseFactor);
}

// Builds a chain that leans to the left, so "a - b - c" means (a - b) - c. As the tree deepens
// with each operator, m_height tracks it: at depth 0, "a * b * c + d" reaches 2 in the product and
// 3 after the addition.
SqlNodePtr SqlGrammar::ParseArithmeticChain(std::span<const OperatorSymbol> operators,
                                            OperandParser parse) {
  // Measures this chain from the current depth, keeping the height of what was read before it for
  // the maximum below.
  const int heightOutside = std::exchange(m_height, m_depth);
  SqlNodePtr chain = (this->*parse)();
  while (const std::optional<SqlOperator> opCode = AcceptOneOf(operators)) {
    chain = std::make_unique<SqlNodeExpression>(*opCode, std::move(chain), (this->*parse)());
    // Each operator pushes everything read so far one level down.
    if (++m_height > kMaxSqlHeight) throw Error{.isOverLimit = true};
  }
  // The enclosing chain must see the tallest operand so far, not just the latest one.
  m_height = std::max(m_height, heightOutside);
  return chain;
}

SqlNodePtr SqlGrammar::ParseFactor() {
  if (!AcceptOperator(u"-")) {
    AcceptOperator(u"+");
    return ParsePrimary();
  }
  SqlNodePtr primary = ParsePrimary();
  // A number or date takes the sign into its value, so "-5" is a single node. Anything else, such
  // as "-a", is wrapped in OP_NEG.
  if (!primary->As<SqlNodeNumeric>() && !primary->As<SqlNodeDatetime>()) {
    return std::make_unique<SqlNodeExpression>(OP_NEG, std::move(primary));
  }
  primary->value = -primary->value;
  return primary;
}

// The order matters. ParseLiteral and ParseFunction return null before taking a token, so the next
// attempt starts at the same place, and a column name is the fallback.
SqlNodePtr SqlGrammar::ParsePrimary() {
  if (SqlNodePtr literal = ParseLiteral()) return literal;
  if (AcceptOperator(u"?")) return std::make_unique<SqlNodeParameter>();
  if (Peek().IsOperator(u"(")) return ParseParenthesizedValue();
  if (SqlNodePtr call = ParseFunction()) return call;
  if (Peek().IsWord(u"CASE")) return ParseCaseOrColumn();
  return ParseColumnReference();
}

SqlNodePtr SqlGrammar::ParseParenthesizedValue() {
  if (Peek(1).IsWord(u"SELECT")) {
    std::unique_ptr<SqlSelectStatement> subquery = ParseSubquery();
    // A subquery used as a value must select exactly one item.
    if (subquery->selectList->sublists.size() != 1) throw Error();
    return std::make_unique<SqlNodeScalarSubquery>(std::move(subquery));
  }
  const Nesting nesting(*this);
  Take();
  SqlNodePtr value = ParseValueExpression();
  ExpectOperator(u")");
  return value;
}

SqlNodePtr SqlGrammar::ParseLiteral() {
  const SqlToken& first = Peek();
  if (first.IsString()) return ExpectString();
  // ParseFactor takes a leading sign itself, but DEFAULT -1 in a column definition comes here
  // directly and needs the sign accepted.
  if (first.type == tokenNumber || first.IsOperator(u"-") || first.IsOperator(u"+")) {
    return std::make_unique<SqlNodeNumeric>(ExpectNumber());
  }
  if (AcceptKeyword(u"NULL")) return std::make_unique<SqlNodeNull>();

  const std::optional<SqlDatetimeType> type = DatetimeTypeOf(first);
  // Both tokens are checked before either is taken, so a column named DATE is still read as a
  // column.
  if (!type || !Peek(1).IsString()) return nullptr;
  Take();
  const std::optional<double> date = ParseDate(Take().GetText());
  if (!date) throw Error();
  return std::make_unique<SqlNodeDatetime>(*date, *type);
}

SqlNodePtr SqlGrammar::ParseFunction() {
  const int index = Peek().type == tokenIdentifier ? FindSqlFunction(Peek().spelling) : -1;
  if (index < 0) return nullptr;
  const SqlFunction& function = SqlNodeFunctionTable()[index];
  // A function that needs arguments but has no parenthesis after it is left to be read as a column
  // name.
  if (function.argumentCount > 0 && !Peek(1).IsOperator(u"(")) return nullptr;
  Take();

  auto call = std::make_unique<SqlNodeFunction>(index);
  // Only a function without arguments can return here, so its parentheses are optional.
  if (!AcceptOperator(u"(")) return call;
  const Nesting nesting(*this);
  for (int i = 0; i < function.argumentCount; ++i) {
    // A comma may stand for any separating word.
    const std::u16string_view separator = i > 0 ? function.separators[i - 1] : u"";
    if (!separator.empty() && !AcceptKeyword(separator)) ExpectOperator(u",");
    call->arguments[i] = ParseArgument(function.id, i);
  }
  ExpectOperator(u")");
  return call;
}

SqlNodePtr SqlGrammar::ParseArgument(SqlFunctionId id, int position) {
  if (const auto words = SqlLeadingWords(id); position == 0 && !words.empty()) {
    for (size_t i = 0; i < words.size(); ++i) {
      // The word is stored as its position in the list, so the third word becomes 2.0.
      if (AcceptKeyword(words[i])) return std::make_unique<SqlNodeNumeric>(static_cast<double>(i));
    }
    throw Error();
  }
  if (id == SqlFunctionId::kCast && position == 1) return ParseDataType();
  // The whole comma list becomes one argument: COALESCE(a, b, c) holds a single SqlNodeValues with
  // three entries.
  if (id == SqlFunctionId::kCoalesce) return ParseValueList();
  if (id != SqlFunctionId::kCount) return ParseValueExpression();
  // COUNT(*) counts a constant 1; otherwise COUNT accepts only a column.
  if (AcceptOperator(u"*")) return std::make_unique<SqlNodeNumeric>(1.0);
  return ParseColumnReference();
}

// CASE is not reserved: where no CASE expression can be read, it names a column.
SqlNodePtr SqlGrammar::ParseCaseOrColumn() {
  const size_t start = m_position;
  const int height = m_height;
  try {
    return ParseCase();
  } catch (const Error& error) {
    // Going over a limit must stay an error; reading the word as a column instead would hide it.
    if (error.isOverLimit) throw;
  }
  Rewind(start);
  // ParseArithmeticChain settles m_height only on a normal return, so a failed attempt can leave
  // it changed.
  m_height = height;
  return ParseColumnReference();
}

SqlNodePtr SqlGrammar::ParseCase() {
  const Nesting nesting(*this);
  ExpectKeyword(u"CASE");
  auto node = std::make_unique<SqlNodeCase>();
  // "CASE a WHEN 1" compares an operand with values, while "CASE WHEN a > 1" holds full
  // conditions.
  node->isSimpleCase = !Peek().IsWord(u"WHEN");
  if (node->isSimpleCase) node->simpleCaseOperand = ParseValueExpression();
  ExpectKeyword(u"WHEN");
  // Runs at least once and adds to both lists each time, so equal indexes in whenList and thenList
  // belong together.
  do {
    node->whenList.push_back(node->isSimpleCase ? ParseValueExpression() : ParseSearchCondition());
    ExpectKeyword(u"THEN");
    node->thenList.push_back(ParseValueExpression());
  } while (AcceptKeyword(u"WHEN"));
  // A missing ELSE is stored as NULL, so elseValue is set either way.
  node->elseValue =
      AcceptKeyword(u"ELSE") ? ParseValueExpression() : std::make_unique<SqlNodeNull>();
  ExpectKeyword(u"END");
  return node;
}

std::unique_ptr<SqlNodeColumn> SqlGrammar::ParseColumnReference() {
  DottedName name = ParseDottedName(kMaxColumnNameParts, /*allowsStar=*/true);
  auto column = std::make_unique<SqlNodeColumn>();
  column->columnName = std::move(name.last);
  column->qualifier = std::move(name.qualifier);
  column->fullName = std::move(name.asWritten);
  return column;
}

// Serves both IN and COALESCE; the surrounding parentheses are the caller's to read.
std::unique_ptr<SqlNodeValues> SqlGrammar::ParseValueList() {
  auto list = std::make_unique<SqlNodeValues>();
  ParseCommaList(list->values, &SqlGrammar::ParseValueExpression);
  return list;
}

}  // namespace tabrinx
