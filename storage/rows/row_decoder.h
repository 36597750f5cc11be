#pragma once

#include <span>
#include <vector>

#include "storage/indexes/indexed_table.h"
#include "storage/rows/row_format.h"
#include "system/geometry/geometry.h"
#include "system/objects/variant.h"

namespace tabrinx {

// All of this file reads rows that are parsed as far as the fields in question, and reuses the
// memory that the target Variant holds.

// A field's value as conditions, expressions and indexes see it: a shape, blob or XML text is just
// the number 1, a raster its id or reference.
void GetComparableValue(const RowFormat& format, const StoredRow& row, int32_t field,
                        Variant& value);

// Without decoding the shape. S_FALSE and an empty envelope when the row has none.
HRESULT GetShapeEnvelope(const RowFormat& format, const StoredRow& row, WKSEnvelope* envelope);

// The values of one row, as RowDecoder, RowFilter and RowCursor read them. These are those of a
// StoredRow; another kind of table brings a class with the same members. Shapes and bytes may be
// asked for only when they are not NULL.
struct StoredValues {
  const TableSchema& Schema() const { return format.schema; }
  qarvFieldType TypeOf(int32_t field) const { return format.layout.Locator(field).type; }
  bool GivesStoredRasters() const { return format.givesStoredRasters; }

  bool IsNull(int32_t field) const { return row.IsNull(field); }
  void GetComparableValue(int32_t field, Variant& value) const {
    tabrinx::GetComparableValue(format, row, field, value);
  }
  // Whether GetBytes has a raster that is not NULL.
  bool HasRasterBytes(int32_t /*field*/) const {
    return format.givesStoredRasters && Schema().rasterKind == FunctionRaster;
  }
  // Of a blob or an XML text; valid until the cursor moves.
  std::span<const uint8_t> GetBytes(int32_t field) const { return row.values[field]; }

  HRESULT GetShapeEnvelope(WKSEnvelope* envelope) const {
    return tabrinx::GetShapeEnvelope(format, row, envelope);
  }
  // An envelope that is sure to hold every point, whatever that costs.
  HRESULT ComputeShapeEnvelope(WKSEnvelope* envelope) const {
    return format.shapes.ComputeEnvelope(row.values[Schema().shapeField], envelope);
  }
  // The shape buffer, as a view of `scratch` or of memory that only this cursor uses.
  HRESULT GetShape(std::vector<uint8_t>* scratch, std::span<const uint8_t>* shape) const {
    return format.shapes.Decode(row.values[Schema().shapeField], scratch, shape);
  }

  const RowFormat& format;
  const StoredRow& row;
};

// Turns stored values into those that callers get. One for each cursor.
class RowDecoder {
 public:
  // With `noCopy`, shapes and blobs are views of the row and of this object.
  explicit RowDecoder(bool noCopy) : m_noCopy(noCopy) {}

  // A shape or blob goes into the object that `value` holds (E_NOINTERFACE when that is of another
  // kind) or else into a new one. The bytes of a raster go into a new one. There is no store of
  // rasters: E_NOTIMPL for one, unless the row gives its stored id, reference or bytes.
  template <class Row>
  HRESULT GetFieldValue(const Row& row, int32_t field, Variant& value) {
    switch (row.TypeOf(field)) {
      case qarvFieldTypeGeometry:
        if (row.IsNull(field)) break;
        return LoadShape(row, value);
      case qarvFieldTypeBlob:
        if (row.IsNull(field)) break;
        return LoadBlob(row.GetBytes(field), value);
      case qarvFieldTypeXML:
        if (row.IsNull(field)) break;
        value.SetBytes(row.GetBytes(field));
        return S_OK;
      case qarvFieldTypeRaster:
        if (row.IsNull(field)) break;
        if (row.HasRasterBytes(field)) {
          value.SetNull();
          RETURN_IF_FAILED(LoadBlob(row.GetBytes(field), value));
        } else if (row.GivesStoredRasters()) {
          row.GetComparableValue(field, value);
        }
        return row.GivesStoredRasters() ? S_OK : E_NOTIMPL;
      default:
        break;
    }
    row.GetComparableValue(field, value);
    return S_OK;
  }

 private:
  template <class Row>
  HRESULT LoadShape(const Row& row, Variant& value) {
    std::span<const uint8_t> shape;
    const HRESULT result = row.GetShape(&m_shapeBuffer, &shape);
    if (SUCCEEDED(result)) return ImportShape(row.Schema(), shape, value);
    EmptyShape(value);  // It may be a view of the buffer.
    return result;
  }

  static void EmptyShape(Variant& value);
  HRESULT ImportShape(const TableSchema& schema, std::span<const uint8_t> shape,
                      Variant& value) const;
  HRESULT LoadBlob(std::span<const uint8_t> stored, Variant& value) const;

  const bool m_noCopy;
  std::vector<uint8_t> m_shapeBuffer;
};

// Reads the keys of rows for the indexes.
class RowKeyReader {
 public:
  HRESULT Read(const RowFormat& format, const StoredRow& row, std::span<const int32_t> fields);
  // Valid until the next Read.
  const RowKeys& Keys() const { return m_keys; }

 private:
  std::vector<Variant> m_values;
  std::vector<const VARIANT*> m_pointers;
  RowKeys m_keys;
};

}  // namespace tabrinx
