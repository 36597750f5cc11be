// Trees as SQL text. The text of an expression names its result field and is matched against
// ORDER BY and HAVING, so every blank in it matters to callers.

#include "sql/format.h"

#include <initializer_list>

#include "platform/number_text.h"
#include "platform/ole_date.h"
#include "sql/parser/parser.h"
#include "sql/statements.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

// Appends texts, nodes and comma-separated lists of nodes. An absent node writes nothing.
class Writer {
 public:
  Writer(std::u16string& out, bool qualify, const SqlFormatHelper* helper)
      : m_out(out), m_qualify(qualify), m_helper(helper) {}

  // The fold runs from left to right, so pieces appear in the order they are passed. The result is
  // always true, which lets a ToString end with `return write(...)`.
  template <typename... Pieces>
  bool operator()(const Pieces&... pieces) const {
    (Append(pieces), ...);
    return true;
  }

 private:
  void Append(std::u16string_view text) const { m_out += text; }

  // The child gets the same output, qualify flag and helper, so one choice of dialect holds for
  // the whole tree. What the child returns is dropped.
  template <typename Node>
  void Append(const std::unique_ptr<Node>& node) const {
    if (node) node->ToString(m_out, m_qualify, m_helper);
  }

  // Each item goes back through operator(), so a list may hold nodes or plain texts. The comma has
  // no blank because expression nodes begin with their own: two columns come out as " A, B".
  template <typename Item>
  void Append(const std::vector<Item>& items) const {
    for (size_t i = 0; i < items.size(); ++i) (*this)(i > 0 ? u"," : u"", items[i]);
  }

  std::u16string& m_out;
  const bool m_qualify;
  const SqlFormatHelper* const m_helper;
};

// A null helper stands for the default spelling. The static object outlives every caller, so the
// reference may be kept while writing.
const SqlFormatHelper& OrDefault(const SqlFormatHelper* helper) {
  static const SqlFormatHelper kDefault;
  return helper ? *helper : kDefault;
}

// Empty parts leave no stray dot: an empty database, "dbo" and "T" give "dbo.T".
std::u16string JoinWithDots(std::initializer_list<std::u16string_view> parts) {
  std::u16string joined;
  for (std::u16string_view part : parts) {
    if (!part.empty()) joined.append(joined.empty() ? u"" : u".").append(part);
  }
  return joined;
}

// Concatenation is not here: its spelling is the helper's.
std::u16string_view OperatorText(SqlOperator opCode) {
  // Each text starts with a blank and ends without one, because the operand that follows brings
  // its own: " A", " +" and " 1" join to " A + 1". A trailing blank here would double it and
  // change the names of result fields.
  static constexpr std::pair<SqlOperator, std::u16string_view> kTexts[] = {
      {OP_EQ, u" ="},
      {OP_NE, u" <>"},
      {OP_LE, u" <="},
      {OP_LT, u" <"},
      {OP_GE, u" >="},
      {OP_GT, u" >"},
      {OP_LIKE, u" LIKE"},
      {OP_NOT_LIKE, u" NOT LIKE"},
      {OP_IN, u" IN"},
      {OP_NOT_IN, u" NOT IN"},
      {OP_BETWEEN, u" BETWEEN"},
      {OP_NOT_BETWEEN, u" NOT BETWEEN"},
      {OP_SIMILAR, u" SIMILAR TO"},
      {OP_NOT_SIMILAR, u" NOT SIMILAR TO"},
      {OP_NEG, u" -"},
      {OP_ADD, u" +"},
      {OP_SUB, u" -"},
      {OP_MUL, u" *"},
      {OP_DIV, u" /"},
      {OP_NOT, u" NOT"},
      {OP_AND, u" AND"},
      {OP_OR, u" OR"},
  };
  for (const auto& [code, text] : kTexts) {
    if (code == opCode) return text;
  }
  // An operator without an entry writes nothing.
  return {};
}

