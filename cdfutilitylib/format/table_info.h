// What a compressed table says about itself, its fields and its blocks. Plain values: they are
// read when the table is opened and never change, so any thread may look at them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "platform/guid.h"

namespace tabrinx::cdf {

// A few bits can stand for any number of equal values, so the size of a file bounds neither.
inline constexpr int32_t kMaxRecordsInBlock = 1 << 24;
// For all that an open table holds decoded, and what it takes to decode that.
inline constexpr uint64_t kMaxTableMemory = uint64_t{1} << 30;

// The numbers are stored. A file can hold others; such a field is null in every record.
enum class CdfFieldType : uint32_t {
  kUnknown = 0,
  kInt16 = 1,
  kInt32 = 2,
  kInt64 = 3,
  kObjectId = 4,
  kFloat = 5,
  kDouble = 6,
  kString = 7,
  kGeometry = 8,
  kDateTime = 9,
  kGuid = 10,
  kBlob = 11,
  kRaster = 16,
  kGlobalId = 17,
};

// How the older format stores its texts. The numbers are stored.
enum class StringEncoding : uint16_t {
  kNone = 0,  // the current format, which uses UTF-8
  kBigEndian16 = 0x2FF,
  kLittleEndian16 = 0x3FF,
  kBigEndian32 = 0x4FF,
  kLittleEndian32 = 0x5FF,
};

// A bound that is not known, or of a dimension that the shapes lack, is NaN.
struct extent_t {
  static constexpr double kUnknown = std::numeric_limits<double>::quiet_NaN();

  double xmin = kUnknown, xmax = kUnknown;
  double ymin = kUnknown, ymax = kUnknown;
  double zmin = kUnknown, zmax = kUnknown;
  double mmin = kUnknown, mmax = kUnknown;
};

// The low byte of a version word is free.
inline constexpr uint32_t kVersionMask = 0xFF00;
inline constexpr uint32_t kVersionCurrent = 0x1000;
inline constexpr uint32_t kVersion9x0 = 0x0900;

struct TableInfo {
  GUID guid = GUID_NULL;
  std::u16string name;
  uint32_t version = kVersionCurrent;
  int32_t recordCount = 0;
  uint32_t objectIdParameter = 0;
  extent_t extent;
  double xyResolution = 0;
  double zResolution = 0;
  double mResolution = 0;
  std::optional<std::u16string> spatialReferenceText;

  // Of the older format only.
  double xOrigin = 0;
  double yOrigin = 0;
  double zOrigin = 0;
  StringEncoding stringEncoding = StringEncoding::kNone;
};

inline bool IsCurrentFormat(const TableInfo& table) {
  return (table.version & kVersionMask) == kVersionCurrent;
}
inline bool IsFormat9x0(const TableInfo& table) {
  return (table.version & kVersionMask) == kVersion9x0;
}

// The kind of a raster field whose column holds the rasters themselves.
inline constexpr uint32_t kRasterIsInline = 2;

struct field_info_t {
  std::u16string name;
  CdfFieldType type = CdfFieldType::kUnknown;
  bool nullable = true;
  uint32_t valueSize = 0;
  // Of float and double fields.
  uint32_t parameter1 = 0;
  uint32_t parameter2 = 0;
  GUID guid = GUID_NULL;

  // Of a geometry field. The shape type is a basic or a general one (system/planar/shape_type.h).
  uint32_t shapeType = 0;
  bool hasWideCoordinates = true;  // 64 bits, not 32

  // Of a raster field. The kind says what its column holds: a reference, an identifier or the
  // bytes.
  uint32_t rasterStorageKind = 0;
  std::u16string rasterText;
  std::vector<uint8_t> rasterBytes;

  // The field's place in the column directory of a block. Only in the older format can it differ
  // from the field's own position.
  int32_t columnIndex = -1;
  // Of the older format only: chooses the decoder.
  GUID method = GUID_NULL;
};

// The records of a table are numbered from 0 across its blocks.
struct BlockInfo {
  GUID guid = GUID_NULL;
  int32_t minRecord = 0;
  int32_t recordCount = 0;
  extent_t extent;  // x and y only
};

}  // namespace tabrinx::cdf
