// How the catalogue finds rows in its own tables. It cannot use the SQL commands, which stand on
// it.
#pragma once

#include <string>
#include <string_view>

#include "storage/query/input.h"

namespace tabrinx {

// Calls `visit` with all fields of each row that meets an SQL condition without subqueries, in the
// order of the ids, using the table's indexes. The caller holds a lock on the table.
HRESULT VisitRowsWhere(Datafile& table, std::u16string_view condition,
                       const InputRowVisitor& visit);

// The condition `function(field) = 'text'`, for any text. It selects more than the exact matches,
// since SQL ignores trailing blanks and ends at a NUL, so the caller compares again.
std::u16string TextCondition(const char16_t* function, const char16_t* field,
                             std::u16string_view text);

}  // namespace tabrinx
