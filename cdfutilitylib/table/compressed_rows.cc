/*
 * Moves a query's cursor over the records of a compressed table and reads the values of the record
 * it stands on. Check() has to succeed before a move or a read, since it rejects a missing or
 * foreign context and renews the decoded columns. Candidates then come from a plain walk, an index
 * result or an enumerator of object ids, and Accept() turns the record reached into the query's
 * object id. The position, decoded columns and read-ahead batch live in the context that the query
 * owns, so they outlast the row source, which only refers to them.
 */
#include "cdfutilitylib/table/compressed_rows.h"

#include <algorithm>
#include <memory>
#include <typeinfo>

#include "cdfutilitylib/format/error.h"
#include "schema/fid_set.h"
#include "system/result_codes.h"

namespace tabrinx {

HRESULT CDFContext::Create(const Datafile& table, QueryContext& query, FieldMap fieldMap) {
  const TableSchema& schema = table.GetSchema();
  std::unique_ptr<CDFContext> context(new CDFContext(table, query));
  CursorFields fields;
  RETURN_IF_FAILED(context->ListFields(schema, query, fieldMap, &fields));
  if (context->IsIdsOnly()) fields.all.clear();
  // The object id field is read even when the query wants only ids. It may be in the list already;
  // the flags below remove duplicates and put the fields in table order, so 3, 1 and then 0 become
  // 0, 1, 3.
  if (schema.oidField != kNoField) fields.all.push_back(schema.oidField);

  context->m_isRead.resize(schema.fieldCount);
  context->m_blobs.resize(schema.fieldCount);
  for (const int32_t field : fields.all) context->m_isRead[field] = true;
  for (int32_t field = 0; field < schema.fieldCount; ++field) {
    context->m_types.push_back(schema.fields->At(field)->Type());
    if (context->m_isRead[field]) context->m_fields.push_back(field);
  }
  // With conditions to test, a candidate may be turned down, so only the tested fields are sure to
  // be needed. Without any, that holds for the whole list.
  context->m_firstFields = fields.tested.empty() ? context->m_fields : fields.tested;
  // Handed over last, so that a failure above leaves the query with the context it had.
  query.m_formatContext = std::move(context);
  return S_OK;
}

CompressedRows::CompressedRows(const TableSchema& schema, const cdf::CDFTable& table,
                               ObjectIdMap& ids, QueryContext& query)
    : m_schema(schema), m_table(table), m_ids(ids), m_query(query) {
  FormatSpecificContext* context = query.m_formatContext.get();
  // The query may carry another kind of context. The cast is made only for the exact type;
  // otherwise m_context stays null and Check() returns E_FAIL.
  if (context != nullptr && typeid(*context) == typeid(CDFContext)) {
    m_context = static_cast<CDFContext*>(context);
  }
}

HRESULT CompressedRows::Check() const {
  if (m_context == nullptr) return E_FAIL;
  if (!m_context->WasMadeFor(m_schema)) return E_UNEXPECTED;
  if (m_context->m_tableSerial != m_table.Serial()) {
    m_context->m_records.emplace(m_table, m_context->m_firstFields);
    m_context->m_tableSerial = m_table.Serial();
  }
  // Until the next move into the batch, cells are read from the table's records.
  m_context->m_place.reset();
  return S_OK;
}

HRESULT CompressedRows::FollowObjectId() {
  const int32_t objectId = m_query.GetObjectId();
  // Id 0 starts the walk over. MoveToCandidate() adds one before it reads, so any other id makes
  // the walk go on with the record after the one named. An unknown id leaves the position
  // unchanged.
  const int32_t record = objectId == 0 ? cdf::kNoRecord : m_ids.RecordOf(objectId);
  // Ids have no order here, so one that no row has marks no place.
  if (objectId != 0 && record == cdf::kNoRecord) return kErrRowNotFound;
  m_context->m_record = record;
  m_context->m_objectId = objectId;
  return S_OK;
}

HRESULT CompressedRows::MoveToListedCandidate() {
  if (m_query.m_indexResultSet == nullptr) return MoveToNamedRecord();
  int32_t candidate = -1;
  RETURN_IF_FAILED(m_query.m_indexResultSet->Next(&candidate));
  if (candidate < 0) return kEndOfRows;
  const int32_t record = RecordOfCandidate(candidate);
  // A candidate outside the table is reported as a missing row, not as the end, so that the
  // candidates after it can still be reached.
  if (record < 0 || record >= m_table.Header().recordCount) return kNoRowAtObjectId;

  m_context->m_record = record;
  m_context->m_records->WalkTo(m_table, record, [this](int32_t from) {
    const FIDSet& candidates = *FIDSet::From(m_query.m_indexResultSet);
    // NextAfter() leaves out the candidate it is given, hence the step back: for `from` 8 it looks
    // after record 7 and can still find 8 itself.
    const int32_t next = candidates.NextAfter(CandidateOfRecord(from - 1));
    return next < 0 ? cdf::kNoRecord : RecordOfCandidate(next);
  });
  return S_OK;
}

HRESULT CompressedRows::MoveToNamedRecord() {
  // Such an enumerator is advanced one id at a time, through the query's own object id.
  if (!m_query.m_enumerator->MayBeReadAhead()) {
    const HRESULT moved = m_query.AdvanceObjectId();
    return moved == S_OK ? MoveToObjectId() : moved;
  }
  CDFContext& context = *m_context;
  if (context.m_nextNamed == context.m_namedRecords.size()) {
    RETURN_IF_FAILED(ReadEnumeratorAhead());
    if (context.m_namedRecords.empty()) return kEndOfRows;
  }
  const size_t place = context.m_nextNamed++;
  const int32_t record = context.m_namedRecords[place];
  // A record that the batch does not hold is read from the table instead. MoveToRecord() also
  // checks its range.
  if (!context.m_batch->Has(place)) return MoveToRecord(record);
  context.m_record = record;
  context.m_place = place;
  return S_OK;
}

HRESULT CompressedRows::ReadEnumeratorAhead() {
  CDFContext& context = *m_context;
  if (!context.m_batch) context.m_batch.emplace(context.m_fields);
  context.m_namedRecords.clear();
  context.m_nextNamed = 0;

  // Collected apart from the context. If the enumerator or Gather() fails, m_namedRecords stays
  // empty with m_nextNamed at 0, and the next call reads ahead afresh.
  std::vector<int32_t> records;
  for (size_t room = context.m_batch->Capacity(m_table); room > 0; --room) {
    int32_t objectId = -1;
    RETURN_IF_FAILED(m_query.m_enumerator->NextRow(&objectId));
    if (objectId < 0) break;
    // An id without a row keeps its entry, so that a place in this list is the same place in the
    // batch.
    records.push_back(m_ids.RecordOf(objectId));
  }
  context.m_batch->Gather(m_table, records);
  context.m_namedRecords = std::move(records);
  return S_OK;
}

HRESULT CompressedRows::MoveToObjectId() {
  return MoveToRecord(m_ids.RecordOf(m_query.GetObjectId()));
}

HRESULT CompressedRows::MoveToRecord(int32_t record) {
  if (record < 0 || record >= m_table.Header().recordCount) return kNoRowAtObjectId;
  m_context->m_record = record;
  // Without this, CellOf() would go on reading the batch's record instead of this one.
  m_context->m_place.reset();
  m_context->m_records->MoveTo(m_table, record);
  return S_OK;
}

HRESULT CompressedRows::Accept(bool /*tested*/) {
  const auto cellOf = [this](int32_t field) { return CellOf(field); };
  // Stored here and in the query. While the two agree, MoveToCandidate() goes straight on; when
  // they differ, it looks up the query's id first.
  m_context->m_objectId = m_ids.IdOf(m_context->m_record, cellOf);
  m_query.SetObjectId(m_context->m_objectId);
  return S_OK;
}

std::span<const uint8_t> CompressedRows::GetBytes(int32_t field) const {
  const cdf::Cell cell = CellOf(field);
  // Each field has its own buffer, so reading one blob field does not overwrite the bytes of
  // another. Reading the same field again may.
  std::vector<uint8_t>* buffer = &m_context->m_blobs[field];
  try {
    if (TypeOf(field) == qarvFieldTypeRaster) return cdf::ReadRaster(cell, buffer);
    return cdf::ReadBlob(m_table, cell, &m_context->m_storedBlob, buffer);
  } catch (const cdf::Error& error) {
    cdf::ThrowError("field " + ToUtf8(m_table.Fields()[field].name) + ": " + error.what());
  }
}

std::span<const uint8_t> CompressedRows::ShapeRecord() const {
  const cdf::Cell cell = CellOf(m_schema.shapeField);
  // The shape must not be NULL, and the column must hold Shapes, or std::get throws.
  // GetShapeEnvelope() tests for NULL itself; GetShape() leaves that to its caller.
  return std::get<cdf::Shapes>(cell.column.values).At(cell.index);
}

HRESULT CompressedRows::GetShapeEnvelope(WKSEnvelope* envelope) const {
  envelope->SetEmpty();
  // A table without a geometry field and a NULL shape both give an empty envelope with S_FALSE.
  if (m_schema.shapeField == kNoField || IsNull(m_schema.shapeField)) return S_FALSE;
  *envelope = ReadShapeExtent(ShapeRecord(), m_schema.geometryType).xy;
  return S_OK;
}

// A copy, since a geometry may work in the bytes that it is given, and the column is shared.
HRESULT CompressedRows::GetShape(std::vector<uint8_t>* scratch,
                                 std::span<const uint8_t>* shape) const {
  const std::span<const uint8_t> record = ShapeRecord();
  scratch->assign(record.begin(), record.end());
  *shape = *scratch;
  return S_OK;
}

}  // namespace tabrinx
