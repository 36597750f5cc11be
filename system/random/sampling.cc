// RandomGeneratorBase: uniform points on lines and in figures.

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "system/random/random_generator.h"

namespace tabrinx {
namespace {

using Triangle = std::array<WKSPoint, 3>;

// In one of `count` triangles, chosen by area; `triangleAt(i)` gives them.
template <class TriangleAt>
WKSPoint PointInOneOf(RandomGeneratorBase& random, size_t count, double* weights,
                      TriangleAt triangleAt) {
  if (count == 0 || weights == nullptr) return EmptyPoint();
  // Finished weights are running sums of area that end at exactly 1, so later calls skip this
  // block until the caller puts -1 in the first entry. The points are not compared with those of
  // the earlier call: a changed figure with old weights would still be drawn from by its old
  // areas.
  if (weights[0] < 0 || weights[count - 1] < 1) {
    double total = 0;
    for (size_t i = 0; i < count; ++i) {
      const auto [p1, p2, p3] = triangleAt(i);
      // Twice the area, whichever way the triangle turns; the factor cancels in the division
      // below. Areas of 1 and 3 give the sums 2 and 8, and then the weights 0.25 and 1.
      total += std::abs((p2 - p1).Cross(p3 - p1));
      weights[i] = total;
    }
    // Written as a negation to catch a NaN total too. The -1 forces a new computation next time,
    // since NaN entries would pass the test above as finished.
    if (!(total > 0)) {
      weights[0] = -1;
      return EmptyPoint();
    }
    for (size_t i = 0; i < count; ++i) weights[i] /= total;
  }
  // A triangle without area repeats the sum before it, and the search stops at the first of equal
  // entries, so it is not chosen.
  const int32_t chosen = random.DrawIndexBinary(weights, static_cast<int32_t>(count));
  return random.PointInTriangle(triangleAt(chosen).data());
}

// Points of an envelope in square cells that are no smaller than the distance between them, so that
// a point which is too near lies in one of nine cells.
class SpacedPointGrid {
 public:
  SpacedPointGrid(const WKSEnvelope& area, double minDistance, uint32_t mostPoints)
      : m_origin(area.LowerLeft()), m_minDistance(minDistance), m_cellSize(minDistance) {
    const auto cellsAlong = [this](double length) {
      return std::max(std::round(length / m_cellSize), 1.0);
    };
    // Doubling the cells limits their number to the points asked for, and so the memory. An area
    // of 100 by 100 with a distance of 1 and 100 points ends with cells of 16, six each way.
    // Larger cells keep the nine-cell rule but may hold more points to compare.
    while (cellsAlong(area.Width()) * cellsAlong(area.Height()) > std::max(mostPoints, 1u))
      m_cellSize *= 2;
    m_columns = static_cast<int64_t>(cellsAlong(area.Width()));
    m_rows = static_cast<int64_t>(cellsAlong(area.Height()));
    m_cells.resize(m_columns * m_rows);
  }

  // False when the point is too near to an earlier one.
  bool Add(const WKSPoint& point) {
    const WKSPoint place = (point - m_origin) / m_cellSize;
    // Rounding can leave a strip beyond the last column, and the far edge may lie there too; both
    // count as part of it. With six columns of 16, an offset of 98 gives 6 and is put in column 5.
    const int64_t column = std::min(static_cast<int64_t>(place.x), m_columns - 1);
    const int64_t row = std::min(static_cast<int64_t>(place.y), m_rows - 1);
    for (int64_t c = std::max<int64_t>(column - 1, 0); c < std::min(column + 2, m_columns); ++c) {
      for (int64_t r = std::max<int64_t>(row - 1, 0); r < std::min(row + 2, m_rows); ++r) {
        for (const WKSPoint& other : m_cells[c * m_rows + r]) {
          if ((point - other).Norm(2) < m_minDistance) return false;
        }
      }
    }
    m_cells[column * m_rows + row].push_back(point);
    return true;
  }

