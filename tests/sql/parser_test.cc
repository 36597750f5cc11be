// Parsing, resolution and the text form of trees.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sql/format.h"
#include "sql/walk.h"
#include "tests/sql/sample_row.h"

namespace tabrinx {
namespace {

using enum SqlStatus;
using ::testing::ElementsAre;

// One input and the exact text expected from printing its tree. The comparison covers blanks too,
// so the leading and doubled spaces in the printed strings are part of the expectation.
struct TextCase {
  const char* sql;
  const char* printed;
};

// Parses a whole statement and drops the tree, for tests where the error code matters. Reprint
// folds all failures into one word, so it cannot tell kSyntaxError from kTypeError.
SqlStatus StatusOf(std::string_view sql) {
  std::unique_ptr<SqlStatement> statement;
  return SqlParser::Parse(FromUtf8(sql), &statement);
}

// Parses and prints a statement. A failed parse gives "refused", which lets one string comparison
// cover both outcomes. With helper left null the tree prints in its default dialect.
std::string Reprint(std::string_view sql, bool qualify = false,
                    const SqlFormatHelper* helper = nullptr) {
  std::unique_ptr<SqlStatement> statement;
  if (SqlParser::Parse(FromUtf8(sql), &statement) != kOk) return "refused";
  std::u16string text;
  statement->ToString(text, qualify, helper);
  return ToUtf8(text);
}

// Node selects the part of the grammar that must match the text: a value, a condition or a single
// clause. It prints with GetSql, so neither qualification nor a dialect helper takes part.
template <typename Node>
std::string ReprintFragment(std::string_view sql) {
  std::unique_ptr<Node> node;
  return SqlParser::ParseFragment(FromUtf8(sql), &node) == kOk ? ToUtf8(node->GetSql()) : "refused";
}

// Printing puts parentheses around arithmetic, which makes the shape of the tree visible: 1 - 2 -
// 3 comes back as ( ( 1 - 2) - 3), so subtraction groups to the left. The second list must be
// refused whole, for instance 1e999, which is too large for a double, DATE '2020-02-30', which is
// no calendar day, and "1)", where text is left over after a complete value.
TEST(SqlParser, ReadsValues) {
  // Literals come back from their value, not their spelling: 2D3 prints as 2000, - -5 as 5, and a
  // long fraction is rounded to 15 significant digits. Words such as date, count and case still
  // serve as column names where no literal, call or CASE form follows them.
  const TextCase cases[] = {
      {"1 - 2 - 3", " ( ( 1 - 2) - 3)"},
      {"a + b * 2 / c", " ( a + ( ( b * 2) / c))"},
      {"(a + b) * -c", " ( ( a + b) * - c)"},
      {"a||'x' || b", " a || 'x' || b"},
      {"- -5 + -(2) + +.5", " ( ( 5 + -2) + 0.5)"},
      {"5. * 1e-3 * 2D3 * 1E+20", " ( ( ( 5 * 0.001) * 2000) * 1e+20)"},
      {"0.1234567890123456789", " 0.123456789012346"},
      {"'O''Brien' || n'é' || ''", " 'O''Brien' || N'é' || ''"},
      {"date '2020-01-02'", " DATE '2020-01-02 00:00:00'"},
      {"TIME '7:08'", " TIME '07:08:00'"},
      {"TIMESTAMP '5/6/2010 07:08:09'", " TIMESTAMP '2010-05-06 07:08:09'"},
      {"a#b + $x + x[1] + größe + ?", " ( ( ( ( a#b + $x) + x[1]) + größe) + ?)"},
      {R"(w."x y"."FROM"."a""b")", R"( w."x y"."FROM"."a""b")"},
      {"date + count + case", " ( ( date + count) + case)"},
      {"upper(name)", " UPPER( name)"},
      {"MOD(a,2)", " MOD( a , 2)"},
      {"SUBSTRING(s, 1 FOR 2)", " SUBSTRING( s FROM 1 FOR 2)"},
      {"TRIM(both ' ' FROM s)", " TRIM( BOTH ' ' FROM s)"},
      {"EXTRACT(MINUTE FROM d)", " EXTRACT( MINUTE FROM d)"},
      {"POSITION('x' IN s)", " POSITION( 'x' IN s)"},
      {"CAST(a AS int)", " CAST( a AS INTEGER)"},
      {"COALESCE(a, NULL, 1)", " COALESCE( a, NULL, 1)"},
      {"CURRENT_DATE() - CURRENT_TIME", " ( CURRENT_DATE - CURRENT_TIME)"},
      {"CASE WHEN a = 1 THEN 'x' END", " CASE  WHEN  a = 1 THEN  'x' ELSE  NULL END "},
      {"CASE -a WHEN NULL THEN 1 ELSE 2 END", " CASE  - a WHEN  NULL THEN  1 ELSE  2 END "},
      {"(SELECT MAX(a) FROM t)", " (SELECT  MAX( a) FROM  t)"},
  };
  // The fragment type is SqlExpression, so a comparison such as a = 1 is legal here only inside
  // CASE WHEN or a subquery.
  for (const auto& [sql, printed] : cases) EXPECT_EQ(ReprintFragment<SqlExpression>(sql), printed);

  // clang-format off
  for (const char* sql :
       {"", "1.2.3", "1e", "12abc", "1e999", "1e-999", "--x", "a | b", "#a", "'open", "\"open",
        "\"\"", "N 'x'", "select", "a.", "v.w.x.y.z", "DATE '2020-02-30'", "(1", "1)", "ABS()",
        "ABS(1, 2)", "NOSUCH(1)", "TRIM(' ' FROM s)", "EXTRACT(WEEK FROM d)", "CAST(a AS VARCHAR)",
        "CASE END", "CASE a ELSE 1 END", "CASE WHEN a THEN 1 END", "(SELECT a, b FROM t)"}) {
    // clang-format on
    EXPECT_EQ(ReprintFragment<SqlExpression>(sql), "refused") << sql;
  }
}

// AND binds tighter than OR whichever comes first. Chains of OR nest to the right, so a=1 OR a=2
// OR a=3 prints as ( a = 1 OR ( a = 2 OR a = 3)), the opposite of the arithmetic above. An opening
// parenthesis may start a value or a condition, and the cases with (a) and ((a + b) > c) hold the
// parser to telling them apart.
TEST(SqlParser, ReadsConditions) {
  // A comparison with the literal NULL becomes a null test while parsing: a = NULL prints as a IS
  // NULL, and a <> NULL as a IS NOT NULL. Code that walks the tree therefore meets the null test
  // in these cases.
  const TextCase cases[] = {
      {"a=1 OR b<>2 AND c<=3", " ( a = 1 OR ( b <> 2 AND c <= 3))"},
      {"a>=1 AND b<2 OR c>3", " ( ( a >= 1 AND b < 2) OR c > 3)"},
      {"a=1 OR a=2 OR a=3", " ( a = 1 OR ( a = 2 OR a = 3))"},
      {"NOT a = 1 AND NOT (NOT b = 2)", " ( NOT( a = 1) AND NOT( NOT( b = 2)))"},
      {"((a + b) > c) AND ((a)) IS NULL", " ( ( a + b) > c AND a IS NULL)"},
      {"(a) NOT IN (1, NULL) OR (a) BETWEEN 1 AND 2",
       " ( a NOT IN ( 1, NULL) OR a BETWEEN 1 AND 2)"},
      {"a = NULL OR a <> NULL OR a IS NOT NULL",
       " ( a IS NULL OR ( a IS NOT NULL OR a IS NOT NULL))"},
      {"a NOT BETWEEN 1 AND 2 AND b = 3", " ( a NOT BETWEEN 1 AND 2 AND b = 3)"},
      {"(a) NOT LIKE 'a%' ESCAPE ''''", " a NOT LIKE 'a%' ESCAPE ''''"},
      {"(a) SIMILAR TO 'a.*'", " a SIMILAR TO 'a.*'"},
      {"a IN (SELECT b FROM u)", " a IN (SELECT  b FROM  u)"},
      {"NOT EXISTS (SELECT * FROM u)", " NOT( EXISTS (SELECT  * FROM  u))"},
  };
  for (const auto& [sql, printed] : cases) EXPECT_EQ(ReprintFragment<SqlNodeWhere>(sql), printed);

  // Close neighbours of legal forms. NOT NOT a = 1 is refused although NOT (NOT b = 2) is accepted
  // above, an IN list needs at least one value, and ESCAPE takes one character, which '!!'
  // exceeds.
  for (const char* sql : {"a", "(a)", "a != 1", "a => 1", "a = 1 = 1", "(a = 1) = 1", "a IN ()",
                          "NOT NOT a = 1", "UPPER(a) IS NULL", "a IS 1", "a LIKE 'x' ESCAPE '!!'",
                          "a SIMILAR TO b", "a BETWEEN 1", "a = 1 AND", "a NOT = 1"}) {
    EXPECT_EQ(ReprintFragment<SqlNodeWhere>(sql), "refused") << sql;
  }
}

// Printing writes out what the source left implied: ASC, AS before an alias, INNER or OUTER in a
// join, and NULL for a column without NOT NULL. Reading ends at the semicolon, so the unclosed
// quote in DROP TABLE 't does no harm. The second list insists on kSyntaxError itself.
// CHAR(4294967297) belongs there because the length is 2^32 + 1, which would wrap to 1 in 32 bits.
TEST(SqlParser, ReadsStatements) {
  // Type names are normalised as well: INT becomes INTEGER and character(9) becomes CHAR (9). The
  // column options have a fixed order, NOT NULL before DEFAULT, and the reverse is among the
  // refused statements below.
  const TextCase cases[] = {
      {"select a, b x from t where a = 1 and b like 'x%' order by a desc, x collate bin",
       "SELECT  a, b AS x FROM  t WHERE  ( a = 1 AND b LIKE 'x%') ORDER BY a DESC, x COLLATE bin "
       "ASC"},
      {"SELECT ALL * FROM t; DROP TABLE 't", "SELECT  * FROM  t"},
      {"SELECT DISTINCT x.* FROM d.o.t x", "SELECT DISTINCT  x.* FROM  d.o.t  AS x"},
      {R"(SELECT a AS "FROM" FROM "Order")", R"(SELECT  a AS FROM FROM  "Order")"},
      {"SELECT a, COUNT(*) FROM t GROUP BY a, b HAVING COUNT(*) > 1 ORDER BY count(*)",
       "SELECT  a, COUNT(*) FROM  t GROUP BY a, b HAVING  COUNT(*) > 1 ORDER BY COUNT(*) ASC"},
      {"SELECT COUNT(a) FROM t HAVING COUNT(a) > 1",
       "SELECT  COUNT( a) FROM  t HAVING  COUNT( a) > 1"},
      {"SELECT * FROM a, b CROSS JOIN c JOIN d ON (a.k = d.k) LEFT JOIN e FULL OUTER JOIN f",
       "SELECT  * FROM  a, b CROSS JOIN c INNER JOIN d ON a.k = d.k LEFT OUTER JOIN e FULL OUTER "
       "JOIN f"},
      {"INSERT INTO t (a, b) VALUES (-1, NULL)", "INSERT INTO  t( a, b) VALUES( -1, NULL)"},
      {"INSERT INTO t SELECT a FROM u", "INSERT INTO  tSELECT  a FROM  u"},
      {"UPDATE t SET a = NULL, b = b + 1 WHERE k = 2",
       "UPDATE  t SET  a = NULL, b = ( b + 1) WHERE  k = 2"},
      {"DELETE FROM t", "DELETE FROM  t"},
      {"CREATE TABLE t (a INT NOT NULL DEFAULT -1, b character(9) NULL, c DECIMAL(8,2) DEFAULT "
       "NULL)",
       "CREATE TABLE  t (a INTEGER NOT NULL DEFAULT  -1,b CHAR (9) NULL,c DECIMAL (8, 2) NULL "
       "DEFAULT  NULL)"},
      {"ALTER TABLE t ADD x FLOAT, y double precision",
       "ALTER TABLE  t ADD COLUMN  (x FLOAT NULL,y DOUBLE PRECISION NULL)"},
      {"ALTER TABLE t DROP COLUMN x", "ALTER TABLE  t DROP COLUMN  x"},
      {"DROP TABLE t", "DROP TABLE  t"},
      {"CREATE UNIQUE INDEX i ON t (a, b DESC)", "CREATE UNIQUE INDEX i ON t a ASC, b DESC"},
      {"DROP INDEX t.i", "DROP INDEX t.i"},
  };
  // Qualification is off here and no helper is given, so a column prints by its bare name; the
  // SqlFormat test covers the other setting.
  for (const auto& [sql, printed] : cases) EXPECT_EQ(Reprint(sql), printed);

  // clang-format off
  for (const char* sql :
       {" ", "SELECT *, a FROM t", "SELECT t.* x FROM t", "SELECT a AS FROM t",
        "SELECT a \"FROM\" FROM t", "SELECT * FROM Order", "SELECT * FROM t x y",
        "SELECT * FROM t, u ON a = b", "SELECT * FROM t LEFT u", "SELECT a FROM t GROUP a",
        "SELECT COUNT(a + 1) FROM t", "INSERT t VALUES (1)", "INSERT INTO t VALUES (1), (2)",
        "DELETE FROM t x", "DELETE FROM t WHERE", "UPDATE t SET a = 1 b = 2",
        "ALTER TABLE t MODIFY x", "CREATE INDEX i ON s.t (a)", "DROP INDEX i", "DROP VIEW v",
        "CREATE VIEW v AS SELECT * FROM t", "CREATE TABLE t (a DOUBLE)", "CREATE TABLE t (a NUMERIC)",
        "CREATE TABLE t (a BINARY(10))", "CREATE TABLE t (a CHAR(1e2))",
        "CREATE TABLE t (a CHAR(4294967297))", "CREATE TABLE t (a INT NOT)",
        "CREATE TABLE t (a INT DEFAULT 0 NOT NULL)", "CREATE TABLE t (a DATE DEFAULT CURRENT_DATE)"}) {
    // clang-format on
    EXPECT_EQ(StatusOf(sql), kSyntaxError) << sql;
  }
}

// Precision and scale choose the storage type. With no decimals, nine digits still fit a 32-bit
// integer (999999999 is below 2147483647), but ten may not, so NUMERIC(10) becomes a double. With
// decimals the step from single to double lies between 7 and 8 digits, close to what a single can
// represent. A scale of 0 counts as no decimals, which makes DECIMAL(6,0) an integer.
TEST(SqlParser, ChoosesFieldTypes) {
  const std::pair<std::u16string, qarvFieldType> cases[] = {
      {u"NUMERIC(5)", qarvFieldTypeSmallInteger},
      {u"DECIMAL(6,0)", qarvFieldTypeInteger},
      {u"NUMERIC(9)", qarvFieldTypeInteger},
      {u"NUMERIC(10)", qarvFieldTypeDouble},
      {u"NUMERIC(7,2)", qarvFieldTypeSingle},
      {u"NUMERIC(8,2)", qarvFieldTypeDouble},
      {u"FLOAT", qarvFieldTypeSingle},
      {u"FLOAT(8)", qarvFieldTypeDouble},
      {u"TIME", qarvFieldTypeDate},
      {u"BINARY", qarvFieldTypeBlob},
  };
  for (const auto& [type, fieldType] : cases) {
    std::unique_ptr<SqlStatement> statement;
    // The assertion has to end the test on failure, because the next line goes through the
    // statement pointer.
    ASSERT_EQ(SqlParser::Parse(u"CREATE TABLE t (a " + type + u")", &statement), kOk);
    // The reference points into the statement, which lives for one turn of the loop, so it must
    // not be kept beyond it.
    const auto& columns = statement->As<SqlCreateTableStatement>()->columnDefinitions->definitions;
    EXPECT_EQ(columns[0]->columnType->columnFieldType, fieldType) << ToUtf8(type);
  }
}

// The limit applies to the value of a token, not to its length in the source.
TEST(SqlParser, LimitsTheLengthOfAToken) {
  // Here 32767 doubled quotes take 65534 characters in the source but stand for 32767 in the
  // value, and that still passes.
  EXPECT_EQ(StatusOf("DELETE FROM t WHERE a = '" + Repeat("''", 32767) + "'"), kOk);
  // One character more in the value is refused, although this source text is only about half as
  // long as the accepted one.
  EXPECT_EQ(StatusOf("DELETE FROM t WHERE a = '" + Repeat("x", 32768) + "'"), kSyntaxError);
}

// The sample holds a double quote, a semicolon and single quotes, so it would end an identifier or
// a text early if the quoting helpers did not double the right character. Anyone who builds SQL
// from names and values depends on this round trip.
TEST(SqlParser, QuotedNamesAndTextsComeBackUnchanged) {
  // It begins with a reserved word too, which is accepted as a name only when quoted.
  const std::u16string nasty = u"Order\"; DROP TABLE 'x'";
  std::unique_ptr<SqlStatement> statement;
  ASSERT_EQ(SqlParser::Parse(u"DELETE FROM q.r." + SqlParser::QuoteIdentifier(nasty) +
                                 u" WHERE a = " + SqlParser::QuoteString(nasty),
                             &statement),
            kOk);
  // The qualified name is built from the unquoted parts. It suits lookups and comparison, but
  // pasting it back into SQL would need the quoting again.
  EXPECT_EQ(statement->As<SqlDeleteStatement>()->table->GetQualifiedName(), u"q.r." + nasty);
  // The text of a literal node holds the plain value, without its outer quotes and with doubled
  // quotes reduced to one.
  EXPECT_EQ(statement->GetWhere()->condition->As<SqlNodeComparison>()->expressionRight->text,
            nasty);
}

// Names are aligned to the right: with three parts given, the first output is empty and the last
// name goes to the last output. The quotes around a part are kept, and reading stops at the blank
// before rest.
TEST(SqlParser, SplitsDottedNames) {
  // The array is shared by the three calls, so what one call leaves in it shows up in the checks
  // of the next.
  std::u16string parts[4];
  EXPECT_TRUE(
      SqlParser::SplitQualifiedName(u"x.\"y z\".* rest", parts[0], parts[1], parts[2], parts[3]));
  EXPECT_THAT(parts, ElementsAre(u"", u"x", u"\"y z\"", u"*"));
  // A table name takes at most three parts, so with four given the last one, d, is dropped and the
  // call still succeeds.
  EXPECT_TRUE(SqlParser::SplitTableName(u"a.b.c.d", parts[0], parts[1], parts[2]));
  // The star is left over from the first call, since SplitTableName has no fourth output to write
  // to.
  EXPECT_THAT(parts, ElementsAre(u"a", u"b", u"c", u"*"));
  // A star alone names no table. The call fails and also empties its three outputs, so a caller
  // cannot mistake old contents for a result.
  EXPECT_FALSE(SqlParser::SplitTableName(u"*", parts[0], parts[1], parts[2]));
  EXPECT_THAT(parts, ElementsAre(u"", u"", u"", u"*"));
}

// The select list and the table list are parsed without their keywords, whereas GROUP BY and ORDER
// BY have to bring theirs. A fragment must use up its whole text: the stray b after DESC makes the
// last one fail.
TEST(SqlParser, ReadsClausesOnTheirOwn) {
  EXPECT_EQ(ReprintFragment<SqlNodeSelectList>("a, SUM(b) c"), " a, SUM( b) AS c");
  EXPECT_EQ(ReprintFragment<SqlNodeTables>("a RIGHT JOIN b"), " a RIGHT OUTER JOIN b");
  EXPECT_EQ(ReprintFragment<SqlNodeGroupBy>("GROUP BY a, b"), " GROUP BY a, b");
  EXPECT_EQ(ReprintFragment<SqlNodeOrderby>("ORDER BY a DESC"), " ORDER BY a DESC");
  EXPECT_EQ(ReprintFragment<SqlNodeOrderby>("ORDER BY a DESC b"), "refused");
}

// Prints one statement with and without a helper, so the two results differ only by what the
// dialect decides. With the helper the qualifier of the column keeps its quotes, "o".t.a, and
// without one it prints as o.t.a; the table name keeps them in both.
TEST(SqlFormat, AsksTheHelperForTheDialect) {
  struct Dialect : SqlFormatHelper {
    // Gives the same name for any operator, which is enough because || is the only one in the
    // statement. Returning true says that out has been filled.
    bool GetOperatorName(OperatorKind, std::u16string& out) const override {
      out = u"&";
      return true;
    }
    bool NiladicFunctionsNeedParentheses() const override { return true; }
    bool SubstringUsesCommas() const override { return true; }
    bool TableAliasUsesAs() const override { return false; }
  } dialect;
  const char* sql = R"(SELECT "o".t."a" || SUBSTRING(s FROM 1 FOR 2), CURRENT_DATE FROM "o".t x)";
  // The third flag acts on the table alias: x follows the name directly here, and after AS in the
  // default form below.
  EXPECT_EQ(Reprint(sql, true, &dialect),
            R"(SELECT  "o".t.a & SUBSTRING( s , 1 , 2), CURRENT_DATE() FROM  "o".t x)");
  EXPECT_EQ(Reprint(sql, true),
            R"(SELECT  o.t.a || SUBSTRING( s FROM 1 FOR 2), CURRENT_DATE FROM  "o".t  AS x)");
}

// These errors arise inside Parse, before any column has a type. An ORDER BY column must occur in
// the select list or as an alias, regardless of case, unless the list is a star. Aggregates may
// neither be nested nor stand beside plain columns. The exact code matters: a star in an IN
// subquery is a syntax error, while two columns there give kUnknownColumn.
TEST(SqlResolve, ChecksWhatNeedsNoTable) {
  const std::pair<const char*, SqlStatus> cases[] = {
      {"SELECT a AS z FROM t ORDER BY Z", kOk},
      {"SELECT * FROM t ORDER BY b", kOk},
      {"SELECT SUM(a + 1), MAX(b) FROM t", kOk},
      {"SELECT a FROM t ORDER BY b", kTypeError},
      {"SELECT a + 1 FROM t ORDER BY a + 1", kTypeError},
      {"SELECT COUNT(*), a FROM t", kTypeError},
      {"SELECT ROUND(AVG(a), 1) FROM t", kTypeError},
      {"SELECT SUM(MAX(a)) FROM t", kTypeError},
      {"SELECT CASE WHEN COUNT(*) > 1 THEN 1 END FROM t", kTypeError},
      {"SELECT CAST(a AS VARBINARY) FROM t", kTypeError},
      {"DELETE FROM t WHERE a SIMILAR TO '(a'", kTypeError},
      {"DELETE FROM t WHERE COUNT(a) = 1", kSyntaxError},
      {"DELETE FROM t WHERE t.* = 1", kSyntaxError},
      {"DELETE FROM t WHERE a IN (SELECT * FROM u)", kSyntaxError},
      {"DELETE FROM t WHERE a = (SELECT * FROM u)", kSyntaxError},
      {"DELETE FROM t WHERE a IN (SELECT a, b FROM u)", kUnknownColumn},
  };
  // The statement is attached to the message, since a bare status would not show which entry
  // failed.
  for (const auto& [sql, status] : cases) EXPECT_EQ(StatusOf(sql), status) << sql;
}

// The conditions have correct grammar; the types of the row's columns make them fail when the tree
// is resolved again. A number minus a date is refused, for example, and so is a CASE whose
// branches give text and a number. The name nosuch is not in the row, stays without a type and is
// refused as well.
TEST(SqlResolve, RefusesMixedTypesOnceTheColumnsAreKnown) {
  const SampleRow row;
  // clang-format off
  for (const char* condition :
       {"nosuch = 1", "i = 'a'", "dt = '2001-01-01'", "s = i", "shape = shape", "shape = 1",
        "i LIKE 'a'", "i LIKE 5", "i IN (1, 'a')", "i IN (NULL, s)", "s BETWEEN 1 AND 2",
        "s + 1 = 1", "-s = s", "2 - dt = dt", "dt + dt = dt", "dt * 2 = 1", "s || i = s",
        "ABS(s) = 1", "UPPER(i) = s", "NULLIF(s, 1) = s", "COALESCE(s, 1) = s",
        "CAST(shape AS INTEGER) = 1", "CASE WHEN i = 1 THEN s ELSE i END = s",
        "CASE s WHEN 1 THEN 1 END = 1", "s = (SELECT COUNT(*) FROM u)"}) {
    // clang-format on
    EXPECT_EQ(row.Test(condition), "refused") << condition;
  }
}

// Names are compared without regard to case and the first spelling is kept, so T.a and t.A give
// one entry. A bare a stays separate from T.a, because nothing is known about its table yet. The
// columns c and d belong to the subquery and must not appear in the outer list.
TEST(SqlResolve, CollectsEachColumnOnceAndKeepsSubqueriesApart) {
  std::unique_ptr<SqlStatement> statement;
  ASSERT_EQ(SqlParser::Parse(u"SELECT plain, UPPER(s) FROM t WHERE T.a = b AND a = t.A AND B IN "
                             u"(SELECT c FROM u WHERE d = 1)",
                             &statement),
            kOk);
  // The WHERE clause keeps a list of its own, apart from the statement's list checked further
  // down.
  const SqlColumnRefs& refs = *statement->GetWhere()->columnRefs;
  EXPECT_THAT(refs.GetQualifiedNames(), ElementsAre(u"T.a", u"b", u"a"));
  // Asking for one qualifier leaves out the bare names, so b and the unqualified a are missing
  // here.
  EXPECT_THAT(refs.GetColumnNames(u"t"), ElementsAre(u"a"));
  EXPECT_THAT(refs.GetDistinctQualifiers(), ElementsAre(u"T"));
  // A column that is a select item by itself, like plain, is not in this list; s is, because UPPER
  // has to compute with it.
  EXPECT_THAT(statement->columnRefs->GetColumnNames(), ElementsAre(u"s"));
  EXPECT_TRUE(statement->columnRefs->columns[0]->isSelected);
}

// Places a subquery in SET, in EXISTS within CASE, in a function argument inside an IN list, and
// directly after IN. The one on inner_table sits within the t2 query and must be skipped: whoever
// handles the t2 query has to walk that one for its own subqueries. The results arrive in the
// order of the text.
TEST(SqlWalk, FindsSubqueriesEverywhereButInsideOthers) {
  std::unique_ptr<SqlStatement> statement;
  ASSERT_EQ(
      SqlParser::Parse(
          u"UPDATE t SET a = (SELECT x FROM t1) WHERE CASE WHEN EXISTS (SELECT * FROM t2 WHERE "
          u"y IN (SELECT y FROM inner_table)) THEN 1 END IN (ABS((SELECT x FROM t3))) OR b IN "
          u"(SELECT x FROM t4)",
          &statement),
      kOk);
  std::vector<std::u16string> tables;
  // The loop ends when Next returns null. The walker refers to the statement, which has to outlive
  // it.
  for (SqlSubqueryRefs refs(*statement); SqlNode* node = refs.Next();) {
    // GetSubquery hides which kind of node holds the query, so EXISTS, IN and scalar forms are
    // read alike.
    tables.push_back(GetSubquery(*node)->tables->GetTableNames().front());
  }
  EXPECT_THAT(tables, ElementsAre(u"t1", u"t2", u"t3", u"t4"));
}

}  // namespace
}  // namespace tabrinx
