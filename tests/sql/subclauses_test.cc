// What a condition offers to the indexes, and that their answers never change a result.

#include "sql/subclauses.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "sql/walk.h"
#include "tests/sql/sample_row.h"

namespace tabrinx {
namespace {

// Collects the clauses an index could answer, in the order the enumerator gives them. The pointers
// belong to the tree in where and die with it.
std::vector<SqlSubClause*> IndexableClauses(SqlNodeWhere& where) {
  std::vector<SqlSubClause*> clauses;
  SqlSubClauseEnumerator& all = where.GetSubClauseEnumerator();
  // The enumerator belongs to the condition and keeps its position, so it has to be rewound before
  // use.
  for (all.Reset(); SqlSubClause* clause = all.Next();) {
    if (clause->IsIndexable()) clauses.push_back(clause);
  }
  return clauses;
}

// The relation is told from the column's side: 5 < d becomes SEARCH_GT, and NOT 5 >= d means 5 < d
// and gives the same. Clauses below OR, or below a NOT around a whole AND, are not offered, since
// they need not hold for a matching row. The empty lists also cover comparisons without a known
// constant, such as i = d or i = ?.
TEST(SqlSubClauses, NameTheRelationOfTheColumn) {
  const std::pair<const char*, std::vector<SqlSearchOperator>> cases[] = {
      {"i = 1 AND (5 < d AND s LIKE 'a%')", {SEARCH_EQ, SEARCH_GT, SEARCH_LIKE}},
      {"NOT 5 >= d AND (i = 1 OR i = 2)", {SEARCH_GT}},
      {"i IS NULL AND NOT i IS NULL", {SEARCH_IS_NULL, SEARCH_IS_NOT_NULL}},
      {"NOT s SIMILAR TO 'a' AND NOT s LIKE 'a'", {SEARCH_NOT_SIMILAR, SEARCH_NOT_LIKE}},
      {"NOT (i = 1 AND d = 2)", {}},
      {"NOT (NOT i = 1)", {}},
      {"i = d AND i = 1 + 1 AND i = ? AND i IN (1, NULL) AND 1 = 1", {}},
      {"s LIKE 'x%' ESCAPE '!' AND 'abc' LIKE s AND NULL = i", {}},
      {"i IN (SELECT a FROM u) AND i = (SELECT a FROM u)", {}},
  };
  const SampleRow row;
  for (const auto& [condition, expected] : cases) {
    const auto where = row.Prepare(condition);
    std::vector<SqlSearchOperator> found;
    for (SqlSubClause* clause : IndexableClauses(*where))
      found.push_back(clause->GetSearchOperator());
    EXPECT_EQ(found, expected) << condition;
  }
}

TEST(SqlSubClauses, HandOutColumnFunctionAndValues) {
  // The temporary row is gone after this statement, which is fine because the tree has already
  // taken over the column types.
  const auto where = SampleRow().Prepare(
      "'x' = LOWER(t.s) AND dt BETWEEN DATE '1900-01-01' AND DATE '1900-01-02' AND "
      "i = (SELECT a FROM u)");
  // This has to precede the collection. Until the subquery has a result its clause is not
  // indexable, as the test above shows, and the count would be 2.
  SqlSubqueryRefs(*where).Next()->As<SqlNodeScalarSubquery>()->SetResult(Variant(7));
  const std::vector<SqlSubClause*> clauses = IndexableClauses(*where);
  ASSERT_EQ(clauses.size(), 3u);

  EXPECT_EQ(clauses[0]->GetColumnName(), u"s");
  ASSERT_TRUE(clauses[0]->HasFunction());
  EXPECT_EQ(clauses[0]->GetFunctionId(), SqlFunctionId::kLower);
  EXPECT_EQ(clauses[0]->GetSearchValues(), std::vector{Variant(u"x")});
  EXPECT_EQ(clauses[2]->GetSearchValues(), std::vector{Variant(7.0)});

  std::vector<Variant> bounds;
  clauses[1]->BeginValues();
  for (Variant value; clauses[1]->NextValue(&value);) bounds.push_back(value);
  // Dates count days from 1899-12-30, so 1900-01-01 is 2 and 1900-01-02 is 3.
  EXPECT_EQ(bounds, (std::vector{Variant(2.0, VT_DATE), Variant(3.0, VT_DATE)}));
}

// The row has i = 3 and d = 2.5, so both clauses are false for it. Once marked they count as true,
// and the row passes until the marks are cleared.
TEST(SqlSubClauses, MarksLastUntilTheyAreCleared) {
  const SampleRow row;
  const auto where = row.Prepare("i = 0 AND NOT d = 2.5");
  const std::vector<SqlSubClause*> clauses = IndexableClauses(*where);
  EXPECT_EQ(clauses[0]->MarkResolved(), S_OK);
  EXPECT_FALSE(where->IsFullyResolved());
  EXPECT_EQ(clauses[1]->MarkResolved(), S_OK);
  EXPECT_TRUE(where->IsFullyResolved());
  EXPECT_TRUE(row.Satisfies(*where));
  where->ClearResolved();
  EXPECT_FALSE(row.Satisfies(*where));
}

TEST(SqlSubClauses, RowsFromASorterPassWhateverTheShapeOfTheCondition) {
  const SampleRow row;
  const auto where = row.Prepare("NOT (i = 3 AND d = 2.5)");
  // A single clause under this NOT cannot be marked: taking it as true would alter the outcome of
  // the negation. MarkAllResolved sets the condition as a whole instead.
  EXPECT_EQ(where->GetSubClauseEnumerator().Next()->MarkResolved(), E_FAIL);
  where->MarkAllResolved();
  EXPECT_TRUE(where->IsFullyResolved());
  EXPECT_TRUE(row.Satisfies(*where));
}

// Whether an exact index would deliver a row with this key.
bool IndexFinds(const SqlSubClause& clause, const Variant& key) {
  const SqlSearchOperator relation = clause.GetSearchOperator();
  // For a NULL key only IS NULL and NOT IN deliver the row.
  if (key.IsNull()) return relation == SEARCH_IS_NULL || relation == SEARCH_NOT_IN;
  if (relation == SEARCH_IS_NULL || relation == SEARCH_IS_NOT_NULL)
    return relation != SEARCH_IS_NULL;
  std::vector<double> values;
  for (const Variant& value : clause.GetSearchValues()) values.push_back(value.dblVal);
  const double x = key.ToDouble();
  switch (relation) {
    case SEARCH_LT:
      return x < values[0];
    case SEARCH_LE:
      return x <= values[0];
    case SEARCH_GT:
      return x > values[0];
    case SEARCH_GE:
      return x >= values[0];
    case SEARCH_BETWEEN:
    case SEARCH_NOT_BETWEEN:
      // For NOT BETWEEN the equality inverts the range test: x = 2 with bounds 0 and 1 gives false
      // == false, so the row is delivered.
      return (values[0] <= x && x <= values[1]) == (relation == SEARCH_BETWEEN);
    default:
      // Covers =, <>, IN and NOT IN by one count. For i <> 2 and x = 3 the count is 0, and false
      // == false delivers the row.
      return (std::ranges::count(values, x) > 0) ==
             (relation == SEARCH_EQ || relation == SEARCH_IN);
  }
}

// Builds a nested condition at most depth levels deep. Choices 3 and 4 both give AND, the joint
// below which clauses stay indexable. The right-hand side has no parentheses, so operator
// precedence is exercised too.
std::string RandomCondition(std::mt19937& random, int depth) {
  // clang-format off
  static const char* const kComparisons[] = {
      "i = 1", "i <> 2", "1 < i", "2 >= i", "i > 1", "n <= 1", "1 > n", "1 <= n", "n IS NULL",
      "i IS NOT NULL", "i IN (0, 2)", "n NOT IN (1, 2)", "n BETWEEN 1 AND 2", "i NOT BETWEEN 0 AND 1"};
  // clang-format on
  const unsigned choice = depth == 0 ? 0 : random() % 5;
  if (choice == 0) return kComparisons[random() % std::size(kComparisons)];
  // Built in a statement of its own, which fixes the order of the random draws and so the sequence
  // of conditions.
  const std::string first = "(" + RandomCondition(random, depth - 1) + ")";
  if (choice == 1) return "NOT " + first;
  return first + (choice == 2 ? " OR " : " AND ") + RandomCondition(random, depth - 1);
}

// Compares a plain evaluation with the way an index is used: candidate rows come from the marked
// clauses, and what remains of the condition is tested on them. Each of the 1500 conditions meets
// 25 pairs of keys, NULL included.
TEST(SqlSubClauses, IndexAnswersNeverChangeTheResult) {
  const Variant keys[] = {Variant::Null(), Variant(0), Variant(1), Variant(2), Variant(3)};
  std::mt19937 random(1);
  SampleRow row;
  for (int round = 0; round < 1500; ++round) {
    const std::string condition = RandomCondition(random, 3);
    const auto plain = row.Prepare(condition);
    // A second tree from the same text, because marking changes the tree it is applied to.
    const auto indexed = row.Prepare(condition);
    const std::vector<SqlSubClause*> clauses = IndexableClauses(*indexed);
    for (SqlSubClause* clause : clauses) clause->MarkResolved();
    for (const Variant& i : keys) {
      for (const Variant& n : keys) {
        row[u"i"] = i;
        row[u"n"] = n;
        // With no indexable clause this is true for any row, and the condition alone decides.
        const bool isCandidate = std::ranges::all_of(clauses, [&](SqlSubClause* clause) {
          return IndexFinds(*clause, row[clause->GetColumnName()]);
        });
        ASSERT_EQ(isCandidate && (indexed->IsFullyResolved() || row.Satisfies(*indexed)),
                  row.Satisfies(*plain))
            << condition;
      }
    }
  }
}

}  // namespace
}  // namespace tabrinx
