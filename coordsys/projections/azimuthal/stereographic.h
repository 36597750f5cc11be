// The stereographic projection, the conformal one of the azimuthal maps. With (east, north, up) the
// direction of a point on the sphere of conformal latitudes, seen from the centre:
//   (x, y) = k (east, north) / (1 + up),   k = 2 a k0 m0 / cos chi0
// where a m0 is the radius of the centre's parallel and chi0 its conformal latitude. The antipode
// has no image. It is also the limit of the conformal cone, which is why it is in a header.
#pragma once

#include "coordsys/projections/azimuthal/cap.h"
#include "coordsys/projections/frame/spherical_latitude.h"

namespace tabrinx {

class Stereographic {
 public:
  explicit Stereographic(const MapParameters& p);

  // Without a scale the whole world would fall into one point.
  bool valid() const { return std::isfinite(m_scale) && m_scale != 0; }

  XY Forward(LonLat point) const {
    const Vector3 direction = m_aspect.DirectionOf(point.lon, m_conformal.Of(point.lat));
    const double depth = OnePlusUp(direction);
    if (depth <= Square(KX_TOLERANCE)) return kNoXY;
    const double factor = m_scale / depth;
    return {factor * direction.x, factor * direction.y};
  }

  LonLat Inverse(XY point) const {
    const double u = point.x / m_scale;
    const double v = point.y / m_scale;
    const double factor = 2 / (1 + u * u + v * v);
    const auto [lon, lat] = m_aspect.PlaceOf({factor * u, factor * v, factor - 1});
    return {lon, m_conformal.ToLatitude(lat)};
  }

 private:
  ConformalLatitude m_conformal;
  AzimuthalAspect m_aspect;
  double m_scale;
};

// The greater the scale at the centre, the less of the globe is shown: 135 degrees at scale 1.
ValidCap StereographicCap(const MapParameters& p);

}  // namespace tabrinx
