#pragma once

#include <functional>
#include <vector>

#include "storage/indexes/index_manager.h"
#include "storage/insert_buffer.h"
#include "storage/rows/row_decoder.h"
#include "storage/rows/row_encoder.h"
#include "storage/rows/table_files.h"

namespace tabrinx {

// Inserts, updates and deletes rows, and keeps extent, records and index keys in step. The order is
// what makes a change safe against a failure or a kill at any point:
//
//   1. encode the row, which is where bad values are refused;
//   2. mark the indexes as being changed;
//   3. store the table's extent, if the shape enlarges it;
//   4. change the records;
//   5. change the keys, and take step 4 back if that fails. Where that fails too, the change
//      succeeds and the indexes are built again.
//
// Keys are read from the encoded records, so an insert and the later delete always agree on them.
// Owned by the table, which calls it under the write lock.
class RowWriter {
 public:
  using CoverExtent = std::function<HRESULT(const ShapeExtent&)>;

  // `format` and `files` outlive the writer; `coverExtent` is step 3.
  RowWriter(const RowFormat* format, TableFiles* files, CoverExtent coverExtent)
      : m_format(*format),
        m_files(*files),
        m_coverExtent(std::move(coverExtent)),
        m_encoder(format) {}

  HRESULT InsertRow(IndexManager& indexes, FieldValues& values, int32_t* objectId,
                    const InsertOptions& options);
  HRESULT FlushInsertBuffer(IndexManager& indexes, InsertBuffer& buffer);
  HRESULT UpdateRow(IndexManager& indexes, int32_t objectId, const FieldValues& values,
                    FieldMap fieldMap);
  HRESULT DeleteRow(IndexManager& indexes, int32_t objectId);
  // Makes `records`, which come from a table of the same format, the row with that id, whether or
  // not there is one.
  HRESULT StoreRow(IndexManager& indexes, int32_t objectId, const RowRecords& records);
  // Parses the whole row on the way.
  HRESULT ReadShapeExtent(StoredRow* row, ShapeExtent* extent) const;

 private:
  HRESULT BufferNewRow(int32_t objectId, InsertBuffer& buffer);
  HRESULT WriteNewRow(IndexManager& indexes, int32_t objectId, const ShapeExtent& shapeExtent);
  HRESULT WriteChangedRow(IndexManager& indexes, int32_t objectId, const ShapeExtent& shapeExtent);
  HRESULT BeginChange(IndexManager& indexes, const ShapeExtent& shapeExtent);
  void FindKeyFields(const IndexManager& indexes);
  // Reads the whole main record, the keys, and the out-of-line fields of `portion`.
  HRESULT ReadOldRow(int32_t objectId, RowPortion portion);
  HRESULT ReadNewKeys(int32_t objectId);

  const RowFormat& m_format;
  TableFiles& m_files;
  const CoverExtent m_coverExtent;
  RowEncoder m_encoder;

  // Of the change at hand; members only for the sake of their memory.
  std::vector<int32_t> m_keyFields;
  std::vector<const Variant*> m_newValues;
  StoredRow m_oldRow;
  StoredRow m_newRow;
  RowKeyReader m_oldKeys;
  RowKeyReader m_newKeys;
};

}  // namespace tabrinx
