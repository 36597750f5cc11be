// Berghaus_Star: the hemisphere around the centre as an azimuthal equidistant disc, and the other
// as five pointed arms. In an arm the parallels stay circles about the centre, and the meridians
// run straight from the equator to the tip. An ellipsoid is drawn as its rectifying sphere.
#pragma once

#include "coordsys/projections/frame/meridian_arc.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

class BerghausStar {
 public:
  static constexpr bool kMadePerCall = true;
  // From the middle of one arm to that of the next.
  static constexpr double kArmAngle = kTwoPi / 5;

  explicit BerghausStar(const MapParameters& p);

  XY Forward(LonLat point) const;
  LonLat Inverse(XY point) const;

 private:
  // Turn the sphere so that the centre is its north pole, and back. Longitudes count from the
  // central meridian.
  LonLat ToCentre(LonLat point) const;
  LonLat FromCentre(LonLat point) const;

  CentralMeridian m_meridian;
  MeridianArc m_sphere;
  double m_pole;  // 1 or -1 for a centre at the north or south pole, else 0
  SinCos m_tilt;  // the arc from the north pole to the centre
  SinCos m_rotation;
};

// A horizon_gcs and a horizon_pcs function.
kx_horizon* BerghausRegion(const double* spheroid, double* values);
kx_horizon* BerghausOutline(const double* spheroid, double* values);

// The star has the same shape around every centre, so it is measured around the north pole.
inline MapParameters AroundNorthPole(const MapParameters& p) {
  return p.Centred().With(KX_SLOT_LATITUDE_OF_ORIGIN, kHalfPi);
}

}  // namespace tabrinx
