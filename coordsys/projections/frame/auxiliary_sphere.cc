/*
 * Chooses the radius of the sphere that replaces an ellipsoid and, for one type, prepares the
 * series that carries latitudes between the two; base parameters go onto the sphere and horizons
 * come back through that same series.
 */
#include "coordsys/projections/frame/auxiliary_sphere.h"

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/frame/outline.h"

namespace tabrinx {

double AuxiliaryRadius(double a, double e2, int type) {
  if (IsSphere(e2)) return a;
  switch (type) {
    case kSemiMinorSphere:
      return a * std::sqrt(1 - e2);
    case kAuthalicSphere:
    case kAuthalicSphereAndLatitudes:
      return kx_radius_authalic(a, e2);
    default:
      return a;
  }
}

AuxiliarySphere::AuxiliarySphere(const MapParameters& p) {
  // ChoiceOf() adds 0.001 before it truncates, so 2.9995 still selects type 3.
  const int type = ChoiceOf(p[KX_SLOT_AUXILIARY_SPHERE_TYPE]);
  m_radius = AuxiliaryRadius(p.a, p.e2, type);
  if (type == kAuthalicSphereAndLatitudes && !IsSphere(p.e2)) {
    m_e2 = p.e2;
    kx_lat_authalic_coef(m_e2, m_authalic, KX_AUXLAT_ALL);
  }
}

AuxiliarySphere::AuxiliarySphere(const kx_projcs& projcs) : AuxiliarySphere(ParametersOf(projcs)) {}

MapParameters AuxiliarySphere::ToSphere(const MapParameters& p) const {
  MapParameters base = p.OnSphere(m_radius);
  for (const int slot : {KX_SLOT_STANDARD_PARALLEL_1, KX_SLOT_STANDARD_PARALLEL_2,
                         KX_SLOT_LATITUDE_OF_ORIGIN, KX_SLOT_LATITUDE_OF_CENTER}) {
    // Points reach the base map with latitudes on the sphere, so its parallels and centres must be
    // carried there as well.
    base.values[slot] = ToSphere(p[slot]);
  }
  return base;
}

kx_horizon* AuxiliarySphere::FromSphere(kx_horizon* list) const {
  return ChangeLatitudes(list, [this](double lat) { return FromSphere(lat); });
}

}  // namespace tabrinx
