// A table file, with numbers as in file_reader.h:
//
//   uint32     "#FDC" or "2FDC"
//   uint32     version: 0x10xx current, 0x09xx older
//   GUID       of the table
//   uint32     older format only: the encoding of its texts
//   the section directory (sections.h)
//
//   blocks     count; for each: GUID, record count, in the current format xmin, ymin, xmax, ymax,
//              and for each column the position and the size of its chunk, as vluint15
//   fields     and in the older format the column map (field_descriptions.cc)
//   spatial    current format only: xmin, ymin, xmax, ymax, resolution; with Z: zmin, zmax,
//              resolution; with M: mmin, mmax, resolution; the spatial reference as a text
//   name       a text; optional
//
// An older table with shapes has two more files. "<base>.tqc.prj" is its spatial reference, as
// UTF-8, and may be missing. "<base>.tqi" holds the extents of the blocks:
//
//   "9IQT", uint32 0x900, 20 unused bytes, the section directory
//   0x31       the table's GUID or 16 times 0xFF, 16 unused bytes, the block count, 1
//   0x35       the GUID of the geometry field
//   0x32       x shift, y shift, grid size; for each block: flags, then xmin, ymin, xmax, ymax in
//              steps of the grid, as int64 with flag 4 and else as uint32

#include "cdfutilitylib/reader/table_driver.h"

#include <algorithm>
#include <limits>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/format/string_encoding.h"
#include "cdfutilitylib/reader/field_descriptions.h"
#include "cdfutilitylib/reader/sections.h"
#include "system/files/directory_cursor.h"
#include "system/planar/shape_type.h"

