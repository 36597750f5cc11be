// The auxiliary-sphere form of a projection: its spherical formulas on the sphere that
// Auxiliary_Sphere_Type chooses for the ellipsoid.
#pragma once

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/horizons/horizon.h"
#include "coordsys/projections/frame/map.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// Any other value acts as the first.
enum AuxiliarySphereType {
  kSemiMajorSphere = 0,
  kSemiMinorSphere = 1,
  kAuthalicSphere = 2,
  kAuthalicSphereAndLatitudes = 3,
};

double AuxiliaryRadius(double a, double e2, int type);

// The sphere of a map and the way of latitudes onto it and back. A sphere stands for itself.
class AuxiliarySphere {
 public:
  explicit AuxiliarySphere(const MapParameters& p);
  explicit AuxiliarySphere(const kx_projcs& projcs);

  double radius() const { return m_radius; }
  bool changes_latitudes() const { return m_e2 != 0; }

  double ToSphere(double lat) const {
    return changes_latitudes() ? kx_lat_geodetic_to_authalic_coef(m_e2, lat, m_authalic) : lat;
  }
  double FromSphere(double lat) const {
    return changes_latitudes() ? kx_lat_authalic_to_geodetic_coef(m_e2, lat, m_authalic) : lat;
  }

  // The parameters of the base projection: this sphere, and every latitude carried onto it.
  MapParameters ToSphere(const MapParameters& p) const;
  // Carries the latitudes of a list, which may be null, back from the sphere and returns it.
  kx_horizon* FromSphere(kx_horizon* list) const;

 private:
  double m_radius;
  double m_e2 = 0;  // 0 unless latitudes are changed
  kx_auxlat_coef m_authalic = {};
};

// The map of the auxiliary-sphere form of the map `Base`.
template <class Base>
class OnAuxiliarySphere {
 public:
  explicit OnAuxiliarySphere(const MapParameters& p) : m_sphere(p), m_base(m_sphere.ToSphere(p)) {}

  bool valid() const { return IsValidMap(m_base); }

  XY Forward(LonLat point) const {
    return m_base.Forward({point.lon, m_sphere.ToSphere(point.lat)});
  }
  LonLat Inverse(XY point) const {
    const LonLat onSphere = m_base.Inverse(point);
    return {onSphere.lon, m_sphere.FromSphere(onSphere.lat)};
  }

 private:
  AuxiliarySphere m_sphere;
  Base m_base;
};

// The horizon_pcs function of the form: what that of its base gives on the sphere.
template <kx_horizon_fn kBase>
kx_horizon* OutlineOnAuxiliarySphere(const double* spheroid, double* values) {
  const MapParameters own(spheroid, values);
  MapParameters base = AuxiliarySphere(own).ToSphere(own);
  const double sphere[] = {base.a, base.e2};
  return kBase(sphere, base.values.data());
}

// The same for a horizon_gcs function that draws around a centre.
template <kx_horizon_fn kBase>
kx_horizon* RegionOnAuxiliarySphere(const double* spheroid, double* values) {
  return AuxiliarySphere(MapParameters(spheroid, values))
      .FromSphere(OutlineOnAuxiliarySphere<kBase>(spheroid, values));
}

}  // namespace tabrinx
