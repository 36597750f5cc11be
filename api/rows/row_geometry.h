// Keeps the length and area fields of a row true to its shape.
#pragma once

#include <span>

#include "api/rows/row_binding.h"

namespace tabrinx {

// Sets the row's columns for them, as far as it has any. No bytes are no shape, which measures 0.
void StoreMeasures(const RowBuffer& row, std::span<const uint8_t> shape);

// For values in the order of a table's fields: where the shape is marked as changed, so will its
// measures be. The row that the values came from may have had no columns for them.
void AddMissingMeasures(const ShapePositions& fields, FieldValues& values);

}  // namespace tabrinx
