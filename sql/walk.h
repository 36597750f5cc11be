// Finding and replacing nodes of a tree.

#pragma once

#include <functional>
#include <vector>

#include "sql/statements.h"

namespace tabrinx {

// Calls `visit` for a condition or value and for all its operands: parents first, from left to
// right, not into the statements of subqueries. `visit` may replace the node; it returns whether
// the node's operands are wanted too.
void SqlWalk(SqlNodePtr& root, const std::function<bool(SqlNodePtr&)>& visit);

// The SELECT of a SqlNodeExists, a SqlNodeScalarSubquery or the SqlNodeValues of IN (SELECT ...);
// null for every other node.
SqlSelectStatement* GetSubquery(SqlNode& node);

// The nodes that hold a subquery, in written order and without those inside other subqueries. Each
// must be given its result before the tree can be evaluated. Borrows from the tree.
class SqlSubqueryRefs {
 public:
  explicit SqlSubqueryRefs(SqlNodeWhere& where);
  // Those of the select list, the VALUES or SET list, WHERE and HAVING.
  explicit SqlSubqueryRefs(SqlStatement& statement);

  void Reset() { m_position = 0; }
  // Null after the last.
  SqlNode* Next();

 private:
  void Collect(SqlNodePtr& root);

  std::vector<SqlNode*> m_nodes;
  size_t m_position = 0;
};

}  // namespace tabrinx
