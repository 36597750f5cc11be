#pragma once

#include "sql/commands/select_command.h"

namespace tabrinx {

class SqlNode;

// Runs the SELECT of one EXISTS, IN or scalar subquery and stores its result in that node. It runs
// once, before the rows of the statement around it are read, so it cannot refer to them.
class SqlSubqueryCommand final : public SqlCommand {
 public:
  // `node` is one that SqlSubqueryRefs finds in the statement of `enclosing`.
  SqlSubqueryCommand(Catalog* catalog, SqlNode& node, const CatalogQuery& enclosing);

  // kErrInvalidSql for a correlated subquery, for one of a shape that its place does not allow and
  // for values of the wrong type.
  HRESULT Execute() override;

 private:
  HRESULT Prepare();
  bool HasAllowedShape() const;
  bool IsCorrelated() const;
  bool IsOwnQualifier(std::u16string_view qualifier) const;
  HRESULT StoreRows();

  SqlNode& m_node;
  SqlSelectStatement& m_subquery;
  const CatalogQuery& m_enclosing;
  SqlSelectCommand m_select;
};

}  // namespace tabrinx
