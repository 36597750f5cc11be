/*
 * Rebuilds the points of a geometry chunk, each from its offset to a point decoded before it or as
 * a repeat of an earlier one. InitCodes must come first, as it stores the bit stream for the other
 * members, then InitCorrections and ReadPrologue. After that the caller claims points and reads
 * them part by part. The cursor, the list of distinct points, the repeat index and the part's
 * start carry over between parts, so parts cannot be skipped or read out of order.
 */
#include "cdfutilitylib/decoders/geometry/coordinates.h"

#include <bit>

#include "cdfutilitylib/shapes/lattice.h"

namespace tabrinx::cdf {

template <class Int>
void CoordinateDecoder<Int>::InitCodes(CdfRdBitStream& bits) {
  // Only the pointer is kept: the bit stream must live as long as points are read from it.
  m_bits = &bits;
  for (auto* stream : {&m_firstPoints, &m_secondPoints, &m_cellXs, &m_cellYs, &m_repeats,
                       &m_parameters, &m_parameterCorrections}) {
    stream->Init(bits);
  }
}

template <class Int>
void CoordinateDecoder<Int>::InitCorrections(bool hasResiduals, bool isExact) {
  m_hasResiduals = hasResiduals;
  m_isExact = isExact;
  if (hasResiduals) m_residualStream.Init(*m_bits);
  if (isExact) m_correctionStream.Init(*m_bits);
}

template <class Int>
void CoordinateDecoder<Int>::ReadPrologue(SizeBudget& budget) {
  m_step = m_hasResiduals ? std::bit_cast<double>(m_bits->ReadBits64(64)) : m_resolution;
  m_unclaimedPoints = m_bits->ReadWord32();
  const size_t coordinateCount = size_t{2} * m_unclaimedPoints;
  budget.Take(m_unclaimedPoints, sizeof(WKSPoint));
  // The flags count as 0 or 1. With both set and a 32-bit Int, 100 points cost 200 times 8 bytes
  // here.
  budget.Take(coordinateCount, (m_hasResiduals + m_isExact) * sizeof(Int));
  if (m_hasResiduals) m_residualStream.DecodeBlock(coordinateCount, &m_residuals);
  if (m_isExact) m_correctionStream.DecodeBlock(coordinateCount, &m_corrections);

  m_cursor = 0;
  m_distinctPoints.clear();
  m_distinctPoints.reserve(m_unclaimedPoints);
  m_repeatIndex = 0;
  // From the origin, so that the first part's offsets are absolute positions.
  m_partStart = {0, 0};
}

// Subtracting each claim holds the sum of all parts to the block's count. Since a point moves
// m_cursor by two, this also bounds the cursor by the 2 N residuals and corrections.
template <class Int>
void CoordinateDecoder<Int>::ClaimPoints(uint32_t count) {
  if (count > m_unclaimedPoints) ThrowError("the shapes have more points than their block");
  m_unclaimedPoints -= count;
}

template <class Int>
void CoordinateDecoder<Int>::ReadPart(std::span<WKSPoint> points) {
  if (points.empty()) return;
  // The old m_partStart is the origin of this read, and the result is the origin of the second
  // point. An empty part leaves it as it was.
  m_partStart = ReadOffsetPoint(m_firstPoints);
  points[0] = m_partStart;
  if (points.size() > 1) points[1] = ReadOffsetPoint(m_secondPoints);
  ReadRemainingPoints(points);
}

template <class Int>
double CoordinateDecoder<Int>::ReadCurveParameter() {
  const double value = static_cast<double>(m_parameters.Next()) * m_resolution;
  return AddToBits(value, m_parameterCorrections.Next());
}

template <class Int>
WKSPoint CoordinateDecoder<Int>::ReadOffsetPoint(ValueStream<Int>& codes) {
  const auto x = static_cast<double>(codes.Next());
  // A null x has no y after it in this stream, so y may be read only below this line.
  if (codes.LastWasNull()) return ReadRepeatedPoint();
  const auto y = static_cast<double>(codes.Next());
  return NewPoint(m_partStart, {x, y});
}

template <class Int>
void CoordinateDecoder<Int>::ReadRemainingPoints(std::span<WKSPoint> points) {
  for (size_t i = 2; i < points.size(); ++i) {
    const auto x = static_cast<double>(m_cellXs.Next());
    if (m_cellXs.LastWasNull()) {
      points[i] = ReadRepeatedPoint();
      continue;
    }
    const auto y = static_cast<double>(m_cellYs.Next());
    // The direction needs two earlier points, which is why the first two of a part have streams of
    // their own.
    const Direction direction = UnitDirection(points[i - 2], points[i - 1]);
    LatticeCandidates candidates;
    const int count = FindLatticeCandidates({x, y}, direction, &candidates);
    const bool takesSecond = count > 1 && m_bits->ReadBit();
    points[i] = NewPoint(points[i - 1], candidates[takesSecond ? 1 : 0]);
  }
}

template <class Int>
WKSPoint CoordinateDecoder<Int>::ReadRepeatedPoint() {
  // Differences add up: 5 and then -2 lead to point 3. A sum below zero wraps to a huge index,
  // which the next line rejects.
  m_repeatIndex += static_cast<uint64_t>(m_repeats.Next());
  if (m_repeatIndex >= m_distinctPoints.size()) ThrowError("a repeated point does not exist");
  // Without this step the next point would get the residuals and corrections that belong to the
  // repeat.
  m_cursor += 2;
  return m_distinctPoints[m_repeatIndex];
}

template <class Int>
WKSPoint CoordinateDecoder<Int>::NewPoint(const WKSPoint& origin, const WKSPoint& steps) {
  // x and y need separate statements in this order, since each call of Correct moves the cursor.
  const double x = Correct(origin.x + steps.x * m_step, origin.x);
  const double y = Correct(origin.y + steps.y * m_step, origin.y);
  return m_distinctPoints.emplace_back(x, y);
}

template <class Int>
double CoordinateDecoder<Int>::Correct(double value, double origin) {
  if (m_hasResiduals) {
    const double residual = static_cast<double>(m_residuals[m_cursor]) * m_resolution;
    value = SnapToGrid<Int>(value, origin, m_resolution) + residual;
  }
  // Comes last, because the correction counts from the bit pattern of the otherwise finished
  // value.
  if (m_isExact) value = AddToBits(value, m_corrections[m_cursor]);
  ++m_cursor;
  return value;
}

template class CoordinateDecoder<int32_t>;
template class CoordinateDecoder<int64_t>;

}  // namespace tabrinx::cdf
