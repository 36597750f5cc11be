#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/reader/table_driver.h"

namespace tabrinx::cdf {

// Reads and decodes one chunk; any thread. The column is of a kind that can stand for the field's
// type, and the offsets of its blobs count from the start of the file. Throws Error, which names
// field and block. The budget is one of the table's memory, and for this column alone.
std::shared_ptr<const Column> LoadColumn(const TableDriver& table, int32_t block, int32_t field,
                                         SizeBudget& budget);

// The memory that a column holds.
size_t ByteSizeOf(const Column& column);

}  // namespace tabrinx::cdf
