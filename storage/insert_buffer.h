#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

#include "storage/rows/row_layout.h"
#include "system/planar/shape_layout.h"

namespace tabrinx {

// Encoded rows that wait to be written by Datafile::FlushInsertBuffer. Their ids are reserved only
// in this process, so its owner holds the write lock from the first insert to the flush, and
// decides by GetByteCount when that is due. For one table and one thread.
class InsertBuffer {
 public:
  bool IsEmpty() const { return m_rows.empty(); }
  size_t GetByteCount() const { return m_byteCount; }

 private:
  friend class RowWriter;

  struct Row {
    RowRecords records;
    ShapeExtent shapeExtent;
  };

  std::map<int32_t, Row> m_rows;
  size_t m_byteCount = 0;
  uint64_t m_schemaGeneration = 0;
};

}  // namespace tabrinx
