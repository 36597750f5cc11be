// The records of a statement that cannot be run as it stands. Each names the part that is wrong and
// no more, since a statement can be very long.
#pragma once

#include "platform/hresult.h"

namespace tabrinx {

class SqlNode;
class SqlNodeWhere;

// Both answer kErrInvalidSql.
HRESULT Refuse(const SqlNode& part);
// Names the first comparison of a bound condition whose types do not fit. No record without one.
HRESULT RefuseTypes(SqlNodeWhere& condition);

}  // namespace tabrinx
