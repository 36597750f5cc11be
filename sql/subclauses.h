// A WHERE condition as the indexes see it. An index searches like this:
//
//   SqlSubClauseEnumerator& subClauses = where.GetSubClauseEnumerator();
//   subClauses.Reset();
//   while (SqlSubClause* clause = subClauses.Next()) {
//     if (!clause->IsIndexable() || /* another column or function */) continue;
//     ... search by clause->GetSearchOperator() and clause->GetSearchValues() ...
//     if (/* exactly the rows that the row filter would pass */) clause->MarkResolved();
//   }

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/hresult.h"
#include "sql/nodes.h"
#include "system/objects/variant.h"

namespace tabrinx {

// The relation of a column to the search values.
enum SqlSearchOperator : int32_t {
  SEARCH_EQ = 1,
  SEARCH_NE = 2,
  SEARCH_LT = 4,
  SEARCH_GT = 8,
  SEARCH_LE = 16,
  SEARCH_GE = 32,
  SEARCH_BETWEEN = 64,
  SEARCH_NOT_BETWEEN = 128,
  SEARCH_IN = 256,
  SEARCH_NOT_IN = 512,  // The only relation with values that rows with NULL satisfy.
  SEARCH_LIKE = 1024,
  SEARCH_NOT_LIKE = 2048,
  SEARCH_IS_NULL = 4096,
  SEARCH_IS_NOT_NULL = 8192,
  SEARCH_SIMILAR = 0x10000,
  SEARCH_NOT_SIMILAR = 0x20000,
};

// One comparison of a condition. Owned by the enumerator; it borrows from the tree.
class SqlSubClause {
 public:
  SqlSubClause(SqlNodeComparison& comparison, bool isConjunct, bool isNegated);

  // True when every row of the result must satisfy this sub-clause, and it relates a column (or a
  // function of one) to constants. The other members are meant for such sub-clauses.
  bool IsIndexable() const;

  const std::u16string& GetColumnName() const { return m_columnName; }

  // Whether the column is the first argument of a function, and of which.
  bool HasFunction() const { return m_function != nullptr; }
  SqlFunctionId GetFunctionId() const { return m_function->GetFunctionId(); }

  // With a NOT above the comparison, and a column on the right, already taken into account.
  SqlSearchOperator GetSearchOperator() const;

  // The tolerance with which the row filter compares these numbers (see
  // DoubleEqualsWithTolerance()).
  double GetTolerance() const { return m_pNode->GetTolerance(); }

  // One value, the two bounds of BETWEEN, or the IN list in its written order (possibly empty):
  // VT_R8, VT_DATE or VT_BSTR. A single value may be VT_NULL, which only IS [NOT] NULL can match.
  std::vector<Variant> GetSearchValues() const;

  // Makes NextValue() begin anew.
  void BeginValues() { m_valuePosition = 0; }
  // The search values one by one: replaces `*variant`, and is false after the last.
  bool NextValue(VARIANT* variant);

  // Tells the row filter that an index has delivered exactly the rows of this sub-clause. E_FAIL
  // unless IsIndexable().
  HRESULT MarkResolved();
  bool IsResolved() const { return m_pNode->isResolved; }

  SqlNodeComparison& GetNode() const { return *m_pNode; }

 private:
  const SqlNode& ValueSide() const;
  const SqlNode* ValueAt(size_t position) const;

  SqlNodeComparison* m_pNode;
  std::u16string m_columnName;
  const SqlNodeFunction* m_function = nullptr;
  bool m_isConjunct;
  bool m_isNegated;
  bool m_columnOnLeft = true;
  bool m_isColumnComparison = false;
  size_t m_valuePosition = 0;
};

// The comparisons of a condition that were unresolved when it was first asked, from left to right.
// Owned by the WHERE node.
class SqlSubClauseEnumerator {
 public:
  explicit SqlSubClauseEnumerator(const SqlNodeWhere& where);

  void Reset() { m_position = 0; }
  // Null after the last.
  SqlSubClause* Next();

 private:
  void Collect(SqlNode& node, bool isConjunct, int negations);

  std::vector<SqlSubClause> m_subClauses;
  size_t m_position = 0;
};

}  // namespace tabrinx
