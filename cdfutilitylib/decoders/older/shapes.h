// A column of shapes other than points in the older format; shape_block.h has the details.
//
//   the opening flags
//   1 bit    has curves; then var: the width of a curve type
//   1 bit    has multipatches
//   2 bits   not used
//   1 bit    every shape has one part
//   base x and base y, each as wide as the codes; each coded point is the base of the next
//   var      not used; twice unless every shape has one part
//   the header of the marks; only if the block has any
//   header   x and y
//   header   part counts; unless every shape has one part
//   header   part sizes
//   the headers of Z, M and ids
//   header   part types; only with multipatches
//   align
//   the marks, the records that are not null, and Z, M and ids of those that have them
//
// A record:
//
//   its part count; unless every shape has one part
//   of a multipatch, each part's type and 32 bits: the size of its tail
//   each part's size; a first of 0 ends the record, which is empty
//   var      the number of curves; only with that mark
//   of a multipatch, the bytes of its tail, as in a shape record
//   each curve's type
//   for each curve: the index of its first point, in as many bits as the highest possible needs;
//     that point as two doubles, unless it ended the curve before; its end point; its data
//   x and y of each point that no curve has brought
#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/older/shape_block.h"

namespace tabrinx::cdf {

// Makes columns of Shapes, in which a shape without points is null. From the first record with the
// mark of a multipatch to the end of its chunk, the shapes are multipatches whatever `type` says.
template <class Int>
class ShapeDecompressor9x0 final : public BitStreamDecompressor {
 public:
  ShapeDecompressor9x0(const TableInfo& table, GeometryType type)
      : m_fieldType(type), m_block(table), m_xy(table) {}

 private:
  // How much of each of the block's lists belongs to a record.
  struct Record {
    GeometryType type = GeometryType::kNull;
    uint8_t marks = 0;
    uint32_t points = 0;
    uint32_t parts = 0;
    uint32_t partTypes = 0;
    uint32_t curves = 0;
    uint32_t tailBytes = 0;
  };

  // Z, M and ids come last, so all else waits here for them.
  struct Lists {
    std::vector<Record> records;
    std::vector<WKSPoint> points;
    std::vector<uint32_t> partEnds;
    std::vector<uint32_t> partTypes;
    std::vector<Curve> curves;
    std::vector<uint8_t> tails;
  };

  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;
  void ReadHeader(CdfRdBitStream& bits);
  void ReadRecord(CdfRdBitStream& bits, SizeBudget& budget, Record* record, Lists* lists);
  void ReadPartEnds(uint32_t partCount, SizeBudget& budget, Record* record, Lists* lists);
  void ReadCurves(CdfRdBitStream& bits, std::span<Curve> curves, std::span<WKSPoint> points);
  void ReadCodedPoints(std::span<const Curve> curves, std::span<WKSPoint> points);
  void BuildRecords(const Lists& lists, SizeBudget& budget, Column* column);

  const GeometryType m_fieldType;
  ShapeBlock9x0 m_block;
  PointStream9x0<Int> m_xy;
  bool m_isSinglePart = false;
  unsigned m_curveTypeBits = 0;
  ValueStream<int32_t> m_partCounts;
  ValueStream<int32_t> m_partSizes;
  ValueStream<int32_t> m_partTypes;
  ShapeColumnBuilder m_builder;
};

extern template class ShapeDecompressor9x0<int32_t>;
extern template class ShapeDecompressor9x0<int64_t>;

}  // namespace tabrinx::cdf
