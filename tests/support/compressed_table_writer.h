// Writes whole compressed table files, which the library itself never does. The current format:
//
//   header        "#FDC", u32 version, table GUID, position of the section directory
//   chunks        block by block and field by field; a chunk of blobs is followed by their bytes
//   section 1     block count; for each: GUID, record count, xmin, ymin, xmax, ymax, and for each
//                 field the position and size of its chunk
//   section 2     field count; for each: GUID, name, type, flags, the items of its type, 0
//   section 3     with a geometry field: xmin, ymin, xmax, ymax, resolution, [zmin, zmax,
//                 resolution], [mmin, mmax, resolution], spatial reference
//   section 4     the name of the table, if it has one
//   directory     section count; for each: its number in 16 bytes, its position
//
// Positions and chunk sizes are in groups of 16 bits and other integers in groups of 8 bits, lowest
// first, whose top bit says that more follow. A text is its length in bytes and its UTF-8.
//
// The older format is written when the table has its version; docs/formats/compressed.md has the
// layout. Its texts are in 16-bit units, and its columns lie in the reverse order of the fields.
#pragma once

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "platform/little_endian.h"
#include "platform/unicode.h"
#include "system/planar/shape_layout.h"
#include "tests/support/older_chunks.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {

// What a table file is made from.
struct TestTable {
  // The result is valid until the next field is added.
  field_info_t& AddField(TextView name, CdfFieldType type, Column column) {
    field_info_t& field = fields.emplace_back();
    field.name = name;
    field.type = type;
    field.nullable = type != CdfFieldType::kObjectId;
    field.guid.Data1 = static_cast<uint32_t>(fields.size());
    columns.push_back(std::move(column));
    return field;
  }

  // Its record count and extent are not used: they are computed. Shapes need the resolutions.
  TableInfo info;
  std::vector<field_info_t> fields;
  // For each field, the values of all records. Blobs are stored as they are given here.
  std::vector<Column> columns;
  int32_t recordsPerBlock = 1000;
  // If not 0, how many records each block claims to have. Where the chunk of a column needs no bits
  // for its values, it has so many of them.
  int32_t claimedRecords = 0;
  bool exact = true;
  // How far the sides of the stored extents lie within the shapes, in units of the resolution.
  double extentLoss = 0;
};

struct TestTableFile {
  struct Chunk {
    size_t position = 0;
    size_t size = 0;
  };

  std::vector<uint8_t> bytes;
  // Of an older table with shapes: the file with the extents of its blocks.
  std::vector<uint8_t> companion;
  // By block and field, for tests that damage one.
  std::vector<std::vector<Chunk>> chunks;
};

namespace table_writer_internal {

inline void Widen(double* min, double* max, double low, double high) {
  *min = std::fmin(*min, low);
  *max = std::fmax(*max, high);
}

inline void Widen(extent_t* extent, const Column& column) {
  const Shapes* shapes = std::get_if<Shapes>(&column.values);
  for (int32_t record = 0; shapes != nullptr && record < column.recordCount; ++record) {
    if (column.IsNull(record)) continue;
    const std::span<const uint8_t> shape = shapes->At(record);
    const GeometryType type = ShapeTypeToGeometryType(ByteReader(shape).Read<uint32_t>());
    const ShapeExtent own = ReadShapeExtent(shape, type);
    Widen(&extent->xmin, &extent->xmax, own.xy.xmin, own.xy.xmax);
    Widen(&extent->ymin, &extent->ymax, own.xy.ymin, own.xy.ymax);
    Widen(&extent->zmin, &extent->zmax, own.z.min, own.z.max);
    Widen(&extent->mmin, &extent->mmax, own.m.min, own.m.max);
  }
}

class TableFileWriter {
 public:
  explicit TableFileWriter(const TestTable& table) : m_table(table) {
    assert(table.columns.size() == table.fields.size() && table.recordsPerBlock > 0);
  }

