// The values of conditions, expressions and function calls.

#include <gtest/gtest.h>

#include <initializer_list>
#include <limits>
#include <random>

#include "sql/evaluation/match.h"
#include "sql/walk.h"
#include "tests/sql/sample_row.h"

namespace tabrinx {
namespace {

using Cases = std::initializer_list<std::pair<const char*, const char*>>;

void ExpectConditions(const char* result, std::initializer_list<const char*> conditions) {
  const SampleRow row;
  for (const char* condition : conditions) EXPECT_EQ(row.Test(condition), result) << condition;
}

void ExpectValues(Cases cases) {
  const SampleRow row;
  for (const auto& [sql, value] : cases) EXPECT_EQ(row.Compute(sql), value) << sql;
}

TEST(SqlEvaluate, FollowsThreeValuedLogic) {
  // Ordered so that AND is the minimum, OR the maximum and NOT the mirror image.
  const std::string conditions[] = {"i = 0", "n = 0", "i = 3"};
  // The index is the rank: false 0, NULL 1, true 2. Each condition has the result of the same
  // index, so NOT maps a to 2 - a and leaves NULL at 1.
  const std::string results[] = {"false", "NULL", "true"};
  const SampleRow row;
  for (int a = 0; a < 3; ++a) {
    EXPECT_EQ(row.Test("NOT " + conditions[a]), results[2 - a]);
    for (int b = 0; b < 3; ++b) {
      for (int c = 0; c < 3; ++c) {
        const auto test = [&](const char* first, const char* second) {
          return row.Test(conditions[a] + first + conditions[b] + second + conditions[c]);
        };
        EXPECT_EQ(test(" AND ", " AND "), results[std::min({a, b, c})]);
        EXPECT_EQ(test(" OR ", " OR "), results[std::max({a, b, c})]);
        // NOT binds tighter than AND, and AND tighter than OR. For a = 0, b = 2, c = 1 this is
        // max(0, min(2, 1)) = 1, which is NULL.
        EXPECT_EQ(test(" OR ", " AND NOT "), results[std::max(a, std::min(b, 2 - c))]);
      }
    }
  }
}

TEST(SqlEvaluate, TreatsNull) {
  // A literal NULL on the right of = or <> makes a null test, so n = NULL is true. IN answers true
  // or false for nulls: a null matches a null in the list and nothing else, hence n NOT IN (1, 2)
  // is true and 2 IN (1, NULL) is false.
  ExpectConditions("true",
                   {"n IS NULL", "n = NULL", "i <> NULL", "NULL = NULL", "shape IS NOT NULL",
                    "noshape IS NULL", "xml IS NOT NULL", "NULL IN (1, NULL)", "n NOT IN (1, 2)",
                    "i IN (n, 3)", "i NOT IN (1, NULL)"});
  ExpectConditions("false", {"i IS NULL", "NULL <> NULL", "2 IN (1, NULL)", "n IN (0)", "0 IN (n)",
                             "'' IN (ns)", "'' IN (NULL)"});
  // Elsewhere a null operand makes the result NULL. On the left the literal is no null test, so
  // NULL = i stays NULL. A parameter that was never bound counts as null too.
  ExpectConditions("NULL", {"n = n", "i < NULL", "NULL = i", "n <> 1", "ns LIKE '%'", "s LIKE ns",
                            "i BETWEEN n AND 5", "n + 1 = 1", "s || ns = s", "i = ?"});
}

TEST(SqlEvaluate, ComparesNumbersWithTheToleranceOfTheirType) {
  // The slack depends on the operands: f equals both 0.1 and 0.10000001, while i, which is 3, is
  // still less than 3.0000001. In doubles 0.1 + 0.2 is 0.30000000000000004, so even that
  // comparison needs some slack.
  ExpectConditions("true", {"f = 0.1", "f <= 0.1", "f >= 0.1", "f * 2 = 0.2", "f IN (7, 0.1, -1)",
                            "f IN (0.10000001)", "f IN (i, 0.1)", "f BETWEEN 0 AND 0.1",
                            "0.1 + 0.2 = 0.3", "i < 3.0000001", "5 BETWEEN 1 AND 5", "2 < d",
                            "i NOT BETWEEN 4 AND 5", "dt > DATE '2010-05-06'",
                            "dt = TIMESTAMP '2010-05-06 07:08:09'", "1e308 < 1.7e308"});
  // The bounds of BETWEEN count in the order written: 5 is not at least 6, so the second case is
  // false.
  ExpectConditions("false", {"f > 0.1", "f <> 0.1", "f IN (0.1001, 0.0999)", "i = 3.0000001",
                             "5 BETWEEN 6 AND 1", "i NOT IN (5, 4, 3)"});
}

TEST(SqlEvaluate, DivisionByZeroEqualsNoFiniteNumber) {
  // A number other than zero, divided by zero, gives an infinity with the sign of the dividend. It
  // equals another infinity of that sign and lies beyond 1e308.
  ExpectConditions("true", {"d / 0 = 1 / 0", "d / 0 > 1e308", "-d / 0 < 0", "f / 0 NOT IN (5)"});
  ExpectConditions("false", {"d / 0 = 5", "d / 0 = -1 / 0", "f / 0 BETWEEN 1 AND 2"});
  // 0 / 0 acts as null, even in IN and under NOT. In the BETWEEN, 3 <= 5 holds, but the unknown
  // lower bound leaves the whole NULL.
  ExpectConditions("NULL", {"0 / 0 = 5", "5 <> 0 / 0", "0 / 0 > 1", "NOT 0 / 0 IN (1)",
                            "i BETWEEN 0 / 0 AND 5"});
}

TEST(SqlEvaluate, ComparesTexts) {
  // Blanks at the end do not count for = and IN but do for LIKE. SIMILAR TO must cover the whole
  // text, so 'b' does not match abc, and 'a|ab|abc' matches only if the search goes on after the
  // shorter alternatives. There % is an ordinary character, and the emoji, two UTF-16 units, is
  // one character to '.'.
  ExpectConditions(
      "true", {"s = 'abc  '", "s < 'abcd'", "s > 'ABD'", "s IN ('x', 'abc ', 'a')", "'abc ' IN (s)",
               "s BETWEEN 'ab' AND 'abc'", "s LIKE 'a_c'", "s NOT LIKE 'A%'", "s NOT LIKE 'abc '",
               "'a%b' LIKE 'a!%b' ESCAPE '!'", "s SIMILAR TO '(a|x)[b-c]+'", "s NOT SIMILAR TO 'b'",
               "s NOT SIMILAR TO 'a%'", "s SIMILAR TO 'a|ab|abc'", "'😀' SIMILAR TO '.'",
               "s NOT SIMILAR TO '[A-Z]+'"});
}

TEST(SqlEvaluate, IgnoresTheCaseOfGuids) {
  ExpectConditions("true", {"g = '{abcdef01-0000-0000-0000-00000000000f}'", "g LIKE '{abc%'",
                            "g IN ('{B', '{abcdef01-0000-0000-0000-00000000000f}')",
                            "g BETWEEN '{a' AND '{b'", "'{b' > g"});
}

TEST(SqlEvaluate, AFailureRejectsTheRowEvenUnderNot) {
  // A failed cast is neither false nor NULL: NOT cannot make it true, and a true operand to its
  // right does not rescue the row.
  ExpectConditions("failed", {"CAST(s AS INTEGER) = 1", "NOT CAST(s AS INTEGER) = 1",
                              "CAST(s AS INTEGER) = 1 OR i = 3"});
  // The first true operand settles an OR, so the cast behind it does no harm.
  ExpectConditions("true", {"i = 3 OR CAST(s AS INTEGER) = 1"});
}

TEST(SqlEvaluate, ComputesOperatorsAndCase) {
  // Division keeps its fraction: -3 * 2.5 + 0.25 is -7.25. CASE with an operand is stricter than
  // =: 'abc ' does not match s, so the second WHEN gives 2, and a null operand does not even match
  // WHEN NULL.
  ExpectValues({
      {"-i * d + 1 / 4", "-7.25"},
      {"dt + 1", "#5/7/2010 7:08:09 AM"},
      {"DATE '2001-01-01' - DATE '2000-01-01'", "366"},
      {"s || ('-' || UPPER(s)) || s", "'abc-ABCabc'"},
      {"ns || s", "NULL"},
      {"CASE WHEN n = 1 THEN 'x' WHEN i = 3 THEN s ELSE 'y' END", "'abc'"},
      {"CASE WHEN n = 1 THEN 1 END", "NULL"},
      {"CASE s WHEN 'abc ' THEN 1 WHEN 'abc' THEN 2 END", "2"},
      {"CASE n WHEN 0 THEN 1 WHEN NULL THEN 2 ELSE 3 END", "3"},
      {"CASE ns WHEN '' THEN 1 ELSE 3 END", "3"},
  });
}

TEST(SqlFunctions, Numbers) {
  // MOD drops fractions first: MOD(7.9, 2.9) is 7 mod 2 = 1, and 0.5 becomes a divisor of 0, hence
  // NULL. The sign follows the dividend. 1e30 fits no integer; -8 is the remainder of the lowest
  // integer, which ends in 8 at 32 and at 64 bits. ROUND takes halves away from zero, and digit
  // counts such as 400, whose power of ten no double can hold, must still give a finite result.
  ExpectValues({
      {"ABS(-d) + CEILING(d) + FLOOR(-d)", "2.5"},
      {"POWER(2, 10) * SIGN(-d) + SIGN(0)", "-1024"},
      {"ACOS(0.5)", "1.0471975511966"},
      {"ASIN(0.5)", "0.523598775598299"},
      {"ATAN(1) * 4", "3.14159265358979"},
      {"COS(1)", "0.54030230586814"},
      {"SIN(1)", "0.841470984807897"},
      {"TAN(1)", "1.5574077246549"},
      {"COSH(1)", "1.54308063481524"},
      {"SINH(1)", "1.1752011936438"},
      {"TANH(1)", "0.761594155955765"},
      {"LOG(10)", "2.30258509299405"},
      {"LOG10(1000)", "3"},
      {"ABS(n)", "NULL"},
      {"MOD(-7, 3)", "-1"},
      {"MOD(7.9, 2.9)", "1"},
      {"MOD(7, 0.5)", "NULL"},
      {"MOD(-2147483648, -1)", "0"},
      {"MOD(1e30, 10)", "-8"},
      {"ROUND(2.5, 0)", "3"},
      {"ROUND(-2.5, 0)", "-3"},
      {"ROUND(1234.5678, 2)", "1234.57"},
      {"ROUND(1250, -2)", "1300"},
      {"ROUND(d, 400)", "2.5"},
      {"ROUND(d, -400)", "0"},
      {"ROUND(d, -1e30)", "0"},
      {"ROUND(1e300, 10)", "1E+300"},
      {"TRUNCATE(-1.99, 0)", "-1"},
      {"TRUNCATE(1999, -3)", "1000"},
  });
}

TEST(SqlFunctions, TruncateKeepsEveryNumberThatHasNoMoreDecimals) {
  for (int cents = -20000; cents <= 20000; ++cents) {
    // Binary fractions make this delicate: 0.29 * 100 is 28.999999999999996 in doubles, so simply
    // cutting the scaled value would turn 0.29 into 0.28.
    const double amount = cents / 100.0;
    ASSERT_EQ(RoundToPower(amount, -2, false), amount);
    // Integer division cuts toward zero as truncation does: -199 gives -19 and so -1.9.
    ASSERT_EQ(RoundToPower(amount, -1, false), (cents / 10) / 10.0);
  }
}

TEST(SqlFunctions, Texts) {
  // Lengths are in UTF-16 units, so the emoji counts as two. A negative length in SUBSTRING means
  // up to the end, and position 0 lies before the text and uses up one of the two characters asked
  // for. TRIM heeds only the first character of its set: with 'xa' the x goes and the a stays.
  ExpectValues({
      {"CHAR_LENGTH('a😀 ')", "4"},
      {"CONCAT(UPPER('éa'), LOWER('ÄB'))", "'ÉAäb'"},
      {"CONCAT(s, NULL)", "NULL"},
      {"POSITION('b' IN s)", "2"},
      {"POSITION('B' IN s)", "0"},
      {"POSITION('' IN '')", "1"},
      {"SUBSTRING('abcdef' FROM 2 FOR 3)", "'bcd'"},
      {"SUBSTRING(s, 2, 2147483647)", "'bc'"},
      {"SUBSTRING(s, 2, -1)", "'bc'"},
      {"SUBSTRING(s, 5, 1)", "''"},
      {"SUBSTRING(s, 0, 2)", "'a'"},
      {"SUBSTRING(s, 1e30, 2)", "''"},
      {"TRIM(BOTH 'xa' FROM 'xxabcxx')", "'abc'"},
      {"TRIM(LEADING 'x' FROM 'xxabcxx')", "'abcxx'"},
      {"TRIM(TRAILING 'x' FROM 'xxabcxx')", "'xxabc'"},
      {"TRIM(BOTH 'x' FROM 'xxx')", "''"},
      {"TRIM(BOTH '' FROM ' a')", "' a'"},
  });
}

TEST(SqlFunctions, DatesCastsAndNulls) {
  // Day numbers count from 1899-12-30, so 1900-01-01 is 2 and 2.5 is noon on that day. A number
  // too far out for a date fails and does not become NULL. The length in CHAR(1) does not shorten
  // the text, and NULLIF, unlike =, tells 'abc ' from s.
  ExpectValues({
      {"EXTRACT(YEAR FROM dt) * 10000 + EXTRACT(MONTH FROM dt) * 100 + EXTRACT(DAY FROM dt)",
       "20100506"},
      {"EXTRACT(HOUR FROM dt) * 10000 + EXTRACT(MINUTE FROM dt) * 100 + EXTRACT(SECOND FROM dt)",
       "70809"},
      {"EXTRACT(YEAR FROM dt + 1e9)", "failed"},
      {"CAST(' -1.5e2 ' AS INTEGER)", "-150"},
      {"CAST('1,000' AS INTEGER)", "failed"},
      {"CAST('1e999' AS REAL)", "failed"},
      {"CAST(DATE '1900-01-01' AS INTEGER)", "2"},
      {"CAST(12.5 AS VARCHAR(9))", "'12.5'"},
      {"CAST(dt AS VARCHAR(9))", "'5/6/2010'"},
      {"CAST(s AS CHAR(1))", "'abc'"},
      {"CAST('1800-02-03 18:00' AS TIMESTAMP)", "#2/3/1800"},
      {"CAST(2.5 AS DATE)", "#1/1/1900 12:00:00 PM"},
      {"CAST(1e9 AS DATE)", "failed"},
      {"CAST(ns AS DATE)", "NULL"},
      {"COALESCE(NULL, n, i, 4)", "3"},
      {"COALESCE(ns, s)", "'abc'"},
      {"COALESCE(NULL)", "NULL"},
      {"NULLIF(i, 3)", "NULL"},
      {"NULLIF(0, n)", "0"},
      {"NULLIF(ns, s)", "NULL"},
      {"NULLIF(s, 'abc ')", "'abc'"},
  });
  // A time without a date is a fraction of day 0, so CURRENT_TIME is below 1899-12-31 at any hour.
  ExpectConditions("true",
                   {"CURRENT_TIMESTAMP > DATE '2020-01-01'", "CURRENT_TIME < DATE '1899-12-31'",
                    "CURRENT_DATE > dt AND EXTRACT(SECOND FROM CURRENT_DATE) = 0"});
}

TEST(SqlEvaluate, NothingOfOneRowLeaksIntoTheNext) {
  SampleRow row;
  const auto where = row.Prepare("CASE i WHEN 3 THEN s || 'x' END = 'abcx' OR d IN (i, 9)");
  EXPECT_TRUE(row.Satisfies(*where));
  // If the old i of 3 lingered, both halves would pass: the CASE would still give abcx, and d, now
  // 3, would be in (3, 9).
  row[u"i"].SetNull();
  row[u"d"].SetDouble(3);
  EXPECT_FALSE(row.Satisfies(*where));
  row[u"i"].SetInteger(3);
  // This makes the first half NULL, so the row passes only through d IN (3, 9). A null flag left
  // over from the row before would block it.
  row[u"s"].SetNull();
  EXPECT_TRUE(row.Satisfies(*where));
}

TEST(SqlEvaluate, ARowWhoseValuesDoNotBindIsRejected) {
  SampleRow row;
  const auto where = row.Prepare("s <> 'x'");
  ASSERT_TRUE(row.Satisfies(*where));
  // The empty list holds no value for s. Testing with the abc bound just before would accept the
  // row, so a failed binding has to reject it. The same goes for the number put into s below.
  EXPECT_EQ(where->Test({}), S_FALSE);
  row[u"s"].SetDouble(1);
  EXPECT_FALSE(row.Satisfies(*where));
}

TEST(SqlEvaluate, ParametersKeepACopyOfTheirValue) {
  const SampleRow row;
  const auto where = row.Prepare("s = ? AND i IN (0, ?)");
  ASSERT_EQ(where->GetParameterCount(), 2u);
  // The parameter takes its type from s beside it, so a number is refused. The next call fails
  // because parameters count from 1.
  EXPECT_FALSE(where->BindParameter(1, Variant(3)));
  EXPECT_FALSE(where->BindParameter(0, Variant(3)));
  // The Variant is gone after this statement, so the later tests work only if its text was copied.
  // The second parameter is still null, and 3 is not in (0, NULL).
  EXPECT_TRUE(where->BindParameter(1, Variant(u"abc")));
  EXPECT_FALSE(row.Satisfies(*where));
  EXPECT_TRUE(where->BindParameter(2, Variant(3)));
  EXPECT_TRUE(row.Satisfies(*where));
  where->columnRefs->ClearParameterBindings();
  EXPECT_FALSE(row.Satisfies(*where));
}

TEST(SqlEvaluate, SelectItemsTakeTheirValues) {
  const SampleRow row;
  std::unique_ptr<SqlNodeSelectList> list;
  ASSERT_EQ(SqlParser::ParseFragment(u"d, s || '!'", &list), SqlStatus::kOk);
  // The order matters: Resolve needs the column types, and Evaluate needs the bound values.
  row.TypeColumns(*list->columnRefs);
  ASSERT_EQ(list->Resolve(), SqlStatus::kOk);
  ASSERT_TRUE(list->columnRefs->Bind(row.ValuesFor(*list->columnRefs)));
  ASSERT_TRUE(list->Evaluate(list->columnRefs.get()));

  // Starts as a number, so that GetValue must replace the type as well as the content.
  Variant value(7.0);
  ASSERT_TRUE(list->sublists[1]->GetValue(&value));
  EXPECT_EQ(value, Variant(u"abc!"));
  qarvFieldType type = qarvFieldTypeOID;
  int32_t length = 0;
  EXPECT_TRUE(list->sublists[1]->GetResultFieldType(type, length));
  EXPECT_EQ(std::pair(type, length), std::pair(qarvFieldTypeString, 4096));
}

TEST(SqlSubqueries, NoRowPassesBeforeTheSubqueryHasRun) {
  // A subquery that has not run is a failure, not an empty result. Taken as empty, it would make
  // NOT EXISTS and NOT IN true and let the row pass.
  ExpectConditions("failed", {"NOT EXISTS (SELECT * FROM u)", "i NOT IN (SELECT a FROM u)",
                              "i <> (SELECT a FROM u)"});
}

TEST(SqlSubqueries, ResultsActAsLiterals) {
  const SampleRow row;
  const auto where = row.Prepare(
      "NOT EXISTS (SELECT * FROM u) AND i NOT IN (SELECT a FROM u) AND s = (SELECT b FROM u)");
  SqlSubqueryRefs refs(*where);
  // Next() hands out the subqueries in the order of the text, and the casts rely on it: EXISTS,
  // then the IN list, then the scalar.
  refs.Next()->As<SqlNodeExists>()->SetResult(false);
  SqlNodeValues& list = *refs.Next()->As<SqlNodeValues>();
  SqlNodeScalarSubquery& scalar = *refs.Next()->As<SqlNodeScalarSubquery>();
  // Begins a result without rows, which counts as run: i NOT IN an empty list is true.
  list.BeginResult();
  ASSERT_TRUE(scalar.SetResult(Variant(u"abc")));
  EXPECT_TRUE(row.Satisfies(*where));

  // The values come unsorted, with a NaN that has no place in any order. The 3 must be found all
  // the same, which makes NOT IN false.
  for (const double number : {9.0, std::numeric_limits<double>::quiet_NaN(), 3.0, 1.0}) {
    ASSERT_TRUE(list.AppendVariant(Variant(number)));
  }
  EXPECT_FALSE(row.Satisfies(*where));

  // Starting again drops the old values. If the 3 were still there, the condition would be false;
  // now the null scalar alone decides, and it is NULL.
  list.BeginResult();
  ASSERT_TRUE(scalar.SetResult(Variant::Null()));
  EXPECT_FALSE(row.Satisfies(*where));
  EXPECT_TRUE(where->isNull);
}

TEST(SqlSubqueries, AResultOfAnotherTypeIsRefused) {
  const SampleRow row;
  const auto where =
      row.Prepare("s = (SELECT a FROM k) OR s IN (SELECT a FROM k) OR s = (SELECT a FROM k) + 1");
  SqlSubqueryRefs refs(*where);
  // The text column s settles the type of the first two subqueries, so a number is refused at
  // once.
  EXPECT_FALSE(refs.Next()->As<SqlNodeScalarSubquery>()->SetResult(Variant(1)));
  EXPECT_FALSE(refs.Next()->As<SqlNodeValues>()->AppendVariant(Variant(1)));
  // Nothing beside this one tells its type, so the next resolution finds the mismatch.
  EXPECT_TRUE(refs.Next()->As<SqlNodeScalarSubquery>()->SetResult(Variant(1)));
  EXPECT_EQ(where->Resolve(), SqlStatus::kTypeError);
}

// The definition of LIKE, at exponential cost.
bool LikeByDefinition(std::u16string_view text, std::u16string_view pattern, char16_t escape) {
  if (pattern.empty()) return text.empty();
  // An escape takes the next character with it, which then stands for itself. It is checked before
  // % and _, so it wins when it is one of them.
  const size_t step = pattern[0] == escape ? 2 : 1;
  if (step == 1 && pattern[0] == u'%') {
    // The % either matches nothing and is dropped, or takes one character and stays.
    return LikeByDefinition(text, pattern.substr(1), escape) ||
           (!text.empty() && LikeByDefinition(text.substr(1), pattern, escape));
  }
  // This also covers an escape at the end of the pattern, which matches no text.
  if (text.empty() || pattern.size() < step) return false;
  return (pattern[step - 1] == text[0] || (step == 1 && pattern[0] == u'_')) &&
         LikeByDefinition(text.substr(1), pattern.substr(step), escape);
}

TEST(SqlMatch, LikeAgreesWithItsDefinition) {
  // The fixed seed repeats the same cases in each run, so a failure can be reproduced.
  std::mt19937 random(1);
  const auto pick = [&random](std::u16string_view letters, size_t maxLength) {
    std::u16string text(random() % (maxLength + 1), u' ');
    for (char16_t& c : text) c = letters[random() % letters.size()];
    return text;
  };
  for (int i = 0; i < 100000; ++i) {
    const std::u16string text = pick(u"aaab%!", 7);
    const std::u16string pattern = pick(u"aab%%_!", 6);
    // Picks NUL, !, % or _ in turn. NUL occurs in no generated pattern, so those rounds run
    // without an escape.
    const char16_t escape = u"\0!%_"[i % 4];
    ASSERT_EQ(SqlLikeMatch(text, pattern, escape), LikeByDefinition(text, pattern, escape))
        << ToUtf8(text) << " LIKE " << ToUtf8(pattern) << " ESCAPE " << int{escape};
  }
}

TEST(SqlMatch, TrailingBlanksNeverChangeTheOrder) {
  // A tab sorts below a blank, so padding the shorter text with blanks would put it after the
  // other. Dropping the blanks leaves abc as a prefix, which comes first.
  EXPECT_EQ(SqlCompareText(u"abc", u"abc\t"), -1);
  EXPECT_EQ(SqlCompareText(u"abc ", u"abc\t"), -1);
  EXPECT_EQ(SqlCompareText(u"", u"  "), 0);
  // Four units of the first text are ab and two blanks, which equal ab; the fifth lets the x in.
  EXPECT_EQ(SqlCompareTextN(u"ab  x", u"ab", 4), 0);
  EXPECT_EQ(SqlCompareTextN(u"ab  x", u"ab", 5), 1);
}

}  // namespace
}  // namespace tabrinx
