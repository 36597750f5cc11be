// All that a chunk of shapes holds beside x, y and curves. In its header:
//
//   4 bits           the block has Z values, M values, point ids, multipatch extras
//   stream headers   multipatch: counts, part types, material offsets
//                    Z, then M: codes (64 bits), and if exact their corrections (64 bits)
//                    ids
//
// For each shape with points, in the same order:
//
//   multipatch       the part types
//                    the normal count; three floats for each
//                    the texture count; unless 0: dimension, a start for each part, the floats
//                    the material count; unless 0: compression, count + 1 offsets, the bytes
//   Z, M             a code for each point, a null for NaN; if exact, a correction for each point
//   ids              an id for each point
//
// Floats and bytes are written as they are, not aligned. Z is coded in steps of its resolution and
// M in thousandths. A shape that lacks what the block has gets nulls.
#pragma once

#include <cstdint>
#include <span>

#include "cdfutilitylib/encoders/shapes/interleaved_values.h"
#include "cdfutilitylib/encoders/shapes/shape_wrapper.h"

namespace tabrinx::cdf {

// Codes these values for one chunk; `T` is the width of its codes. The shape encoder owns it, and
// the turns that it adds to.
template <typename T>
class CDFModifierCompressor {
 public:
  // `shapes` are all of the block.
  CDFModifierCompressor(std::span<const ShapeWrapper> shapes, double zResolution, bool exact,
                        InterleavedValues* turns);

  // In a block of multipatches, the size of the shape's tail. The decoder sizes every record with
  // it, also one without points, before it reads the curves.
  void AddSize(const ShapeWrapper& shape);
  // Throws Error for a Z or M that no code can hold, unless the chunk is exact.
  void AddShape(const ShapeWrapper& shape);

  // After the last shape.
  void WriteHeaders(CdfWrtBitStream* writer);

 private:
  enum class Axis { kZ, kM };
  struct AxisStreams {
    bool isPresent = false;
    StreamEncoder<int64_t> codes;
    StreamEncoder<int64_t> corrections;
  };

  void AddPatchExtras(const ShapeWrapper& shape);
  void AddValues(Axis axis, std::span<const uint8_t> values, uint32_t pointCount);
  void AddWords(StreamEncoder<T>* stream, std::span<const uint8_t> words);

  double m_zResolution;
  bool m_exact;
  InterleavedValues& m_turns;

  bool m_hasPatches = false;
  StreamEncoder<T> m_patchCounts;
  StreamEncoder<T> m_partTypes;
  StreamEncoder<T> m_materialOffsets;
  AxisStreams m_z;
  AxisStreams m_m;
  bool m_hasIds = false;
  StreamEncoder<T> m_ids;
};

extern template class CDFModifierCompressor<int32_t>;
extern template class CDFModifierCompressor<int64_t>;

}  // namespace tabrinx::cdf