// The table that follows starts with a blank, so none of these ends with one. The comma has none
// in front either, as it follows the previous table directly.
std::u16string_view JoinText(SqlJoinKind kind) {
  switch (kind) {
    case SqlJoinKind::kComma:
      return u",";
    case SqlJoinKind::kCross:
      return u" CROSS JOIN";
    case SqlJoinKind::kInner:
      return u" INNER JOIN";
    case SqlJoinKind::kLeftOuter:
      return u" LEFT OUTER JOIN";
    case SqlJoinKind::kRightOuter:
      return u" RIGHT OUTER JOIN";
    case SqlJoinKind::kFullOuter:
      return u" FULL OUTER JOIN";
  }
  return {};
}

// These three functions can have the separators from their table entry replaced by commas, each by
// its own switch in the helper. For any other function the entry's separator stands.
bool UsesCommas(SqlFunctionId id, const SqlFormatHelper& dialect) {
  return (id == SqlFunctionId::kExtract && dialect.ExtractUsesCommas()) ||
         (id == SqlFunctionId::kPosition && dialect.PositionUsesCommas()) ||
         (id == SqlFunctionId::kSubstring && dialect.SubstringUsesCommas());
}

}  // namespace

bool SqlFormatHelper::FormatTableName(std::u16string_view database, std::u16string_view owner,
                                      std::u16string_view table, std::u16string& out) const {
  out = JoinWithDots({database, owner, table});
  return true;
}

bool SqlFormatHelper::FormatColumnName(std::u16string_view table, std::u16string_view column,
                                       std::u16string& out) const {
  out = JoinWithDots({table, column});
  return true;
}

bool SqlFormatHelper::GetFunctionName(SqlFunctionId id, std::u16string& out) const {
  // A negative index means an unknown function. The name is then empty and the answer false, and
  // SqlNodeFunction::ToString falls back on the name in its own table entry.
  const int index = FindSqlFunction(id);
  out = index < 0 ? u"" : SqlNodeFunctionTable()[index].name;
  return !out.empty();
}

bool SqlFormatHelper::GetOperatorName(OperatorKind kind, std::u16string& out) const {
  // Concatenation is the one operator with a name here; any other kind gives an empty text and
  // false.
  out = kind == OperatorKind::kConcatenation ? u"||" : u"";
  return !out.empty();
}

bool SqlFormatHelper::FormatDatetime(double date, SqlDatetimeType type, std::u16string& out) const {
  // Cleared before the conversion, so that a date that cannot be converted leaves an empty text
  // and not the caller's old one.
  out.clear();
  const std::optional<std::tm> time = ConvertDateToTm(date);
  if (!time) return false;
  const std::u16string clock =
      FormatText(u"%02d:%02d:%02d", time->tm_hour, time->tm_min, time->tm_sec);
  // Only a time leaves out the day. A date carries the clock like a timestamp does, as in DATE
  // '2024-03-07 00:00:00'.
  if (type == SqlDatetimeType::kTime) {
    out = u"TIME '" + clock + u"'";
  } else {
    out = FormatText(u"%s '%04d-%02d-%02d %s'",
                     type == SqlDatetimeType::kDate ? u"DATE" : u"TIMESTAMP",
                     time->tm_year + kFirstTmYear, time->tm_mon + 1, time->tm_mday, clock);
  }
  return true;
}

bool SqlFormatHelper::GetNationalStringPrefix(std::u16string& out) const {
  out = u"N";
  return true;
}

// Without a helper, names, operators and literals get the default spelling.
std::u16string SqlNode::GetSql(bool qualify) const {
  std::u16string sql;
  ToString(sql, qualify, nullptr);
  return sql;
}

bool SqlNodeString::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  std::u16string prefix;
  // The prefix stays empty for an ordinary string, so the quoted text follows the blank directly:
  // " 'abc'" against " N'abc'".
  if (isNationalString) OrDefault(helper).GetNationalStringPrefix(prefix);
  return write(u" ", prefix, SqlParser::QuoteString(text));
}