 private:
  const WKSPoint m_origin;
  const double m_minDistance;
  double m_cellSize;
  int64_t m_columns;
  int64_t m_rows;
  // Stored column by column: cell (c, r) is at c * m_rows + r.
  std::vector<std::vector<WKSPoint>> m_cells;
};

}  // namespace

// The gaps are set aside, and the rest of the length is cut at uniform places. Sums of exponential
// draws give those in order.
uint32_t RandomGeneratorBase::SpacedPoints(double length, bool gapAfterLast, double minGap,
                                           uint32_t maxCount, double* out) {
  if (!(length > 0)) return 0;
  const double gap = minGap > 0 ? minGap : 0;
  // Without a gap the division gives infinity, and maxCount alone decides. A length of 10 with
  // gaps of 3 has room for 4 points, or 3 if a gap must follow the last.
  const double room = std::floor(length / gap) + !gapAfterLast;
  const uint32_t count = room < maxCount ? static_cast<uint32_t>(room) : maxCount;
  // What the gaps leave over: in both cases of that example three gaps take 9 of the 10, and 1
  // remains to be shared out at random.
  const double freeLength = length - (count - 1.0 + gapAfterLast) * gap;
  double sum = Exponential(1);
  for (uint32_t i = 0; i < count; ++i) {
    out[i] = sum;
    sum += Exponential(1);
  }
  // The sum now holds one draw more than the last point used, which leaves a random stretch after
  // that point. Scaling keeps the order, and i * gap puts back the gaps set aside.
  for (uint32_t i = 0; i < count; ++i) out[i] = out[i] * (freeLength / sum) + i * gap;
  return count;
}

WKSPoint RandomGeneratorBase::PointOnSegment(const WKSPoint& a, const WKSPoint& b) {
  const double u = NextDouble();
  return a * u + b * (1 - u);
}

// A point of the parallelogram, whose other half is turned onto the triangle.
WKSPoint RandomGeneratorBase::PointInTriangle(const WKSPoint& p1, const WKSPoint& p2,
                                              const WKSPoint& p3) {
  const double u = NextDouble();
  const double v = NextDouble();
  const double w = 1 - u - v;
  // The weights add up to 1 in both cases. For u = 0.7 and v = 0.6, w is -0.3 and the point lies
  // outside, so the weights become 0.3, 0.4 and 0.3.
  return w > 0 ? p1 * u + p2 * v + p3 * w : p1 * (1 - u) + p2 * (1 - v) + p3 * -w;
}

WKSPoint RandomGeneratorBase::PointInEnvelope(const WKSEnvelope& envelope) {
  // x is drawn before y; the other order would change the points that a seed gives.
  const double x = Uniform(envelope.XMin(), envelope.XMax());
  const double y = Uniform(envelope.YMin(), envelope.YMax());
  return {x, y};
}

uint32_t RandomGeneratorBase::PointsInEnvelope(const WKSEnvelope& envelope, double minDistance,
                                               uint32_t count, WKSPoint* out) {
  if (!(minDistance > 0)) {
    std::generate_n(out, count, [&] { return PointInEnvelope(envelope); });
    return count;
  }
  // The grid needs finite sides to arrive at a number of cells.
  if (envelope.IsEmpty() || !std::isfinite(envelope.Area())) return 0;
  constexpr uint64_t kRejectionsForEachPoint = 10;
  SpacedPointGrid grid(envelope, minDistance, count);
  uint32_t accepted = 0;
  // The limit is for the whole call, not for each point, and is computed in 64 bits because ten
  // times a large count does not fit in 32.
  for (uint64_t rejected = 0; accepted < count && rejected < kRejectionsForEachPoint * count;) {
    const WKSPoint point = PointInEnvelope(envelope);
    if (grid.Add(point)) {
      out[accepted++] = point;
    } else {
      ++rejected;
    }
  }
  return accepted;
}

WKSPoint RandomGeneratorBase::PointInRing(const WKSPoint* points, uint32_t count, double* weights) {
  // Up to three points need no choice by area, so `weights` is neither read nor written for them.
  if (count == 0) return EmptyPoint();
  if (count == 1) return points[0];
  if (count == 2) return PointOnSegment(points[0], points[1]);
  if (count == 3) return PointInTriangle(points);
  // A fan around the first point: five points give the triangles 0 1 2, 0 2 3 and 0 3 4.
  return PointInOneOf(*this, count - 2, weights, [points](size_t i) {
    return Triangle{points[0], points[i + 1], points[i + 2]};
  });
}

WKSPoint RandomGeneratorBase::PointInTriangles(const WKSPoint* points, uint32_t count,
                                               double* weights) {
  return PointInOneOf(*this, count, weights, [points](size_t i) {
    return Triangle{points[3 * i], points[3 * i + 1], points[3 * i + 2]};
  });
}

WKSPoint RandomGeneratorBase::PointInQuadrilaterals(const WKSPoint* points, uint32_t count,
                                                    double* weights) {
  // Two entries of `weights` belong to each quadrilateral, which is cut from corner 0 to corner 2.
  // Index 5 is the second half of quadrilateral 2: corners 0, 2 and 3 of the points from 8 on.
  return PointInOneOf(*this, size_t{2} * count, weights, [points](size_t i) {
    const WKSPoint* corners = points + 4 * (i / 2);
    return Triangle{corners[0], corners[1 + i % 2], corners[2 + i % 2]};
  });
}

}  // namespace tabrinx
