// The recursive-descent parser behind SqlParser; nothing outside sql/ needs it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/parser/tokenizer.h"
#include "sql/statements.h"

namespace tabrinx {

// Resolving, evaluating, printing and destroying a tree all recurse, so its height is bounded here.
// Counts parentheses, function calls, CASE and subqueries.
inline constexpr int kMaxSqlNesting = 256;
// Counts all that kMaxSqlNesting counts, and the operators of arithmetic chains.
inline constexpr int kMaxSqlHeight = 1000;

// One parse of one text, which it borrows. Every member, the constructor too, throws Error when
// the text is not what it expects.
class SqlGrammar {
 public:
  struct Error {
    bool isOverLimit = false;  // No other reading of the text may be tried.
  };

  explicit SqlGrammar(std::u16string_view sql);

  void ExpectEnd() const;

  // statements.cc
  std::unique_ptr<SqlStatement> ParseStatement();
  std::unique_ptr<SqlNodeSelectList> ParseSelectList();
  std::unique_ptr<SqlNodeTables> ParseFrom();
  std::unique_ptr<SqlNodeGroupBy> ParseGroupBy();
  std::unique_ptr<SqlNodeOrderby> ParseOrderBy();

  // expressions.cc
  std::unique_ptr<SqlNodeWhere> ParseWhere();
  SqlNodePtr ParseValueExpression();

 private:
  // Counts one level of nesting for as long as it lives.
  class Nesting {
   public:
    explicit Nesting(SqlGrammar& grammar);
    Nesting(const Nesting&) = delete;
    ~Nesting() { --m_grammar.m_depth; }

   private:
    SqlGrammar& m_grammar;
  };

  struct DottedName {
    std::u16string qualifier;
    std::u16string last;
    std::u16string asWritten;
  };

  struct OperatorSymbol {
    std::u16string_view symbol;
    SqlOperator opCode;
  };

  using OperandParser = SqlNodePtr (SqlGrammar::*)();

  // grammar.cc. Accept... reads the token if it is there; Expect... insists on it.
  const SqlToken& Peek(size_t ahead = 0) const;
  const SqlToken& Take();
  const SqlToken& PeekBehindParentheses() const;
  void Rewind(size_t position);
  bool AcceptKeyword(std::u16string_view word);
  bool AcceptOperator(std::u16string_view symbol);
  std::optional<SqlOperator> AcceptOneOf(std::span<const OperatorSymbol> operators);
  void ExpectKeyword(std::u16string_view word);
  void ExpectOperator(std::u16string_view symbol);
  std::u16string ExpectIdentifier();
  std::unique_ptr<SqlNodeString> ExpectString();
  int32_t ExpectUnsignedInteger();
  double ExpectNumber();
  DottedName ParseDottedName(int maxParts, bool allowsStar);

  // Reads `item { "," item }`.
  template <typename Item, typename Parsed>
  void ParseCommaList(std::vector<Item>& items, Parsed (SqlGrammar::*parseItem)()) {
    do {
      items.push_back((this->*parseItem)());
    } while (AcceptOperator(u","));
  }

  // expressions.cc
  SqlNodePtr ParseSearchCondition();
  SqlNodePtr ParseBooleanTerm();
  SqlNodePtr ParseBooleanChain(std::u16string_view word, SqlOperator opCode, OperandParser parse);
  SqlNodePtr ParseBooleanFactor();
  SqlNodePtr ParseBooleanPrimary();
  SqlNodePtr ParsePredicate();
  SqlNodePtr ParseWordPredicate(SqlNodePtr left);
  SqlNodePtr ParseInList();
  SqlNodePtr ParseBounds();
  char16_t ParseEscape();
  std::unique_ptr<SqlSelectStatement> ParseSubquery();
  SqlNodePtr ParseTerm();
  SqlNodePtr ParseArithmeticChain(std::span<const OperatorSymbol> operators, OperandParser parse);
  SqlNodePtr ParseFactor();
  SqlNodePtr ParsePrimary();
  SqlNodePtr ParseParenthesizedValue();
  SqlNodePtr ParseLiteral();   // Null when there is none.
  SqlNodePtr ParseFunction();  // Null when there is none.
  SqlNodePtr ParseArgument(SqlFunctionId id, int position);
  SqlNodePtr ParseCaseOrColumn();
  SqlNodePtr ParseCase();
  std::unique_ptr<SqlNodeColumn> ParseColumnReference();
  std::unique_ptr<SqlNodeValues> ParseValueList();

  // statements.cc; each statement's routine starts behind its leading keywords.
  std::unique_ptr<SqlSelectStatement> ParseSelect();
  std::unique_ptr<SqlStatement> ParseInsert();
  std::unique_ptr<SqlStatement> ParseUpdate();
  std::unique_ptr<SqlStatement> ParseDelete();
  std::unique_ptr<SqlStatement> ParseCreateTable();
  std::unique_ptr<SqlStatement> ParseAlterTable();
  std::unique_ptr<SqlStatement> ParseDropTable();
  std::unique_ptr<SqlStatement> ParseCreateIndex();
  std::unique_ptr<SqlStatement> ParseDropIndex();
  std::unique_ptr<SqlNodeSelectSublist> ParseSelectItem();
  std::u16string ParseAlias();  // Empty when there is none.
  std::unique_ptr<SqlNodeTable> ParseTableName();
  std::unique_ptr<SqlNodeTable> ParseTableReference();
  std::optional<SqlJoinKind> ParseJoin();
  std::unique_ptr<SqlNodeSortSpecification> ParseSortSpecification();

  // data_types.cc
  std::unique_ptr<SqlNodeDataType> ParseDataType();
  std::unique_ptr<SqlNodeColumnDefinition> ParseColumnDefinition();
  std::unique_ptr<SqlNodeColumnDefinitions> ParseColumnDefinitions();

  std::vector<SqlToken> m_tokens;  // The last is tokenEnd.
  std::vector<size_t> m_closers;   // For each "(", the position of its ")".
  size_t m_position = 0;
  size_t m_rewindBudget = 0;  // How many tokens may still be read a second time.
  int m_depth = 0;
  int m_height = 0;  // The deepest level reached within the current arithmetic chain.
};

}  // namespace tabrinx
