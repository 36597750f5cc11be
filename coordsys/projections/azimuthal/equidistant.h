// The azimuthal equidistant projection: a point lies at its true distance from the centre, in the
// direction in which the shortest line to it sets out. It is also the limit of the two-point
// equidistant projection, which is why it is in a header.
#pragma once

#include "coordsys/projections/frame/meridian_arc.h"

namespace tabrinx {

class AzimuthalEquidistant {
 public:
  explicit AzimuthalEquidistant(const MapParameters& p);

  XY Forward(LonLat point) const;
  LonLat Inverse(XY point) const;

 private:
  CentralMeridian m_meridian;
  MeridianArc m_arc;
  double m_a;
  double m_e2;
  double m_lat0;
};

}  // namespace tabrinx