bool SqlNodeNumeric::ToString(std::u16string& out, bool qualify,
                              const SqlFormatHelper* helper) const {
  // Any letter in the number's text, such as that of an exponent, is written small. The text must
  // stay stable, since expressions are matched by it.
  return Writer(out, qualify, helper)(u" ", ToLower(DoubleToText(value)));
}

bool SqlNodeDatetime::ToString(std::u16string& out, bool qualify,
                               const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  std::u16string literal;
  // The result is not checked: a date that cannot be formatted leaves `literal` empty, and only
  // the blank is written.
  OrDefault(helper).FormatDatetime(value, datetimeType, literal);
  return write(u" ", literal);
}

bool SqlNodeNull::ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" NULL");
}

bool SqlNodeParameter::ToString(std::u16string& out, bool qualify,
                                const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" ?");
}

bool SqlNodeIdentifier::ToString(std::u16string& out, bool qualify,
                                 const SqlFormatHelper* helper) const {
  // A delimited name gets its quotes back; without them it could read as a keyword or as several
  // words.
  return Writer(out, qualify, helper)(u" ", isDelimited ? SqlParser::QuoteIdentifier(name) : name);
}

bool SqlNodeColumn::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // Without a wish to qualify, or without a known qualifier, the name stays as it was written.
  if (!qualify || qualifier.empty()) return write(u" ", fullName);
  // Unlike the other nodes, a column does not fall back on the default helper but on its own
  // qualified name.
  if (!helper) return write(u" ", GetQualifiedName());
  // The name is taken apart so that the helper can spell each level: the table name is built first
  // and then becomes the front of the column name. With the default spelling, "dbo" and "T" give
  // "dbo.T", and column "C" makes it "dbo.T.C".
  std::u16string database, owner, table, column, tableText, columnText;
  SqlParser::SplitQualifiedName(fullName, database, owner, table, column);
  helper->FormatTableName(database, owner, table, tableText);
  // The column comes from the member columnName; the local `column` only receives what the split
  // requires a place for.
  helper->FormatColumnName(tableText, columnName, columnText);
  return write(u" ", columnText);
}

bool SqlNodeExpression::ToString(std::u16string& out, bool qualify,
                                 const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // Negation has one operand, on the left, and no parentheses: " - A".
  if (opCode == OP_NEG) return write(OperatorText(opCode), expressionLeft);
  // The parentheses keep the shape of the tree without any rule of precedence. A sum inside a
  // product is written " ( ( A + B) * C)", so parsing it again cannot regroup it.
  if (opCode != OP_CONCAT)
    return write(u" (", expressionLeft, OperatorText(opCode), expressionRight, u")");
  // Concatenation gets no parentheses. The right operand brings its own blank, so only the one
  // before the symbol is written: " A || B".
  std::u16string symbol;
  OrDefault(helper).GetOperatorName(SqlFormatHelper::OperatorKind::kConcatenation, symbol);
  return write(expressionLeft, u" ", symbol, expressionRight);
}

