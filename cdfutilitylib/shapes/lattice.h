// The arithmetic that turns coordinates into integer codes and back. The geometry encoder runs the
// decoder's steps to learn which double a reader will get, and stores the difference of the bit
// patterns as a correction. One differing last bit would spoil every later point of the block, so
// both sides call this one copy, and no expression here may be reordered.
//
// From the third point of a part on, the step from the previous point is coded in a frame that is
// turned by the direction of the previous segment, where a smooth line needs only small numbers.
// The code names a unit cell of that frame; the step is the point of the upright integer grid that
// lies in the cell. A cell can hold two such points, and then one more bit chooses.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "system/planar/wks_point.h"

namespace tabrinx::cdf {

// The index of the grid value nearest to x, on a grid of step 1 / scale. `Int` is int32_t or
// int64_t. Throws Error when x is NaN or the index does not fit.
template <class Int>
Int Quantize(double x, double scale);

inline int32_t QuantizeToInt32(double x, double scale) { return Quantize<int32_t>(x, scale); }
inline int64_t QuantizeToInt64(double x, double scale) { return Quantize<int64_t>(x, scale); }

// The value nearest to `value` that lies a whole number of `resolution`s from `origin`: what a
// residual is added to. Throws as Quantize does.
template <class Int>
double SnapToGrid(double value, double origin, double resolution) {
  return static_cast<double>(Quantize<Int>(value - origin, 1 / resolution)) * resolution + origin;
}

// What a null Z or M stands for, and so what its correction is added to.
inline constexpr double kNullOrdinate = NaNDouble;

// Adds a correction to the bit pattern of a double, wrapping around.
inline double AddToBits(double value, int64_t correction) {
  return std::bit_cast<double>(std::bit_cast<uint64_t>(value) + static_cast<uint64_t>(correction));
}

// As ceil and floor, but a value within 1e-8 of a whole number counts as that number.
double CeilTolerant(double value);
double FloorTolerant(double value);

struct Direction {
  double sine = 0;
  double cosine = 1;
};

// From one point towards another; along the x axis when they are equal.
Direction UnitDirection(const WKSPoint& from, const WKSPoint& to);

using LatticeCandidates = std::array<WKSPoint, 2>;

// Turns the unit cell whose lowest corner is `cell` by `direction`, and finds up to two grid points
// in it, ordered by x and then by y. Returns their number; a candidate that was not found is
// (0, 0), which is the step that a cell without any grid point stands for. When the turned cell is
// parallel to the axes, its one candidate is the turned `cell` itself, not rounded.
//
// Throws Error when a corner is not finite, or when the search would have to count beyond 2^53.
int FindLatticeCandidates(const WKSPoint& cell, const Direction& direction,
                          LatticeCandidates* candidates);

}  // namespace tabrinx::cdf
