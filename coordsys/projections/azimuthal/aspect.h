// The globe as seen from the centre of an azimuthal map. A direction is a vector whose x points
// east, y north and z up at that centre, so one formula serves the polar, the equatorial and the
// oblique aspect, and no arc sine loses digits beside a pole.
#pragma once

#include "coordsys/geodesy/vectors.h"
#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// A plain value for a map to hold.
class AzimuthalAspect {
 public:
  // The parts of `lat` are a sine and a cosine times the length of the vector that it came from.
  struct Place {
    double lon;
    SinCos lat;
  };

  AzimuthalAspect(double lon0, SinCos lat0) : m_meridian(lon0), m_centre(lat0) {}

  // The centre's latitude is lat0 on the spheroid and `onSphere` on the sphere that the map is
  // drawn from. A pole stays one exactly.
  AzimuthalAspect(LonLat centre, SinCos onSphere)
      : AzimuthalAspect(centre.lon, IsPole(centre.lat) ? SinCos::Exact(centre.lat) : onSphere) {}
  explicit AzimuthalAspect(LonLat centre) : AzimuthalAspect(centre, SinCos::Of(centre.lat)) {}

  bool is_polar() const { return m_centre.cos == 0; }
  SinCos centre() const { return m_centre; }

  Vector3 DirectionOf(double lon, SinCos lat) const {
    const SinCos turn = SinCos::Of(m_meridian.DifferenceTo(lon));
    const double outward = lat.cos * turn.cos;
    return {lat.cos * turn.sin, m_centre.cos * lat.sin - m_centre.sin * outward,
            m_centre.sin * lat.sin + m_centre.cos * outward};
  }

  Place PlaceOf(Vector3 direction) const { return PlaceOfGlobal(ToGlobal(direction)); }

  // The same vector with z along the Earth's axis and x in the plane of the centre's meridian.
  Vector3 ToGlobal(Vector3 v) const {
    return {m_centre.cos * v.z - m_centre.sin * v.y, v.x, m_centre.sin * v.z + m_centre.cos * v.y};
  }
  Place PlaceOfGlobal(Vector3 v) const {
    return {m_meridian.LongitudeAt(kx_atan2(v.x, v.y)), {v.z, std::sqrt(v.x * v.x + v.y * v.y)}};
  }

 private:
  CentralMeridian m_meridian;
  SinCos m_centre;
};

// 1 + z of a unit vector, without the cancellation near the antipode.
inline double OnePlusUp(Vector3 v) {
  return v.z >= 0 ? 1 + v.z : (v.x * v.x + v.y * v.y) / (1 - v.z);
}

// The two pairs of parameters by which projections give their centre.
inline LonLat OriginOfMap(const MapParameters& p) {
  return {p[KX_SLOT_CENTRAL_MERIDIAN], p[KX_SLOT_LATITUDE_OF_ORIGIN]};
}
inline LonLat CentreOfMap(const MapParameters& p) {
  return {p[KX_SLOT_LONGITUDE_OF_CENTER], p[KX_SLOT_LATITUDE_OF_CENTER]};
}

}  // namespace tabrinx
