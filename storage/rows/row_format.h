#pragma once

#include "storage/rows/row_layout.h"
#include "storage/shapes/shape_storage.h"

namespace tabrinx {

// All that is needed to turn the values of one table's rows into records and back. A value.
struct RowFormat {
  static HRESULT Make(const TableSchema& schema, const StorageOptions& options, RowFormat* format) {
    RETURN_IF_FAILED(RowLayout::Make(schema, options, &format->layout));
    format->schema = schema;
    format->options = options;
    format->shapes = ShapeStorage(schema, options);
    return S_OK;
  }

  TableSchema schema;
  StorageOptions options;
  RowLayout layout;
  ShapeStorage shapes;
  // Whether the value of a raster field is what the row stores, as in a temporary table, and not
  // the raster that this stands for.
  bool givesStoredRasters = false;
};

}  // namespace tabrinx