bool SqlNodeFunction::ToString(std::u16string& out, bool qualify,
                               const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  const SqlFormatHelper& dialect = OrDefault(helper);
  const SqlFunctionId id = GetFunctionId();
  std::u16string name;
  dialect.GetFunctionName(id, name);
  // The helper's name wins; the function's table entry serves when the helper has none.
  write(u" ", name.empty() ? m_function.name : name);
  // Must come before the code below, which reads arguments[0]. Functions such as CURRENT_DATE take
  // parentheses only where the dialect wants them.
  if (m_function.argumentCount == 0)
    return write(dialect.NiladicFunctionsNeedParentheses() ? u"()" : u"");

  // For functions with leading words, the first argument is no expression but an index into those
  // words, the same number that evaluation casts to an enumerator. It has to lie within `words`.
  // The blank is written here because no node is there to bring one.
  if (const auto words = SqlLeadingWords(id); !words.empty()) {
    write(u"( ", words[static_cast<size_t>(arguments[0]->value)]);
  } else if (id == SqlFunctionId::kCount && !arguments[0]->As<SqlNodeColumn>()) {
    write(u"(*");
  } else {
    write(u"(", arguments[0]);
  }
  for (int i = 1; i < m_function.argumentCount; ++i) {
    // Separator i - 1 stands between arguments i - 1 and i. An empty one writes nothing, not even
    // a comma, whatever the dialect says.
    const std::u16string_view separator = m_function.separators[i - 1];
    if (!separator.empty()) write(u" ", UsesCommas(id, dialect) ? u"," : separator);
    write(arguments[i]);
  }
  return write(u")");
}

bool SqlNodeCase::ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // The blank behind each keyword meets the one the node starts with, so two blanks appear: " CASE
  // A WHEN  1 THEN  2 ELSE  3 END ". They are part of the text that callers match, so they must
  // not be tidied away.
  write(u" CASE ", simpleCaseOperand);
  // whenList and thenList run in parallel: entry i of one belongs to entry i of the other.
  for (size_t i = 0; i < whenList.size(); ++i)
    write(u" WHEN ", whenList[i], u" THEN ", thenList[i]);
  return write(u" ELSE ", elseValue, u" END ");
}

bool SqlNodeValues::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // The node holds either a subquery or a list of values; the subquery takes precedence.
  // Parentheses, where needed, come from the parent.
  return subquery ? write(subquery) : write(values);
}

bool SqlNodeScalarSubquery::ToString(std::u16string& out, bool qualify,
                                     const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" (", subquery, u")");
}

bool SqlNodeExists::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" EXISTS (", subquery, u")");
}

bool SqlNodeComparison::ToString(std::u16string& out, bool qualify,
                                 const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  write(expressionLeft);
  // IS NULL is held as OP_EQ with a NULL node on the right, and IS NOT NULL as OP_NE. Writing the
  // operator and the node as they are would give "= NULL", which means something else in SQL.
  if (expressionRight->As<SqlNodeNull>() && (opCode == OP_EQ || opCode == OP_NE)) {
    return write(opCode == OP_EQ ? u" IS NULL" : u" IS NOT NULL");
  }
  write(OperatorText(opCode));
  // Has to precede the test for SqlNodeValues: a list on the right of IN can be such a node too,
  // and would be cut to its first two values joined by AND.
  if (opCode == OP_IN || opCode == OP_NOT_IN) return write(u" (", expressionRight, u")");
  // What remains with a list is BETWEEN, whose two values are the lower and the upper bound: " A
  // BETWEEN 1 AND 5".
  if (const auto* bounds = expressionRight->As<SqlNodeValues>())
    return write(bounds->values[0], u" AND", bounds->values[1]);
  write(expressionRight);
  // Zero means that the pattern has no escape character.
  if (escapeCharacter != 0) write(u" ESCAPE ", SqlParser::QuoteString({&escapeCharacter, 1}));
  return true;
}

bool SqlNodeBoolean::ToString(std::u16string& out, bool qualify,
                              const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // NOT puts its own parentheses around the operand, as in " NOT( A = 1)".
  if (opCode == OP_NOT) return write(OperatorText(opCode), u"(", expressionLeft, u")");
  const SqlNodeBoolean* last = this;
  size_t openParentheses = 0;
  // A chain of AND or OR is walked in a loop, so its length adds no recursion. Each link opens a
  // parenthesis and writes its left side; the last right side and all closing parentheses follow
  // at the end. Three conditions give " ( A = 1 AND ( B = 2 AND C = 3))". Every link is written
  // with this node's operator, so NextLink must stay within the same one.
  for (const SqlNodeBoolean* link = this; link != nullptr; link = link->NextLink()) {
    write(u" (", link->expressionLeft, OperatorText(opCode));
    ++openParentheses;
    last = link;
  }
  return write(last->expressionRight, std::u16string(openParentheses, u')'));
}

