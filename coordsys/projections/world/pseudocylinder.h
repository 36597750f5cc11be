// A pseudocylindrical map draws each parallel as a straight line that the meridians divide evenly.
// So all that tells such maps apart is where a parallel lies and how long it is:
//
//   class ExampleParallels {
//    public:
//     explicit ExampleParallels(const MapParameters& p);
//     Parallel AtLatitude(double lat) const;
//     Parallel AtY(double y) const;
//   };
//
// Pseudocylinder<ExampleParallels> is the map. Its inverse carries a point beyond the rim on around
// the globe, unless the class has a member `kEndAtTheRim`.
#pragma once

#include "coordsys/projections/world/world_map.h"

namespace tabrinx {

struct Parallel {
  // The longitude difference at `x`. A pole that is a point lies on the central meridian.
  double DifferenceAt(double x) const { return scale == 0 ? 0 : x / scale; }

  double lat;
  double y;
  double scale;  // metres of x for a radian of longitude
};

// A share of the way from the equator to a pole as ±1 where only rounding keeps it from that.
inline double SnapToOne(double share) {
  return kx_double_eq(std::fabs(share), 1) ? SignOf(share) : share;
}

// Near a pole the rim may run almost level. There the last bits of y change the length of the
// parallel by far more than SnapToRim() forgives. So a point is also on the rim if it is within the
// parallel at this share of its y, which is just beyond the reach of SnapToOne().
inline constexpr double kLowerByRounding = 1 - 4 * KX_TOLERANCE;

// The cosine that belongs to a sine, with all its digits where it is small.
inline double Cosine(double sine) { return std::sqrt((1 - sine) * (1 + sine)); }

template <class Parallels>
class Pseudocylinder {
 public:
  explicit Pseudocylinder(const MapParameters& p) : m_meridian(p), m_parallels(p) {}

  XY Forward(LonLat point) const {
    const Parallel parallel = m_parallels.AtLatitude(point.lat);
    return {parallel.scale * m_meridian.DifferenceTo(point.lon), parallel.y};
  }

  LonLat Inverse(XY point) const {
    const Parallel parallel = m_parallels.AtY(point.y);
    double difference = parallel.DifferenceAt(point.x);
    if (std::fabs(difference) > kPi) {
      if (std::fabs(point.x) <= kPi * m_parallels.AtY(point.y * kLowerByRounding).scale) {
        difference = std::copysign(kPi, difference);
      } else if constexpr (requires { Parallels::kEndAtTheRim; }) {
        if (std::fabs(SnapToRim(difference)) > kPi) return kNoLonLat;
      }
    }
    return {m_meridian.LongitudeAt(difference), parallel.lat};
  }

 private:
  CentralMeridian m_meridian;
  Parallels m_parallels;
};

// The same where there is nothing worth computing ahead.
template <class Parallels>
struct PlainPseudocylinder : Pseudocylinder<Parallels> {
  static constexpr bool kMadePerCall = true;
  using Pseudocylinder<Parallels>::Pseudocylinder;
};

// The base of parallels on the sphere of radius a.
struct SphericalParallels {
  explicit SphericalParallels(const MapParameters& p) : radius(p.a) {}

  double radius;
};

}  // namespace tabrinx
