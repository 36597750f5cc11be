// Statements and their clauses; docs/sql.md gives their forms.

#include <algorithm>
#include <utility>

#include "platform/unicode.h"
#include "sql/parser/grammar.h"
#include "sql/parser/parser.h"

namespace tabrinx {
namespace {

constexpr int kMaxTableNameParts = 3;

// These words are not reserved, yet behind a table name they are not its alias.
bool ContinuesFromList(const SqlToken& token) {
  // WHERE, GROUP and ORDER need no entry: they are reserved, so ParseAlias refuses them itself.
  static constexpr std::u16string_view kJoinWords[] = {u"CROSS", u"FULL", u"INNER", u"JOIN",
                                                       u"LEFT",  u"ON",   u"OUTER", u"RIGHT"};
  return token.IsWord(u"HAVING") || std::ranges::any_of(kJoinWords, [&](std::u16string_view word) {
           return token.IsWord(word);
         });
}

}  // namespace

// Picks the routine by the leading keywords. DROP comes last and is expected rather than accepted,
// so a text that begins with any other word throws here.
std::unique_ptr<SqlStatement> SqlGrammar::ParseStatement() {
  if (AcceptKeyword(u"SELECT")) return ParseSelect();
  if (AcceptKeyword(u"INSERT")) return ParseInsert();
  if (AcceptKeyword(u"UPDATE")) return ParseUpdate();
  if (AcceptKeyword(u"DELETE")) return ParseDelete();
  if (AcceptKeyword(u"ALTER")) return ParseAlterTable();
  if (AcceptKeyword(u"CREATE")) {
    // Without TABLE it must be an index. ParseCreateIndex reads UNIQUE and INDEX itself, so
    // nothing more is consumed here.
    return AcceptKeyword(u"TABLE") ? ParseCreateTable() : ParseCreateIndex();
  }
  ExpectKeyword(u"DROP");
  return AcceptKeyword(u"TABLE") ? ParseDropTable() : ParseDropIndex();
}

// Reads the clauses in their one permitted order. A clause out of place is not an error here: it
// stays unread, and whoever expects the end or a closing parenthesis next throws.
std::unique_ptr<SqlSelectStatement> SqlGrammar::ParseSelect() {
  auto select = std::make_unique<SqlSelectStatement>();
  select->isDistinct = AcceptKeyword(u"DISTINCT");
  // ALL is the default and leaves no trace in the tree. It is tried only without DISTINCT, so the
  // two cannot be combined.
  if (!select->isDistinct) AcceptKeyword(u"ALL");
  select->selectList = ParseSelectList();
  ExpectKeyword(u"FROM");
  select->tables = ParseFrom();
  // ParseWhere starts behind its keyword, so WHERE and HAVING are consumed here. GROUP and ORDER
  // are only peeked at, because ParseGroupBy and ParseOrderBy read their own keywords.
  if (AcceptKeyword(u"WHERE")) select->where = ParseWhere();
  if (Peek().IsWord(u"GROUP")) select->groupBy = ParseGroupBy();
  if (AcceptKeyword(u"HAVING")) select->having = ParseWhere();
  if (Peek().IsWord(u"ORDER")) select->orderBy = ParseOrderBy();
  return select;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseInsert() {
  auto insert = std::make_unique<SqlInsertStatement>();
  ExpectKeyword(u"INTO");
  insert->table = ParseTableName();
  // A parenthesis behind the table always opens the column list. Without one, columns stays null.
  if (AcceptOperator(u"(")) {
    insert->columns = std::make_unique<SqlNodeColumns>();
    ParseCommaList(insert->columns->columns, &SqlGrammar::ParseColumnReference);
    ExpectOperator(u")");
  }
  // Exactly one of subquery and values gets set. The number of values is not compared with the
  // number of columns here.
  if (AcceptKeyword(u"SELECT")) {
    insert->subquery = ParseSelect();
    return insert;
  }
  ExpectKeyword(u"VALUES");
  ExpectOperator(u"(");
  insert->values = ParseValueList();
  ExpectOperator(u")");
  return insert;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseUpdate() {
  auto update = std::make_unique<SqlUpdateStatement>();
  update->table = ParseTableName();
  update->columns = std::make_unique<SqlNodeColumns>();
  update->values = std::make_unique<SqlNodeValues>();
  ExpectKeyword(u"SET");
  do {
    // Columns and values grow in step, so equal indexes belong together: SET a = 1, b = 2 gives
    // the columns a, b and the values 1, 2.
    update->columns->columns.push_back(ParseColumnReference());
    ExpectOperator(u"=");
    update->values->values.push_back(ParseValueExpression());
  } while (AcceptOperator(u","));
  if (AcceptKeyword(u"WHERE")) update->where = ParseWhere();
  return update;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseDelete() {
  auto statement = std::make_unique<SqlDeleteStatement>();
  ExpectKeyword(u"FROM");
  statement->table = ParseTableName();
  if (AcceptKeyword(u"WHERE")) statement->where = ParseWhere();
  return statement;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseCreateTable() {
  auto create = std::make_unique<SqlCreateTableStatement>();
  create->table = ParseTableName();
  ExpectOperator(u"(");
  create->columnDefinitions = ParseColumnDefinitions();
  ExpectOperator(u")");
  return create;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseAlterTable() {
  auto alter = std::make_unique<SqlAlterTableStatement>();
  ExpectKeyword(u"TABLE");
  alter->table = ParseTableName();
  const bool adds = AcceptKeyword(u"ADD");
  if (!adds) ExpectKeyword(u"DROP");
  // COLUMN is optional after both ADD and DROP. It is a reserved word, so it cannot be mistaken
  // for an undelimited column name.
  AcceptKeyword(u"COLUMN");
  if (adds) {
    alter->columnsToAdd = ParseColumnDefinitions();
  } else {
    alter->columnsToDrop = std::make_unique<SqlNodeColumns>();
    // DROP takes a single column, while ADD takes a list of definitions.
    alter->columnsToDrop->columns.push_back(ParseColumnReference());
  }
  return alter;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseDropTable() {
  auto drop = std::make_unique<SqlDropTableStatement>();
  drop->table = ParseTableName();
  return drop;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseCreateIndex() {
  auto create = std::make_unique<SqlCreateIndexStatement>();
  create->isUnique = AcceptKeyword(u"UNIQUE");
  ExpectKeyword(u"INDEX");
  create->indexName = ExpectIdentifier();
  ExpectKeyword(u"ON");
  // Index and table are single identifiers here, so a dotted table name fails at the parenthesis.
  create->tableName = ExpectIdentifier();
  ExpectOperator(u"(");
  ParseCommaList(create->sortSpecifications, &SqlGrammar::ParseSortSpecification);
  ExpectOperator(u")");
  return create;
}

std::unique_ptr<SqlStatement> SqlGrammar::ParseDropIndex() {
  auto drop = std::make_unique<SqlDropIndexStatement>();
  ExpectKeyword(u"INDEX");
  // The table comes first: DROP INDEX t.i drops the index i of the table t.
  drop->tableName = ExpectIdentifier();
  ExpectOperator(u".");
  drop->indexName = ExpectIdentifier();
  return drop;
}

std::unique_ptr<SqlNodeSelectList> SqlGrammar::ParseSelectList() {
  auto list = std::make_unique<SqlNodeSelectList>();
  // A bare star is the whole list, so "*, a" leaves the comma unread. It still gets a sublist of
  // its own, which means sublists is never empty.
  list->selectAll = AcceptOperator(u"*");
  if (list->selectAll) {
    list->sublists.push_back(
        std::make_unique<SqlNodeSelectSublist>(std::make_unique<SqlNodeColumn>(u"*")));
  } else {
    ParseCommaList(list->sublists, &SqlGrammar::ParseSelectItem);
  }
  return list;
}

std::unique_ptr<SqlNodeSelectSublist> SqlGrammar::ParseSelectItem() {
  auto item = std::make_unique<SqlNodeSelectSublist>(ParseValueExpression());
  item->alias = ParseAlias();
  const auto* column = item->expression->As<SqlNodeColumn>();
  // A star stands for any number of columns, so one alias cannot name it.
  if (column && column->IsSelectAll() && !item->alias.empty()) throw Error();
  return item;
}

std::u16string SqlGrammar::ParseAlias() {
  // Without AS a reserved word is no alias, not even in quotes.
  const bool hasAlias =
      AcceptKeyword(u"AS") || (Peek().IsName() && !SqlParser::IsReservedWord(Peek().GetText()));
  // Behind AS only ExpectIdentifier decides, so a reserved word in quotes is an alias there.
  return hasAlias ? ExpectIdentifier() : u"";
}

// Splits up to three parts. For "My db".t the qualifier is My db and the table name is t, both
// without quotes, while fullName keeps the spelling of the text.
std::unique_ptr<SqlNodeTable> SqlGrammar::ParseTableName() {
  DottedName name = ParseDottedName(kMaxTableNameParts, /*allowsStar=*/false);
  auto table = std::make_unique<SqlNodeTable>();
  table->tableName = std::move(name.last);
  table->qualifier = std::move(name.qualifier);
  table->fullName = std::move(name.asWritten);
  return table;
}

std::unique_ptr<SqlNodeTable> SqlGrammar::ParseTableReference() {
  std::unique_ptr<SqlNodeTable> table = ParseTableName();
  // Looks past an AS, so a join word is no alias there either. In that case the AS stays unread,
  // and since no join or clause begins with it, the parse fails.
  if (!ContinuesFromList(Peek(Peek().IsWord(u"AS") ? 1 : 0))) table->alias = ParseAlias();
  return table;
}

// Builds a flat list in which tables has one entry more than joins, and joins[i] brings in
// tables[i + 1]. For "a, b JOIN c" the tables are a, b, c and the joins kComma, kInner.
std::unique_ptr<SqlNodeTables> SqlGrammar::ParseFrom() {
  auto from = std::make_unique<SqlNodeTables>();
  from->tables.push_back(ParseTableReference());
  while (const std::optional<SqlJoinKind> kind = ParseJoin()) {
    auto& join = from->joins.emplace_back(std::make_unique<SqlNodeJoinOperator>(*kind));
    from->tables.push_back(ParseTableReference());
    // Depends on the order of SqlJoinKind: only the kinds from kInner on may take a condition. ON
    // may be missing, and joinCondition is then null.
    if (*kind >= SqlJoinKind::kInner && AcceptKeyword(u"ON")) join->joinCondition = ParseWhere();
  }
  return from;
}

// Returns nothing when no join follows, which ends the FROM list. Once a word such as LEFT has
// been read there is no way back, and JOIN must follow.
std::optional<SqlJoinKind> SqlGrammar::ParseJoin() {
  using enum SqlJoinKind;
  static constexpr std::pair<std::u16string_view, SqlJoinKind> kJoins[] = {{u"CROSS", kCross},
                                                                           {u"INNER", kInner},
                                                                           {u"LEFT", kLeftOuter},
                                                                           {u"RIGHT", kRightOuter},
                                                                           {u"FULL", kFullOuter}};
  if (AcceptOperator(u",")) return kComma;
  if (AcceptKeyword(u"JOIN")) return kInner;
  for (const auto& [word, kind] : kJoins) {
    if (!AcceptKeyword(word)) continue;
    // LEFT JOIN and LEFT OUTER JOIN mean the same. The comparison needs the outer kinds to stay
    // last in SqlJoinKind; INNER OUTER JOIN throws at the next line.
    if (kind >= kLeftOuter) AcceptKeyword(u"OUTER");
    ExpectKeyword(u"JOIN");
    return kind;
  }
  return std::nullopt;
}

std::unique_ptr<SqlNodeGroupBy> SqlGrammar::ParseGroupBy() {
  ExpectKeyword(u"GROUP");
  ExpectKeyword(u"BY");
  auto groupBy = std::make_unique<SqlNodeGroupBy>();
  ParseCommaList(groupBy->expressions, &SqlGrammar::ParseValueExpression);
  return groupBy;
}

std::unique_ptr<SqlNodeOrderby> SqlGrammar::ParseOrderBy() {
  ExpectKeyword(u"ORDER");
  ExpectKeyword(u"BY");
  auto orderBy = std::make_unique<SqlNodeOrderby>();
  ParseCommaList(orderBy->sortSpecifications, &SqlGrammar::ParseSortSpecification);
  return orderBy;
}

std::unique_ptr<SqlNodeSortSpecification> SqlGrammar::ParseSortSpecification() {
  auto key = std::make_unique<SqlNodeSortSpecification>();
  key->expression = ParseValueExpression();
  if (AcceptKeyword(u"COLLATE")) key->collation = ExpectIdentifier();
  // DESC is tried only if ASC is absent, and accepting it makes the key descending. With neither
  // word the key is ascending.
  key->isAscending = AcceptKeyword(u"ASC") || !AcceptKeyword(u"DESC");
  return key;
}

}  // namespace tabrinx
