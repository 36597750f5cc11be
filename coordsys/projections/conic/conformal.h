// The conformal cone. With psi the isometric latitude and r the radius of a parallel:
//   rho = k0 r1 / n exp(-n (psi - psi1)),   n = ln(r1 / r2) / (psi2 - psi1)
// Lambert_Conformal_Conic, Ney_Modified_Conic and Krovak are built on it.
#pragma once

#include "coordsys/projections/conic/cone.h"
#include "coordsys/projections/frame/isometric_latitude.h"

namespace tabrinx {

class ConformalCone {
 public:
  // Ney spreads the same parallels over a full turn, so that meridians keep their true angles.
  enum class Meridians { kLambert, kNey };

  explicit ConformalCone(const MapParameters& p, Meridians meridians = Meridians::kLambert);

  // The parallels must make a true cone, and the origin must not be the pole at infinity.
  bool valid() const { return std::isfinite(m_originRadius); }

  double constant() const { return m_constant; }

  // Both poles get a finite radius.
  XY Forward(LonLat point) const {
    const double lat = std::clamp(point.lat, -m_highest, m_highest);
    return AroundApex{RadiusAt(lat), m_spread * m_meridian.DifferenceTo(point.lon)}.ToXY(
        m_originRadius);
  }

  LonLat Inverse(XY point) const {
    const double side = SignOf(m_constant);
    const auto [radius, angle] = AroundApex::Of(point, m_originRadius, SignOf(m_equatorRadius));
    const double tangent = std::pow(radius / m_equatorRadius, side / m_constant);
    return {m_meridian.LongitudeAt(angle / m_spread),
            side * m_isometric.LatitudeOfTangent(tangent)};
  }

 private:
  double RadiusAt(double lat) const {
    return m_equatorRadius * std::exp(-m_constant * m_isometric.Of(lat));
  }

  CentralMeridian m_meridian;
  IsometricLatitude m_isometric;
  double m_constant;
  double m_spread;   // the angle between two meridians on the map over that on the globe
  double m_highest;  // the latitude that stands for a pole
  double m_equatorRadius;
  double m_originRadius;
};

kx_horizon* kx_lambert_conformal_conic_horizon_pcs(const double* spheroid, double* values);

}  // namespace tabrinx
