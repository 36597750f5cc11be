/*
 * Builds the records of a row from values, for new rows and for updates. Both ways start with
 * BeginRow, put the null mask at the front of the main record and then append the fields in layout
 * order, because a reader finds a value only by walking over those before it. SetFieldValue has
 * AppendValue convert and write one value, then clears the field's mask bit. On the way,
 * AppendShape leaves the extent for LastShapeExtent, and a refused text or shape leaves its reason
 * in m_refusal.
 */
#include "storage/rows/row_encoder.h"

#include <utility>

#include "storage/rows/value_codec.h"
#include "system/objects/error_manager.h"
#include "system/objects/memory_blob_stream.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

HRESULT AppendGuid(TextView text, ByteWriter& out) {
  const std::optional<GUID> guid = GuidFromText(text);
  if (!guid) return kErrRowBadValue;
  StoreGuid(out.Extend(kGuidBytes), *guid);
  return S_OK;
}

HRESULT AppendBlob(IUnknown* object, ByteWriter& out) {
  const InterfacePtr<IMemoryBlobStream> stream = object;
  uint8_t* bytes = nullptr;
  uint32_t size = 0;
  // A failure of GetBuffer is reported as a bad value too; its own code is dropped.
  if (stream == nullptr || FAILED(stream->GetBuffer(&bytes, &size))) return kErrRowBadValue;
  AppendCounted({bytes, size}, out);
  return S_OK;
}

void MarkNotNull(const FieldLocator& locator, RowRecords* records) {
  // The bit lies in record 0 even when the value itself went to another table file.
  if (locator.IsNullable()) (*records)[0][locator.nullByte] &= ~locator.nullMask;
}

// Parsed values come without their length, so all but fixed ones get it written again.
void KeepFieldValue(const FieldLocator& locator, std::span<const uint8_t> value,
                    RowRecords* records) {
  ByteWriter out(&(*records)[locator.tableFile]);
  if (locator.storage == FieldStorage::kFixed) {
    out.WriteBytes(value.data(), value.size());
  } else {
    AppendCounted(value, out);
  }
}

}  // namespace

void RowEncoder::BeginRow(RowRecords* records) {
  m_shapeExtent = {};
  records->resize(m_format.layout.TableFileCount());
  // Clearing the records one by one, and not the outer vector, keeps their memory for the next
  // row.
  for (std::vector<uint8_t>& record : *records) record.clear();
}

HRESULT RowEncoder::EncodeNewRow(const FieldValues& values, RowRecords* records) {
  const RowLayout& layout = m_format.layout;
  BeginRow(records);
  (*records)[0].resize(layout.GetNullMaskByteCount(), RowLayout::kAllNull);
  for (int32_t field = 0; field < layout.FieldCount(); ++field) {
    RETURN_IF_FAILED(SetFieldValue(layout.Locator(field), values[field].value, records));
  }
  return S_OK;
}

// `records` must not be the records of `old`: BeginRow empties them, while the kept values are
// still spans into the old ones.
HRESULT RowEncoder::EncodeUpdatedRow(const StoredRow& old,
                                     std::span<const Variant* const> newValues,
                                     RowRecords* records) {
  const RowLayout& layout = m_format.layout;
  BeginRow(records);
  std::vector<uint8_t>& main = (*records)[0];
  // The old mask is the start, so kept fields need no change to their bits. It also keeps the bit
  // of an out-of-line field whose record was not read and which therefore looks NULL in `old`.
  // Parse has made sure that the record is at least as long as the mask.
  main.assign(old.records[0].begin(), old.records[0].begin() + layout.GetNullMaskByteCount());
  for (int32_t field = 0; field < layout.FieldCount(); ++field) {
    const FieldLocator& locator = layout.Locator(field);
    if (locator.storage == FieldStorage::kNone) continue;
    if (newValues[field] != nullptr) {
      // SetFieldValue only ever clears the bit. If a value gave way to NULL without this line, the
      // bit would still promise bytes, and Parse would take those of the next field for them.
      if (locator.IsNullable()) main[locator.nullByte] |= locator.nullMask;
      RETURN_IF_FAILED(SetFieldValue(locator, *newValues[field], records));
    } else if (!old.IsNull(field)) {
      KeepFieldValue(locator, old.values[field], records);
    }
  }
  return S_OK;
}

