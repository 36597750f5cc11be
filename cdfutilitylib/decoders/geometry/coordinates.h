// The x and y of a geometry chunk (shapes.h). Its first seven streams hold:
//
//   0   x and y of a part's first point, in steps from the first point of the part before, or
//       from (0, 0)
//   1   x and y of a part's second point, in steps from its first
//   2   x, and
//   3   y of the cell that holds the step to each later point (shapes/lattice.h); a bit follows
//       when the cell has two candidates
//   4   repeats: a null in place of an x says that the point is an earlier one of the block, and
//       this is its index among those that were not repeats, less that of the repeat before
//   5   a curve parameter in units of the resolution, and
//   6   the correction of its bits
//
// The prologue:
//
//   64 bits  only with residuals: the block's step, a double; else the step is the resolution
//   32 bits  the number of points N in the block
//   2 N residuals and then 2 N corrections, of x and y in turn, where the chunk has them
//
// With residuals, a coordinate is snapped to the resolution and moved by so many of its units. The
// correction is then added to its bit pattern. A repeated point has both, and uses neither.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "cdfutilitylib/decoders/streams/value_stream.h"
#include "cdfutilitylib/format/size_budget.h"
#include "system/planar/wks_point.h"

namespace tabrinx::cdf {

// Belongs to a geometry decoder, which calls it in the order of the chunk. Throws Error for damage.
template <class Int>
class CoordinateDecoder {
 public:
  explicit CoordinateDecoder(double resolution) : m_resolution(resolution) {}

  // The Init members read stream headers.
  void InitCodes(CdfRdBitStream& bits);
  void InitCorrections(bool hasResiduals, bool isExact);

  void ReadPrologue(SizeBudget& budget);
  // Throws unless the block has so many more points. Must come before they are read.
  void ClaimPoints(uint32_t count);
  void ReadPart(std::span<WKSPoint> points);
  double ReadCurveParameter();

 private:
  WKSPoint ReadOffsetPoint(ValueStream<Int>& codes);
  void ReadRemainingPoints(std::span<WKSPoint> points);
  WKSPoint ReadRepeatedPoint();
  WKSPoint NewPoint(const WKSPoint& origin, const WKSPoint& steps);
  double Correct(double value, double origin);

  const double m_resolution;
  CdfRdBitStream* m_bits = nullptr;
  ValueStream<Int> m_firstPoints;
  ValueStream<Int> m_secondPoints;
  ValueStream<Int> m_cellXs;
  ValueStream<Int> m_cellYs;
  ValueStream<Int> m_repeats;
  ValueStream<Int> m_parameters;
  ValueStream<Int> m_parameterCorrections;
  ValueStream<Int> m_residualStream;
  ValueStream<Int> m_correctionStream;

  bool m_hasResiduals = false;
  bool m_isExact = false;
  double m_step = 0;
  uint32_t m_unclaimedPoints = 0;
  std::vector<Int> m_residuals;
  std::vector<Int> m_corrections;
  size_t m_cursor = 0;  // in both
  std::vector<WKSPoint> m_distinctPoints;
  uint64_t m_repeatIndex = 0;
  WKSPoint m_partStart;
};

extern template class CoordinateDecoder<int32_t>;
extern template class CoordinateDecoder<int64_t>;

}  // namespace tabrinx::cdf
