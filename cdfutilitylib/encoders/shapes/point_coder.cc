/*
 * Codes the points of each part as small integer steps and keeps track of where each point will be
 * after decoding. Each point is first looked up among those already coded. A new one becomes a
 * step from a decoded origin plus optional residuals and corrections, a known one just a
 * reference. The decoded result is the origin of the next step, and two decoded points give the
 * direction of the next cell. The table of points, the last repeated index and the last part start
 * live on across parts and shapes, so parts must be added in the order of decoding.
 */
#include "cdfutilitylib/encoders/shapes/point_coder.h"

#include <bit>
#include <cmath>

#include "cdfutilitylib/encoders/shapes/coordinate_codes.h"
#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// No other grid point can be nearer to a target than one within half a step.
constexpr double kNearestSquaredMiss = 0.5 * 0.5;

// One way to code a step in the turned frame. Lengths are in grid steps.
template <typename T>
struct CellChoice {
  // The cell's indices count along the turned axes, while the offset is in the upright frame,
  // relative to the origin.
  T along = 0;
  T across = 0;
  int candidateCount = 0;
  bool takesSecond = false;
  WKSPoint offset;
  double squaredMiss = 0;
};

// The target is upright too, so the misses can be compared between cells. If both candidates are
// equally near, the first is taken.
template <typename T>
CellChoice<T> TryCell(T along, T across, const Direction& direction, const WKSPoint& target) {
  LatticeCandidates candidates;
  const WKSPoint cell(static_cast<double>(along), static_cast<double>(across));
  const int count = FindLatticeCandidates(cell, direction, &candidates);
  const auto miss = [&](int index) { return (candidates[index] - target).SquaredLength(); };
  const int nearer = count > 1 && miss(0) > miss(1) ? 1 : 0;
  return {along, across, count, nearer == 1, candidates[nearer], miss(nearer)};
}

// The cell that holds the target need not hold the grid point nearest to it, nor any. And a target
// on a border, as every corner of an upright shape is, falls on either side by rounding alone.
template <typename T>
CellChoice<T> ChooseCell(const WKSPoint& delta, const Direction& direction, double step) {
  const double scale = 1 / step;
  // Projects the step on the direction and on its normal. With cosine 0.6, sine 0.8 and a step of
  // 1, a delta of (3, 1) gives 2.6 and -1.8, so cell (2, -2). Flooring matters for negative
  // values, as a plain cast would give -1.
  const double along = std::floor((delta.x * direction.cosine + delta.y * direction.sine) * scale);
  const double across =
      std::floor((-delta.x * direction.sine + delta.y * direction.cosine) * scale);
  // The check must precede the casts, which are undefined for a double beyond the range of T.
  if (!FitsCode<T>(along) || !FitsCode<T>(across)) ThrowError(kBeyondGrid);

  const auto tryCell = [&](T alongShift, T acrossShift) {
    return TryCell<T>(static_cast<T>(along) + alongShift, static_cast<T>(across) + acrossShift,
                      direction, delta * scale);
  };
  CellChoice<T> best = tryCell(0, 0);
  // Tries up to eight neighbours, those that differ only across first. The test at the top of each
  // round ends the search once a grid point lies within half a step. If none does, the nearest one
  // found is used.
  for (const T alongShift : {0, 1, -1}) {
    for (const T acrossShift : {0, 1, -1}) {
      if (best.squaredMiss <= kNearestSquaredMiss) return best;
      if (alongShift == 0 && acrossShift == 0) continue;
      const CellChoice<T> neighbour = tryCell(alongShift, acrossShift);
      if (neighbour.squaredMiss < best.squaredMiss) best = neighbour;
    }
  }
  return best;
}

}  // namespace

template <typename T>
size_t PointCoder<T>::PointHash::operator()(const PointBits& bits) const {
  // An odd multiplier loses no bits, and the rotation brings the well mixed high bits down to
  // where a table may pick its buckets. Round coordinates differ mainly in their high bits. Only x
  // is scrambled, so swapping x and y usually changes the hash.
  constexpr uint64_t kOddMultiplier = 0x9E3779B97F4A7C15;
  return std::rotl(bits.first * kOddMultiplier, 32) ^ bits.second;
}

template <typename T>
void PointCoder<T>::AddPart(const ShapeWrapper& shape, uint32_t start, uint32_t end) {
  // An empty part leaves the start of the last part as it was.
  if (start == end) return;
  m_lastPartStart = AddPoint(shape.Point(start), kFirstPointStream, m_lastPartStart, {});
  WKSPoint current = m_lastPartStart;
  Direction direction;
  for (uint32_t i = start + 1; i < end; ++i) {
    // The second point has no segment before it to turn the cell by, so it is coded upright like
    // the first.
    const ShapeStream stream = i == start + 1 ? kSecondPointStream : kAlongStream;
    const WKSPoint next = AddPoint(shape.Point(i), stream, current, direction);
    // Taken from decoded points, since the true ones would give a direction that the decoder
    // cannot repeat.
    direction = UnitDirection(current, next);
    current = next;
  }
}