// The field's bit in the null mask is set when this begins.
HRESULT RowEncoder::SetFieldValue(const FieldLocator& locator, const Variant& value,
                                  RowRecords* records) {
  if (locator.storage == FieldStorage::kNone) return S_OK;
  ByteWriter out(&(*records)[locator.tableFile]);
  const HRESULT result = AppendValue(locator, value, out);
  if (FAILED(result)) {
    // Taking the reason out also empties m_refusal, so it cannot turn up in the message for a
    // later field.
    const std::u16string refusal = std::exchange(m_refusal, {});
    if (refusal.empty()) return ReportError(result, locator.name);
    return ReportError(result, FormatText(u"%s: %s", locator.name, refusal));
  }
  // SUCCEEDED would not do here, since S_FALSE is a success as well and means NULL.
  if (result == S_OK) {
    MarkNotNull(locator, records);
  } else if (!locator.IsNullable()) {
    return ReportError(kErrFieldNotNullable, locator.name);
  }
  return S_OK;
}

HRESULT RowEncoder::AppendValue(const FieldLocator& locator, const Variant& given,
                                ByteWriter& out) {
  if (given.vt == VT_NULL || (given.vt == VT_EMPTY && locator.IsNullable())) return S_FALSE;
  // New raster values are not encoded, only NULL; a stored raster survives an update through
  // KeepFieldValue.
  if (locator.type == qarvFieldTypeRaster) return given.vt == VT_EMPTY ? kErrRowBadValue : E_FAIL;

  const VARTYPE type = FieldTypeToVarType(locator.type);
  // Objects and byte arrays must arrive in the right type. Others are converted into m_converted:
  // a double 3.0 for an Integer field becomes the integer 3.
  if (given.vt != type && (type == VT_UNKNOWN || type == kByteArrayType ||
                           FAILED(VariantChangeType(&m_converted, &given, 0, type)))) {
    return kErrRowBadValue;
  }
  const Variant& value = given.vt == type ? given : m_converted;
  switch (locator.type) {
    case qarvFieldTypeString:
      return AppendText(locator, value.Text(), out);
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      return AppendGuid(value.Text(), out);
    case qarvFieldTypeGeometry:
      return AppendShape(value.punkVal, out);
    case qarvFieldTypeBlob:
      return AppendBlob(value.punkVal, out);
    case qarvFieldTypeXML:
      AppendCounted(value.Bytes(), out);
      return S_OK;
    default:
      AppendNumber(value, out);
      return S_OK;
  }
}

HRESULT RowEncoder::AppendText(const FieldLocator& locator, TextView text, ByteWriter& out) {
  // The limit counts UTF-16 units, even where the text is stored as UTF-8. With maxLength 10, a
  // text of 10 passes and one of 11 is refused.
  if (std::ssize(text) > locator.maxLength) {
    m_refusal = FormatText(u"longer than %d characters", locator.maxLength);
    return kErrRowBadValue;
  }
  AppendCountedText(text, m_format.options.utf8, out);
  return S_OK;
}

HRESULT RowEncoder::AppendShape(IUnknown* object, ByteWriter& out) {
  const InterfacePtr<IGeometry> geometry = object;
  const InterfacePtr<IQARVShape2> shape = object;
  if (geometry == nullptr || shape == nullptr) return kErrRowBadValue;
  VARIANT_BOOL isEmpty = VARIANT_FALSE;
  geometry->IsEmpty(&isEmpty);
  const std::span<const uint8_t> bytes = shape->GetShapeBytes();
  // Nothing has been appended and the extent is still empty here, as a NULL requires.
  if (isEmpty || IsNullShape(bytes)) return S_FALSE;

  std::span<const uint8_t> stored;
  const HRESULT encoded = m_format.shapes.Encode(bytes, &m_shapeBuffer, &stored);
  if (encoded == kErrRowBadValue) m_refusal = m_format.shapes.ExplainRefusal(bytes);
  RETURN_IF_FAILED(encoded);
  // Storing moves coordinates onto the grid. Searches look at the stored shapes, and only inside
  // the table's extent, so that must be made from the stored shapes too.
  RETURN_IF_FAILED(m_format.shapes.ReadEnvelope(stored, &m_shapeExtent.xy));
  const TableSchema& schema = m_format.schema;
  // Unlike x and y, these ranges come from the shape as given. A dimension that the table lacks
  // stays as BeginRow left it.
  if (schema.hasZ || schema.hasM) {
    const ShapeExtent given = ReadShapeExtent(bytes, schema.geometryType);
    if (schema.hasZ) m_shapeExtent.z = given.z;
    if (schema.hasM) m_shapeExtent.m = given.m;
  }
  // Appending comes last, so a shape that fails on the way leaves no bytes in the record.
  AppendCounted(stored, out);
  return S_OK;
}

}  // namespace tabrinx
