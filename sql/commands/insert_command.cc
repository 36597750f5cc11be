/*
 * Runs an INSERT in two stages: the source values, from a VALUES list or a SELECT, are first
 * converted to the types of the fields and gathered in m_values, and only then are rows written. A
 * value that does not fit thus stops the statement before the table has changed, and a SELECT from
 * the same table does not meet the new rows. MapColumns has to run before the conversion, because
 * m_sourcePositions tells which source value each field takes.
 */
#include "sql/commands/insert_command.h"

#include <numeric>

#include "catalog/tables/catalog.h"
#include "platform/ole_date.h"
#include "sql/commands/select_command.h"
#include "sql/statements.h"
#include "storage/query/input.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// Marks a field in m_sourcePositions that the statement does not name.
constexpr int32_t kNoValue = -1;

// A text goes into a text field, a date into a date field, a number into any field that can hold
// it.
HRESULT ConvertToFieldValue(const Field& field, const Variant& given, Variant* value) {
  if (given.IsNull()) {
    value->SetNull();
    return field.IsNullable() ? S_OK : ReportError(kErrFieldNotNullable, field.Name());
  }
  const VARTYPE type = field.VarType();
  const bool isNumberField = type == VT_I2 || type == VT_I4 || type == VT_R4 || type == VT_R8;
  const bool suits =
      isNumberField ? VariantIsNumeric(given) : IsScalarField(field) && given.vt == type;
  if (!suits) return ReportError(kErrValueTypeMismatch, field.Name());
  // Arithmetic and a minus sign make dates that nobody could read back.
  const bool isReadable = given.vt != VT_DATE || IsValidDate(given.date);
  // The conversion decides whether a number fits: 70000 passes the test of kinds for a VT_I2
  // field, but exceeds its maximum of 32767 and is reported as out of range.
  if (isReadable && SUCCEEDED(VariantChangeType(value, &given, 0, type))) return S_OK;
  return ReportOutOfRange(field);
}

// What a field gets that the statement does not name; VT_EMPTY leaves it to the table.
Variant OmittedValue(const Field& field) {
  // A default of NULL counts as none, so a field that takes no NULL ends up with VT_EMPTY instead
  // of a NULL.
  if (field.HasDefaultValue() && !field.DefaultValue().IsNull()) return field.DefaultValue();
  return field.IsNullable() ? Variant::Null() : Variant();
}

}  // namespace

HRESULT ReportOutOfRange(const Field& field) {
  return ReportError(kErrValueTypeMismatch, FormatText(u"%s: out of range", field.Name()));
}

HRESULT ConvertLiteralToFieldValue(const Field& field, const SqlNode& literal, Variant* value) {
  // These nodes have a value without a row to read from. A column name has none, and is refused as
  // a mismatch.
  if (!literal.IsLiteral() && !literal.As<SqlNodeNull>() && !literal.As<SqlNodeParameter>()) {
    return ReportError(kErrValueTypeMismatch, field.Name());
  }
  Variant given;
  if (!literal.GetValue(&given)) return E_OUTOFMEMORY;
  return ConvertToFieldValue(field, given, value);
}

HRESULT SqlInsertCommand::Execute() {
  const std::u16string& name = m_statement.table->tableName;
  // The schema lock is taken before the table is opened and kept until the function returns, so
  // the fields mapped below are still those of the table when the rows are written.
  TableLockHolder schemaLock(m_catalog, name, LockKind::kSharedSchema);
  RETURN_IF_FAILED(schemaLock.Acquire());
  DatafilePtr table;
  const DatafilePtr opened = OpenBeforeWriteLock(m_catalog, name);
  TableLockHolder writeLock(m_catalog, name, LockKind::kWrite);
  RETURN_IF_FAILED(writeLock.Acquire());
  HRESULT result = OpenDatafile(m_catalog, name, OpenMode::kReadWrite, &table);
  if (FAILED(result)) return ReportError(result, name);

  const InterfacePtr<FieldSet> fields = table->GetSchema().fields;
  RETURN_IF_FAILED(MapColumns(*fields));
  // A statement without a VALUES list takes its rows from its subquery.
  RETURN_IF_FAILED(m_statement.values ? ConvertValueList(*fields) : ConvertSelectedRows(*fields));
  result = InsertRows(*table);
  return FAILED(result) ? ReportError(result, name) : S_OK;
}