bool SqlNodeWhere::ToString(std::u16string& out, bool qualify,
                            const SqlFormatHelper* helper) const {
  // The keyword is left to the statement, which writes it only when there is a condition.
  return Writer(out, qualify, helper)(condition);
}

bool SqlExpression::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(expression);
}

bool SqlNodeTable::ToString(std::u16string& out, bool qualify,
                            const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  const SqlFormatHelper& dialect = OrDefault(helper);
  std::u16string name = fullName;
  // The name is rebuilt from its parts only when qualifying is wanted and possible; otherwise
  // fullName stands. Without a helper the default one joins the parts with dots.
  if (qualify && !qualifier.empty()) {
    std::u16string database, owner, table;
    SqlParser::SplitTableName(fullName, database, owner, table);
    dialect.FormatTableName(database, owner, table, name);
  }
  write(u" ", name);
  // The form with AS has two blanks in front, the other has one. Both are part of the text that
  // callers see.
  if (!alias.empty()) write(dialect.TableAliasUsesAs() ? u"  AS " : u" ", alias);
  return true;
}

// A join alone cannot be written, since its keyword belongs between two tables. SqlNodeTables
// reads joinKind and joinCondition and writes them itself.
bool SqlNodeJoinOperator::ToString(std::u16string&, bool, const SqlFormatHelper*) const {
  return true;
}

bool SqlNodeTables::ToString(std::u16string& out, bool qualify,
                             const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // There is at least one table, and one more table than joins: join i connects what is written so
  // far with tables[i + 1]. A left join gives " A LEFT OUTER JOIN B ON A.X = B.X".
  write(tables.front());
  for (size_t i = 0; i < joins.size(); ++i) {
    write(JoinText(joins[i]->joinKind), tables[i + 1]);
    // A comma or a cross join has no condition, so ON depends on the condition and not on the
    // kind.
    if (joins[i]->joinCondition) write(u" ON", joins[i]->joinCondition);
  }
  return true;
}

bool SqlNodeColumns::ToString(std::u16string& out, bool qualify,
                              const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(columns);
}

bool SqlNodeSelectSublist::ToString(std::u16string& out, bool qualify,
                                    const SqlFormatHelper* helper) const {
  // Without an alias the text is that of the expression alone, which is what makes it fit for
  // comparison with other expressions.
  return Writer(out, qualify, helper)(expression, alias.empty() ? u"" : u" AS ", alias);
}

bool SqlNodeSelectList::ToString(std::u16string& out, bool qualify,
                                 const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(sublists);
}

bool SqlNodeSortSpecification::ToString(std::u16string& out, bool qualify,
                                        const SqlFormatHelper* helper) const {
  // The direction is always spelled out, also when it is ascending, so equal specifications have
  // equal texts.
  return Writer(out, qualify, helper)(expression, collation.empty() ? u"" : u" COLLATE ", collation,
                                      isAscending ? u" ASC" : u" DESC");
}

bool SqlNodeOrderby::ToString(std::u16string& out, bool qualify,
                              const SqlFormatHelper* helper) const {
  // No blank follows BY, as each specification starts with its expression's blank: " ORDER BY A
  // ASC, B DESC".
  return Writer(out, qualify, helper)(u" ORDER BY", sortSpecifications);
}

bool SqlNodeGroupBy::ToString(std::u16string& out, bool qualify,
                              const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" GROUP BY", expressions);
}

bool SqlNodeColumnDefinition::ToString(std::u16string& out, bool qualify,
                                       const SqlFormatHelper* helper) const {
  // Whether NULL is allowed is always stated, while DEFAULT appears only together with a value.
  return Writer(out, qualify, helper)(columnName, columnType, nullable ? u" NULL" : u" NOT NULL",
                                      defaultValue ? u" DEFAULT " : u"", defaultValue);
}

