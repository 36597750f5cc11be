// The transverse Mercator projection, under its names Gauss_Kruger and Transverse_Mercator.
//
// On a sphere of radius R = a k0, with l the longitude difference:
//   x = R atanh(cos lat sin l),   y = R (atan2(tan lat, cos l) - lat0)
// On an ellipsoid it is the classical series in l, to the eighth order:
//   x = k0 N cos lat l (1 + X3 l² + X5 l⁴ + X7 l⁶)
//   y = k0 (M(lat) - M(lat0) + N sin 2lat l² (1/4 + Y4 l² + Y6 l⁴ + Y8 l⁶))
// with N the radius of the prime vertical, M the meridian arc, and the X and Y polynomials in
// cos 2lat. The series is within a millimetre of the true map up to 6 degrees from the central
// meridian and loses all meaning beyond 45. The inverse solves this very series, so points come
// back to their last digits wherever it is used.
#pragma once

#include "coordsys/projections/frame/meridian_arc.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {

class GaussKruger {
 public:
  explicit GaussKruger(const MapParameters& p);

  XY Forward(LonLat point) const;
  LonLat Inverse(XY point) const;

 private:
  // The series at a point, with its derivatives by longitude and by latitude.
  struct Expansion {
    XY value;
    XY byLon;
    XY byLat;
    double cosLat;
  };

  // In these the longitude is the difference from the central meridian.
  XY ForwardOnSphere(LonLat point) const;
  LonLat InverseOnSphere(XY point) const;
  Expansion Expand(LonLat point) const;
  LonLat Estimate(XY point) const;
  LonLat InverseOnEllipsoid(XY point) const;

  CentralMeridian m_meridian;
  double m_e2;
  double m_secondE2;
  double m_radius;    // a k0
  MeridianArc m_arc;  // times k0
  double m_originArc;
  std::array<double, 3> m_x3;
  std::array<double, 6> m_x5;
  std::array<double, 4> m_y4;
  std::array<double, 7> m_y6;
};

using TransverseMercatorParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_CENTRAL_MERIDIAN),
               Optional(KX_PAR_LATITUDE_OF_ORIGIN)>;

// How far from the central meridian the series of a transverse map are taken to be valid.
inline constexpr double kZoneHalfWidth = kPi / 4;

// The half of the equator behind a central meridian, along which a transverse map of the sphere is
// cut open. `wrap` is the code of a region that reaches `overhang` beyond its ends.
struct FarEquator {
  FarEquator(double meridian, double overhang);

  double west;
  double east;
  int wrap;
};

// On an ellipsoid 45 degrees to either side. On a sphere all but a degree around the two points
// that lie at infinity and the half of the equator behind them, along which the map is cut open.
kx_horizon* kx_gauss_kruger_horizon_gcs(const double* spheroid, double* values);
kx_horizon* kx_gauss_kruger_horizon_pcs(const double* spheroid, double* values);
uint32_t GaussKrugerFlags(const MapParameters& p);
bool kx_gauss_kruger_extent(const kx_projcs* projcs, double* minimum, double* maximum);

}  // namespace tabrinx
