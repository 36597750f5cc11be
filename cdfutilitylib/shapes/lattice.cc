#include "cdfutilitylib/shapes/lattice.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

constexpr double kWholeNumberTolerance = 1e-8;
constexpr double kAxisTolerance = 1e-6;
// From here on, adding 1 no longer changes a double.
constexpr double kCountingLimit = 0x1p53;

using Corners = std::array<WKSPoint, 4>;

Corners RotateUnitCell(const WKSPoint& cell, const Direction& d) {
  const auto rotate = [&](double x, double y) {
    return WKSPoint(x * d.cosine - y * d.sine, x * d.sine + y * d.cosine);
  };
  return {rotate(cell.x, cell.y), rotate(cell.x, cell.y + 1), rotate(cell.x + 1, cell.y + 1),
          rotate(cell.x + 1, cell.y)};
}

// False for NaN.
bool AllBelow(const Corners& corners, double limit) {
  return std::ranges::all_of(corners, [&](const WKSPoint& corner) {
    return std::abs(corner.x) < limit && std::abs(corner.y) < limit;
  });
}

void SortByXThenY(Corners& corners) {
  const auto order = [](WKSPoint& a, WKSPoint& b) {
    if (b.x < a.x || (b.x == a.x && b.y < a.y)) std::swap(a, b);
  };
  order(corners[0], corners[1]);
  order(corners[2], corners[3]);
  order(corners[0], corners[2]);
  order(corners[1], corners[3]);
  order(corners[1], corners[2]);
}

bool IsAxisAligned(const Corners& sorted) {
  return std::abs(sorted[1].x - sorted[0].x) < kAxisTolerance ||
         std::abs(sorted[1].y - sorted[0].y) < kAxisTolerance;
}

// Tries the grid points of the cell's bounding box against the two sides that meet in its lowest
// corner and the two that meet in its leftmost. The upper right side is never tested, so a point
// beyond it can be a candidate. That must stay: it decides where stored chunks have a choosing bit.
int SearchTiltedCell(const Corners& sorted, LatticeCandidates* candidates) {
  const WKSPoint& left = sorted[0];
  const WKSPoint& right = sorted[3];
  const bool secondIsLowest = sorted[2].y > sorted[1].y;
  const WKSPoint& low = sorted[secondIsLowest ? 1 : 2];
  const WKSPoint& high = sorted[secondIsLowest ? 2 : 1];
  const double slope = (right.y - low.y) / (right.x - low.x);
  const double crossSlope = -1 / slope;

  const double lastX = FloorTolerant(right.x);
  const double firstY = CeilTolerant(low.y);
  const double lastY = FloorTolerant(high.y);
  int count = 0;
  for (double x = CeilTolerant(left.x); x <= lastX; ++x) {
    const double u = x - left.x;
    const double yMax = FloorTolerant(slope * u + left.y);
    const double yMin = std::min(CeilTolerant(crossSlope * u + left.y), yMax);
    for (double y = firstY; y <= lastY; ++y) {
      if (!(yMin <= y && y <= yMax)) continue;
      const double t = y - low.y;
      const double xMax = FloorTolerant(low.x - crossSlope * t);
      const double xMin = std::min(CeilTolerant(low.x - slope * t), xMax);
      if (!(xMin <= x && x <= xMax)) continue;
      (*candidates)[count++] = {x, y};
      if (count == 2) return count;
    }
  }
  return count;
}

}  // namespace

template <class Int>
Int Quantize(double x, double scale) {
  // Leaves room for the neighbour on either side.
  constexpr double kLimit = static_cast<double>(std::numeric_limits<Int>::max());
  const double rounded = std::floor(x * scale + 0.5);
  if (!(std::abs(rounded) < kLimit)) ThrowError("a coordinate is beyond the range of its grid");

  // The product above was rounded, so the neighbour on the side of x can be the nearer one.
  const Int n = static_cast<Int>(rounded);
  const double value = static_cast<double>(n) / scale;
  if (value > x) return 2 * x > static_cast<double>(n - 1) / scale + value ? n : n - 1;
  if (x > value) return static_cast<double>(n + 1) / scale + value > 2 * x ? n : n + 1;
  return n;
}

template int32_t Quantize<int32_t>(double x, double scale);
template int64_t Quantize<int64_t>(double x, double scale);

double CeilTolerant(double value) {
  const double above = std::ceil(value);
  return std::abs(value - (above - 1)) < kWholeNumberTolerance ? above - 1 : above;
}

double FloorTolerant(double value) {
  const double below = std::floor(value);
  return std::abs(value - (below + 1)) < kWholeNumberTolerance ? below + 1 : below;
}

Direction UnitDirection(const WKSPoint& from, const WKSPoint& to) {
  const double dx = to.x - from.x;
  const double dy = to.y - from.y;
  const double length = std::sqrt(dy * dy + dx * dx);
  if (length == 0) return {};
  return {dy / length, dx / length};
}

int FindLatticeCandidates(const WKSPoint& cell, const Direction& direction,
                          LatticeCandidates* candidates) {
  candidates->fill(WKSPoint(0, 0));
  Corners corners = RotateUnitCell(cell, direction);
  if (!AllBelow(corners, InfiniteDouble)) ThrowError("a step between two points is not finite");

  const WKSPoint turnedCell = corners[0];
  SortByXThenY(corners);
  if (IsAxisAligned(corners)) {
    (*candidates)[0] = turnedCell;
    return 1;
  }
  if (!AllBelow(corners, kCountingLimit)) ThrowError("a step between two points is too long");
  return SearchTiltedCell(corners, candidates);
}

}  // namespace tabrinx::cdf