bool SqlNodeColumnDefinitions::ToString(std::u16string& out, bool qualify,
                                        const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u" (", definitions, u")");
}

bool SqlSelectStatement::ToString(std::u16string& out, bool qualify,
                                  const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  // A statement starts without a blank, unlike the nodes inside it. The blanks of keywords and
  // nodes add up: "SELECT  A FROM  T WHERE  A = 1".
  write(u"SELECT ", isDistinct ? u"DISTINCT " : u"", selectList, u" FROM ", tables);
  // WHERE and HAVING get their keywords here because their nodes write only the condition. The
  // GROUP BY and ORDER BY nodes write their own, so when absent they need no test.
  return write(where ? u" WHERE " : u"", where, groupBy, having ? u" HAVING " : u"", having,
               orderBy);
}

bool SqlInsertStatement::ToString(std::u16string& out, bool qualify,
                                  const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  write(u"INSERT INTO ", table);
  // Without a column list the parentheses must go too. With one the text runs "INSERT INTO  T( A,
  // B) VALUES( 1, 2)".
  if (columns) write(u"(", columns, u")");
  return values ? write(u" VALUES(", values, u")") : write(subquery);
}

bool SqlUpdateStatement::ToString(std::u16string& out, bool qualify,
                                  const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  write(u"UPDATE ", table, u" SET ");
  // Column i takes value i, so both lists must have the same length. Two assignments give "UPDATE
  // T SET  A = 1, B = 2".
  for (size_t i = 0; i < columns->columns.size(); ++i)
    write(i > 0 ? u"," : u"", columns->columns[i], u" =", values->values[i]);
  return write(where ? u" WHERE " : u"", where);
}

bool SqlDeleteStatement::ToString(std::u16string& out, bool qualify,
                                  const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u"DELETE FROM ", table, where ? u" WHERE " : u"", where);
}

bool SqlCreateTableStatement::ToString(std::u16string& out, bool qualify,
                                       const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u"CREATE TABLE ", table, columnDefinitions);
}

bool SqlAlterTableStatement::ToString(std::u16string& out, bool qualify,
                                      const SqlFormatHelper* helper) const {
  // Each keyword depends on the list behind it, so an absent list leaves no trace.
  return Writer(out, qualify, helper)(u"ALTER TABLE ", table, columnsToAdd ? u" ADD COLUMN " : u"",
                                      columnsToAdd, columnsToDrop ? u" DROP COLUMN " : u"",
                                      columnsToDrop);
}

bool SqlDropTableStatement::ToString(std::u16string& out, bool qualify,
                                     const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u"DROP TABLE ", table);
}

bool SqlCreateIndexStatement::ToString(std::u16string& out, bool qualify,
                                       const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(isUnique ? u"CREATE UNIQUE INDEX " : u"CREATE INDEX ",
                                      indexName, u" ON ", tableName, sortSpecifications);
}

bool SqlDropIndexStatement::ToString(std::u16string& out, bool qualify,
                                     const SqlFormatHelper* helper) const {
  // An index is addressed through its table, so the table's name and a dot come first.
  return Writer(out, qualify, helper)(u"DROP INDEX ", tableName, u".", indexName);
}

bool SqlCreateViewStatement::ToString(std::u16string& out, bool qualify,
                                      const SqlFormatHelper* helper) const {
  const Writer write(out, qualify, helper);
  write(u"CREATE VIEW ", view);
  if (columns) write(u"(", columns, u")");
  // The blank after AS is needed, because a SELECT statement does not start with one.
  return write(u" AS ", queryExpression);
}

bool SqlDropViewStatement::ToString(std::u16string& out, bool qualify,
                                    const SqlFormatHelper* helper) const {
  return Writer(out, qualify, helper)(u"DROP VIEW ", view);
}

}  // namespace tabrinx
