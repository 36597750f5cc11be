/*
 * Answers questions about the shape of a statement from its tree alone, so the answers do not
 * depend on resolution. Resolution uses them to refuse "*" and mixed aggregates where they do not
 * fit. The constructor decides by statement type whether there are column references.
 */
#include "sql/statements.h"

#include <algorithm>

namespace tabrinx {
namespace {

bool HasColumnList(SqlStatementType type) {
  using enum SqlStatementType;
  return type == kSelect || type == kUpdate || type == kDelete;
}

}  // namespace

std::u16string SqlNodeTable::GetQualifiedName() const {
  return qualifier.empty() ? tableName : qualifier + u'.' + tableName;
}

std::vector<std::u16string> SqlNodeTables::GetTableNames() const {
  std::vector<std::u16string> names;
  for (const auto& table : tables) names.push_back(table->GetQualifiedName());
  return names;
}

bool SqlNodeSelectSublist::IsAggregate() const {
  // Only the outermost node counts: SUM(a) is an aggregate item, SUM(a) + 1 is not.
  const auto* call = expression->As<SqlNodeFunction>();
  return call && call->IsAggregate();
}

bool SqlNodeSelectList::HasExpressions() const {
  return std::ranges::any_of(sublists, &SqlNodeSelectSublist::IsExpression);
}

bool SqlNodeSelectList::HasAggregates() const {
  return std::ranges::any_of(sublists, &SqlNodeSelectSublist::IsAggregate);
}

const SqlNodeColumn* SqlNodeSelectList::FindSelectAllColumn() const {
  for (const auto& item : sublists) {
    const auto* column = item->expression->As<SqlNodeColumn>();
    if (column && column->IsSelectAll()) return column;
  }
  return nullptr;
}

SqlStatement::SqlStatement(SqlStatementType type)
    : statementType(type),
      columnRefs(HasColumnList(type) ? std::make_unique<SqlColumnRefs>() : nullptr) {}

}  // namespace tabrinx