  TestTableFile Write() && {
    m_out.WriteBytes("#FDC", 4);
    m_out.Write<uint32_t>(m_table.info.version);
    WriteGuid(m_table.info.guid);
    if (IsOlder()) m_out.Write<uint32_t>(static_cast<uint32_t>(m_table.info.stringEncoding));
    ReserveDirectoryPosition();

    WriteChunks();
    WriteBlockDirectory();
    if (IsOlder()) {
      WriteOlderFields();
    } else {
      WriteFields();
      WriteSpatialInfo();
    }
    if (!m_table.info.name.empty()) {
      BeginSection(kNameSection);
      WriteText(m_table.info.name);
    }
    m_file.bytes = FinishFile();
    if (IsOlder() && ShapeField() != nullptr) {
      WriteCompanion();
      m_file.companion = FinishFile();
    }
    return std::move(m_file);
  }

 private:
  static constexpr size_t kMaxPositionSize = 10;
  static constexpr uint32_t kBlockSection = 1;
  static constexpr uint32_t kFieldSection = 2;
  static constexpr uint32_t kSpatialSection = 3;
  static constexpr uint32_t kNameSection = 4;
  static constexpr uint32_t kOlderBlockSection = 0x14;
  static constexpr uint32_t kOlderColumnSection = 0x15;
  static constexpr uint32_t kOlderFieldSection = 0x16;

  bool IsOlder() const { return IsFormat9x0(m_table.info); }
  const field_info_t* ShapeField() const {
    const auto field =
        std::ranges::find(m_table.fields, CdfFieldType::kGeometry, &field_info_t::type);
    return field != m_table.fields.end() ? &*field : nullptr;
  }

  void ReserveDirectoryPosition() {
    m_directoryPlace = m_out.Size();
    m_out.Extend(kMaxPositionSize);
  }
  std::vector<uint8_t> FinishFile() {
    std::vector<uint8_t> position;
    WriteGroups<uint16_t>(ByteWriter(&position), m_out.Size());
    std::ranges::copy(position, &m_bytes[m_directoryPlace]);
    WriteNumber(m_sections.size());
    for (const auto& [number, start] : std::exchange(m_sections, {})) {
      WriteGuid({number, 0, 0, {}});
      WritePosition(start);
    }
    return std::exchange(m_bytes, {});
  }

  template <typename Group>
  static void WriteGroups(ByteWriter out, uint64_t value) {
    constexpr uint64_t kMore = uint64_t{1} << (8 * sizeof(Group) - 1);
    for (; value >= kMore; value /= kMore) out.Write<Group>(static_cast<Group>(value | kMore));
    out.Write<Group>(static_cast<Group>(value));
  }
  void WriteNumber(uint64_t value) { WriteGroups<uint8_t>(m_out, value); }
  void WritePosition(uint64_t value) { WriteGroups<uint16_t>(m_out, value); }
  void WriteGuid(const GUID& guid) { StoreGuid(m_out.Extend(kGuidBytes), guid); }
  void WriteBytes(std::span<const uint8_t> bytes) { m_out.WriteBytes(bytes.data(), bytes.size()); }
  void WriteDoubles(std::initializer_list<double> values) {
    for (const double value : values) m_out.Write<double>(value);
  }
  void WriteText(TextView text) {
    const std::string utf8 = ToUtf8(text);
    WriteNumber(utf8.size());
    m_out.WriteBytes(utf8.data(), utf8.size());
  }
  void BeginSection(uint32_t number) { m_sections.emplace_back(number, m_out.Size()); }

  void WriteChunks() {
    const int32_t recordCount = m_table.columns.empty() ? 0 : m_table.columns[0].recordCount;
    for (int32_t first = 0; first < recordCount; first += m_blocks.back().recordCount) {
      BlockInfo& block = m_blocks.emplace_back();
      block.guid.Data1 = static_cast<uint32_t>(m_blocks.size());
      block.recordCount = std::min(m_table.recordsPerBlock, recordCount - first);
      m_file.chunks.emplace_back();
      for (size_t field = 0; field < m_table.fields.size(); ++field) {
        assert(m_table.columns[field].recordCount == recordCount);
        const Column column = SliceOf(m_table.columns[field], first, block.recordCount);
        WriteChunk(m_table.fields[field], column);
        Widen(&block.extent, column);
        Widen(&m_extent, column);
      }
      Shrink(&block.extent);
    }
    Shrink(&m_extent);
  }

