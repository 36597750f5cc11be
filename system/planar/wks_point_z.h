#pragma once

#include <cmath>

#include "system/planar/wks_point.h"

namespace tabrinx {

// A point or vector of space. A plain value; it is empty when x is NaN, and has no Z when z is.
// Norms then leave z out; the other arithmetic carries the NaN along.
struct WKSPointZ {
  double x = NaNDouble;
  double y = NaNDouble;
  double z = NaNDouble;

  void SetEmpty() { x = NaNDouble; }
  bool IsEmpty() const { return std::isnan(x); }
  bool HasZ() const { return !std::isnan(z); }
  // Axes are 0, 1 and 2; any other gives NaN.
  double GetCoord(int axis) const;
  WKSPoint ToWKSPoint() const { return {x, y}; }

  // Exact, so a point without Z equals nothing, not even itself.
  bool operator==(const WKSPointZ& other) const = default;

  WKSPointZ operator+(const WKSPointZ& other) const {
    return {x + other.x, y + other.y, z + other.z};
  }
  WKSPointZ operator-(const WKSPointZ& other) const {
    return {x - other.x, y - other.y, z - other.z};
  }
  WKSPointZ operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  WKSPointZ operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }
  WKSPointZ& operator+=(const WKSPointZ& other) { return *this = *this + other; }
  WKSPointZ& operator-=(const WKSPointZ& other) { return *this = *this - other; }
  WKSPointZ& operator*=(double factor) { return *this = *this * factor; }
  WKSPointZ& operator/=(double divisor) { return *this = *this / divisor; }

  double Dot(const WKSPointZ& other) const { return x * other.x + y * other.y + z * other.z; }
  double SquaredLength() const { return Dot(*this); }
  double Distance(const WKSPointZ& other) const {
    return std::sqrt((*this - other).SquaredLength());
  }
  WKSPointZ Abs() const { return {std::abs(x), std::abs(y), std::abs(z)}; }

  // The p-norm; p = 0 stands for the maximum norm.
  double Norm(int p) const;
  // An empty point for the zero vector. A length of 0 leaves any vector as it is.
  WKSPointZ ScaledToLength(double length) const;
  // An empty point for the zero vector.
  WKSPointZ Normalized() const;

  // As WKSPoint::NearestPointOnSegment, for three points that have Z.
  WKSPointZ NearestPointOnSegment(const WKSPointZ& a, const WKSPointZ& b, int flags, double* t,
                                  double* distance) const;

  // In radians: the azimuth clockwise from the y axis, in [-pi/2, 3 pi/2], and the inclination
  // above the x-y plane. All three are 0 at the origin. A centre must have Z.
  void ToSpherical(double* azimuth, double* inclination, double* radius) const;
  void FromSpherical(double azimuth, double inclination, double radius);
  void OffsetSpherical(double dAzimuth, double dInclination, double dRadius);
  void ToSphericalAbout(const WKSPointZ& center, double* azimuth, double* inclination,
                        double* radius) const;
  void FromSphericalAbout(const WKSPointZ& center, double azimuth, double inclination,
                          double radius);
  void OffsetSphericalAbout(const WKSPointZ& center, double dAzimuth, double dInclination,
                            double dRadius);
};

inline WKSPointZ operator*(double factor, const WKSPointZ& point) { return point * factor; }

}  // namespace tabrinx
