// Distances along a meridian from the equator, for maps that keep them: the rectifying radius times
// the rectifying latitude. Both ways go on beyond the poles.
#pragma once

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/latitude_series.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// The conversions for one spheroid; a plain value for a map to hold.
class MeridianArc {
 public:
  MeridianArc(double a, double e2)
      : m_e2(IsSphere(e2) ? 0 : e2), m_radius(m_e2 == 0 ? a : kx_radius_rectifying(a, e2)) {
    if (m_e2 != 0) kx_lat_rectifying_coef(m_e2, m_rectifying, KX_AUXLAT_ALL);
  }

  double Of(double lat) const { return m_radius * ToSphere(lat); }
  // The same for a caller who has the sine and cosine of twice the latitude.
  double Of(double lat, SinCos twice) const {
    if (m_e2 >= kSeriesLimit) return Of(lat);
    return m_radius * (lat + SumSineSeries(m_rectifying, twice.sin, twice.cos));
  }

  double ToLatitude(double arc) const { return FromSphere(arc / m_radius); }

  // The same with the latitude's sine and cosine, for the price of the latitude alone.
  double ToLatitude(double arc, SinCos* direction) const {
    if (m_e2 >= kSeriesLimit) {
      const double lat = ToLatitude(arc);
      *direction = SinCos::Of(lat);
      return lat;
    }
    const double rectifying = arc / m_radius;
    const SinCos start = SinCos::Of(rectifying);
    const SinCos twice = start + start;
    // At most 0.003, so two terms give its sine and three its cosine to 2e-15.
    const double rest = SumSineSeries(m_rectifying + kSeriesOrder, twice.sin, twice.cos);
    const double rest2 = rest * rest;
    *direction =
        start + SinCos{rest * (1 - rest2 * (1.0 / 6)), 1 - rest2 * (0.5 - rest2 * (1.0 / 24))};
    return rectifying + rest;
  }

  // For maps of the sphere whose meridians are equally long.
  double radius() const { return m_radius; }
  double ToSphere(double lat) const {
    return kx_lat_geodetic_to_rectifying_coef(m_e2, lat, m_rectifying);
  }
  double FromSphere(double lat) const {
    return kx_lat_rectifying_to_geodetic_coef(m_e2, lat, m_rectifying);
  }

  // From the equator to a pole.
  double quarter() const { return m_radius * kHalfPi; }

 private:
  double m_e2;
  double m_radius;
  kx_auxlat_coef m_rectifying = {};
};

}  // namespace tabrinx
