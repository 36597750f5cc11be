#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "sql/codes.h"

namespace tabrinx {

class SqlExpression;
class SqlNodeGroupBy;
class SqlNodeOrderby;
class SqlNodeSelectList;
class SqlNodeTables;
class SqlNodeWhere;
class SqlStatement;

// Turns SQL text into trees, and knows how SQL spells names. docs/sql.md describes the language.
// It has no state; any thread may call it. A text ends at a NUL or an unquoted semicolon.
class SqlParser {
 public:
  // Parses one statement and resolves it once. When resolution fails the statement is handed out
  // all the same; when parsing fails `*statement` is null.
  static SqlStatus Parse(std::u16string_view sql, std::unique_ptr<SqlStatement>* statement);

  // Parses one clause. GROUP BY and ORDER BY are written with their keywords; a condition
  // and a FROM list without.
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeWhere>* node);
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlExpression>* node);
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeSelectList>* node);
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeTables>* node);
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeGroupBy>* node);
  static SqlStatus ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeOrderby>* node);

  // Splits the dotted name at the start of `name`; the last part read goes to the last output and
  // outputs without a part become empty. Delimited parts keep their quotes. A column part may be
  // "*". False when there is no part.
  static bool SplitQualifiedName(std::u16string_view name, std::u16string& database,
                                 std::u16string& owner, std::u16string& table,
                                 std::u16string& column);
  static bool SplitTableName(std::u16string_view name, std::u16string& database,
                             std::u16string& owner, std::u16string& table);

  // For code that writes SQL: any name as a delimited identifier, any text as a string literal.
  static std::u16string QuoteIdentifier(std::u16string_view name);
  static std::u16string QuoteString(std::u16string_view text);

  // Reserved words are names only when delimited.
  static bool IsReservedWord(std::u16string_view word);
  static std::span<const std::u16string_view> GetReservedWords();

  // What a new table or field name must not contain, and must not begin with.
  static std::u16string_view GetInvalidNameCharacters();
  static std::u16string_view GetInvalidLeadingCharacters();
  // White space and control characters: they end a word, so new names must not hold them either.
  static bool IsSeparator(char16_t character);

  enum class SpecialCharacter { kAnyRun = 1, kAnyCharacter, kNamePrefix, kNameSuffix };
  // The LIKE wildcards and the delimiters of names; empty for an unknown code.
  static std::u16string_view GetSpecialCharacter(SpecialCharacter which);
};

}  // namespace tabrinx
