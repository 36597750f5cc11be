#pragma once

#include <cstdint>
#include <vector>

#include "sql/subclauses.h"

namespace tabrinx {

constexpr int32_t kLowerBoundRelations = SEARCH_GT | SEARCH_GE;
constexpr int32_t kUpperBoundRelations = SEARCH_LT | SEARCH_LE;

// Whether `relation` is the union of a lower and an upper bound, which has two values.
constexpr bool IsInterval(SqlSearchOperator relation) {
  return (relation & kLowerBoundRelations) != 0 && (relation & kUpperBoundRelations) != 0;
}

// What an index is asked in one search: a sub-clause, or the two of "a > x AND a < y", each of
// which alone would cost a walk through half the index.
struct IndexCondition {
  SqlSearchOperator relation;
  std::vector<Variant> values;  // the lower bound first
  double tolerance;
  std::vector<SqlSubClause*> clauses;
};

// The indexable sub-clauses of `where` on the column itself or, with `lowerCase`, on LOWER of it.
std::vector<IndexCondition> IndexConditionsOn(SqlNodeWhere& where, TextView column,
                                              bool lowerCase = false);

}  // namespace tabrinx
