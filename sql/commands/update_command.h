#pragma once

#include "sql/commands/command.h"

namespace tabrinx {

class SqlDeleteStatement;
class SqlUpdateStatement;

// UPDATE. Literals are converted once, before any row is touched. Expressions are checked for their
// types first, and then all computed from the row as it was, so "SET a = b, b = a" swaps.
class SqlUpdateCommand final : public SqlCommandFor<SqlUpdateStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

// DELETE. Without a condition it truncates the table, so that object ids start at 1 again.
class SqlDeleteCommand final : public SqlCommandFor<SqlDeleteStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

}  // namespace tabrinx
