// The line along which the cylinder of an oblique Mercator projection touches: a great circle of
// the Gaussian sphere that is fitted at the latitude of the centre.
#pragma once

#include "coordsys/projections/frame/gaussian_sphere.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// A plain value. Both azimuths are within a quarter turn of north.
struct CentreLine {
  // Through the centre, in the direction Azimuth.
  static CentreLine ByAzimuth(const MapParameters& p);
  // Through two points. The centre is where it reaches Latitude_Of_Center.
  static CentreLine ByTwoPoints(const MapParameters& p);

  // False for points that coincide, and for a line that never reaches the centre's latitude.
  bool valid() const { return std::isfinite(originLongitude + skew.sin + azimuth.sin + centreArc); }

  GaussianSphere sphere;
  // The natural origin is where the line crosses the equator of the sphere northward.
  double originLongitude = kx_nan();
  SinCos skew = {};      // the azimuth at the natural origin
  SinCos azimuth = {};   // the azimuth at the centre
  double centreArc = 0;  // the angle from the natural origin to the centre
};

// The valid region. The map is cut open along the half great circle between the two poles of the
// line that passes opposite the natural origin. The result is an excluded ring one degree around
// that cut or, where the line is the equator, a valid box. Null for a line that is not valid.
kx_horizon* kx_oblique_mercator_horizon(const MapParameters& p, const CentreLine& line);
// The boundary of that region as a ring around the valid side, ready to be projected.
kx_horizon* kx_oblique_mercator_horizon_outline(const MapParameters& p, const CentreLine& line);

}  // namespace tabrinx
