// Transverse_Mercator_Complex: the transverse Mercator projection of the ellipsoid without a
// series, good far from the central meridian. With S = sn(z) and E Jacobi's epsilon function, both
// of the parameter e², a complex z links the two planes:
//   psi + i l  =  atanh S - e atanh(e S)
//   y + i x    =  a k0 (E(z) - e² S sqrt((1 - S²) / (1 - e² S²)))
// where psi is the isometric latitude and l the longitude difference. Each direction solves one
// equation for z and evaluates the other. On a sphere it is Gauss_Kruger.

#include "coordsys/geodesy/complex_values.h"
#include "coordsys/geodesy/elliptic_functions.h"
#include "coordsys/projections/frame/isometric_latitude.h"
#include "coordsys/projections/transverse/gauss_kruger.h"

namespace tabrinx {
namespace {

constexpr LonLat kCorner = {80 * kRadiansPerDegree, 89 * kRadiansPerDegree};
constexpr kx_cx kOne = {1};

class ExactMercator {
 public:
  explicit ExactMercator(const MapParameters& p)
      : m_onSphere(p),
        m_meridian(p),
        m_isometric(p.e2),
        m_e2(p.e2),
        m_e(std::sqrt(p.e2)),
        m_quarterPeriod(kx_ellint_k_complete(p.e2)),
        m_radius(p.a * p[KX_SLOT_SCALE_FACTOR]),
        m_poleArc(kx_quarter_meridian(m_radius, p.e2)),
        m_originArc(kx_meridian_arc(m_radius, p.e2, p[KX_SLOT_LATITUDE_OF_ORIGIN])) {}

  XY Forward(LonLat point) const {
    if (IsSphere(m_e2)) return m_onSphere.Forward(point);
    if (IsPole(point.lat)) return {0, SignOf(point.lat) * m_poleArc - m_originArc};
    const kx_cx target = {m_isometric.Of(point.lat), m_meridian.DifferenceTo(point.lon)};
    // The solution on the conformal sphere, stretched so that the poles of both agree.
    kx_cx start = kx_cx_asin(kx_cx_tanh(target));
    start.re *= m_quarterPeriod / kHalfPi;
    const kx_cx z = Solve(start, [&](kx_cx, kx_cx sn) {
      return (1 / (1 - m_e2)) *
             ((Isometric(sn) - target) * kx_cx_sqrt(Cn2(sn)) * kx_cx_sqrt(Dn2(sn)));
    });
    const kx_cx plane = Plane(z, Sn(z));
    return {m_radius * plane.im, m_radius * plane.re - m_originArc};
  }

  LonLat Inverse(XY point) const {
    if (IsSphere(m_e2)) return m_onSphere.Inverse(point);
    const kx_cx target = {(point.y + m_originArc) / m_radius, point.x / m_radius};
    const kx_cx z = Solve(target, [&](kx_cx at, kx_cx sn) {
      return (1 / (1 - m_e2)) * ((Plane(at, sn) - target) * Dn2(sn));
    });
    const kx_cx isometric = Isometric(Sn(z));
    return {m_meridian.LongitudeAt(isometric.im), m_isometric.ToLatitude(isometric.re)};
  }

 private:
  kx_cx Sn(kx_cx z) const { return kx_cx_jacobi_sn(z.re, z.im, m_e2); }
  static kx_cx Cn2(kx_cx sn) { return (kOne - sn) * (kOne + sn); }
  kx_cx Dn2(kx_cx sn) const { return kOne - m_e2 * (sn * sn); }

  kx_cx Isometric(kx_cx sn) const { return kx_cx_atanh(sn) - m_e * kx_cx_atanh(m_e * sn); }
  kx_cx Plane(kx_cx z, kx_cx sn) const {
    return kx_cx_jacobi_e(z.re, z.im, m_e2) - m_e2 * (sn * kx_cx_sqrt(Cn2(sn) / Dn2(sn)));
  }

  // Newton's method, where newtonStep(z, sn z) is the miss over its derivative. NaN unless it
  // settles.
  template <class NewtonStep>
  kx_cx Solve(kx_cx z, NewtonStep newtonStep) const {
    constexpr int kMaxSteps = 50;
    constexpr double kLastStep = 2e-8;
    for (int i = 0; i < kMaxSteps; ++i) {
      const kx_cx step = newtonStep(z, Sn(z));
      const double length = kx_cx_abs(step);
      if (!std::isfinite(length)) break;
      z = z - step;
      // Beyond the poles sn repeats itself, and a mirror image would pass for the solution.
      z.re = std::clamp(z.re, -m_quarterPeriod, m_quarterPeriod);
      if (length < kLastStep) return z;
    }
    return {kx_nan(), kx_nan()};
  }

  GaussKruger m_onSphere;
  CentralMeridian m_meridian;
  IsometricLatitude m_isometric;
  double m_e2;
  double m_e;
  double m_quarterPeriod;  // the z of the north pole
  double m_radius;
  double m_poleArc;
  double m_originArc;
};

kx_horizon* Region(const double* spheroid, double* values) {
  if (IsSphere(spheroid[1])) return kx_gauss_kruger_horizon_gcs(spheroid, values);
  return NewZoneHorizon(values[KX_SLOT_CENTRAL_MERIDIAN], kCorner);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  constexpr double kStep = 0.1;
  if (IsSphere(spheroid[1])) return kx_gauss_kruger_horizon_pcs(spheroid, values);
  return ProjectOutline<ExactMercator>(NewBoxRing(kCorner, {-kCorner.lon, -kCorner.lat}, kStep),
                                       MapParameters(spheroid, values).Centred());
}

uint32_t Flags(const MapParameters& p) {
  return IsSphere(p.e2) ? GaussKrugerFlags(p) : KX_PROPERTY_REGULAR;
}

}  // namespace

extern constexpr ProjectionMethod kTransverseMercatorComplexMethod =
    MethodOf<ExactMercator, TransverseMercatorParameters>({
        .horizon_gcs = Region,
        .horizon_pcs = Outline,
        .properties = PropertiesBy<Flags>,
    });

}  // namespace tabrinx
