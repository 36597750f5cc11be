// Values between the nodes of a grid, and the way back through a shift.
#pragma once

#include <cmath>
#include <optional>
#include <utility>

#include "coordsys/geodesy/vectors.h"
#include "coordsys/transformations/grids/grid.h"

namespace tabrinx {

// The node before a position on an axis; -1 anywhere before the first.
inline int NodeBefore(double position) { return position < 0 ? -1 : TruncatedIndex(position); }

// `corners` go along x first. The differences are formed in the precision of the corners.
template <class T>
double Bilinear(const T* corners, double x, double y) {
  const T alongX = corners[1] - corners[0];
  const T alongY = corners[2] - corners[0];
  const T twist = (corners[3] - corners[1]) - alongY;
  return corners[0] + alongX * x + alongY * y + twist * x * y;
}

// Rises from 0 to 1, level at both ends.
inline double SmoothStep(double t) { return t * t * (3 - 2 * t); }

// The polynomial through `count` values at 0, 1, 2, ..., in Newton's form.
template <class T>
double PolynomialThrough(const T* values, int count, double position) {
  constexpr int kMaxCount = 4;
  assert(count <= kMaxCount);
  double differences[kMaxCount] = {};
  std::copy_n(values, count, differences);
  double sum = 0;
  double term = 1;
  for (int order = 0; order < count; ++order) {
    sum += differences[0] * term;
    term *= (position - order) / (order + 1);
    for (int i = 0; i + 1 < kMaxCount; ++i) differences[i] = differences[i + 1] - differences[i];
  }
  return sum;
}

// The same in two directions, through a square of `size` by `size` values that go along x first.
inline double SurfaceThrough(const float* values, int size, double x, double y) {
  double rows[4];
  for (int row = 0; row < size; ++row) rows[row] = PolynomialThrough(values + row * size, size, x);
  return PolynomialThrough(rows, size, y);
}

// Where a position lies on an axis whose values fall to zero across one cell beyond each end.
struct MarginCell {
  // Without `hasMargin` the outermost cells serve what rounding puts just beyond them.
  MarginCell(double position, int count, bool hasMargin = true) {
    const int node = NodeBefore(position);
    first = std::clamp(node, 0, count - 2);
    side = hasMargin ? (node > first) - (node < first) : 0;
    fraction = position - (hasMargin ? node : first);
  }

  // Turns the values of the nodes `first` and `first` + 1 into those around the position.
  void Adjust(double& low, double& high) const {
    if (side < 0) high = std::exchange(low, 0);
    if (side > 0) low = std::exchange(high, 0);
  }

  int first;  // of two nodes that exist
  int side;   // -1 or 1 in the margin before or behind the axis, else 0
  double fraction;
};

// `cell` holds the nodes that `x` and `y` name, along x first.
inline double BilinearWithMargin(const float* cell, const MarginCell& x, const MarginCell& y) {
  double corners[] = {cell[0], cell[1], cell[2], cell[3]};
  x.Adjust(corners[0], corners[1]);
  x.Adjust(corners[2], corners[3]);
  y.Adjust(corners[0], corners[2]);
  y.Adjust(corners[1], corners[3]);
  return Bilinear(corners, x.fraction, y.fraction);
}

// What a grid adds to a longitude, a latitude and a height.
struct GridShift {
  enum Outcome { kFound, kOutside, kUnreadable };

  // A node that is no number is damage, and must not take the place of a caller's point.
  static GridShift Of(Vector3 amount) {
    const bool sound =
        std::isfinite(amount.x) && std::isfinite(amount.y) && std::isfinite(amount.z);
    return {sound ? kFound : kUnreadable, amount};
  }

  Outcome outcome;
  Vector3 amount = {};
};

inline std::optional<Vector3> Shifted(Vector3 point, const GridShift& shift) {
  if (shift.outcome != GridShift::kFound) return std::nullopt;
  return point + shift.amount;
}

inline bool IsSamePoint(Vector3 a, Vector3 b) { return a.x == b.x && a.y == b.y && a.z == b.z; }

// The point that `shiftAt` takes to `target`, by fixed-point iteration: the last estimate, whether
// it has converged or has left the grid. Nothing when the grid could not be read.
template <class ShiftAt>
std::optional<Vector3> FindOrigin(Vector3 target, double tolerance, ShiftAt shiftAt) {
  constexpr int kMaxSteps = 50;
  Vector3 origin = target;
  Vector3 previous = target;
  for (int step = 0; step < kMaxSteps; ++step) {
    const GridShift shift = shiftAt(origin);
    if (shift.outcome == GridShift::kUnreadable) return std::nullopt;
    if (shift.outcome == GridShift::kOutside) break;
    const Vector3 miss = origin + shift.amount - target;
    const auto isSmall = [&](double value) { return std::fabs(value) <= tolerance; };
    if (isSmall(miss.x) && isSmall(miss.y) && isSmall(miss.z)) break;

    // The tolerance lies below the last bit of most angles, where the estimate comes to rest or
    // swings between two neighbours.
    const Vector3 next = origin - miss;
    const bool settled = IsSamePoint(next, origin) || IsSamePoint(next, previous);
    previous = origin;
    origin = next;
    if (settled) break;
  }
  return origin;
}

}  // namespace tabrinx
