// What the two geometry forms of the older format (points.h, shapes.h) have in common. Both open
// with these flags:
//
//   1 bit    has nulls; then 1 bit: all null, after which nothing follows
//   1 bit    has Z; then 1 bit: 0
//   1 bit    has M
//   1 bit    has ids
//
// Both have the headers of the values beside x and y, of those that the block has:
//
//   header   Z, 64 bits wide
//   1 bit    every M is NaN; if not, 4 bits and two headers as for doubles (numbers.h)
//   header   ids
//
// Their marks are a vector of flags (bit_vector.h): record by record, one flag for each of null, Z,
// M, ids, curves and multipatch that the block has. Both end with all Z values, then all M values,
// then all ids. A Z is its code times the resolution plus the origin. A null Z or M is NaN.
//
// X and y are a base plus their code, times the resolution, plus the origin. A null for either
// makes both NaN.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

#include "cdfutilitylib/decoders/older/bit_vector.h"
#include "cdfutilitylib/decoders/older/numbers.h"
#include "cdfutilitylib/format/table_info.h"
#include "cdfutilitylib/shapes/record_builder.h"

namespace tabrinx::cdf {

// What a block has at all, or what one of its records has. In the order in which they are stored.
enum ShapeMark : uint8_t {
  kMarkNull = 1,
  kMarkZ = 2,
  kMarkM = 4,
  kMarkIDs = 8,
  kMarkCurves = 16,
  kMarkMultiPatch = 32,
};

// The ShapeMarks of a record, and a byte for each of them while they are read.
inline constexpr size_t kBytesForMarks = 1 + 6;

// The parts of a chunk that are the same in both forms. Belongs to a decoder, which calls it in the
// order of the chunk. Throws Error for damage.
class ShapeBlock9x0 {
 public:
  explicit ShapeBlock9x0(const TableInfo& table)
      : m_zResolution(table.zResolution), m_zOrigin(table.zOrigin) {}

  // The opening flags. False when all records are null.
  bool ReadFlags(CdfRdBitStream& bits);
  // Reads one more flag, of a mark that only one form has.
  bool ReadFlag(CdfRdBitStream& bits, ShapeMark mark);
  uint8_t BlockMarks() const { return m_blockMarks; }
  bool Has(ShapeMark mark) const { return (m_blockMarks & mark) != 0; }

  void InitMarks(CdfRdBitStream& bits);
  void InitValues(CdfRdBitStream& bits);
  // The ShapeMarks of each record. Takes kBytesForMarks for a record.
  std::vector<uint8_t> ReadMarks(size_t recordCount);

  // The end of the chunk. What the block lacks is not read; its Z values are then NaN.
  void ReadValues(size_t zCount, size_t mCount, size_t idCount);
  // Hands the next of those values to a shape that has its points, as far as `marks` asks for them.
  void TakeValues(uint8_t marks, ShapeContent* shape);

 private:
  const double m_zResolution;
  const double m_zOrigin;
  uint8_t m_blockMarks = 0;
  bool m_everyMIsNaN = false;
  CdfBitDecompressor m_markFlags;
  ValueStream<int64_t> m_zStream;
  DoubleStream9x0 m_mStream;
  ValueStream<int32_t> m_idStream;

  std::vector<double> m_zs;
  std::vector<double> m_ms;
  std::vector<int32_t> m_ids;
  std::span<const double> m_zsLeft;
  std::span<const double> m_msLeft;
  std::span<const int32_t> m_idsLeft;
};

// Returns the first `count` elements of `rest`, which loses them.
template <class T>
std::span<const T> TakeFirst(std::span<const T>& rest, size_t count) {
  const std::span<const T> first = rest.first(count);
  rest = rest.subspan(count);
  return first;
}

// The x and y of a chunk, with codes and bases of int32_t or int64_t.
template <class Int>
class PointStream9x0 {
 public:
  explicit PointStream9x0(const TableInfo& table)
      : m_resolution(table.xyResolution), m_origin(table.xOrigin, table.yOrigin) {}

  void ReadBases(CdfRdBitStream& bits) {
    m_baseX = static_cast<Unsigned>(bits.ReadBits64(8 * sizeof(Int)));
    m_baseY = static_cast<Unsigned>(bits.ReadBits64(8 * sizeof(Int)));
  }
  void Init(CdfRdBitStream& bits) { m_codes.Init(bits); }
  void Require(uint64_t pointCount) const { m_codes.Require(2 * pointCount); }

  // With `becomesBase`, the next point is counted from this one.
  WKSPoint Next(bool becomesBase) {
    const Unsigned x = m_baseX + static_cast<Unsigned>(m_codes.Next());
    const bool xIsNull = m_codes.LastWasNull();
    const Unsigned y = m_baseY + static_cast<Unsigned>(m_codes.Next());
    if (xIsNull || m_codes.LastWasNull()) return EmptyPoint();
    if (becomesBase) {
      m_baseX = x;
      m_baseY = y;
    }
    return {Scale(x) + m_origin.x, Scale(y) + m_origin.y};
  }

 private:
  using Unsigned = std::make_unsigned_t<Int>;

  double Scale(Unsigned steps) const {
    return static_cast<double>(static_cast<Int>(steps)) * m_resolution;
  }

  const double m_resolution;
  const WKSPoint m_origin;
  ValueStream<Int> m_codes;
  Unsigned m_baseX = 0;
  Unsigned m_baseY = 0;
};

}  // namespace tabrinx::cdf
