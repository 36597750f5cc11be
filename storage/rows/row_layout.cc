/*
 * Decides where each field of a table is stored and finds the values in a row's records. Make
 * settles the storage, mask bit and table file of every field once. Records hold no offsets, so
 * Parse and FindFixedValue walk the main record from its mask on, passing the fields in the same
 * order in which the writers append them.
 */
#include "storage/rows/row_layout.h"

#include "storage/rows/value_codec.h"

namespace tabrinx {
namespace {

HRESULT ChooseStorage(const Field& field, const StorageOptions& options, FieldLocator* locator) {
  const auto fixed = [locator](size_t size) {
    locator->storage = FieldStorage::kFixed;
    locator->fixedSize = static_cast<uint8_t>(size);
    return S_OK;
  };
  const auto counted = [locator](bool outOfLine) {
    locator->storage = outOfLine ? FieldStorage::kOutOfLine : FieldStorage::kVariable;
    return S_OK;
  };
  switch (field.Type()) {
    case qarvFieldTypeSmallInteger:
    case qarvFieldTypeInteger:
    case qarvFieldTypeSingle:
    case qarvFieldTypeDouble:
    case qarvFieldTypeDate:
      return fixed(NumberSize(field.VarType()));
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      return fixed(kGuidBytes);
    case qarvFieldTypeOID:
      // fixedSize stays 0, so the readers below pass over this field without moving.
      locator->storage = FieldStorage::kNone;
      return S_OK;
    case qarvFieldTypeString:
    case qarvFieldTypeXML:
      return counted(false);
    case qarvFieldTypeGeometry:
      return counted(options.geometryOutOfLine);
    case qarvFieldTypeBlob:
      return counted(options.blobOutOfLine);
    case qarvFieldTypeRaster:
      if (RasterKindOfField(field) == ManagedRaster) return fixed(sizeof(int32_t));
      // Only the bytes of a function raster can go out of line; a reference stays in the main
      // record whatever the options say.
      return counted(options.rasterOutOfLine && RasterKindOfField(field) == FunctionRaster);
    default:
      return E_FAIL;
  }
}

}  // namespace

HRESULT RowLayout::Make(const TableSchema& schema, const StorageOptions& options,
                        RowLayout* layout) {
  // Built aside, so that a failure leaves `*layout` as it was.
  RowLayout made;
  uint32_t nullableFields = 0;
  for (const Field* field : *schema.fields) {
    FieldLocator& locator = made.m_fieldLocators.emplace_back();
    locator.type = field->Type();
    locator.maxLength = field->Length();
    locator.name = field->Name().View();
    RETURN_IF_FAILED(ChooseStorage(*field, options, &locator));
    if (locator.storage == FieldStorage::kOutOfLine) {
      made.m_outOfLineNames.push_back(locator.name);
      // Taken after the push, the size gives the first such field file 1; file 0 is the main
      // record.
      locator.tableFile = static_cast<uint32_t>(made.m_outOfLineNames.size());
    }
    if (field->IsNullable()) {
      // The tenth nullable field has nine before it: byte 9 / 8 = 1, mask 1 << 1 = 0x02.
      // Out-of-line fields use up a bit too.
      locator.nullByte = nullableFields / 8;
      locator.nullMask = static_cast<uint8_t>(1 << nullableFields % 8);
      ++nullableFields;
    }
  }
  // Rounds up: 8 nullable fields need 1 byte, 9 need 2, and none need 0.
  made.m_nullMaskBytes = (nullableFields + 7) / 8;
  *layout = std::move(made);
  return S_OK;
}

bool RowLayout::HasEmptyRecords() const {
  const auto liesElsewhere = [](const FieldLocator& locator) {
    return locator.storage == FieldStorage::kNone || locator.storage == FieldStorage::kOutOfLine;
  };
  return m_nullMaskBytes == 0 && std::ranges::all_of(m_fieldLocators, liesElsewhere);
}

bool RowLayout::IsCompatible(const RowLayout& other) const {
  const auto liesAlike = [](const FieldLocator& a, const FieldLocator& b) {
    // nullByte needs no test: where the masks agree field by field, the same fields are nullable,
    // and their bytes follow from counting those.
    return a.type == b.type && a.storage == b.storage && a.nullMask == b.nullMask;
  };
  return std::ranges::equal(m_fieldLocators, other.m_fieldLocators, liesAlike) &&
         m_outOfLineNames == other.m_outOfLineNames;
}

HRESULT RowLayout::Parse(StoredRow* row, int32_t fieldCount) const {
  // There is an entry for every field, but those from `fieldCount` on are not written and may
  // still point into an earlier row.
  row->values.resize(m_fieldLocators.size());
  ByteReader main(row->records[0]);
  const uint8_t* nullMask = main.ReadBytes(m_nullMaskBytes).data();
  if (!main.Ok()) return E_UNEXPECTED;

  for (int32_t field = 0; field < fieldCount; ++field) {
    const FieldLocator& locator = m_fieldLocators[field];
    // Left as it is for a NULL field: its null pointer is what StoredRow::IsNull looks for.
    std::span<const uint8_t> value;
    if (locator.storage == FieldStorage::kOutOfLine) {
      ByteReader own(row->records[locator.tableFile]);
      if (own.Remaining() > 0) value = ReadCounted(own);
      if (!own.Ok()) return E_UNEXPECTED;
    } else if (!locator.IsNullIn(nullMask)) {
      value = locator.storage == FieldStorage::kVariable ? ReadCounted(main)
                                                         : main.ReadBytes(locator.fixedSize);
    }
    row->values[field] = value;
  }
  return main.Ok() ? S_OK : E_UNEXPECTED;
}

// With a mask of 1 byte, an Integer and a UTF-8 text of 3 bytes in front, the value starts at 1 +
// 4 + (1 + 3) = 9. If that Integer is NULL, it starts at 5.
const uint8_t* RowLayout::FindFixedValue(std::span<const uint8_t> mainRecord, int32_t field) const {
  ByteReader main(mainRecord);
  const uint8_t* nullMask = main.ReadBytes(m_nullMaskBytes).data();
  const FieldLocator& wanted = m_fieldLocators[field];
  if (!main.Ok() || wanted.IsNullIn(nullMask)) return nullptr;
  for (const FieldLocator& locator : std::span(m_fieldLocators).first(field)) {
    if (locator.IsNullIn(nullMask)) continue;
    if (locator.storage == FieldStorage::kVariable) {
      ReadCounted(main);
    } else {
      // For out-of-line fields and the object id this skips 0 bytes, so they need no case of their
      // own.
      main.Skip(locator.fixedSize);
    }
  }
  const uint8_t* value = main.ReadBytes(wanted.fixedSize).data();
  return main.Ok() ? value : nullptr;
}

}  // namespace tabrinx
