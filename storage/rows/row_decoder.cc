/*
 * Turns the stored bytes of a parsed row into Variants, geometries, blob streams and index keys.
 * GetComparableValue and GetShapeEnvelope serve conditions and indexes, and RowKeyReader gathers
 * their results for one row. RowDecoder gives callers whole values: its templates in the header
 * pick the case by field type and end in ImportShape or LoadBlob here, which fill the object that
 * the Variant already holds or make a new one.
 */
#include "storage/rows/row_decoder.h"

#include "storage/rows/value_codec.h"
#include "system/objects/memory_blob_stream.h"

namespace tabrinx {
namespace {

constexpr int32_t kPresent = 1;

void GetRasterKey(RasterKind kind, std::span<const uint8_t> stored, Variant& value) {
  switch (kind) {
    case ManagedRaster:
      return LoadNumber(stored.data(), VT_I4, value);
    case ReferencedRaster:
      // A reference is read as UTF-16 whatever the table's own text option says.
      return LoadText(stored, /*utf8=*/false, value);
    case FunctionRaster:
      return value.SetInteger(kPresent);
  }
}

bool HoldsObject(const Variant& value) { return value.vt == VT_UNKNOWN && value.punkVal; }

}  // namespace

void GetComparableValue(const RowFormat& format, const StoredRow& row, int32_t field,
                        Variant& value) {
  const qarvFieldType type = format.layout.Locator(field).type;
  // This must come before the NULL test: the id is kept in the row itself, and its entry in
  // `values` means nothing.
  if (type == qarvFieldTypeOID) return value.SetInteger(row.objectId);
  if (row.IsNull(field)) return value.SetNull();
  const std::span<const uint8_t> stored = row.values[field];
  switch (type) {
    case qarvFieldTypeSmallInteger:
      return LoadNumber(stored.data(), VT_I2, value);
    case qarvFieldTypeInteger:
      return LoadNumber(stored.data(), VT_I4, value);
    case qarvFieldTypeSingle:
      return LoadNumber(stored.data(), VT_R4, value);
    case qarvFieldTypeDouble:
      return LoadNumber(stored.data(), VT_R8, value);
    case qarvFieldTypeDate:
      return LoadNumber(stored.data(), VT_DATE, value);
    case qarvFieldTypeString:
      return LoadText(stored, format.options.utf8, value);
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      return value.SetText(GuidToText(LoadGuid(stored.data())));
    case qarvFieldTypeRaster:
      return GetRasterKey(format.schema.rasterKind, stored, value);
    default:
      return value.SetInteger(kPresent);
  }
}

HRESULT GetShapeEnvelope(const RowFormat& format, const StoredRow& row, WKSEnvelope* envelope) {
  const int32_t field = format.schema.shapeField;
  if (field != kNoField && !row.IsNull(field)) {
    return format.shapes.ReadEnvelope(row.values[field], envelope);
  }
  envelope->SetEmpty();
  // S_FALSE is a success code, so RowKeyReader::Read carries on with the empty envelope.
  return S_FALSE;
}

void RowDecoder::EmptyShape(Variant& value) {
  if (!HoldsObject(value)) return;
  if (const InterfacePtr<IGeometry> geometry = value.punkVal) geometry->SetEmpty();
}

HRESULT RowDecoder::ImportShape(const TableSchema& schema, std::span<const uint8_t> shape,
                                Variant& value) const {
  if (!HoldsObject(value)) value = CreateGeometry(schema.geometryType).Get();
  const InterfacePtr<IGeometry4> geometry = value.punkVal;
  const InterfacePtr<IQARVShape2> importer = value.punkVal;
  if (geometry == nullptr || importer == nullptr) return E_NOINTERFACE;

  const auto size = static_cast<uint32_t>(shape.size());
  geometry->PutSpatialReference(schema.spatialReference);
  // When attached, the geometry uses the bytes where they lie, so it is good only until the row or
  // m_shapeBuffer changes.
  RETURN_IF_FAILED(importer->ImportShapeEx(m_noCopy ? kImportAttach : 0, &size, shape.data()));
  return geometry->SetAuxFlag(VARIANT_FALSE);
}

HRESULT RowDecoder::LoadBlob(std::span<const uint8_t> stored, Variant& value) const {
  // A Variant that holds some other kind of object keeps it and fails below. GetFieldValue sets
  // the Variant to NULL before it loads raster bytes, so those get a new stream.
  if (!HoldsObject(value)) value = MakeObject<MemoryBlobStream>().Get();
  const InterfacePtr<IMemoryBlobStream> stream = value.punkVal;
  if (stream == nullptr) return E_NOINTERFACE;
  const auto size = static_cast<uint32_t>(stored.size());
  // A stream never writes to bytes that it has borrowed.
  return m_noCopy ? stream->AttachBuffer(const_cast<uint8_t*>(stored.data()), size, false)
                  : stream->CopyFromBuffer(stored.data(), size);
}

HRESULT RowKeyReader::Read(const RowFormat& format, const StoredRow& row,
                           std::span<const int32_t> fields) {
  // The size is settled before the loop takes addresses of elements, since growing the vector
  // later could move them.
  m_values.resize(format.layout.FieldCount());
  // Slots go by field number, and null means NULL or not asked for. With fields {1, 3} of five,
  // slots 0, 2 and 4 stay null.
  m_pointers.assign(m_values.size(), nullptr);
  m_keys = {m_pointers, WKSEnvelope()};
  for (const int32_t field : fields) {
    // A shape is keyed by its envelope alone, so its slot in m_pointers stays null.
    if (field == format.schema.shapeField) {
      RETURN_IF_FAILED(GetShapeEnvelope(format, row, &m_keys.envelope));
    } else {
      GetComparableValue(format, row, field, m_values[field]);
      if (!m_values[field].IsNull()) m_pointers[field] = &m_values[field];
    }
  }
  return S_OK;
}

}  // namespace tabrinx
