// The Mercator projection, true to scale on the parallels ±lat1:
//   x = k (lon - lon0),   y = k psi(lat),   k = a cos lat1 / sqrt(1 - e² sin² lat1)
// with psi the isometric latitude. The poles get a finite y of about 38 k. It is also the limit of
// the conformal cone, which is why this much of it is in a header.
#pragma once

#include "coordsys/projections/cylindrical/cylinder.h"
#include "coordsys/projections/frame/isometric_latitude.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

class Mercator : public Cylinder {
 public:
  explicit Mercator(const MapParameters& p) : Cylinder(p, CylinderRadius(p)), m_isometric(p.e2) {}

  XY Forward(LonLat point) const { return {X(point.lon), radius() * m_isometric.Of(point.lat)}; }
  LonLat Inverse(XY point) const {
    return {Longitude(point.x), m_isometric.ToLatitude(point.y / radius())};
  }

 private:
  IsometricLatitude m_isometric;
};

// The map ends one degree short of the poles.
inline constexpr double kMercatorTop = kHalfPi - kRadiansPerDegree;

kx_horizon* kx_mercator_horizon_gcs(const double* spheroid, double* values);
kx_horizon* kx_mercator_horizon_pcs(const double* spheroid, double* values);
bool kx_mercator_extent(const kx_projcs* projcs, double* minimum, double* maximum);

}  // namespace tabrinx
