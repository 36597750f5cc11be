#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "cdfutilitylib/reader/record_batch.h"
#include "cdfutilitylib/reader/value_convertor.h"
#include "cdfutilitylib/table/object_ids.h"
#include "storage/query/row_cursor.h"

namespace tabrinx {

// The cursor of a CompressedDatafile: its position, and the decoded columns that it shares.
class CDFContext final : public CursorContext {
 public:
  // Makes it the cursor of `query`.
  static HRESULT Create(const Datafile& table, QueryContext& query, FieldMap fieldMap);

 private:
  friend class CompressedRows;

  CDFContext(const Datafile& table, const QueryContext& query) : CursorContext(table, query) {}

  // By field.
  std::vector<qarvFieldType> m_types;
  std::vector<uint8_t> m_isRead;
  std::vector<std::vector<uint8_t>> m_blobs;

  std::vector<int32_t> m_fields;       // all that are read, each once
  std::vector<int32_t> m_firstFields;  // those that every candidate is sure to need
  std::vector<uint8_t> m_storedBlob;

  // Made anew when the table was closed and opened again.
  uint64_t m_tableSerial = 0;
  std::optional<cdf::CDFRecordSet> m_records;
  int32_t m_record = cdf::kNoRecord;
  // What the query's object id was when the cursor last moved. Another one says that its user has
  // set it, for the walk to go on from there.
  int32_t m_objectId = 0;

  // The records that the query's enumerator has named ahead, in its order.
  std::vector<int32_t> m_namedRecords;
  size_t m_nextNamed = 0;
  std::optional<cdf::RecordBatch> m_batch;
  // Where the batch has the present record; nothing when it is read from the table.
  std::optional<size_t> m_place;
};

// The row source (storage/query/row_cursor.h) of a CompressedDatafile, and the values of its row. A
// column is decoded when the first value is asked of it. Every member may throw cdf::Error.
class CompressedRows {
 public:
  CompressedRows(const TableSchema& schema, const cdf::CDFTable& table, ObjectIdMap& ids,
                 QueryContext& query);

  HRESULT Check() const;
  CursorContext& Context() const { return *m_context; }
  HRESULT MoveToCandidate() {
    if (m_query.HasCandidateSource()) return MoveToListedCandidate();
    CDFContext& context = *m_context;
    if (m_query.GetObjectId() != context.m_objectId) [[unlikely]] {
      RETURN_IF_FAILED(FollowObjectId());
    }
    if (context.m_record >= m_table.Header().recordCount - 1) return kEndOfRows;
    context.m_records->WalkTo(m_table, ++context.m_record);
    return S_OK;
  }
  HRESULT MoveToObjectId();
  HRESULT PrepareTest() { return S_OK; }
  HRESULT Accept(bool tested);
  bool Has(int32_t field) const { return m_context->m_isRead[field] != 0; }
  const CompressedRows& Row() const { return *this; }

  const TableSchema& Schema() const { return m_schema; }
  qarvFieldType TypeOf(int32_t field) const { return m_context->m_types[field]; }
  bool GivesStoredRasters() const { return false; }
  bool HasRasterBytes(int32_t field) const {
    return m_table.Fields()[field].rasterStorageKind == cdf::kRasterIsInline &&
           std::holds_alternative<cdf::InlineBlobs>(CellOf(field).column.values);
  }
  bool IsNull(int32_t field) const { return CellOf(field).IsNull(); }
  void GetComparableValue(int32_t field, Variant& value) const {
    cdf::ConvertValue(m_table.Fields()[field], CellOf(field), value);
  }
  std::span<const uint8_t> GetBytes(int32_t field) const;
  HRESULT GetShapeEnvelope(WKSEnvelope* envelope) const;
  // The box of a decoded shape is made from its points.
  HRESULT ComputeShapeEnvelope(WKSEnvelope* envelope) const { return GetShapeEnvelope(envelope); }
  HRESULT GetShape(std::vector<uint8_t>* scratch, std::span<const uint8_t>* shape) const;

 private:
  cdf::Cell CellOf(int32_t field) const {
    CDFContext& context = *m_context;
    if (context.m_place) return context.m_batch->CellOf(*context.m_place, field);
    return context.m_records->CellOf(m_table, field);
  }
  std::span<const uint8_t> ShapeRecord() const;

  HRESULT FollowObjectId();
  HRESULT MoveToListedCandidate();
  HRESULT MoveToNamedRecord();
  HRESULT ReadEnumeratorAhead();
  HRESULT MoveToRecord(int32_t record);

  const TableSchema& m_schema;
  const cdf::CDFTable& m_table;
  ObjectIdMap& m_ids;
  QueryContext& m_query;
  CDFContext* m_context = nullptr;
};

}  // namespace tabrinx
