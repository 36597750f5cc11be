// What the formulas of a projection are written with.
//
// The formulas are a class, a "map", that holds whatever can be computed ahead of the points:
//
//   class Example {
//    public:
//     explicit Example(const MapParameters& p);  // must end for any numbers, NaN among them
//     bool valid() const;                        // optional: false refuses the parameters
//     XY Forward(LonLat point) const;            // radians to metres, without the false origin
//     LonLat Inverse(XY point) const;
//   };
//
// A map is a plain value without pointers to itself or the heap. A system keeps one as its
// constants, and threads share it. One map holds another where it is built on its formulas.
// Forward and Inverse get finite points only; a result with any number that is not finite means
// that the point has no image.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>

#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/geodesy/math.h"
#include "coordsys/projections/codes.h"

namespace tabrinx {

struct XY {
  double x;
  double y;
};

inline constexpr XY kNoXY = {kx_nan(), kx_nan()};
inline constexpr LonLat kNoLonLat = {kx_nan(), kx_nan()};

// Where formulas that fail at a pole put it: 25 units in the last place short of pi/2.
inline constexpr double kAlmostPole = 1.570796326794891;

// The spheroid and the parameter values of one map, in radians and metres.
struct MapParameters {
  MapParameters(const double* spheroid, const double* slots) : a(spheroid[0]), e2(spheroid[1]) {
    std::copy_n(slots, values.size(), values.begin());
  }

  double operator[](int slot) const { return values[slot]; }

  MapParameters With(int slot, double value) const {
    MapParameters changed = *this;
    changed.values[slot] = value;
    return changed;
  }
  MapParameters OnSphere(double radius) const {
    MapParameters changed = *this;
    changed.a = radius;
    changed.e2 = 0;
    return changed;
  }
  // With the central meridian at 0, as outlines are drawn.
  MapParameters Centred() const { return With(KX_SLOT_CENTRAL_MERIDIAN, 0); }

  double a;
  double e2;
  std::array<double, KX_PARAMETER_SLOTS> values;
};

template <class Map>
bool IsValidMap(const Map& map) {
  if constexpr (requires { map.valid(); }) return map.valid();
  return true;
}

// A longitude difference at most `tolerance` beyond half a turn as half a turn on its own side.
// Rounding would otherwise throw points of a map's edge over to the opposite edge.
inline double SnapToRim(double difference, double tolerance = 1e-10) {
  const double beyond = std::fabs(difference) - kPi;
  return beyond > 0 && beyond < tolerance ? std::copysign(kPi, difference) : difference;
}

// The meridian from which a map counts its longitudes.
class CentralMeridian {
 public:
  explicit CentralMeridian(double longitude) : m_longitude(longitude) {}
  explicit CentralMeridian(const MapParameters& p) : m_longitude(p[KX_SLOT_CENTRAL_MERIDIAN]) {}

  // For a forward function: how far east of the meridian a longitude lies, in [-pi, pi].
  double DifferenceTo(double lon) const {
    constexpr double kRoundingOfUnits = 4 * KX_TOLERANCE;
    return kx_angle_normalize(SnapToRim(lon - m_longitude, kRoundingOfUnits));
  }
  // For an inverse function: the longitude in [-pi, pi] that lies so far east of it.
  double LongitudeAt(double difference) const {
    return kx_angle_normalize(SnapToRim(difference) + m_longitude);
  }

  double longitude() const { return m_longitude; }

 private:
  double m_longitude;
};

// Truncates toward zero. NaN gives 0, and what lies beyond the range its nearer end.
inline int32_t TruncateToInt(double value) {
  using Limits = std::numeric_limits<int32_t>;
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

// The whole number that a parameter such as Option stands for, though its text fell just short.
inline int32_t ChoiceOf(double value) { return TruncateToInt(value + 0.001); }

// The arc sine of a value that rounding, or a point beyond the map, has carried past ±1.
inline double ClampedAsin(double sine) { return std::asin(std::clamp(sine, -1.0, 1.0)); }

// The polynomial with these factors, lowest power first.
template <size_t N>
constexpr double Polynomial(const std::array<double, N>& factors, double x) {
  double sum = factors[N - 1];
#pragma GCC unroll 16
  for (size_t i = N - 1; i > 0; --i) sum = sum * x + factors[i - 1];
  return sum;
}

}  // namespace tabrinx
