// How the x and y of a block become integers. Each point is coded against the points that the
// decoder will have, never against the true ones, so that errors do not add up.
//
//   first of a part    x and y in steps from the first point of the part before, or from (0, 0)
//   second of a part   x and y in steps from the first
//   any later          a cell along and across the previous segment (lattice.h), and one
//                      bit if the cell holds two grid points
//   a repeated point   a null in place of its first value; then its number among the distinct
//                      points of the block, less that of the last repeated one
//   a curve parameter  its multiple of the resolution, and a correction of its bits
//
// If the block has its own step, each point also has two residuals in units of the resolution. If
// it is exact, each has two corrections of its bits. Those of a repeated point are 0.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <utility>

#include "cdfutilitylib/encoders/shapes/interleaved_values.h"
#include "cdfutilitylib/encoders/shapes/shape_wrapper.h"
#include "cdfutilitylib/shapes/lattice.h"

namespace tabrinx::cdf {

// The streams of a shape chunk, in the order of their headers.
enum ShapeStream {
  kFirstPointStream,
  kSecondPointStream,
  kAlongStream,
  kAcrossStream,
  kRepeatStream,
  kCurveCodeStream,
  kCurveCorrectionStream,
  kShapeCountStream,
  kPartCountStream,
  kPointCountStream,
  kCurveWordStream,
  kResidualStream,    // only with a step of the block's own
  kCorrectionStream,  // only if exact
  kShapeStreamCount,
};

template <typename T>
using ShapeStreams = std::array<StreamEncoder<T>, kShapeStreamCount>;

struct PointGrid {
  double resolution = 0;
  std::optional<double> ownStep;
  bool exact = false;
};

// Codes the points of one chunk, with codes of int32_t or int64_t. The shape encoder owns it, and
// the streams and turns that it adds to. Throws Error for a coordinate that no code can hold.
template <typename T>
class PointCoder {
 public:
  PointCoder(const PointGrid& grid, ShapeStreams<T>* streams, InterleavedValues* turns)
      : m_grid(grid),
        m_step(grid.ownStep.value_or(grid.resolution)),
        m_streams(*streams),
        m_turns(*turns) {}

  // The points from `start` up to, not including, `end`.
  void AddPart(const ShapeWrapper& shape, uint32_t start, uint32_t end);
  void AddCurveParameter(double value);

 private:
  struct Vertex {
    T index = 0;
    WKSPoint decoded;
  };
  // Points are told apart by their bits, or an exact chunk would lose the sign of a zero.
  using PointBits = std::pair<uint64_t, uint64_t>;
  struct PointHash {
    size_t operator()(const PointBits& bits) const;
  };

  // The private Add members return what the decoder will have.
  WKSPoint AddPoint(const WKSPoint& point, ShapeStream stream, const WKSPoint& origin,
                    const Direction& direction);
  WKSPoint AddRepeat(const Vertex& vertex, ShapeStream stream);
  WKSPoint AddUprightStep(const WKSPoint& point, ShapeStream stream, const WKSPoint& origin);
  WKSPoint AddTurnedStep(const WKSPoint& point, const WKSPoint& origin, const Direction& direction);
  double AddCorrections(double value, double decoded, double origin);

  PointGrid m_grid;
  double m_step;
  ShapeStreams<T>& m_streams;
  InterleavedValues& m_turns;

  std::unordered_map<PointBits, Vertex, PointHash> m_vertices;
  T m_lastRepeatedIndex = 0;
  WKSPoint m_lastPartStart{0, 0};
};

extern template class PointCoder<int32_t>;
extern template class PointCoder<int64_t>;

}  // namespace tabrinx::cdf
