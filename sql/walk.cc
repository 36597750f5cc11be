#include "sql/walk.h"

#include <algorithm>

namespace tabrinx {
namespace {

void AppendOperands(SqlNode& node, std::vector<SqlNodePtr*>& operands) {
  const auto add = [&operands](SqlNodePtr& operand) {
    if (operand) operands.push_back(&operand);
  };
  const auto addBoth = [&add](auto& binary) {
    add(binary.expressionLeft);
    add(binary.expressionRight);
  };
  if (auto* boolean = node.As<SqlNodeBoolean>()) {
    addBoth(*boolean);
  } else if (auto* comparison = node.As<SqlNodeComparison>()) {
    addBoth(*comparison);
  } else if (auto* expression = node.As<SqlNodeExpression>()) {
    addBoth(*expression);
  } else if (auto* call = node.As<SqlNodeFunction>()) {
    std::ranges::for_each(call->arguments, add);
  } else if (auto* list = node.As<SqlNodeValues>()) {
    std::ranges::for_each(list->values, add);
  } else if (auto* choice = node.As<SqlNodeCase>()) {
    add(choice->simpleCaseOperand);
    for (size_t i = 0; i < choice->whenList.size(); ++i) {
      add(choice->whenList[i]);
      add(choice->thenList[i]);
    }
    add(choice->elseValue);
  }
}

}  // namespace

void SqlWalk(SqlNodePtr& root, const std::function<bool(SqlNodePtr&)>& visit) {
  std::vector<SqlNodePtr*> pending;
  if (root) pending.push_back(&root);
  while (!pending.empty()) {
    SqlNodePtr& node = *pending.back();
    pending.pop_back();
    if (!visit(node)) continue;
    const size_t firstOperand = pending.size();
    AppendOperands(*node, pending);
    std::reverse(pending.begin() + firstOperand, pending.end());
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
    if (!GetSubquery(*node)) return true;
    m_nodes.push_back(node.get());
    return false;
  });
}

}  // namespace tabrinx
