// What the cylindrical projections in the normal aspect share.
#pragma once

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {

// The radius of the standard parallel, in which the cylinder cuts the spheroid. NaN at a pole,
// where the whole world would fall into one line.
inline double CylinderRadius(const MapParameters& p) {
  const double parallel = p[KX_SLOT_STANDARD_PARALLEL_1];
  if (IsPole(kx_angle_normalize(parallel))) return kx_nan();
  return p.a * std::cos(parallel) / (IsSphere(p.e2) ? 1 : kx_radius_w(p.e2, parallel));
}

// The base of their maps: the meridians, evenly spaced around a cylinder.
class Cylinder {
 public:
  bool valid() const { return std::isfinite(m_radius); }

 protected:
  Cylinder(const MapParameters& p, double radius) : m_meridian(p), m_radius(radius) {}

  double radius() const { return m_radius; }
  double X(double lon) const { return m_radius * m_meridian.DifferenceTo(lon); }
  double Longitude(double x) const { return m_meridian.LongitudeAt(x / m_radius); }

 private:
  CentralMeridian m_meridian;
  double m_radius;
};

using SecantParameters = MeridianParameters::And<Required(KX_PAR_STANDARD_PARALLEL_1)>;

template <class Map>
kx_horizon* WorldRectangle(const double* spheroid, double* values) {
  return RectangleOutline<Map>(MapParameters(spheroid, values), kHalfPi);
}

// The method of a map that shows the whole world as a rectangle.
template <class Map, class MapsParameters>
constexpr ProjectionMethod RectangularWorldMethod(kx_extent_fn extent = kx_extent_cylindrical) {
  constexpr uint32_t kFlags =
      kConvexWorld | KX_PROPERTY_RECTANGULAR | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_STRAIGHT_LINE);
  return MethodOf<Map, MapsParameters>({
      .horizon_gcs = kx_horizon_world,
      .horizon_pcs = WorldRectangle<Map>,
      .properties = kFixedProperties<kFlags>,
      .extent = extent,
  });
}

}  // namespace tabrinx
