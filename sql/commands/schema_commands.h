// The statements that define tables and indexes.

#pragma once

#include "schema/field.h"
#include "sql/commands/command.h"

namespace tabrinx {

class SqlAlterTableStatement;
class SqlCreateIndexStatement;
class SqlCreateTableStatement;
class SqlDropIndexStatement;
class SqlDropTableStatement;
class SqlNodeColumnDefinition;

// The new table has a row in KVT_SystemCatalog, but no item and no stored definition.
class SqlCreateTableCommand final : public SqlCommandFor<SqlCreateTableStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

// Keeps the table's item in step with it, and so answers E_UNEXPECTED unless the catalogue is an
// ExtendedCatalog. Each column is a change of its own: those before a failure stay.
class SqlAlterTableCommand final : public SqlCommandFor<SqlAlterTableStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

// Deletes the table's item too, and so answers E_UNEXPECTED unless the catalogue is an
// ExtendedCatalog.
class SqlDropTableCommand final : public SqlCommandFor<SqlDropTableStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

// ASC, DESC and COLLATE after a column have no effect.
class SqlCreateIndexCommand final : public SqlCommandFor<SqlCreateIndexStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

class SqlDropIndexCommand final : public SqlCommandFor<SqlDropIndexStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;
};

// Precision and scale have chosen the type, and are not kept.
InterfacePtr<Field> ColumnDefinitionToField(const SqlNodeColumnDefinition& definition);

}  // namespace tabrinx
