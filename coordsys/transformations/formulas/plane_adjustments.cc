// The horizontal adjustments, with the coefficients c0 to c7:
//   x' = (c0 x + c1 y + c2) / d,   y' = (c3 x + c4 y + c5) / d,   d = c6 x + c7 y + 1.
// The affine method has the first six, and d = 1. A point with d = 0 comes out infinite.

#include <algorithm>
#include <cmath>

#include "coordsys/geodesy/vectors.h"
#include "coordsys/objects/transformations/array.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

constexpr int kAffineCount = 6;
constexpr int kProjectiveCount = 8;

// Acts on (x, y, 1). A factor common to all rows does not matter.
struct Homography {
  Vector3 x, y, divisor;
};

template <int kCount>
Homography HomographyOf(const double* c) {
  const Vector3 divisor = kCount == kProjectiveCount ? Vector3{c[6], c[7], 1} : Vector3{0, 0, 1};
  return {{c[0], c[1], c[2]}, {c[3], c[4], c[5]}, divisor};
}

int Apply(const Homography& map, int n, double* points) {
  for (int i = 0; i < n; ++i, points += 2) {
    const Vector3 point = {points[0], points[1], 1};
    const double divisor = Dot(map.divisor, point);
    points[0] = Dot(map.x, point) / divisor;
    points[1] = Dot(map.y, point) / divisor;
  }
  return std::max(n, 0);
}

template <int kCount>
int Forward(void*, const double* coefficients, int n, double* points) {
  return Apply(HomographyOf<kCount>(coefficients), n, points);
}

template <int kCount>
int Inverse(void*, const double* coefficients, int n, double* points) {
  const Homography map = HomographyOf<kCount>(coefficients);
  // The columns of the adjugate.
  const Vector3 a = Cross(map.y, map.divisor);
  const Vector3 b = Cross(map.divisor, map.x);
  const Vector3 c = Cross(map.x, map.y);
  const bool invertible = std::fabs(Dot(c, map.divisor)) > 0;
  return invertible ? Apply({{a.x, b.x, c.x}, {a.y, b.y, c.y}, {a.z, b.z, c.z}}, n, points) : 0;
}

template <int kCount>
kx_array* Identity() {
  constexpr double kIdentity[kProjectiveCount] = {1, 0, 0, 0, 1, 0, 0, 0};
  return kx_array_new("Coefficients", kCount, kIdentity);
}

template <int kCount>
constexpr AdjustmentMethod kMethod = {Forward<kCount>, Inverse<kCount>, Identity<kCount>};

}  // namespace

constexpr AdjustmentMethod kAffineMethod = kMethod<kAffineCount>;
constexpr AdjustmentMethod kProjectiveMethod = kMethod<kProjectiveCount>;

}  // namespace tabrinx