template <typename T>
WKSPoint PointCoder<T>::AddPoint(const WKSPoint& point, ShapeStream stream, const WKSPoint& origin,
                                 const Direction& direction) {
  // The key is the true point, not the decoded one. Two points that round to the same place are
  // therefore both coded as new.
  const PointBits bits(std::bit_cast<uint64_t>(point.x), std::bit_cast<uint64_t>(point.y));
  const auto [entry, isNew] = m_vertices.try_emplace(bits);
  Vertex& vertex = entry->second;
  if (!isNew) return AddRepeat(vertex, stream);

  const WKSPoint onGrid = stream == kAlongStream ? AddTurnedStep(point, origin, direction)
                                                 : AddUprightStep(point, stream, origin);
  // The new entry is already counted, so the first distinct point gets 0 and the third gets 2.
  vertex.index = static_cast<T>(m_vertices.size() - 1);
  vertex.decoded.x = AddCorrections(point.x, onGrid.x, origin.x);
  vertex.decoded.y = AddCorrections(point.y, onGrid.y, origin.y);
  return vertex.decoded;
}

template <typename T>
WKSPoint PointCoder<T>::AddRepeat(const Vertex& vertex, ShapeStream stream) {
  // The null stands where the first value of a step would be, and tells the decoder to read a
  // reference instead. Repeats of points 5, 7 and 5 give 5, 2 and -2.
  m_turns.AddNull(&m_streams[stream]);
  m_turns.Add(&m_streams[kRepeatStream], vertex.index - m_lastRepeatedIndex);
  m_lastRepeatedIndex = vertex.index;

  // Two zeros keep these streams at two values for each point, so that later ones still match
  // their points.
  constexpr T kNone[] = {0, 0};
  if (m_grid.ownStep) m_streams[kResidualStream].AddAll(kNone);
  if (m_grid.exact) m_streams[kCorrectionStream].AddAll(kNone);
  return vertex.decoded;
}

template <typename T>
WKSPoint PointCoder<T>::AddUprightStep(const WKSPoint& point, ShapeStream stream,
                                       const WKSPoint& origin) {
  // With a step of 0.01, going from (10, 20) to (10.126, 19.95) gives 13 and -5, which decode to
  // (10.13, 19.95).
  const T x = Quantize<T>(point.x - origin.x, 1 / m_step);
  const T y = Quantize<T>(point.y - origin.y, 1 / m_step);
  m_turns.Add(&m_streams[stream], x);
  m_turns.Add(&m_streams[stream], y);
  return origin + WKSPoint(static_cast<double>(x), static_cast<double>(y)) * m_step;
}

template <typename T>
WKSPoint PointCoder<T>::AddTurnedStep(const WKSPoint& point, const WKSPoint& origin,
                                      const Direction& direction) {
  const CellChoice<T> choice = ChooseCell<T>(point - origin, direction, m_step);
  m_turns.Add(&m_streams[kAlongStream], choice.along);
  m_turns.Add(&m_streams[kAcrossStream], choice.across);
  // The decoder can find the candidates from the cell and the direction, so it knows without being
  // told whether a bit follows.
  if (choice.candidateCount > 1) m_turns.AddBit(choice.takesSecond);
  return origin + choice.offset * m_step;
}

// Residuals and corrections take no turns: those of all points come before the first shape.
template <typename T>
double PointCoder<T>::AddCorrections(double value, double decoded, double origin) {
  if (m_grid.ownStep) {
    // The position is brought to the resolution's grid before the residual is taken. At a
    // resolution of 0.001, a value of 5.237 against a snapped 5.23 gives a residual of 7.
    decoded = SnapToGrid<T>(decoded, origin, m_grid.resolution);
    const T residual = Quantize<T>(value - decoded, 1 / m_grid.resolution);
    m_streams[kResidualStream].Add(residual);
    decoded += static_cast<double>(residual) * m_grid.resolution;
  }
  if (m_grid.exact) {
    // The correction is measured after the residual has been added, so the two must be undone in
    // that order. The sum is returned rather than the value itself because a 32-bit correction may
    // not reach it, and the next origin must match the decoder's.
    const T correction = BitCorrection<T>(decoded, value);
    m_streams[kCorrectionStream].Add(correction);
    decoded = AddToBits(decoded, correction);
  }
  return decoded;
}

// A parameter can be an angle or NaN. With 64 bits the correction alone gives back any of them.
template <typename T>
void PointCoder<T>::AddCurveParameter(double value) {
  const double scale = 1 / m_grid.resolution;
  const bool needsNoCode = sizeof(T) == sizeof(double) && !FitsCode<T>(value * scale);
  // Code 0 makes the correction the distance in bits from 0.0, for which 64 bits are enough.
  const T code = needsNoCode ? 0 : Quantize<T>(value, scale);
  m_turns.Add(&m_streams[kCurveCodeStream], code);
  // Curve parameters get their correction even if the chunk is not exact.
  m_turns.Add(&m_streams[kCurveCorrectionStream],
              BitCorrection<T>(static_cast<double>(code) * m_grid.resolution, value));
}

template class PointCoder<int32_t>;
template class PointCoder<int64_t>;

}  // namespace tabrinx::cdf