  void Shrink(extent_t* extent) const {
    const double loss = m_table.extentLoss * m_table.info.xyResolution;
    for (double* low : {&extent->xmin, &extent->ymin}) *low += loss;
    for (double* high : {&extent->xmax, &extent->ymax}) *high -= loss;
  }

  void WriteChunk(const field_info_t& field, const Column& column) {
    CdfWrtBitStream chunk;
    if (IsOlder()) {
      WriteOlderChunk(m_table.info, field, column, &chunk);
    } else {
      CreateCompressor(m_table.info, field, m_table.exact)->Compress(column, &chunk);
    }
    m_file.chunks.back().push_back({m_out.Size(), chunk.GetSize()});
    WriteBytes(chunk.GetBuffer());
    if (field.type != CdfFieldType::kBlob || IsOlder()) return;
    for (int32_t record = 0; record < column.recordCount; ++record) {
      if (!column.IsNull(record)) WriteBytes(std::get<InlineBlobs>(column.values).At(record));
    }
  }

  void WriteBlockDirectory() {
    BeginSection(IsOlder() ? kOlderBlockSection : kBlockSection);
    WriteNumber(m_blocks.size());
    for (size_t i = 0; i < m_blocks.size(); ++i) {
      const extent_t& extent = m_blocks[i].extent;
      WriteGuid(m_blocks[i].guid);
      WriteNumber(m_table.claimedRecords != 0 ? m_table.claimedRecords : m_blocks[i].recordCount);
      std::vector<TestTableFile::Chunk> chunks = m_file.chunks[i];
      if (IsOlder()) {
        std::ranges::reverse(chunks);
      } else {
        WriteDoubles({extent.xmin, extent.ymin, extent.xmax, extent.ymax});
      }
      for (const TestTableFile::Chunk& chunk : chunks) {
        WritePosition(chunk.position);
        WritePosition(chunk.size);
      }
    }
  }

  void WriteFields() {
    BeginSection(kFieldSection);
    WriteNumber(m_table.fields.size());
    for (const field_info_t& field : m_table.fields) {
      WriteGuid(field.guid);
      WriteText(field.name);
      WriteNumber(static_cast<uint32_t>(field.type));
      WriteNumber(field.nullable ? 1 : 0);
      WriteItemsOfType(field);
      WriteNumber(0);
    }
  }

  void WriteItemsOfType(const field_info_t& field) {
    switch (field.type) {
      case CdfFieldType::kObjectId:
        WriteNumber(m_table.info.objectIdParameter);
        break;
      case CdfFieldType::kFloat:
      case CdfFieldType::kDouble:
        WriteNumber(field.parameter1);
        WriteNumber(field.parameter2);
        break;
      case CdfFieldType::kString:
        WriteNumber(field.valueSize);
        break;
      case CdfFieldType::kGeometry:
        WriteNumber(field.shapeType);
        break;
      case CdfFieldType::kRaster:
        WriteNumber(field.valueSize);
        WriteNumber(field.rasterStorageKind);
        WriteText(field.rasterText);
        WriteNumber(field.rasterBytes.size());
        WriteBytes(field.rasterBytes);
        break;
      default:
        break;
    }
  }

  void WriteSpatialInfo() {
    const field_info_t* field = ShapeField();
    if (field == nullptr) return;
    assert(field->hasWideCoordinates);  // The current format cannot say otherwise.
    const TableInfo& info = m_table.info;
    BeginSection(kSpatialSection);
    WriteDoubles({m_extent.xmin, m_extent.ymin, m_extent.xmax, m_extent.ymax, info.xyResolution});
    if (ShapeTypeHasZ(field->shapeType)) {
      WriteDoubles({m_extent.zmin, m_extent.zmax, info.zResolution});
    }
    if (ShapeTypeHasM(field->shapeType)) {
      WriteDoubles({m_extent.mmin, m_extent.mmax, info.mResolution});
    }
    WriteText(info.spatialReferenceText.value_or(u""));
  }