// Works out which source value each field takes. For the fields OID, NAME, AGE and the column list
// (AGE, NAME), m_sourcePositions becomes {-1, 1, 0} and m_sourceWidth 2.
HRESULT SqlInsertCommand::MapColumns(const FieldSet& fields) {
  m_sourcePositions.assign(fields.Count(), kNoValue);
  if (!m_statement.columns) {
    // Without a column list each field takes the value at its own position, so the source must
    // have a value for every field of the table.
    std::iota(m_sourcePositions.begin(), m_sourcePositions.end(), 0);
    m_sourceWidth = m_sourcePositions.size();
    return S_OK;
  }
  m_sourceWidth = 0;
  for (const auto& column : m_statement.columns->columns) {
    const int32_t field = FindColumnField(fields, *column);
    if (field == kNoField) return ReportError(kErrFieldNotFound, column->columnName);
    m_sourcePositions[field] = static_cast<int32_t>(m_sourceWidth++);
  }
  return S_OK;
}

// `convert(field, position, value)` converts one value of the source row.
template <class Convert>
HRESULT SqlInsertCommand::AddRow(const FieldSet& fields, Convert convert) {
  // Appends exactly one value per field, in field order; InsertRows relies on this to cut the flat
  // list into rows. A failure may leave part of a row behind, but Execute then returns before
  // anything is inserted.
  for (int32_t i = 0; i < fields.Count(); ++i) {
    const Field& field = *fields.At(i);
    if (m_sourcePositions[i] == kNoValue) {
      m_values.push_back(OmittedValue(field));
    } else {
      // The pointer to the new element is good only for this call, as the next append may move the
      // elements.
      RETURN_IF_FAILED(convert(field, m_sourcePositions[i], &m_values.emplace_back()));
    }
  }
  return S_OK;
}

HRESULT SqlInsertCommand::ConvertValueList(const FieldSet& fields) {
  const std::vector<SqlNodePtr>& literals = m_statement.values->values;
  // Only a shortage is an error, and it is found before a position is used as an index. Values
  // past m_sourceWidth are not looked at.
  if (literals.size() < m_sourceWidth) {
    return ReportError(kErrInvalidSql, m_statement.table->tableName);
  }
  return AddRow(fields, [&](const Field& field, int32_t position, Variant* value) {
    return ConvertLiteralToFieldValue(field, *literals[position], value);
  });
}

HRESULT SqlInsertCommand::ConvertSelectedRows(const FieldSet& fields) {
  SqlSelectCommand select(m_catalog, *m_statement.subquery);
  RETURN_IF_FAILED(select.Open());
  // The loop reads each fetched row through this one reference, so a row is converted in full
  // before NextRow is called again. The width is checked before the query is executed.
  const FieldValues& row = *select.GetFieldValues();
  if (static_cast<size_t>(row.Count()) < m_sourceWidth) {
    return ReportError(kErrInvalidSql, m_statement.table->tableName);
  }
  RETURN_IF_FAILED(select.Execute());
  HRESULT fetched;
  while ((fetched = select.NextRow()) == S_OK) {
    RETURN_IF_FAILED(AddRow(fields, [&](const Field& field, int32_t position, Variant* value) {
      return ConvertToFieldValue(field, row[position].value, value);
    }));
  }
  // The loop also ends on a failed fetch, which is passed on; the plain end of the rows becomes
  // S_OK.
  return FAILED(fetched) ? fetched : S_OK;
}

HRESULT SqlInsertCommand::InsertRows(Datafile& table) {
  std::vector<Variant> values = std::move(m_values);
  FieldValues row(static_cast<int32_t>(m_sourcePositions.size()));
  // The list holds the rows end to end: six values for three fields make two rows. Since AddRow
  // gives every row its full number of values, `next` meets the end exactly between two rows.
  for (auto next = values.begin(); next != values.end();) {
    for (ValueRecord& record : row.Records()) record.value = std::move(*next++);
    int32_t objectId = 0;
    RETURN_IF_FAILED(table.InsertRow(row, &objectId));
  }
  return S_OK;
}

}  // namespace tabrinx
