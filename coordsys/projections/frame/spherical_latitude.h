// The conformal and the authalic latitude as sine and cosine, which is how maps of their spheres
// need them. On the Earth's ellipsoids each way costs one call of the mathematical library.
#pragma once

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/latitude_series.h"
#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// The conversions for one spheroid; a plain value for a map to hold.
template <auto kFill, auto kFromGeodetic, auto kToGeodetic>
class SphericalLatitude {
 public:
  explicit SphericalLatitude(double e2) : m_e2(IsSphere(e2) ? 0 : e2) {
    if (m_e2 != 0) kFill(m_e2, m_series, KX_AUXLAT_ALL);
  }

  // The cosine keeps its relative precision beside the poles, and is never quite 0.
  SinCos Of(double lat) const {
    if (m_e2 >= kSeriesLimit) return SinCos::Of(kFromGeodetic(m_e2, lat, m_series));
    const SinCos geodetic = SinCos::Of(lat);
    if (m_e2 == 0) return geodetic;
    // The two latitudes differ by less than 0.004, for which three terms are exact.
    const double shift = Sum(m_series, geodetic);
    const double square = shift * shift;
    return geodetic + SinCos{shift * Polynomial(std::array{1.0, -1.0 / 6, 1.0 / 120}, square),
                             Polynomial(std::array{1.0, -1.0 / 2, 1.0 / 24}, square)};
  }

  double ToLatitude(SinCos onSphere) const {
    const double angle = std::atan(onSphere.sin / onSphere.cos);
    if (m_e2 >= kSeriesLimit) return kToGeodetic(m_e2, angle, m_series);
    return m_e2 == 0 ? angle : angle + Sum(m_series + kSeriesOrder, onSphere);
  }

 private:
  static double Sum(const double* series, SinCos lat) {
    const SinCos twice = lat + lat;
    return SumSineSeries(series, twice.sin, twice.cos);
  }

  double m_e2;
  kx_auxlat_coef m_series = {};
};

using ConformalLatitude =
    SphericalLatitude<kx_lat_conformal_coef, kx_lat_geodetic_to_conformal_coef,
                      kx_lat_conformal_to_geodetic_coef>;
using EqualAreaLatitude = SphericalLatitude<kx_lat_authalic_coef, kx_lat_geodetic_to_authalic_coef,
                                            kx_lat_authalic_to_geodetic_coef>;

}  // namespace tabrinx
