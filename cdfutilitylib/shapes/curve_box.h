// How far a curve segment reaches beyond its end points. The data of the three kinds:
//
//   circular arc   double x, y of the centre; uint32 bits
//   Bézier curve   double x, y of the first control point, then of the second
//   elliptic arc   double x, y of the centre, rotation, semi-major axis, ratio of the minor axis to
//                  the major; uint32 bits
#pragma once

#include <array>
#include <cstdint>

#include "system/planar/shape_type.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx::cdf {

// Replaces the straight line from the point `start` of a shape to the next point.
struct Curve {
  // A type that is not known has no parameters and no bits.
  size_t ParameterCount() const { return CurveDataSize(type) / sizeof(double); }
  bool HasBits() const { return CurveDataSize(type) % sizeof(double) != 0; }
  // In a shape record, with its start and type.
  size_t RecordSize() const { return 2 * sizeof(uint32_t) + CurveDataSize(type); }

  uint32_t start = 0;
  uint32_t type = 0;
  std::array<double, 5> parameters{};
  uint32_t bits = 0;
};

// The box of the curve between its end points. One that is marked as degenerate, or whose numbers
// describe no curve, counts as the straight line.
WKSEnvelope CurveBox(const Curve& curve, const WKSPoint& from, const WKSPoint& to);

}  // namespace tabrinx::cdf
