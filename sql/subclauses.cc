/*
 * Turns a WHERE condition into a list of comparisons that an index can search by, each stated as a
 * relation of one column to constant values. The list is built once, by a walk that notes for each
 * comparison whether a NOT negates it and whether every row must satisfy it. An index then asks
 * whether a sub-clause is indexable, takes its operator and values, and marks it resolved. That
 * mark lives in the comparison node, where the walk and the test for a fully resolved condition
 * read it too. The list borrows from the tree, so the comparison nodes must outlive it.
 */
#include "sql/subclauses.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "sql/walk.h"

namespace tabrinx {
namespace {

struct Relation {
  SqlOperator opCode;
  SqlSearchOperator plain;
  SqlSearchOperator negated;
};

// GetSearchOperator() dereferences its find without a test for the end, so every opcode that an
// indexable comparison can carry needs a row here. The third column holds the relation under a
// NOT, such as SEARCH_GE for OP_LT.
constexpr Relation kRelations[] = {
    {OP_EQ, SEARCH_EQ, SEARCH_NE},
    {OP_NE, SEARCH_NE, SEARCH_EQ},
    {OP_LE, SEARCH_LE, SEARCH_GT},
    {OP_LT, SEARCH_LT, SEARCH_GE},
    {OP_GE, SEARCH_GE, SEARCH_LT},
    {OP_GT, SEARCH_GT, SEARCH_LE},
    {OP_LIKE, SEARCH_LIKE, SEARCH_NOT_LIKE},
    {OP_NOT_LIKE, SEARCH_NOT_LIKE, SEARCH_LIKE},
    {OP_IN, SEARCH_IN, SEARCH_NOT_IN},
    {OP_NOT_IN, SEARCH_NOT_IN, SEARCH_IN},
    {OP_BETWEEN, SEARCH_BETWEEN, SEARCH_NOT_BETWEEN},
    {OP_NOT_BETWEEN, SEARCH_NOT_BETWEEN, SEARCH_BETWEEN},
    {OP_SIMILAR, SEARCH_SIMILAR, SEARCH_NOT_SIMILAR},
    {OP_NOT_SIMILAR, SEARCH_NOT_SIMILAR, SEARCH_SIMILAR},
};

// The operator that says the same when the operands change sides.
SqlOperator Mirrored(SqlOperator opCode) {
  // "5 < a" means "a > 5", while = and <> are symmetric and pass through unchanged.
  switch (opCode) {
    case OP_LT:
      return OP_GT;
    case OP_GT:
      return OP_LT;
    case OP_LE:
      return OP_GE;
    case OP_GE:
      return OP_LE;
    default:
      return opCode;
  }
}

const SqlNodeColumn* ColumnArgumentOf(const SqlNode& node) {
  const auto* call = node.As<SqlNodeFunction>();
  return call && call->arguments[0] ? call->arguments[0]->As<SqlNodeColumn>() : nullptr;
}

// A subquery can deliver NaN, for which the filter has rules that no index search follows.
bool IsSearchableLiteral(const SqlNodePtr& node) {
  return node->IsLiteral() && !std::isnan(node->value);
}

bool IsConstant(const SqlNode& node) {
  // A list that a subquery fills counts only once its result is there. An empty list passes too,
  // since all_of holds for no elements.
  if (const auto* list = node.As<SqlNodeValues>()) {
    return !list->IsAwaitingResult() && std::ranges::all_of(list->values, IsSearchableLiteral);
  }
  if (const auto* scalar = node.As<SqlNodeScalarSubquery>()) {
    return scalar->result && (scalar->result->isNull || IsSearchableLiteral(scalar->result));
  }
  if (const auto* parameter = node.As<SqlNodeParameter>()) return parameter->isBound;
  return node.IsLiteral() || node.nodeType == nodeTypeNull;
}

bool IsAnsweredByIndexes(const SqlNode& node) {
  if (const auto* boolean = node.As<SqlNodeBoolean>()) {
    return boolean->ForEachOperand(IsAnsweredByIndexes);
  }
  // A node that is neither boolean nor a comparison cannot carry the mark, so it keeps the
  // condition from being fully resolved.
  const auto* comparison = node.As<SqlNodeComparison>();
  return comparison && comparison->isResolved;
}

}  // namespace

SqlSubClause::SqlSubClause(SqlNodeComparison& comparison, bool isConjunct, bool isNegated)
    : m_pNode(&comparison), m_isConjunct(isConjunct), m_isNegated(isNegated) {
  const SqlNode& left = *comparison.expressionLeft;
  const SqlNode& right = *comparison.expressionRight;
  const SqlNodeColumn* column = nullptr;
  // A bare column wins over a function of one. In "a = b" the left column is taken and the right
  // one becomes the value side, which is no constant, so such a sub-clause is not indexable.
  if (left.As<SqlNodeColumn>() || right.As<SqlNodeColumn>()) {
    m_columnOnLeft = left.As<SqlNodeColumn>() != nullptr;
    column = (m_columnOnLeft ? left : right).As<SqlNodeColumn>();
  } else if (ColumnArgumentOf(left) || ColumnArgumentOf(right)) {
    m_columnOnLeft = ColumnArgumentOf(left) != nullptr;
    m_function = (m_columnOnLeft ? left : right).As<SqlNodeFunction>();
    column = ColumnArgumentOf(*m_function);
  }
  if (column == nullptr) return;
  m_isColumnComparison = true;
  m_columnName = column->columnName;
}

bool SqlSubClause::IsIndexable() const {
  // An escape character would be lost, as neither the search operator nor the search values carry
  // it.
  if (!m_isColumnComparison || !m_isConjunct || m_pNode->escapeCharacter != 0) return false;
  if (!m_columnOnLeft) {
    // In "'abc' LIKE a" the column is the pattern, and "NULL = a" is no test for NULL.
    const bool isLike = m_pNode->opCode == OP_LIKE || m_pNode->opCode == OP_NOT_LIKE;
    if (isLike || ValueSide().nodeType == nodeTypeNull) return false;
  }
  return IsConstant(ValueSide());
}

SqlSearchOperator SqlSubClause::GetSearchOperator() const {
  // The sides are put right first, then the NOT is applied: "NOT 5 < a" has OP_LT, mirrored to
  // OP_GT, whose negated relation is SEARCH_LE, so a <= 5.
  const SqlOperator opCode = m_columnOnLeft ? m_pNode->opCode : Mirrored(m_pNode->opCode);
  const Relation& relation = *std::ranges::find(kRelations, opCode, &Relation::opCode);
  const SqlSearchOperator search = m_isNegated ? relation.negated : relation.plain;
  if (ValueSide().nodeType == nodeTypeNull) {
    if (search == SEARCH_EQ) return SEARCH_IS_NULL;
    if (search == SEARCH_NE) return SEARCH_IS_NOT_NULL;
  }
  return search;
}

std::vector<Variant> SqlSubClause::GetSearchValues() const {
  std::vector<Variant> values;
  while (const SqlNode* node = ValueAt(values.size())) {
    if (!node->GetValue(&values.emplace_back())) throw std::bad_alloc();
  }
  return values;
}

bool SqlSubClause::NextValue(VARIANT* variant) {
  const SqlNode* node = ValueAt(m_valuePosition);
  if (node == nullptr) return false;
  // The position moves on only after the value was fetched, so a throw leaves it on the same
  // value.
  if (!node->GetValue(variant)) throw std::bad_alloc();
  ++m_valuePosition;
  return true;
}

HRESULT SqlSubClause::MarkResolved() {
  // Below an OR, a comparison taken for true would let every row pass, so sub-clauses that are no
  // conjuncts are refused.
  if (!IsIndexable()) return E_FAIL;
  m_pNode->isResolved = true;
  return S_OK;
}

const SqlNode& SqlSubClause::ValueSide() const {
  return m_columnOnLeft ? *m_pNode->expressionRight : *m_pNode->expressionLeft;
}

const SqlNode* SqlSubClause::ValueAt(size_t position) const {
  const SqlNode& side = ValueSide();
  if (const auto* list = side.As<SqlNodeValues>()) {
    return position < list->values.size() ? list->values[position].get() : nullptr;
  }
  if (position > 0) return nullptr;
  const auto* scalar = side.As<SqlNodeScalarSubquery>();
  return scalar ? scalar->result.get() : &side;
}

SqlSubClauseEnumerator::SqlSubClauseEnumerator(const SqlNodeWhere& where) {
  if (where.condition) Collect(*where.condition, /*isConjunct=*/true, /*negations=*/0);
}

SqlSubClause* SqlSubClauseEnumerator::Next() {
  return m_position < m_subClauses.size() ? &m_subClauses[m_position++] : nullptr;
}

void SqlSubClauseEnumerator::Collect(SqlNode& node, bool isConjunct, int negations) {
  if (auto* comparison = node.As<SqlNodeComparison>()) {
    // The row filter skips a resolved comparison and one NOT right above it; a second NOT would
    // turn that "true" into "false".
    if (!comparison->isResolved) {
      m_subClauses.emplace_back(*comparison, isConjunct && negations < 2, negations % 2 == 1);
    }
  } else if (const auto* boolean = node.As<SqlNodeBoolean>()) {
    if (boolean->opCode == OP_NOT) {
      ++negations;
    } else if (boolean->opCode == OP_OR || negations > 0) {
      // "NOT (a AND b)" forces neither operand on a row, so below a NOT even the operands of AND
      // are no conjuncts.
      isConjunct = false;
    }
    boolean->ForEachOperand([&](SqlNode& operand) {
      Collect(operand, isConjunct, negations);
      return true;
    });
  }
}

SqlSubClauseEnumerator& SqlNodeWhere::GetSubClauseEnumerator() {
  // Built at first use and then kept together with its position, so a caller has to Reset() it
  // before a new loop.
  if (!m_subClauses) m_subClauses = std::make_unique<SqlSubClauseEnumerator>(*this);
  return *m_subClauses;
}

bool SqlNodeWhere::IsFullyResolved() const {
  return m_rowsAreFiltered || !condition || IsAnsweredByIndexes(*condition);
}

void SqlNodeWhere::ClearResolved() {
  m_rowsAreFiltered = false;
  SqlWalk(condition, [](SqlNodePtr& node) {
    if (auto* comparison = node->As<SqlNodeComparison>()) comparison->isResolved = false;
    return node->nodeType == nodeTypeBoolean;
  });
}

}  // namespace tabrinx
