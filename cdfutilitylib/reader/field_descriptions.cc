// Counts, flags and items are vluint7. The fields of the current format: a count, and for each
//
//   GUID, name, type, flags (1: nullable), the items of its type, one unused number
//
// Those of the older format: a count, and for each
//
//   GUID, name, type GUID, one unused number, flags, column GUID, the items of its type
//
// Its column map: the same count, and for each column
//
//   column GUID, method GUID, one unused number
//
// docs/formats/compressed.md lists the items.

#include "cdfutilitylib/reader/field_descriptions.h"

#include <algorithm>
#include <map>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/format/string_encoding.h"
#include "system/planar/shape_type.h"

namespace tabrinx::cdf {
namespace {

using enum CdfFieldType;

constexpr uint64_t kNullable = 1;

// From 0x8 up, what a bit means depends on the field's type: 0x10 makes a kGuid field a kGlobalId,
// but tells that a geometry has a shape type. These bits can therefore be tested only once the
// type is known.
constexpr uint64_t kRefused9x0 = 0x1;
constexpr uint64_t kNullable9x0 = 0x4;
constexpr uint64_t kTextHasEncoding = 0x8;
constexpr uint64_t kGuidIsGlobalId = 0x10;
constexpr uint64_t kGeometryHasShapeType = 0x10;
constexpr uint64_t kTextHasExtraItem = 0x20;
constexpr uint64_t kGeometryHasWideZ = 0x20;
// Two bits; either one is enough to refuse the field.
constexpr uint64_t kTextRefused = 0x3000;

// Named because ReadFieldDescriptions9x0 needs it again: the table below maps it to plain
// kGeometry, which loses the width of the coordinates.
constexpr GUID kWideGeometry = GuidConstant(u"{3BF4F155-082C-48AA-A911-E66AB9AE6CDC}");

constexpr std::pair<GUID, CdfFieldType> kTypes9x0[] = {
    {GuidConstant(u"{7674EA54-B2B0-4363-B0DB-A4A00B8EFF17}"), kInt16},
    {GuidConstant(u"{7FAC8F2D-7524-4152-A894-1B0B57028810}"), kInt16},
    {GuidConstant(u"{83C74306-B871-433E-AFE0-9F904D44C555}"), kInt32},
    {GuidConstant(u"{452B340D-AFE1-4FA7-AB2E-38D0D9CADE05}"), kInt32},
    {GuidConstant(u"{3638D945-EDB6-4602-8209-04F9D9D156F6}"), kInt64},
    {GuidConstant(u"{2130173F-A379-465A-88AB-899211653AD9}"), kInt64},
    {GuidConstant(u"{F7BC9F37-F5F6-42D7-A4F9-055B4101B97C}"), kObjectId},
    {GuidConstant(u"{6D7FFA80-AC14-4EA2-8223-84C61F70EF05}"), kObjectId},
    {GuidConstant(u"{850B72FE-5423-4BA1-8353-F36F7182AFA7}"), kDouble},
    {GuidConstant(u"{61C94F03-60A1-46A5-A04E-4D2646B45185}"), kDouble},
    {GuidConstant(u"{DF080BCA-A805-4A58-B675-A7375EE56966}"), kFloat},
    {GuidConstant(u"{287572D2-1F91-4309-A4EF-4A91155C0A3B}"), kFloat},
    {GuidConstant(u"{F688983C-CEC0-4625-BF17-F68AD1405B05}"), kDateTime},
    {GuidConstant(u"{2BD7759E-4088-4221-B9C6-E8F48CF716DC}"), kGuid},
    {GuidConstant(u"{311007F4-40B6-418C-8F8C-AB0C96795C94}"), kString},
    {GuidConstant(u"{F3AECAF2-9BF9-4AC7-B798-19B525E4DC84}"), kString},
    {GuidConstant(u"{26232914-6E3E-4518-A33E-317B4F2E6A4A}"), kString},
    {GuidConstant(u"{FAAA9501-DFF5-411C-9985-2BA6E17D42F1}"), kString},
    {GuidConstant(u"{846CDCA3-4144-4160-A6D3-E1C8D3C343CF}"), kGeometry},
    {kWideGeometry, kGeometry},
    {GuidConstant(u"{2D4B7961-D8D2-4AF4-8EC9-9EE0A1108795}"), kBlob},
    {GuidConstant(u"{84E83FB7-C8A5-48F2-96A2-4C412159FF30}"), kRaster},
};

// A GUID that is not in the table is no error. The field becomes kUnknown, ReadItems9x0 reads no
// items for it, and its columns load as all null.
CdfFieldType FieldTypeFromGuid9x0(const GUID& guid) {
  for (const auto& [known, type] : kTypes9x0) {
    if (known == guid) return type;
  }
  return kUnknown;
}

uint32_t ReadItem(FileReader& file) { return static_cast<uint32_t>(file.ReadVluint7()); }

// Without a 0, find gives npos and the whole text stays.
std::u16string UpToZero(const std::u16string& text) { return text.substr(0, text.find(u'\0')); }

std::u16string ReadText9x0(FileReader& file, uint64_t byteCount, const TableInfo& table) {
  return UpToZero(ConvertEncodedText(file.ReadBytes(byteCount), table.stringEncoding));
}

void ReadRasterFieldInfo(FileReader& file, const TableInfo& table, field_info_t* field) {
  field->valueSize = ReadItem(file);
  field->rasterStorageKind = ReadItem(file);
  if (IsCurrentFormat(table)) {
    field->rasterText = ReadUtf8Text(file);
  } else {
    // The length counts characters here, not bytes as for a field's name: 5 characters of an
    // encoding with 2-byte atoms take 10 bytes.
    const size_t atomSize = AtomSizeOfEncoding(table.stringEncoding);
    field->rasterText = ReadText9x0(file, file.ReadCount(atomSize) * atomSize, table);
  }
  field->rasterBytes = file.ReadBytes(file.ReadVluint7());
}

void ReadItemsCurrent(FileReader& file, TableInfo* table, field_info_t* field) {
  switch (field->type) {
    case kInt16:
      field->valueSize = sizeof(int16_t);
      break;
    case kObjectId:
      // This item belongs to the table, not to the field. What remains is as for kInt32, hence the
      // fall through.
      table->objectIdParameter = ReadItem(file);
      [[fallthrough]];
    case kInt32:
      field->valueSize = sizeof(int32_t);
      break;
    case kInt64:
    case kDateTime:
      field->valueSize = sizeof(int64_t);
      break;
    case kFloat:
    case kDouble:
      field->valueSize = field->type == kFloat ? sizeof(float) : sizeof(double);
      field->parameter1 = ReadItem(file);
      field->parameter2 = ReadItem(file);
      break;
    case kString:
      field->valueSize = ReadItem(file);
      break;
    case kGeometry:
      field->shapeType = ReadItem(file);
      break;
    case kRaster:
      ReadRasterFieldInfo(file, *table, field);
      break;
    default:
      break;
  }
}

// Besides the shape type, all that is read here goes to the table, so with several geometry fields
// the last one's values stand. The shape type must come first, since it decides whether z and m
// values follow.
void ReadGeometryDescription9x0(FileReader& file, uint64_t flags, TableInfo* table,
                                field_info_t* field) {
  if (flags & kGeometryHasShapeType) field->shapeType = ReadItem(file);
  file.ReadVluint7();
  file.ReadVluint7();
  file.SeekBy(sizeof(double));
  table->xyResolution = file.ReadDouble();
  table->xOrigin = file.ReadDouble();
  table->yOrigin = file.ReadDouble();

  // A bound is stored as a signed number of steps from the origin, in 8 bytes for wide coordinates
  // and otherwise in 4. The cast to int32_t restores the sign: 0xFFFFFFF6 is -10, which with a
  // resolution of 0.5 and an origin of 100 gives 95. Resolution and origins must have been read
  // before.
  const auto readBound = [&](double origin) {
    const int64_t steps = field->hasWideCoordinates ? static_cast<int64_t>(file.ReadDdword())
                                                    : static_cast<int32_t>(file.ReadDword());
    return static_cast<double>(steps) * table->xyResolution + origin;
  };
  extent_t& extent = table->extent;
  extent.xmin = readBound(table->xOrigin);
  extent.ymin = readBound(table->yOrigin);
  extent.xmax = readBound(table->xOrigin);
  extent.ymax = readBound(table->yOrigin);

  if (ShapeTypeHasZ(field->shapeType)) {
    table->zResolution = file.ReadDouble();
    table->zOrigin = file.ReadDouble();
    for (double* bound : {&extent.zmin, &extent.zmax}) {
      const auto stored = static_cast<int64_t>(file.ReadDdword());
      // The z bounds take 8 bytes either way, but without the flag only the lower 4 count, as a
      // signed number. A stored 0xFFFFFFFF is then -1, and with the flag 4294967295.
      const int64_t steps = flags & kGeometryHasWideZ ? stored : static_cast<int32_t>(stored);
      *bound = static_cast<double>(steps) * table->zResolution + table->zOrigin;
    }
  }
  // The m bounds are plain doubles, with no resolution or origin to apply.
  if (ShapeTypeHasM(field->shapeType)) {
    extent.mmin = file.ReadDouble();
    extent.mmax = file.ReadDouble();
  }
}

void ReadItems9x0(FileReader& file, uint64_t flags, TableInfo* table, field_info_t* field) {
  switch (field->type) {
    case kInt16:
    case kInt32:
    case kInt64:
    case kObjectId:
    case kDateTime:
      field->valueSize = ReadItem(file);
      break;
    case kFloat:
    case kDouble:
      field->valueSize = ReadItem(file);
      file.ReadVluint7();
      break;
    case kString:
      // The item is in the file only if the flag is set, and the && keeps ReadItem from running
      // otherwise. Reading one too many or too few would shift everything after it.
      if ((flags & kTextHasEncoding) &&
          static_cast<StringEncoding>(ReadItem(file)) != table->stringEncoding) {
        ThrowError("a text field has another encoding than its table");
      }
      if (flags & kTextHasExtraItem) file.ReadVluint7();
      if (flags & kTextRefused) ThrowError("a text field is of an unknown kind");
      field->valueSize = ReadItem(file);
      break;
    case kGeometry:
      ReadGeometryDescription9x0(file, flags, table, field);
      break;
    case kRaster:
      ReadRasterFieldInfo(file, *table, field);
      break;
    default:
      break;
  }
}

}  // namespace

std::u16string ReadUtf8Text(FileReader& file, uint64_t byteCount) {
  const std::vector<uint8_t> bytes = file.ReadBytes(byteCount);
  return UpToZero(FromUtf8({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

std::vector<field_info_t> ReadFieldDescriptionsCurrent(FileReader& file, TableInfo* table) {
  std::vector<field_info_t> fields;
  for (uint64_t left = file.ReadCount(kGuidBytes); left > 0; --left) {
    field_info_t& field = fields.emplace_back();
    // Columns are in the order of the fields here, whereas the older format needs ReadColumnMap9x0
    // to find this index.
    field.columnIndex = static_cast<int32_t>(fields.size() - 1);
    field.guid = file.ReadGuid();
    field.name = ReadUtf8Text(file);
    field.type = static_cast<CdfFieldType>(ReadItem(file));
    field.nullable = (file.ReadVluint7() & kNullable) != 0;
    ReadItemsCurrent(file, table, &field);
    // Unused, but it must be read for the next field to start at its GUID.
    file.ReadVluint7();
  }
  return fields;
}

std::vector<field_info_t> ReadFieldDescriptions9x0(FileReader& file, TableInfo* table) {
  std::vector<field_info_t> fields;
  for (uint64_t left = file.ReadCount(kGuidBytes); left > 0; --left) {
    field_info_t& field = fields.emplace_back();
    field.guid = file.ReadGuid();
    field.name = ReadText9x0(file, file.ReadVluint7(), *table);
    const GUID typeGuid = file.ReadGuid();
    file.ReadVluint7();
    const uint64_t flags = file.ReadVluint7();
    if (flags & kRefused9x0) ThrowError("a field is of an unknown kind");
    // This is the column GUID for now. ReadColumnMap9x0 uses it to find the field's column and
    // then puts the method GUID in its place, so the fields are complete only after that call.
    field.method = file.ReadGuid();

    field.type = FieldTypeFromGuid9x0(typeGuid);
    // The type has to be settled before ReadItems9x0, which chooses the items by it. The same
    // holds for hasWideCoordinates below, which sets the size of the bounds in the file.
    if (field.type == kGuid && (flags & kGuidIsGlobalId)) field.type = kGlobalId;
    field.nullable = (flags & kNullable9x0) != 0;
    field.hasWideCoordinates = typeGuid == kWideGeometry;
    ReadItems9x0(file, flags, table, &field);
  }
  return fields;
}

// Pairs columns with fields by column GUID. All fields wait in a map; each column takes one out
// and gives it its index and method. As the counts are equal and a column without a field throws,
// no field is left over at the end.
void ReadColumnMap9x0(FileReader& file, std::vector<field_info_t>* fields) {
  if (file.ReadVluint7() != fields->size()) ThrowError("the columns are not as many as the fields");
  // The map needs keys with an order, and the bytes of the GUID have one. They are also a copy, so
  // a field's method can be overwritten while others still wait.
  const auto keyOf = [](const GUID& guid) {
    std::array<uint8_t, kGuidBytes> key;
    StoreGuid(key.data(), guid);
    return key;
  };
  // Fields with one column GUID take its columns in their order.
  std::multimap<std::array<uint8_t, kGuidBytes>, field_info_t*> waiting;
  // The pointers hold because the vector does not grow or shrink in this function.
  for (field_info_t& field : *fields) waiting.emplace(keyOf(field.method), &field);

  for (int32_t column = 0; column < std::ssize(*fields); ++column) {
    const auto key = keyOf(file.ReadGuid());
    // Equal keys stay in the order of insertion, and lower_bound gives the first of them. If
    // fields 0 and 2 share a GUID that columns 1 and 3 name, field 0 gets column 1, is erased, and
    // field 2 gets column 3.
    const auto found = waiting.lower_bound(key);
    if (found == waiting.end() || found->first != key) ThrowError("a column has no field");
    found->second->columnIndex = column;
    found->second->method = file.ReadGuid();
    file.ReadVluint7();
    waiting.erase(found);
  }
}

}  // namespace tabrinx::cdf
