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

// Turns stored values into those that callers get. One for each cursor.
class RowDecoder {
 public:
  // With `noCopy`, shapes and blobs are views of the row and of this object.
  explicit RowDecoder(bool noCopy) : m_noCopy(noCopy) {}

  // A shape or blob goes into the object that `value` holds (E_NOINTERFACE when that is of another
  // kind) or else into a new one. There is no store of rasters: E_NOTIMPL for one, unless the
  // format gives its stored id, reference or bytes.
  HRESULT GetFieldValue(const RowFormat& format, const StoredRow& row, int32_t field,
                        Variant& value);

 private:
  HRESULT LoadShape(const RowFormat& format, std::span<const uint8_t> stored, Variant& value);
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
