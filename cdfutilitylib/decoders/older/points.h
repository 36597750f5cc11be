// A column of points in the older format; shape_block.h has the details.
//
//   the opening flags
//   1 bit    absolute: the bases stay; else each point is the base of the next
//   base x and base y, each as wide as the codes
//   the header of the marks; only if the block has any
//   header   x and y
//   the headers of Z, M and ids
//   align
//   the marks, of which only null counts: every point has what the block has
//   x and y of each record that is not null
//   Z, M and ids
#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/older/shape_block.h"

namespace tabrinx::cdf {

// Makes columns of Shapes, in which an empty point is null.
template <class Int>
class PointDecompressor9x0 final : public BitStreamDecompressor {
 public:
  explicit PointDecompressor9x0(const TableInfo& table) : m_block(table), m_xy(table) {}

 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  ShapeBlock9x0 m_block;
  PointStream9x0<Int> m_xy;
  std::vector<WKSPoint> m_points;
  ShapeColumnBuilder m_builder;
};

extern template class PointDecompressor9x0<int32_t>;
extern template class PointDecompressor9x0<int64_t>;

}  // namespace tabrinx::cdf
