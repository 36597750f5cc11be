/*
 * Runs one parse from text to resolved tree and turns its exceptions into status codes. Each
 * public function picks the grammar routine for its kind of tree and passes it to ParseWholeText,
 * which builds a SqlGrammar for this one call, insists that the routine used up the text, and
 * resolves the tree unless it is a FROM list. The caller's pointer is cleared first and set last,
 * so it stays null when parsing fails.
 */
#include "sql/parser/parser.h"

#include <functional>
#include <new>
#include <type_traits>

#include "sql/parser/grammar.h"

namespace tabrinx {
namespace {

// Reads the whole text with `parse`, and resolves the tree if it is of a kind that can be.
template <typename Tree, typename Parse>
SqlStatus ParseWholeText(std::u16string_view sql, Parse parse, std::unique_ptr<Tree>* tree) {
  // Cleared before anything can throw, so that no earlier tree survives a failed parse.
  tree->reset();
  try {
    SqlGrammar grammar(sql);
    std::unique_ptr<Tree> parsed = std::invoke(parse, grammar);
    grammar.ExpectEnd();
    SqlStatus status = SqlStatus::kOk;
    // A failed resolution does not throw: its status is returned and the tree is still handed out.
    if constexpr (!std::is_same_v<Tree, SqlNodeTables>) status = parsed->Resolve();
    *tree = std::move(parsed);
    return status;
  } catch (const SqlGrammar::Error&) {
    // An exceeded limit is reported as a syntax error too; isOverLimit is not passed on.
    return SqlStatus::kSyntaxError;
  } catch (const std::bad_alloc&) {
    return SqlStatus::kOutOfMemory;
  }
}

}  // namespace

SqlStatus SqlParser::Parse(std::u16string_view sql, std::unique_ptr<SqlStatement>* statement) {
  return ParseWholeText(sql, &SqlGrammar::ParseStatement, statement);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeWhere>* node) {
  return ParseWholeText(sql, &SqlGrammar::ParseWhere, node);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql, std::unique_ptr<SqlExpression>* node) {
  const auto parse = [](SqlGrammar& grammar) {
    // The grammar returns a bare node here, so it is wrapped to give the fragment a root of its
    // own type.
    return std::make_unique<SqlExpression>(grammar.ParseValueExpression());
  };
  return ParseWholeText(sql, parse, node);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql,
                                   std::unique_ptr<SqlNodeSelectList>* node) {
  return ParseWholeText(sql, &SqlGrammar::ParseSelectList, node);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeTables>* node) {
  return ParseWholeText(sql, &SqlGrammar::ParseFrom, node);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeGroupBy>* node) {
  return ParseWholeText(sql, &SqlGrammar::ParseGroupBy, node);
}

SqlStatus SqlParser::ParseFragment(std::u16string_view sql, std::unique_ptr<SqlNodeOrderby>* node) {
  return ParseWholeText(sql, &SqlGrammar::ParseOrderBy, node);
}

}  // namespace tabrinx
