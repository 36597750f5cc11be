#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace tabrinx {

enum SqlTokenType {
  tokenEnd,       // The end of the text, or a semicolon.
  tokenOperator,  // ( ) * + , - . / = ? < <= <> > >= ||
  tokenNumber,    // Without a sign.
  tokenString,
  tokenNationalString,
  tokenIdentifier,  // A word that is not reserved.
  tokenDelimitedIdentifier,
  tokenKeyword,
};

inline constexpr size_t kMaxSqlTokenLength = 32767;

// A token borrows from the text that it was read from.
struct SqlToken {
  bool IsWord() const { return type == tokenIdentifier || type == tokenKeyword; }
  bool IsWord(std::u16string_view word) const;
  bool IsOperator(std::u16string_view symbol) const {
    return type == tokenOperator && spelling == symbol;
  }
  bool IsName() const { return type == tokenIdentifier || type == tokenDelimitedIdentifier; }
  bool IsString() const { return type == tokenString || type == tokenNationalString; }

  // The spelling without its quotes, doubled quotes made single.
  std::u16string GetText() const;

  SqlTokenType type = tokenEnd;
  std::u16string_view spelling;  // With its quotes, but without the N of a national string.
};

// Cuts a text, which it borrows, into tokens.
class SqlTokenizer {
 public:
  explicit SqlTokenizer(std::u16string_view sql) : m_rest(sql.substr(0, sql.find(u'\0'))) {}

  // False for a lexical error. After tokenEnd every token is tokenEnd.
  bool NextToken(SqlToken* token);

 private:
  std::u16string_view m_rest;
};

}  // namespace tabrinx
