// The isometric latitude, which all conformal projections go through:
//   psi = ln tan(pi/4 + chi/2) = atanh(sin lat) - e atanh(e sin lat)
// with chi the conformal latitude. Its exp(-psi) is the t = tan(pi/4 - chi/2) of the conic and
// polar formulas. Each way costs two calls of the mathematical library on the Earth's ellipsoids.
#pragma once

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/latitude_series.h"
#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// The conversions for one spheroid; a plain value for a map to hold.
class IsometricLatitude {
 public:
  explicit IsometricLatitude(double e2) : m_e2(IsSphere(e2) ? 0 : e2) {
    if (m_e2 != 0) kx_lat_conformal_coef(m_e2, m_conformal, KX_AUXLAT_ALL);
  }

  // A pole gives ±ln(2 / cos(kHalfPi)), about 38, on every spheroid.
  double Of(double lat) const {
    constexpr double kCosineAtPole = 6.123233995736766e-17;
    const SinCos angle = SinCos::Of(std::fabs(lat));
    const double onSphere = std::log((1 + angle.sin) / std::max(angle.cos, kCosineAtPole));
    const bool atPole = angle.cos <= kPoleTolerance;
    return SignOf(lat) * (atPole ? onSphere : onSphere - Flattening(angle.sin));
  }

  double ToLatitude(double psi) const {
    return SignOf(psi) * LatitudeOfTangent(std::exp(-std::fabs(psi)));
  }

  // The latitude at which exp(-psi) is `t`.
  double LatitudeOfTangent(double t) const {
    const double chi = kHalfPi - 2 * std::atan(t);
    if (m_e2 == 0) return chi;
    if (!(m_e2 < kSeriesLimit && t < kLargestTangent)) {
      return kx_lat_conformal_to_geodetic_coef(m_e2, chi, m_conformal);
    }
    const double scale = 1 / (1 + t * t);
    const double sine = (1 - t * t) * scale;
    const double cosine = 2 * t * scale;
    return chi + SumSineSeries(m_conformal + kSeriesOrder, 2 * sine * cosine,
                               (cosine - sine) * (cosine + sine));
  }

  // e atanh(e sine): by how much psi falls short of its value on a sphere.
  double Flattening(double sine) const {
    if (m_e2 >= kSeriesLimit) return std::sqrt(m_e2) * std::atanh(std::sqrt(m_e2) * sine);
    constexpr std::array kAtanhSeries = {1.0,     1.0 / 3,  1.0 / 5, 1.0 / 7,
                                         1.0 / 9, 1.0 / 11, 1.0 / 13};
    return m_e2 * sine * Polynomial(kAtanhSeries, m_e2 * sine * sine);
  }

 private:
  static constexpr double kPoleTolerance = (kHalfPi + 1) * KX_TOLERANCE;  // as in IsPole()
  static constexpr double kLargestTangent = 1e100;                        // its square is finite

  double m_e2;
  kx_auxlat_coef m_conformal = {};
};

}  // namespace tabrinx
