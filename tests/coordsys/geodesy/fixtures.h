// Ellipsoids and points for the tests of the geodesy functions.
#pragma once

#include <cmath>
#include <ostream>
#include <random>

#include "coordsys/geodesy/angles.h"

namespace tabrinx {

inline constexpr double kAxis = 6378137;
inline constexpr double kWgs84Flattening = 1 / 298.257223563;
constexpr double E2Of(double flattening) { return flattening * (2 - flattening); }
inline constexpr double kWgs84E2 = E2Of(kWgs84Flattening);

constexpr double Degrees(double radians) { return radians / kRadiansPerDegree; }
constexpr double Radians(double degrees) { return degrees * kRadiansPerDegree; }

inline double AngleGap(double a, double b) { return std::fabs(kx_angle_normalize(a - b)); }

// The distance in metres of two near points, as the chord of a sphere of the Earth's size.
inline double PointGap(double lon1, double lat1, double lon2, double lat2) {
  return kAxis * std::hypot(std::cos(lat1) - std::cos(lat2) * std::cos(lon2 - lon1),
                            std::cos(lat2) * std::sin(lon2 - lon1),
                            std::sin(lat1) - std::sin(lat2));
}

struct PointPair {
  double lon1, lat1, lon2, lat2;
};

inline std::ostream& operator<<(std::ostream& out, const PointPair& pair) {
  out.precision(17);
  return out << pair.lon1 << ", " << pair.lat1 << " to " << pair.lon2 << ", " << pair.lat2;
}

// The same numbers in every run.
class RandomPlaces {
 public:
  double Uniform(double low, double high) {
    return std::uniform_real_distribution(low, high)(m_engine);
  }
  double Longitude() { return Uniform(-kPi, kPi); }
  double Latitude() { return std::asin(Uniform(-1, 1)); }
  double Sign() { return m_engine() % 2 ? 1 : -1; }
  // Of any magnitude from 1e-17 to 0.3, or 0.
  double Tiny() { return m_engine() % 8 == 0 ? 0 : Sign() * std::pow(10, Uniform(-17, -0.5)); }

  PointPair AnyPair() { return {Longitude(), Latitude(), Longitude(), Latitude()}; }

  // Beside the places where formulas cancel: the first point near the equator or a pole, the second
  // near the first's parallel, its meridian, the opposite ones, or where the equator stops being
  // the shortest line.
  PointPair HardPair(double flattening) {
    PointPair pair = AnyPair();
    pair.lat1 = Latitude(OneOf({pair.lat1, 0, Sign() * kHalfPi}));
    pair.lat2 = Latitude(OneOf({pair.lat2, pair.lat1, -pair.lat1, -pair.lat1}));
    const double conjugate = kPi * (1 - flattening * std::cos(pair.lat1));
    const double step = OneOf({pair.lon2, 0, kPi, conjugate, Uniform(conjugate, kPi)});
    pair.lon2 = kx_angle_normalize(pair.lon1 + Sign() * step + Tiny());
    return pair;
  }

  double HardAzimuth() { return OneOf({Longitude(), 0, kHalfPi, kPi}) * Sign() + Tiny(); }

 private:
  double OneOf(std::initializer_list<double> values) {
    return values.begin()[m_engine() % values.size()];
  }

  double Latitude(double near) {
    const double lat = near + Tiny();
    return std::fabs(lat) <= kHalfPi ? lat : std::copysign(kPi, lat) - lat;
  }

  std::mt19937_64 m_engine{20240229};
};

}  // namespace tabrinx
