#pragma once

#include <vector>

#include "schema/field.h"
#include "sql/commands/command.h"

namespace tabrinx {

class Datafile;
class FieldSet;
class SqlInsertStatement;
class SqlNode;

// INSERT with VALUES or with a SELECT. All values are read and converted, in memory, before the
// first row is written, so the SELECT may read the very table that is being filled.
class SqlInsertCommand final : public SqlCommandFor<SqlInsertStatement> {
 public:
  using SqlCommandFor::SqlCommandFor;

  HRESULT Execute() override;

 private:
  HRESULT MapColumns(const FieldSet& fields);
  HRESULT ConvertValueList(const FieldSet& fields);
  HRESULT ConvertSelectedRows(const FieldSet& fields);
  template <class Convert>
  HRESULT AddRow(const FieldSet& fields, Convert convert);
  HRESULT InsertRows(Datafile& table);

  // For each field the position of its value in a source row; negative when it gets none.
  std::vector<int32_t> m_sourcePositions;
  size_t m_sourceWidth = 0;
  // Row after row, one value for each field.
  std::vector<Variant> m_values;
};

// The value of a literal or NULL for `field`. Fails, with a record that names the field, with
// kErrFieldNotNullable, or with kErrValueTypeMismatch for a value that does not fit and for any
// other node.
HRESULT ConvertLiteralToFieldValue(const Field& field, const SqlNode& literal, Variant* value);

// kErrValueTypeMismatch for a number or a date too large for the field.
HRESULT ReportOutOfRange(const Field& field);

}  // namespace tabrinx
