// Short ways for tests to describe tables, write rows and ask for them. None takes a lock, and a
// table that is written without the write lock takes it for each row: hold it around many.

#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "storage/datafile.h"
#include "tests/support/test_catalog.h"
#include "tests/support/test_shape.h"

namespace tabrinx {

using ObjectIds = std::vector<int32_t>;

// A field set that begins with the object-id field "OID".
InterfacePtr<FieldSet> MakeTableFields(std::initializer_list<InterfacePtr<Field>> fields);
InterfacePtr<Field> NotNullable(InterfacePtr<Field> field);
// An unknown coordinate system with the origin -4096 and 1024 steps a unit in every dimension, so
// that multiples of 1/1024 are stored exactly.
InterfacePtr<ISpatialReference> MakeTestSpatialReference();
// The field "Shape", with that spatial reference.
InterfacePtr<Field> MakeShapeField(GeometryType type, bool hasZ = false, bool hasM = false);

Variant ShapeValue(GeometryType type, std::span<const uint8_t> bytes);
Variant ShapeValue(const TestShape& shape);
Variant PointValue(double x, double y);
Variant BlobValue(std::string_view bytes);
// The bytes of a shape, a blob or an XML value.
std::vector<uint8_t> BytesOf(const Variant& value);
// Any value as text, for comparing and for messages: "NULL", "7", "abc", or bytes in hexadecimal.
std::string Describe(const Variant& value);

// `values` are those of the fields after the object id.
HRESULT InsertValues(Datafile& table, const std::vector<Variant>& values,
                     int32_t* objectId = nullptr);
HRESULT UpdateValue(Datafile& table, int32_t objectId, std::u16string_view field,
                    const Variant& value);
HRESULT DeleteById(Datafile& table, int32_t objectId);
HRESULT CreateIndexOn(Datafile& table, std::u16string_view name,
                      std::initializer_list<std::u16string_view> fields);

// Every row as its described values, joined by '|'. A failure ends the list with "failed".
std::vector<std::string> DumpRows(Datafile& table);

// A query in the making. Finish with Open and NextRow, or with Ids.
class TestQuery {
 public:
  explicit TestQuery(Datafile& table);
  ~TestQuery();

  // With `useIndexes` the indexes narrow the candidates first, as in a prepared query.
  TestQuery& Where(std::u16string_view condition, bool useIndexes);
  TestQuery& Within(const WKSEnvelope& envelope, bool useIndexes);
  // Whether an index has answered.
  bool HasCandidates() const { return context.m_indexResultSet != nullptr; }
  HRESULT Open(FieldMap fieldMap = {});
  // The rows that pass. Any failure on the way ends the list with its result code.
  ObjectIds Ids();

  QueryContext context;

 private:
  Datafile& m_table;
  std::unique_ptr<SqlNodeWhere> m_where;
  HRESULT m_result = S_OK;
};

}  // namespace tabrinx
