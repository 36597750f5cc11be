#pragma once

#include <cmath>

namespace tabrinx {

// The tolerance is relative for large numbers and absolute near zero.
inline bool DoubleEqualsWithTolerance(double a, double b, double tolerance) {
  // Equal infinities have no difference to measure, and no finite number is near one.
  if (std::isinf(a) || std::isinf(b)) return a == b;
  return std::abs(a - b) <= (std::abs(a) * 0.5 + std::abs(b) * 0.5 + 1.0) * tolerance;
}

}  // namespace tabrinx
