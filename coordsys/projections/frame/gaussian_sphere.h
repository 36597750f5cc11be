// Gauss's conformal sphere, which fits an ellipsoid best around one latitude lat0:
//   lon' = B lon,   psi' = B psi + shift
//   B² = 1 + e² cos⁴ lat0 / (1 - e²),   sin lat0' = sin lat0 / B
// with psi the isometric latitude. Its radius is the mean radius of curvature at lat0. A latitude
// on it is given by its tangent, sinh psi', which keeps its precision beside the equator and the
// poles.
#pragma once

#include "coordsys/projections/frame/isometric_latitude.h"

namespace tabrinx {

// A plain value for a map to hold.
class GaussianSphere {
 public:
  GaussianSphere(double a, double e2, double lat0) : m_isometric(e2) {
    const auto [sine, cosine] = SinCos::Of(lat0);
    const double w2 = 1 - e2 * sine * sine;
    m_exponent = std::sqrt(1 + e2 * Square(cosine * cosine) / (1 - e2));
    m_radius = a * std::sqrt(1 - e2) / w2;
    // A pole given in grads falls a last bit beyond pi/2.
    m_centreTangent = sine / std::fabs(cosine) * std::sqrt((1 - e2) / w2);
    if (IsSphere(e2) || IsPole(lat0)) {
      m_shift = m_isometric.Flattening(SignOf(lat0));
    } else {
      m_shift = std::asinh(m_centreTangent) - m_exponent * m_isometric.Of(lat0);
    }
  }

  // Slides the sphere so that its equator runs through `lat0`, the latitude that it was made for.
  void CentreOnEquator(double lat0) {
    m_centreTangent = 0;
    m_shift = -m_exponent * m_isometric.Of(lat0);
  }

  double exponent() const { return m_exponent; }  // B
  double radius() const { return m_radius; }
  double centre_tangent() const { return m_centreTangent; }

  double IsometricOf(double lat) const { return m_exponent * m_isometric.Of(lat) + m_shift; }
  double TangentOf(double lat) const { return std::sinh(IsometricOf(lat)); }
  double LatitudeOfTangent(double tangent) const {
    return m_isometric.ToLatitude((std::asinh(tangent) - m_shift) / m_exponent);
  }

 private:
  IsometricLatitude m_isometric;
  double m_exponent;
  double m_radius;
  double m_centreTangent;
  double m_shift;
};

}  // namespace tabrinx
