/*
 * Reports the rejected part of a statement by quoting its SQL text, after searching the
 * condition's tree for that part where only the whole condition is known.
 */
#include "storage/query/refusal.h"

#include "sql/walk.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

HRESULT Refuse(const SqlNode& part) {
  const std::u16string sql = part.GetSql();
  return ReportError(kErrInvalidSql, TrimSpace(sql));
}

HRESULT RefuseTypes(SqlNodeWhere& condition) {
  const SqlNode* misfit = nullptr;
  SqlWalk(condition.condition, [&](SqlNodePtr& node) {
    if (misfit != nullptr) return false;
    // AND, OR and the like are only passed through, so the record quotes a single comparison.
    if (node->As<SqlNodeBoolean>()) return true;
    const SqlStatus status = node->Resolve(condition.columnRefs.get(), /*inSelectList=*/false);
    if (status != SqlStatus::kOk) misfit = node.get();
    return false;
  });
  return misfit != nullptr ? Refuse(*misfit) : kErrInvalidSql;
}

}  // namespace tabrinx
