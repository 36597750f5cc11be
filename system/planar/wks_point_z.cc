/*
 * Vector geometry of space: norms, scaling, the nearest point on a segment, and conversion to and
 * from spherical coordinates. The spherical methods rest on ToSpherical and FromSpherical; the
 * variants about a centre subtract it first, work on the offset and add it back where a point
 * results.
 */
#include "system/planar/wks_point_z.h"

#include <algorithm>
#include <numbers>

#include "system/assertion.h"

namespace tabrinx {

double WKSPointZ::GetCoord(int axis) const {
  return axis == 0 ? x : axis == 1 ? y : axis == 2 ? z : NaNDouble;
}

double WKSPointZ::Norm(int p) const {
  // The plane's Norm gives NaN for a negative p or an empty point, and the length in x and y when
  // only Z is missing.
  if (p < 0 || IsEmpty() || !HasZ()) return ToWKSPoint().Norm(p);
  const WKSPointZ size = Abs();
  switch (p) {
    case 0:
      return std::max({size.x, size.y, size.z});
    case 1:
      return size.x + size.y + size.z;
    case 2:
      return std::sqrt(SquaredLength());
    default:
      return std::pow(std::pow(size.x, p) + std::pow(size.y, p) + std::pow(size.z, p), 1.0 / p);
  }
}

WKSPointZ WKSPointZ::ScaledToLength(double length) const {
  if (length == 0) return *this;
  const double norm = Norm(2);
  TABRINX_ASSERT(norm > 0);
  return norm > 0 ? *this * (length / norm) : WKSPointZ();
}

WKSPointZ WKSPointZ::Normalized() const {
  const double norm = Norm(2);
  // The norm of an empty point is NaN and fails the test, so it stays empty.
  return norm > 0 ? *this / norm : WKSPointZ();
}

WKSPointZ WKSPointZ::NearestPointOnSegment(const WKSPointZ& a, const WKSPointZ& b, int flags,
                                           double* t, double* distance) const {
  TABRINX_ASSERT(HasZ() && a.HasZ() && b.HasZ());
  const WKSPointZ delta = b - a;
  const WKSPointZ offset = *this - a;
  const double squaredLength = delta.SquaredLength();
  // For a = (0, 0, 0), b = (0, 0, 10) and this point (3, 4, 15) this is 150 / 100 = 1.5 and the
  // line is 5 away; the result is b, or (0, 0, 15) with kExtendEnd.
  const double along = squaredLength == 0 ? 0 : delta.Dot(offset) / squaredLength;
  const WKSPointZ foot = along * delta;

  if (t) *t = along;
  if (distance) *distance = (offset - foot).Norm(2);

  if (along <= 0 && !(flags & kExtendStart)) return a;
  if (along >= 1 && !(flags & kExtendEnd)) return b;
  return a + foot;
}

void WKSPointZ::ToSpherical(double* azimuth, double* inclination, double* radius) const {
  TABRINX_ASSERT(azimuth && inclination && radius);
  const double norm = Norm(2);
  // atan2 runs counter-clockwise from the x axis, so subtracting it from a quarter turn gives a
  // clockwise angle from the y axis: (1, 0, 0) has pi/2 and (-1, 0, 0) has -pi/2.
  if (azimuth) *azimuth = norm == 0 ? 0 : 0.5 * std::numbers::pi - std::atan2(y, x);
  if (inclination) *inclination = norm == 0 ? 0 : std::asin(z / norm);
  if (radius) *radius = norm;
}

void WKSPointZ::FromSpherical(double azimuth, double inclination, double radius) {
  // The length of the vector's shadow on the x-y plane. Sine goes with x and cosine with y because
  // the azimuth starts at the y axis.
  const double level = radius * std::cos(inclination);
  *this = {level * std::sin(azimuth), level * std::cos(azimuth), radius * std::sin(inclination)};
}

void WKSPointZ::OffsetSpherical(double dAzimuth, double dInclination, double dRadius) {
  double azimuth, inclination, radius;
  ToSpherical(&azimuth, &inclination, &radius);
  // The sums need no wrapping, as sine and cosine are periodic. From the origin, the offsets act
  // as the coordinates themselves.
  FromSpherical(azimuth + dAzimuth, inclination + dInclination, radius + dRadius);
}

void WKSPointZ::ToSphericalAbout(const WKSPointZ& center, double* azimuth, double* inclination,
                                 double* radius) const {
  TABRINX_ASSERT(center.HasZ());
  (*this - center).ToSpherical(azimuth, inclination, radius);
}

void WKSPointZ::FromSphericalAbout(const WKSPointZ& center, double azimuth, double inclination,
                                   double radius) {
  TABRINX_ASSERT(center.HasZ());
  WKSPointZ offset;
  offset.FromSpherical(azimuth, inclination, radius);
  *this = offset + center;
}

void WKSPointZ::OffsetSphericalAbout(const WKSPointZ& center, double dAzimuth, double dInclination,
                                     double dRadius) {
  WKSPointZ offset = *this - center;
  offset.OffsetSpherical(dAzimuth, dInclination, dRadius);
  *this = offset + center;
}

}  // namespace tabrinx