namespace tabrinx::cdf {
namespace {

constexpr uint32_t kMagic = 0x43444623;
constexpr uint32_t kSecondMagic = 0x43444632;

constexpr uint8_t kBlockSection = 1;
constexpr uint8_t kFieldSection = 2;
constexpr uint8_t kSpatialSection = 3;
constexpr uint8_t kNameSection = 4;
constexpr uint8_t kBlockSection9x0 = 0x14;
constexpr uint8_t kColumnMapSection9x0 = 0x15;
constexpr uint8_t kFieldSection9x0 = 0x16;

constexpr uint32_t kCompanionMagic = 0x54514939;
constexpr uint64_t kCompanionUnusedBytes = 20;
constexpr uint8_t kCompanionTableSection = 0x31;
constexpr uint8_t kCompanionExtentSection = 0x32;
constexpr uint8_t kCompanionFieldSection = 0x35;
constexpr uint64_t kBoundsAreWide = 4;
constexpr GUID kAnyTable = GuidConstant(u"{FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF}");

void ReadXYExtent(FileReader& file, extent_t* extent) {
  for (double* bound : {&extent->xmin, &extent->ymin, &extent->xmax, &extent->ymax}) {
    *bound = file.ReadDouble();
  }
}

Path CompanionPath(const Path& tableFile, TextView extension) {
  return FindFileIgnoringCase(Path(tableFile.GetDirectory(), tableFile.GetBaseName(), extension));
}

}  // namespace

TableDriver::TableDriver(const Path& path) : m_file(path.Text()) {
  ReadHeader();
  const SectionDirectory sections(m_file);
  ReadFieldDescriptions(sections);

  m_header.name = path.Text();
  if (sections.PositionOf({kNameSection}) != 0) {
    sections.Seek(m_file, {kNameSection});
    m_header.name = ReadUtf8Text(m_file);
  }

  sections.Seek(m_file, {kBlockSection, kBlockSection9x0});
  ReadBlockDirectory();

  if (m_shapeField == kNoShapeField) return;
  if (IsCurrentFormat(m_header)) {
    sections.Seek(m_file, {kSpatialSection});
    ReadSpatialInfo();
  } else {
    ReadProjection9x0(CompanionPath(path, u"tqc.prj"));
    ReadSpatialInfo9x0(CompanionPath(path, u"tqi"));
  }
}

void TableDriver::ReadHeader() {
  const uint32_t magic = m_file.ReadDword();
  if (magic != kMagic && magic != kSecondMagic) ThrowError("the file is no compressed table");
  m_header.version = m_file.ReadDword();
  if (!IsCurrentFormat(m_header) && !IsFormat9x0(m_header)) ThrowError("unknown table version");
  m_header.guid = m_file.ReadGuid();
  if (IsCurrentFormat(m_header)) return;
  m_header.stringEncoding = static_cast<StringEncoding>(m_file.ReadDword());
  if (!IsValidEncoding(m_header.stringEncoding)) ThrowError("unknown text encoding");
}

void TableDriver::ReadFieldDescriptions(const SectionDirectory& sections) {
  sections.Seek(m_file, {kFieldSection, kFieldSection9x0});
  if (IsCurrentFormat(m_header)) {
    m_fields = ReadFieldDescriptionsCurrent(m_file, &m_header);
  } else {
    m_fields = ReadFieldDescriptions9x0(m_file, &m_header);
    sections.Seek(m_file, {kColumnMapSection9x0});
    ReadColumnMap9x0(m_file, &m_fields);
  }
  for (int32_t field = 0; field < std::ssize(m_fields); ++field) {
    if (m_fields[field].type == CdfFieldType::kGeometry) m_shapeField = field;
  }
}

void TableDriver::ReadBlockDirectory() {
  for (uint64_t left = m_file.ReadCount(kGuidBytes); left > 0; --left) {
    BlockInfo& block = m_blocks.emplace_back();
    block.guid = m_file.ReadGuid();
    const uint64_t count = m_file.ReadVluint7();
    const int32_t room = std::numeric_limits<int32_t>::max() - m_header.recordCount;
    if (count > static_cast<uint64_t>(std::min(room, kMaxRecordsInBlock))) {
      ThrowError("too many records");
    }
    block.minRecord = m_header.recordCount;
    block.recordCount = static_cast<int32_t>(count);
    m_header.recordCount += block.recordCount;
    if (IsCurrentFormat(m_header)) ReadXYExtent(m_file, &block.extent);
    for (size_t column = 0; column < m_fields.size(); ++column) {
      ChunkLocation& chunk = m_chunks.emplace_back();
      chunk.position = m_file.ReadVluint15();
      chunk.size = m_file.ReadVluint15();
    }
  }
}

void TableDriver::ReadSpatialInfo() {
  extent_t& extent = m_header.extent;
  ReadXYExtent(m_file, &extent);
  m_header.xyResolution = m_file.ReadDouble();
  const uint32_t shapeType = m_fields[m_shapeField].shapeType;
  if (ShapeTypeHasZ(shapeType)) {
    extent.zmin = m_file.ReadDouble();
    extent.zmax = m_file.ReadDouble();
    m_header.zResolution = m_file.ReadDouble();
  }
  if (ShapeTypeHasM(shapeType)) {
    extent.mmin = m_file.ReadDouble();
    extent.mmax = m_file.ReadDouble();
    m_header.mResolution = m_file.ReadDouble();
  }
  m_header.spatialReferenceText = ReadUtf8Text(m_file);
}

// One that is there but cannot be read fails: the shapes would seem to have no coordinate system.
void TableDriver::ReadProjection9x0(const Path& path) {
  if (!path.Exists()) return;
  FileReader file(path.Text());
  m_header.spatialReferenceText = ReadUtf8Text(file, file.Length());
}

void TableDriver::ReadSpatialInfo9x0(const Path& path) {
  FileReader file(path.Text());
  const auto require = [](bool holds) {
    if (!holds) ThrowError("the file of block extents is not that of the table");
  };
  require(file.ReadDword() == kCompanionMagic);
  require(file.ReadDword() == kVersion9x0);
  file.SeekBy(kCompanionUnusedBytes);
  const SectionDirectory sections(file);

  sections.Seek(file, {kCompanionTableSection});
  const GUID table = file.ReadGuid();
  require(table == m_header.guid || table == kAnyTable);
  file.SeekBy(kGuidBytes);
  require(file.ReadVluint7() == m_blocks.size());
  require(file.ReadVluint7() == 1);
  sections.Seek(file, {kCompanionFieldSection});
  require(file.ReadGuid() == m_fields[m_shapeField].guid);

  sections.Seek(file, {kCompanionExtentSection});
  const double xShift = file.ReadDouble();
  const double yShift = file.ReadDouble();
  const double gridSize = file.ReadDouble();
  for (BlockInfo& block : m_blocks) {
    const bool isWide = (file.ReadVluint7() & kBoundsAreWide) != 0;
    const auto readBound = [&](double shift) {
      const int64_t steps = isWide ? static_cast<int64_t>(file.ReadDdword()) : file.ReadDword();
      return static_cast<double>(steps) * gridSize + shift;
    };
    block.extent.xmin = readBound(xShift);
    block.extent.ymin = readBound(yShift);
    block.extent.xmax = readBound(xShift);
    block.extent.ymax = readBound(yShift);
  }
}

// Blocks without records share their first record with the next block, so the last one counts.
int32_t TableDriver::BlockOfRecord(int32_t record) const {
  const auto next = std::ranges::upper_bound(m_blocks, record, {}, &BlockInfo::minRecord);
  return static_cast<int32_t>(next - m_blocks.begin()) - 1;
}

}  // namespace tabrinx::cdf