  static GUID ColumnGuidOf(const field_info_t& field) { return {field.guid.Data1, 0xC0, 0, {}}; }

  void WriteOlderFields() {
    BeginSection(kOlderFieldSection);
    WriteNumber(m_table.fields.size());
    for (const field_info_t& field : m_table.fields) {
      WriteGuid(field.guid);
      WriteNumber(field.name.size() * sizeof(char16_t));
      const bool swaps = m_table.info.stringEncoding == StringEncoding::kBigEndian16;
      for (const char16_t unit : field.name) {
        m_out.Write<uint16_t>(swaps ? __builtin_bswap16(unit) : unit);
      }
      WriteGuid(OlderTypeOf(field.type).type);
      WriteNumber(0);
      const bool hasFlag =
          field.type == CdfFieldType::kGlobalId || field.type == CdfFieldType::kGeometry;
      WriteNumber((field.nullable ? 0x4 : 0) | (hasFlag ? 0x10 : 0));
      WriteGuid(ColumnGuidOf(field));
      WriteOlderItemsOfType(field);
    }

    BeginSection(kOlderColumnSection);
    WriteNumber(m_table.fields.size());
    for (auto field = m_table.fields.rbegin(); field != m_table.fields.rend(); ++field) {
      WriteGuid(ColumnGuidOf(*field));
      WriteGuid(field->method != GUID_NULL ? field->method : OlderTypeOf(field->type).method);
      WriteNumber(0);
    }
  }

  void WriteOlderItemsOfType(const field_info_t& field) {
    using enum CdfFieldType;
    if (field.type == kGuid || field.type == kGlobalId || field.type == kBlob) return;
    if (field.type != kGeometry) {
      WriteNumber(field.valueSize);
      if (field.type == kFloat || field.type == kDouble) WriteNumber(0);
      return;
    }
    for (const uint32_t item : {field.shapeType, 0u, 0u}) WriteNumber(item);
    WriteDoubles({0, m_table.info.xyResolution, m_table.info.xOrigin, m_table.info.yOrigin});
    WriteSteps(m_extent);
  }

  // Of the table's grid. An extent without shapes is its origin.
  void WriteSteps(const extent_t& extent) {
    const TableInfo& info = m_table.info;
    for (const double distance : {extent.xmin - info.xOrigin, extent.ymin - info.yOrigin,
                                  extent.xmax - info.xOrigin, extent.ymax - info.yOrigin}) {
      m_out.Write<int64_t>(std::isnan(distance) ? 0 : std::llround(distance / info.xyResolution));
    }
  }

  void WriteCompanion() {
    m_out.WriteBytes("9IQT", 4);
    m_out.Write<uint32_t>(0x900);
    m_out.Extend(20);
    ReserveDirectoryPosition();
    BeginSection(0x31);
    WriteGuid(m_table.info.guid);
    m_out.Extend(16);
    WriteNumber(m_blocks.size());
    WriteNumber(1);
    BeginSection(0x35);
    WriteGuid(ShapeField()->guid);
    BeginSection(0x32);
    WriteDoubles({m_table.info.xOrigin, m_table.info.yOrigin, m_table.info.xyResolution});
    for (const BlockInfo& block : m_blocks) {
      WriteNumber(4);  // 64-bit bounds
      WriteSteps(block.extent);
    }
  }

  const TestTable& m_table;
  TestTableFile m_file;
  std::vector<uint8_t> m_bytes;  // of the file that is being written
  ByteWriter m_out{&m_bytes};
  size_t m_directoryPlace = 0;
  std::vector<BlockInfo> m_blocks;
  extent_t m_extent;
  std::vector<std::pair<uint32_t, size_t>> m_sections;
};

}  // namespace table_writer_internal

inline TestTableFile WriteTableFile(const TestTable& table) {
  return table_writer_internal::TableFileWriter(table).Write();
}

}  // namespace tabrinx::cdf
