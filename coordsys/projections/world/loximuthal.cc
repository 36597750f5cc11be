// Loximuthal, of the sphere of radius a: rhumb lines from the centre are straight and true in
// length and direction. With lat1 the central parallel and psi the isometric latitude,
//   x = a dlon (lat - lat1) / (psi - psi1),   y = a (lat - lat1).
// The poles are drawn as the parallels just short of them, which are still some way long.

#include <numbers>

#include "coordsys/projections/frame/corner_extent.h"
#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {
namespace {

// What lies beyond a pole, if only by rounding, has the isometric latitude of that pole. A negative
// cosine would mirror the map.
double UpToPole(double lat) { return std::clamp(lat, -kHalfPi, kHalfPi); }

class Loximuthal {
 public:
  explicit Loximuthal(const MapParameters& p)
      : m_radius(p.a),
        m_central(p[KX_SLOT_LATITUDE_OF_ORIGIN]),
        m_cosCentral(std::cos(UpToPole(m_central))) {}

  Parallel AtLatitude(double lat) const {
    if (kx_double_eq(lat, m_central)) return {lat, 0, m_radius * m_cosCentral};
    const double drawn = IsPole(lat) ? std::copysign(kAlmostPole, lat) : lat;
    const double rise = drawn - m_central;
    return {lat, m_radius * rise, m_radius * rise / IsometricRise(UpToPole(drawn))};
  }
  Parallel AtY(double y) const { return AtLatitude(y / m_radius + m_central); }

 private:
  // psi - psi1 in a form that keeps its digits both near the central parallel and near a pole.
  double IsometricRise(double lat) const {
    const double central = UpToPole(m_central);
    const double sines = 2 * std::cos((lat + central) / 2) * std::sin((lat - central) / 2);
    return std::asinh(sines / (std::cos(lat) * m_cosCentral));
  }

  double m_radius;
  double m_central;
  double m_cosCentral;
};

// By golden-section search. The latitude is good to 1e-8 only, but the length is flat there.
Parallel LongestParallel(const Loximuthal& parallels) {
  constexpr double kShrink = std::numbers::phi - 1;
  constexpr int kPasses = 42;
  double south = -kHalfPi;
  double north = kHalfPi;
  for (int pass = 0; pass < kPasses; ++pass) {
    const double reach = kShrink * (north - south);
    if (parallels.AtLatitude(north - reach).scale > parallels.AtLatitude(south + reach).scale) {
      north = south + reach;
    } else {
      south = north - reach;
    }
  }
  return parallels.AtLatitude((south + north) / 2);
}

std::vector<XY> Corners(const MapParameters& p) {
  const Loximuthal parallels(p);
  const double east = kPi * LongestParallel(parallels).scale;
  return {{-east, parallels.AtLatitude(-kHalfPi).y}, {east, parallels.AtLatitude(kHalfPi).y}};
}

kx_horizon* Outline() { return kx_horizon_world_flat_pcs(0.25, 0.01, 85, kWideMargin); }

}  // namespace

extern constexpr ProjectionMethod kLoximuthalMethod =
    WorldMethod<PlainPseudocylinder<Loximuthal>,
                MeridianParameters::And<Required(KX_PAR_CENTRAL_PARALLEL)>, Outline>(
        kFixedProperties<kWorldWithPointedPoles>, ExtentByCorners<Corners>);

}  // namespace tabrinx
