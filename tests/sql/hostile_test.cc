// SQL that is meant to exhaust the stack, the clock or the memory. The sizes are such that a
// recursive or exponential treatment would crash or never end.

#include <gtest/gtest.h>

#include <random>

#include "sql/evaluation/match.h"
#include "sql/subclauses.h"
#include "sql/walk.h"
#include "tests/sql/sample_row.h"

namespace tabrinx {
namespace {

std::string Nest(std::string_view before, std::string_view core, std::string_view after,
                 int depth) {
  return Repeat(before, depth).append(core) + Repeat(after, depth);
}

// Takes a condition through everything that walks a tree.
std::string Exercise(const std::string& condition) {
  const SampleRow row;
  const auto where = row.Prepare(condition);
  // A refusal is a proper outcome here; each test decides whether it is the right one.
  if (!where) return "refused";
  EXPECT_FALSE(where->GetSql().empty());
  while (SqlSubClause* clause = where->GetSubClauseEnumerator().Next()) {
    if (clause->IsIndexable()) clause->GetSearchValues();
  }
  SqlSubqueryRefs subqueries(*where);
  EXPECT_FALSE(where->IsFullyResolved());
  where->ClearResolved();
  // Satisfies tells only whether the row passes, so "false" also stands for NULL and for a
  // failure, such as a subquery that has not run.
  return row.Satisfies(*where) ? "true" : "false";
}

TEST(HostileSql, NestingWorksUpToItsLimitAndIsRefusedBeyond) {
  const struct {
    const char *before, *core, *after, *end, *result;
  } shapes[] = {
      {"(", "i = 3", ")", "", "true"},
      {"(", "i", ")", " = 3", "true"},
      {"NOT (", "i = 3", ")", "", "true"},
      {"i = 0 OR i = 3 AND (", "i = 3", ")", "", "true"},
      {"ABS(-", "i", ")", " = 3", "true"},
      {"COALESCE(n, ", "i", ")", " = 3", "true"},
      {"CASE WHEN ", "i = 3", " THEN 1 END = 1", "", "true"},
      {"EXISTS (SELECT * FROM u WHERE ", "i = 3", ")", "", "false"},
      {"(SELECT ", "i", " FROM u)", " = 3", "false"},
  };
  for (const auto& [before, core, after, end, result] : shapes) {
    // One limit holds for all these shapes: 256 levels work and 257 do not. As 256 is even, the
    // NOTs cancel out and give true.
    EXPECT_EQ(Exercise(Nest(before, core, after, 256) + end), result) << before;
    EXPECT_EQ(Exercise(Nest(before, core, after, 257) + end), "refused") << before;
  }
  EXPECT_EQ(Exercise(Nest("(", "i = 3", ")", 100000)), "refused");
  EXPECT_EQ(Exercise(Repeat("(", 100000)), "refused");
}

TEST(HostileSql, AmbiguousNestingIsNotReadOverAndOver) {
  // Whether a parenthesis holds a condition or a value shows only further on. Reading it both ways
  // at each of 120 levels could take 2^120 attempts.
  EXPECT_EQ(Exercise(Nest("(CASE WHEN ", "i = 3", " THEN 1 END) = 1", 120)), "true");
  // With an error in the innermost condition no reading succeeds, the worst case for a parser that
  // goes back and tries again.
  EXPECT_EQ(Exercise(Nest("(CASE WHEN ", "i = = 3", " THEN 1 END) = 1", 120)), "refused");
  EXPECT_EQ(Exercise(Repeat("CASE + ", 200) + "1 = 1"), "refused");
}

TEST(HostileSql, ChainsOfConditionsMayBeOfAnyLength) {
  EXPECT_EQ(Exercise(Repeat("i = 1 OR ", 50000) + "i = 3"), "true");
  EXPECT_EQ(Exercise(Repeat("i = 3 AND ", 50000) + "i = 1"), "false");
  // The error comes at the very end, after 40000 valid conditions have been read.
  EXPECT_EQ(Exercise(Repeat("i = 1 AND i = 2 OR ", 20000) + "= 3"), "refused");

  std::string manyColumns = "c = 0";
  // Gives 20001 different names, counting c. Comparing each with all those before it would take
  // some 200 million steps.
  for (int i = 0; i < 20000; ++i) manyColumns += " OR c" + std::to_string(i) + " = 0";
  std::unique_ptr<SqlNodeWhere> where;
  ASSERT_EQ(SqlParser::ParseFragment(FromUtf8(manyColumns), &where), SqlStatus::kOk);
  EXPECT_EQ(where->columnRefs->columns.size(), 20001u);
}

TEST(HostileSql, ArithmeticChainsAreBoundedAcrossParentheses) {
  EXPECT_EQ(Exercise("1" + Repeat(" + 1", 999) + " = 1000"), "true");
  // s occurs 900 times with three characters each, hence 2700.
  EXPECT_EQ(Exercise("CHAR_LENGTH(s" + Repeat(" || s", 899) + ") = 2700"), "true");
  EXPECT_EQ(Exercise("1" + Repeat(" + 1", 50000) + " = 1"), "refused");
  // Neither the 200 levels nor the 200 factors in each would be too many alone, as the limits
  // tested above show. Together they make 40000 multiplications, so the bound must count across
  // the parentheses.
  EXPECT_EQ(Exercise(Nest("(", "1", Repeat(" * 1", 200) + ")", 200) + " = 1"), "refused");
}

TEST(HostileSql, LongInListsAreSearched) {
  std::string numbers = "i IN (-1";
  std::string texts = "s IN (''";
  // Both lists hold the even numbers, written in descending order, so a search that needs sorted
  // values must sort them first.
  for (int i = 100000; i > 0; i -= 2) {
    numbers += "," + std::to_string(i);
    texts += ",'" + std::to_string(i) + "'";
  }
  SampleRow row;
  const auto where = row.Prepare(numbers + ") AND " + texts + ")");
  // These are pointers to the values of the row, so the changes made in the loop are seen without
  // collecting them again.
  const std::vector<const VARIANT*> values = row.ValuesFor(*where->columnRefs);
  for (int i = 1; i <= 100000; ++i) {
    row[u"i"].SetInteger(i);
    // Only multiples of 6 pass both lists. For 6 both values are 6; for 3 both are odd; for 4 s is
    // 5, which is missing; for 5 s is 6, but i is odd.
    row[u"s"].SetText(FromUtf8(std::to_string(i % 3 == 0 ? i : i + 1)));
    ASSERT_EQ(where->Test(values), i % 6 == 0 ? S_OK : S_FALSE) << i;
  }
}

TEST(HostileSql, PatternsCannotStallAMatch) {
  const std::string text = "'" + Repeat("a", 5000) + "'";
  const SampleRow row;
  // Going back to each earlier % would try the countless ways to place 12 letters among 5000
  // before finding that there is no b.
  EXPECT_EQ(row.Test(text + " LIKE '" + Repeat("%a", 12) + "b'"), "false");
  EXPECT_EQ(row.Test(text + " LIKE '" + Repeat("%_a", 1000) + "'"), "true");
  // Giving up is a failure and not a mismatch, or NOT would turn it into true.
  EXPECT_EQ(row.Test("'" + Repeat("a", 60) + "' NOT SIMILAR TO '(a*)*(a|aa)*b'"), "failed");
  EXPECT_EQ(row.Test("s SIMILAR TO '" + Nest("(", "a", ")", 16000) + "'"), "refused");
}

TEST(HostileSql, EachMatchHasItsOwnBudgetOfSteps) {
  const auto pattern = SqlSimilarToPattern::Compile(FromUtf8(Repeat("[ab]*", 100) + "c"));
  ASSERT_NE(pattern, nullptr);
  // No value means that the steps ran out, which is different from false.
  EXPECT_EQ(pattern->Match(FromUtf8(Repeat("ab", 16000))), std::nullopt);
  // The same pattern then matches a far longer text, so the steps used up before are not charged
  // to this call.
  EXPECT_EQ(pattern->Match(std::u16string(2'000'000, u'a') + u'c'), true);
}

TEST(HostileSql, APatternMayHaveFewAnchorsButManyAlternatives) {
  const SampleRow row;
  // Makes 256 anchors, which all hold at the end of abc. One more is refused below, whichever kind
  // it is.
  EXPECT_EQ(row.Test("s SIMILAR TO 'abc" + Repeat("$\\>", 128) + "'"), "true");
  for (const char* anchor : {"$", "\\<", "\\>", "[[:<:]]", "[[:>:]]"}) {
    EXPECT_EQ(row.Test("s SIMILAR TO '" + Repeat(anchor, 257) + "'"), "refused") << anchor;
  }
  // An escaped $ is an ordinary character, so these 5000 do not count as anchors. Only the last
  // alternative matches.
  EXPECT_EQ(row.Test("s SIMILAR TO '" + Repeat("\\$5|", 5000) + "abc'"), "true");
}

// Mutates valid conditions token by token, so that many of the results get past the parser.
TEST(HostileSql, TokenSoupIsRefusedOrRuns) {
  const std::vector<std::vector<std::string>> seeds = {
      {"NOT", "(", "i", "+", "d", "*", "2", ">", "f", "OR", "ns", "IS", "NOT", "NULL", ")"},
      {"CASE", "s", "WHEN", "'a'", "THEN", "dt", "ELSE", "NULL", "END", "<", "DATE",
       "'2001-02-03'"},
      {"SUBSTRING", "(", "s", "||", "g", ",", "-", "1e30", ",", "n", ")", "LIKE", "'%'"},
      {"CAST", "(", "COALESCE", "(", "?", ",", "i", ")", "AS", "DATE", ")", "IN", "(", "dt", ")"},
      {"MOD", "(", "i", ",", "0", ")", "BETWEEN", "ROUND", "(", "d", ",", "f", ")", "AND", "n"},
      {"shape", "=", "NULL", "AND", "xml", "IN", "(", "SELECT", "t", ".", "a", "FROM", "t", ")"},
      {"NULLIF", "(", "s", ",", "\"s\"", ")", "SIMILAR", "TO", "'(a|b)*'", ";", "'", "\"", "*"},
  };
  std::mt19937 random(1);
  const auto pick = [&random](const auto& list) { return list[random() % list.size()]; };
  int accepted = 0;
  for (int round = 0; round < 20000; ++round) {
    std::vector<std::string> tokens = pick(seeds);
    for (int edits = 1 + random() % 2; edits > 0; --edits) {
      // The list cannot run empty: the shortest seed has 12 tokens, and at most two are erased.
      const auto place = tokens.begin() + random() % tokens.size();
      if (random() % 4 == 0) {
        tokens.erase(place);
      } else {
        *place = (random() % 4 == 0 ? *place + " " : "") + pick(pick(seeds));
      }
    }
    std::string condition;
    for (const std::string& token : tokens) condition += token + " ";
    if (Exercise(condition) == "refused") continue;
    ++accepted;
    // What is accepted prints as SQL that means the same. The exception is "= NULL": it prints as
    // IS NULL, which is read only behind a column.
    if (condition.find("= NULL") != std::string::npos) continue;
    const SampleRow row;
    const std::string printed = ToUtf8(row.Prepare(condition)->GetSql());
    ASSERT_EQ(row.Test(printed), row.Test(condition)) << condition << " printed as " << printed;
  }
  // Guards the test itself: if nearly all conditions were refused, the comparison above would
  // hardly ever run.
  EXPECT_GT(accepted, 500);
}

}  // namespace
}  // namespace tabrinx
