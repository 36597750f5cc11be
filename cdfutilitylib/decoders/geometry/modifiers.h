// What the shapes of a geometry chunk (shapes.h) have beside x and y. Among the chunk's headers:
//
//   4 bits   the block has Z, M, ids, multipatch extras
//   header   3 times with extras: counts, part types, material offsets
//   header   Z, always 64 bits wide; and when the chunk is exact, a header of its corrections
//   header   M, likewise
//   header   ids
//
// With extras, every record has the size of its tail in the stream of counts. A record with points
// has, of what the block has:
//
//   each part's type
//   the number of normals, and three 32-bit floats for each
//   the number of texture points t; unless that is 0: their dimension d, a count for each part,
//     and t d floats
//   the number of materials m; unless that is 0: their compression type, m + 1 offsets, and as many
//     bytes as the last offset says
//   each point's Z in units of the resolution, null for NaN; when exact, then each one's correction
//   each point's M in thousandths, likewise
//   each point's id; one null says that the shape has none
#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/streams/value_stream.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/shapes/record_builder.h"

namespace tabrinx::cdf {

// Belongs to a geometry decoder, which calls it in the order of the chunk. Throws Error for damage.
template <class Int>
class CDFModifierDecompressor {
 public:
  explicit CDFModifierDecompressor(double zResolution) : m_zResolution(zResolution) {}

  void Init(CdfRdBitStream& bits, bool isExact);
  void BeginRecord();
  // What it gives `shape` is valid until the next call.
  void DecodeRecord(uint32_t partCount, uint32_t pointCount, SizeBudget& budget,
                    ShapeContent* shape);

 private:
  // Z or M.
  struct Ordinates {
    bool present = false;
    ValueStream<int64_t> codes;
    ValueStream<int64_t> corrections;
    std::vector<double> values;
  };

  template <class Scale>
  void ReadOrdinates(Ordinates& ordinates, uint32_t count, Scale scale);
  bool ReadIDs(uint32_t count);
  void ReadTail(uint32_t partCount, SizeBudget& budget);

  const double m_zResolution;
  CdfRdBitStream* m_bits = nullptr;
  bool m_isExact = false;
  Ordinates m_z;
  Ordinates m_m;

  bool m_hasIDs = false;
  ValueStream<Int> m_idStream;
  std::vector<int32_t> m_ids;

  bool m_hasExtras = false;
  ValueStream<Int> m_countStream;
  ValueStream<Int> m_partTypeStream;
  ValueStream<Int> m_offsetStream;
  uint32_t m_tailSize = 0;
  std::vector<uint32_t> m_partTypes;
  std::vector<uint8_t> m_tail;
};

extern template class CDFModifierDecompressor<int32_t>;
extern template class CDFModifierDecompressor<int64_t>;

}  // namespace tabrinx::cdf
