#pragma once

#include <cstdint>
#include <vector>

#include "schema/field_set.h"
#include "sql/functions.h"
#include "storage/query/sort_element.h"

namespace tabrinx {

class SqlNodeWhere;
class SqlSelectStatement;

// What a SELECT with GROUP BY, HAVING or aggregates asks for, in terms of its table's fields.
// It borrows the statement's HAVING condition.
struct GroupingPlan {
  struct Aggregate {
    SqlFunctionId function;
    int32_t field;  // kNoField for COUNT(*)
  };
  // One item of the select list.
  struct OutputColumn {
    bool isAggregate;
    int32_t index;  // in `aggregates` or else in `groupFields`
  };
  struct GroupSortKey {
    int32_t column;
    SortOrder order;
  };

  // Refuses, with a record, what has no value for a group: kErrInvalidSql or kErrFieldNotFound.
  // Rewrites the HAVING condition, so that it reads its aggregates as it would read columns.
  static HRESULT Make(const FieldSet& fields, SqlSelectStatement& statement, GroupingPlan* plan);

  std::vector<int32_t> groupFields;
  std::vector<Aggregate> aggregates;
  std::vector<OutputColumn> columns;
  std::vector<GroupSortKey> sortKeys;
  bool isDistinct = false;
  SqlNodeWhere* having = nullptr;
  // For each column reference of `having` the output column that gives its value.
  std::vector<int32_t> havingColumns;
};

}  // namespace tabrinx
