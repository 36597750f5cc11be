/*
 * Visits the nodes of a condition or value through the pointers that own them, and uses that walk
 * to list the nodes that hold subqueries. SqlWalk() recurses into left operands and list elements
 * but loops along right ones, so its stack does not grow with a right-leaning chain.
 * SqlSubqueryRefs walks each clause in its constructor and hands out the collected nodes
 * afterwards.
 */
#include "sql/walk.h"

namespace tabrinx {

void SqlWalk(SqlNodePtr& root, const std::function<bool(SqlNodePtr&)>& visit) {
  const auto walkAll = [&visit](auto& operands) {
    for (SqlNodePtr& operand : operands) SqlWalk(operand, visit);
  };
  // The right operand is reached by a loop, because a chain of AND or OR can be very long.
  SqlNodePtr* next = &root;
  const auto walkBoth = [&](auto& binary) {
    SqlWalk(binary.expressionLeft, visit);
    next = &binary.expressionRight;
  };
  // The visitor may have replaced the node, so its type is looked at only afterwards; a visitor
  // that returns true must leave a node there. A null operand ends the loop.
  while (*next && visit(*next)) {
    SqlNode& node = **next;
    if (auto* boolean = node.As<SqlNodeBoolean>()) {
      walkBoth(*boolean);
    } else if (auto* comparison = node.As<SqlNodeComparison>()) {
      walkBoth(*comparison);
    } else if (auto* expression = node.As<SqlNodeExpression>()) {
      walkBoth(*expression);
    } else if (auto* choice = node.As<SqlNodeCase>()) {
      SqlWalk(choice->simpleCaseOperand, visit);
      for (size_t i = 0; i < choice->whenList.size(); ++i) {
        SqlWalk(choice->whenList[i], visit);
        SqlWalk(choice->thenList[i], visit);
      }
      next = &choice->elseValue;
    } else {
      if (auto* call = node.As<SqlNodeFunction>()) walkAll(call->arguments);
      if (auto* list = node.As<SqlNodeValues>()) walkAll(list->values);
      return;
    }
  }
}

SqlSelectStatement* GetSubquery(SqlNode& node) {
  if (auto* exists = node.As<SqlNodeExists>()) return exists->subquery.get();
  if (auto* scalar = node.As<SqlNodeScalarSubquery>()) return scalar->subquery.get();
  if (auto* list = node.As<SqlNodeValues>()) return list->subquery.get();
  return nullptr;
}

SqlSubqueryRefs::SqlSubqueryRefs(SqlNodeWhere& where) { Collect(where.condition); }

SqlSubqueryRefs::SqlSubqueryRefs(SqlStatement& statement) {
  auto* select = statement.As<SqlSelectStatement>();
  SqlNodeValues* list = nullptr;
  if (auto* insert = statement.As<SqlInsertStatement>()) list = insert->values.get();
  if (auto* update = statement.As<SqlUpdateStatement>()) list = update->values.get();

  if (select) {
    for (auto& item : select->selectList->sublists) Collect(item->expression);
  }
  if (list) {
    for (SqlNodePtr& value : list->values) Collect(value);
  }
  if (SqlNodeWhere* where = statement.GetWhere()) Collect(where->condition);
  if (select && select->having) Collect(select->having->condition);
}

SqlNode* SqlSubqueryRefs::Next() {
  return m_position < m_nodes.size() ? m_nodes[m_position++] : nullptr;
}

void SqlSubqueryRefs::Collect(SqlNodePtr& root) {
  SqlWalk(root, [this](SqlNodePtr& node) {
    // The walk does not go below a holder, so the values that belong to an IN (SELECT ...) are not
    // searched for further subqueries.
    if (!GetSubquery(*node)) return true;
    m_nodes.push_back(node.get());
    return false;
  });
}

}  // namespace tabrinx
