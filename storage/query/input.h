// What the preparation of a query, its sorter and its groups share: the way from the columns of a
// statement to the fields of its table, and the one pass over the selected rows.

#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "storage/datafile.h"

namespace tabrinx {

class SqlColumnRefs;
class SqlNodeColumn;

// The two arguments of SqlColumnRefs::SetColumnType.
struct FieldTypeAndSubtype {
  qarvFieldType type;
  int32_t subtype;  // how a raster is kept (RasterKind), else the field's length
};
FieldTypeAndSubtype GetFieldTypeAndSubtype(const Field& field);

// A number, a date, a text or a GUID: a value that can be ordered and is no object.
bool IsScalarField(const Field& field);

// kNoField when the table has no such field. A statement has one table, so qualifiers say nothing.
int32_t FindColumnField(const FieldSet& fields, const SqlNodeColumn& column);

// Gives each entry of `columns` the type of its field, and lists these fields. kErrFieldNotFound,
// recorded with the column's name, when one is missing. The tree must be resolved again afterwards.
HRESULT BindColumnsToFields(const FieldSet& fields, SqlColumnRefs& columns,
                            std::vector<int32_t>* positions);

// Records with its table's name that a statement or a change of indexes has failed. A column, an
// index or the table of a subquery that is missing has a record of its own.
HRESULT ReportTableFailure(HRESULT result, TextView tableName);

// Reads `fields` of every row that the context selects, each into the slot of its own position,
// and calls `visit`. A row that cannot be read ends this with its failure.
using InputRowVisitor = std::function<HRESULT(int32_t objectId, const FieldValues& row)>;
HRESULT ReadInputRows(Datafile& table, QueryContext& context, std::span<const int32_t> fields,
                      const InputRowVisitor& visit);

// Takes the filters and the candidates out of a context whose rows have all been read.
void EndInputRows(QueryContext& context);

}  // namespace tabrinx
