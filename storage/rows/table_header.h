// The table header: the record of table file 0 that describes the table. See docs/formats/rows.md.
//
//   int32    format version: 3 or 4 for new tables, up to 4 readable
//   uint32   flags: bits 0-7 geometry type, 8 UTF-8, 9 compressed geometry, 30 has M, 31 has Z;
//            out of line are with bit 10 the geometry, with 11 blobs, with 12 rasters
//   uint16   field count, then for each field:
//     uint8 count, UTF-16   name, at most 64 units
//     uint8 count, UTF-16   alias; empty when it is the name
//     uint8                 type
//     uint8                 length; uint32 for a String
//     uint8                 flags: 1 nullable, 2 required, 4 editable
//     numbers, String, Date:
//       varuint count, bytes  default value, stored as in a row; empty for none
//     Geometry:
//       spatial reference     see storage/shapes/spatial_reference_codec.h
//       4 doubles             extent: xmin, ymin, xmax, ymax; NaN when empty
//       2 doubles, 2 doubles  Z range if it has Z, M range if it has M
//       uint8                 0, only with compressed geometry
//       int32 count, doubles  grid sizes of the spatial index, from version 2 on
//     Raster:
//       uint8 count, UTF-16   description
//       spatial reference
//       uint8                 RasterKind
//   DE AD BE EF   end marker; readers do without it

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "storage/table_schema.h"
#include "system/planar/shape_layout.h"

namespace tabrinx {

// All that a table header says.
struct TableDefinition {
  int32_t formatVersion = 0;
  StorageOptions options;
  TableSchema schema;
  ShapeExtent extent;
};

// The bytes of a table header. The extent and the grid sizes change as rows are written, so it
// knows where those lie. A value.
class TableHeader {
 public:
  static HRESULT Encode(const TableDefinition& definition, TableHeader* header);
  // Makes new field objects. Nothing in `stored` is trusted.
  static HRESULT Decode(std::span<const uint8_t> stored, TableHeader* header,
                        TableDefinition* definition);
  // Encodes `definition`, and gives in `readBack` what a reader will make of it.
  static HRESULT Normalize(const TableDefinition& definition, TableHeader* header,
                           TableDefinition* readBack);
  // Normalize for new fields of the table that has this header. The bytes of the spatial reference
  // are taken over, so that its shapes stay on the very grid on which they were stored.
  HRESULT NormalizeSuccessor(const TableDefinition& definition, TableHeader* header,
                             TableDefinition* readBack) const;

  std::span<const uint8_t> Bytes() const { return m_bytes; }
  // Whether `stored` is this header. A record may end in a few bytes of an earlier, longer one.
  bool Matches(std::span<const uint8_t> stored) const;
  // Whether the two differ in nothing but extent and grid sizes.
  bool HasSameFields(const TableHeader& other) const;
  // Whether the two have the same spatial reference and grid sizes.
  bool HasSameGrid(const TableHeader& other) const;
  // Only for a table with a shape field. Leaves all other bytes as they are, so that the numbers of
  // the grid on which shapes are stored never pass through an object again.
  void PutExtent(const TableSchema& schema, const ShapeExtent& extent);
  // Only for a table with a shape field. Leaves all other bytes as they are, as PutExtent does.
  void PutGridSizes(std::span<const double> sizes);

 private:
  class Reader;
  class Writer;

  std::span<const uint8_t> Between(size_t begin, size_t end) const {
    return Bytes().subspan(begin, end - begin);
  }

  std::vector<uint8_t> m_bytes;
  // All 0 without a shape field.
  size_t m_referenceBegin = 0;
  size_t m_extentBegin = 0;
  size_t m_gridsBegin = 0;
  size_t m_gridsEnd = 0;
};

}  // namespace tabrinx
