/*
 * Builds fields, values and rows for a Datafile and reads them back as text or object ids, so that
 * a test can compare plain strings and numbers. Values go in through InsertValues and UpdateValue
 * and come out through DumpRows, which formats them with Describe. A TestQuery gathers its state
 * in one QueryContext: Where and Within fill it and may narrow the candidates, then Open or Ids
 * starts the scan. A failure in Where is kept and comes out only there.
 */
#include "tests/storage/table_fixture.h"

#include "schema/index.h"
#include "sql/nodes.h"
#include "sql/parser/parser.h"
#include "storage/shapes/shape_storage.h"
#include "system/objects/memory_blob_stream.h"
#include "system/references/unknown_coordinate_system.h"

namespace tabrinx {

InterfacePtr<FieldSet> MakeTableFields(std::initializer_list<InterfacePtr<Field>> fields) {
  const InterfacePtr<FieldSet> set = MakeObject<FieldSet>();
  set->AddField(MakeField(u"OID", qarvFieldTypeOID));
  for (Field* field : fields) set->AddField(field);
  return set;
}

// The pointer is passed by value but the field is shared, so the caller's own field changes too.
InterfacePtr<Field> NotNullable(InterfacePtr<Field> field) {
  field->put_IsNullable(VARIANT_FALSE);
  return field;
}

InterfacePtr<ISpatialReference> MakeTestSpatialReference() {
  const InterfacePtr<ISpatialReference> reference = MakeObject<UnknownCoordinateSystem>();
  reference->SetXYOriginAndScale(-4096, -4096, 1024);
  reference->SetZOriginAndScale(-4096, 1024);
  reference->SetMOriginAndScale(-4096, 1024);
  return reference;
}

InterfacePtr<Field> MakeShapeField(GeometryType type, bool hasZ, bool hasM) {
  const InterfacePtr<GeometryDef> definition = MakeObject<GeometryDef>();
  definition->put_GeometryType(type);
  definition->put_HasZ(ToVariantBool(hasZ));
  definition->put_HasM(ToVariantBool(hasM));
  definition->put_GridCount(1);
  definition->put_GridSize(0, 16);
  definition->putref_SpatialReference(MakeTestSpatialReference());
  const InterfacePtr<Field> field = MakeField(u"Shape", qarvFieldTypeGeometry);
  field->putref_GeometryDef(definition);
  return field;
}

Variant ShapeValue(GeometryType type, std::span<const uint8_t> bytes) {
  const InterfacePtr<IQARVShape2> geometry = CreateGeometry(type);
  const auto size = static_cast<uint32_t>(bytes.size());
  // Only a lack of memory throws. Any other failure of ImportShape is dropped, and the geometry is
  // returned as that call left it.
  if (geometry->ImportShape(&size, bytes.data()) == E_OUTOFMEMORY) throw std::bad_alloc();
  return Variant(geometry.Get());
}

Variant ShapeValue(const TestShape& shape) {
  return ShapeValue(ShapeTypeToGeometryType(shape.type), shape.Bytes());
}

Variant PointValue(double x, double y) { return ShapeValue({kShapePoint, {{x, y}}}); }

Variant BlobValue(std::string_view bytes) {
  const InterfacePtr<IMemoryBlobStream> stream = MakeObject<MemoryBlobStream>();
  if (stream->Write(bytes.data(), bytes.size(), nullptr) == E_OUTOFMEMORY) throw std::bad_alloc();
  return Variant(stream.Get());
}

std::vector<uint8_t> BytesOf(const Variant& value) {
  // The span only borrows memory from `value` or the object it holds, so the bytes are copied on
  // return. An object that is neither a shape nor a blob keeps what value.Bytes() gave.
  std::span<const uint8_t> bytes = value.Bytes();
  if (value.vt == VT_UNKNOWN) {
    if (const InterfacePtr<IQARVShape2> shape = value.punkVal) bytes = shape->GetShapeBytes();
    if (const InterfacePtr<MemoryBlobStream> blob = value.punkVal) bytes = blob->Bytes();
  }
  return {bytes.begin(), bytes.end()};
}

std::string Describe(const Variant& value) {
  if (value.IsNull()) return "NULL";
  Variant text;
  // Whatever converts to a string is shown that way; the rest falls through to its bytes.
  if (SUCCEEDED(VariantChangeType(&text, &value, 0, VT_BSTR))) return ToUtf8(text.Text());
  std::string hexadecimal = "0x";
  for (const uint8_t byte : BytesOf(value)) {
    // The high half of the byte comes first: 0x3F gives '3' and then 'F'.
    hexadecimal += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  }
  return hexadecimal;
}

HRESULT InsertValues(Datafile& table, const std::vector<Variant>& values, int32_t* objectId) {
  // Slot 0 belongs to the object id and is left unset. Two values make a row of three slots and go
  // into slots 1 and 2.
  FieldValues row(values.size() + 1);
  for (size_t i = 0; i < values.size(); ++i) row[i + 1].value = values[i];
  int32_t newId = 0;
  return table.InsertRow(row, objectId != nullptr ? objectId : &newId);
}

HRESULT UpdateValue(Datafile& table, int32_t objectId, std::u16string_view field,
                    const Variant& value) {
  const std::unique_ptr<FieldValues> row = table.CreateRowValues(false);
  // `field` must be in the table's schema. No other field is given a value here.
  row->Change(table.GetSchema().fields->Find(field)) = value;
  QueryContext context(objectId);
  return table.UpdateRow(context, *row, {});
}

HRESULT DeleteById(Datafile& table, int32_t objectId) {
  QueryContext context(objectId);
  return table.DeleteRow(context);
}

HRESULT CreateIndexOn(Datafile& table, std::u16string_view name,
                      std::initializer_list<std::u16string_view> fields) {
  const InterfacePtr<FieldSet> keys = MakeObject<FieldSet>();
  const FieldSet& all = *table.GetSchema().fields;
  for (const std::u16string_view field : fields) keys->AddField(all.At(all.Find(field)));
  const InterfacePtr<Index> index = MakeObject<Index>();
  index->put_Name(std::u16string(name).c_str());
  index->putref_Fields(keys);
  return table.CreateIndex(index);
}

std::vector<std::string> DumpRows(Datafile& table) {
  std::vector<std::string> rows;
  const std::unique_ptr<FieldValues> values = table.CreateRowValues(false);
  QueryContext context;
  HRESULT result = table.CreateContext(context, {});
  // The first result other than S_OK ends the loop, and kEndOfRows is the normal one. If
  // CreateContext fails, no row is read and its result reaches the check below.
  while (result == S_OK && (result = table.NextRow(context, *values, {})) == S_OK) {
    std::string& row = rows.emplace_back();
    for (const ValueRecord& record : values->Records()) row += Describe(record.value) + '|';
    // Drops the last separator, so "7|abc|" becomes "7|abc". A row without values is an empty
    // string, on which pop_back is not allowed.
    if (!row.empty()) row.pop_back();
  }
  if (result != kEndOfRows) rows.push_back("failed");
  return rows;
}

TestQuery::TestQuery(Datafile& table) : m_table(table) {}

// Defined here because unique_ptr needs the complete SqlNodeWhere to delete it, and the header
// does not have to provide that.
TestQuery::~TestQuery() = default;

TestQuery& TestQuery::Where(std::u16string_view condition, bool useIndexes) {
  // The lambda lets each step return its own error early, while Where itself still returns the
  // query for chaining.
  m_result = [&] {
    if (SqlParser::ParseFragment(condition, &m_where) != SqlStatus::kOk) return kErrInvalidSql;
    const FieldSet& fields = *m_table.GetSchema().fields;
    SqlColumnRefs& columns = *m_where->columnRefs;
    for (const std::u16string& name : columns.GetColumnNames()) {
      const int32_t field = fields.Find(name);
      if (field == kNoField) return kErrFieldNotFound;
      // The size before push_back is the position of this name among the column names: 0 for the
      // first, 1 for the second. The push must therefore come last, and m_whereFields must be
      // empty when Where starts.
      columns.SetColumnType(context.m_whereFields.size(), fields.At(field)->Type(),
                            m_table.GetSchema().rasterKind);
      context.m_whereFields.push_back(field);
    }
    columns.MarkBound();
    if (m_where->Resolve() != SqlStatus::kOk) return kErrInvalidSql;
    // The context gets a bare pointer to a tree that m_where owns, so it must not be used for a
    // scan after this TestQuery is gone.
    context.m_whereClause = m_where.get();
    return useIndexes ? m_table.SearchAttributeIndexes(m_where.get(), context) : S_OK;
  }();
  return *this;
}

TestQuery& TestQuery::Within(const WKSEnvelope& envelope, bool useIndexes) {
  context.m_spatialPredicate.SetEnvelopeFilter(envelope);
  WKSEnvelope extent;
  // Without an answer of the index, all rows are tested.
  if (useIndexes && SUCCEEDED(m_table.GetExtent(&extent))) {
    // The result of the search is not kept, since the envelope filter is already set in the
    // context and m_result tells only of Where.
    m_table.SearchSpatialIndex(m_table.CandidateArea(envelope) & extent, context);
  }
  return *this;
}

HRESULT TestQuery::Open(FieldMap fieldMap) {
  return FAILED(m_result) ? m_result : m_table.CreateContext(context, fieldMap);
}

ObjectIds TestQuery::Ids() {
  // Each field is mapped to no slot, so a FieldValues without slots is enough. The id of a passing
  // row is taken from the context.
  const std::vector<int32_t> noFields(m_table.GetSchema().fieldCount, FieldValues::kNoSlot);
  FieldValues values(0);
  ObjectIds ids;
  HRESULT result = Open(noFields);
  while (result == S_OK && (result = m_table.NextRow(context, values, noFields)) == S_OK) {
    ids.push_back(context.GetObjectId());
  }
  if (result != kEndOfRows) ids.push_back(result);
  return ids;
}

}  // namespace tabrinx
