// What the descriptions of a compressed table are to the engine.
#pragma once

#include "cdfutilitylib/reader/table_driver.h"
#include "cdfutilitylib/table/table_metadata.h"
#include "storage/table_schema.h"
#include "system/planar/shape_layout.h"

namespace tabrinx {

// E_FAIL when the document lacks a tolerance or a grid size. Throws cdf::Error for fields that no
// table can have, such as two of object ids.
HRESULT MakeCompressedSchema(const cdf::TableDriver& table, const TableMetadata& metadata,
                             TableSchema* schema);

ShapeExtent ExtentOf(const cdf::TableInfo& table);

}  // namespace tabrinx
