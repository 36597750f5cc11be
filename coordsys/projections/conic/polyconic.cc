// The American polyconic: every parallel is the arc of the cone that touches along it, true to
// scale like the central meridian. With N the radius across the meridian and M the meridian arc:
//   E = (lon - lon0) sin lat,   x = N cot lat sin E,   y = M - M0 + 2 N cot lat sin²(E / 2)

#include "coordsys/projections/frame/meridian_arc.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {
namespace {

// Lengths inside are in units of the semi-major axis.
class Polyconic {
 public:
  explicit Polyconic(const MapParameters& p)
      : m_meridian(p),
        m_arc(1, p.e2),
        m_a(p.a),
        m_e2(p.e2),
        m_originArc(m_arc.Of(p[KX_SLOT_LATITUDE_OF_ORIGIN])) {}

  XY Forward(LonLat point) const {
    const double lon = m_meridian.DifferenceTo(point.lon);
    if (IsNearZero(point.lat)) return {m_a * lon, -m_a * m_originArc};
    const double north = m_arc.Of(point.lat) - m_originArc;
    if (IsPole(point.lat)) return {0, m_a * north};
    const SinCos lat = SinCos::Of(point.lat);
    const SinCos half = SinCos::Of(lon * lat.sin / 2);
    const double chord = 2 * half.sin * lat.cos / (lat.sin * W(lat));
    return {m_a * chord * half.cos, m_a * (north + chord * half.sin)};
  }

  LonLat Inverse(XY point) const {
    const double x = point.x / m_a;
    const double y = point.y / m_a + m_originArc;
    const double lat = IsNearZero(y) ? 0 : LatitudeAt(x, std::fabs(y));
    if (IsNearZero(lat)) return {m_meridian.LongitudeAt(x), 0};
    if (IsPole(lat)) return {m_meridian.LongitudeAt(0), SignOf(y) * kHalfPi};
    const SinCos angle = SinCos::Of(lat);
    const double bend = W(angle) * angle.sin;
    const double turn = std::atan2(x * bend, angle.cos - (std::fabs(y) - m_arc.Of(lat)) * bend);
    return {m_meridian.LongitudeAt(turn / angle.sin), SignOf(y) * lat};
  }

 private:
  double W(SinCos lat) const { return std::sqrt(1 - m_e2 * lat.sin * lat.sin); }

  // The circles of the northern parallels lie one inside the other and fill the half plane, so
  // exactly one passes through a point. The function is negative for those that hold the point.
  double LatitudeAt(double x, double y) const {
    constexpr double kLastStep = 1e-14;
    constexpr double kNearPole = 0.5;
    const auto outside = [&](double latitude) {
      const SinCos lat = SinCos::Of(latitude);
      const double w = W(lat);
      const double rise = y - m_arc.Of(latitude);
      const double arcSlope = (1 - m_e2) / (w * w * w);
      const double square = x * x + rise * rise;
      return ValueAndSlope{square * w * lat.sin - 2 * rise * lat.cos,
                           square * lat.cos * (w - m_e2 * lat.sin * lat.sin / w) +
                               2 * rise * lat.sin * (1 - w * arcSlope) + 2 * arcSlope * lat.cos};
    };
    const double fromPole = kx_hypot(x, y - m_arc.quarter());
    const double start =
        fromPole < kNearPole ? kHalfPi - fromPole : std::min(y / (1 + x * x), kHalfPi - kNearPole);
    return SolveRising(outside, 0, kHalfPi, start, kLastStep);
  }

  CentralMeridian m_meridian;
  MeridianArc m_arc;
  double m_a;
  double m_e2;
  double m_originArc;
};

kx_horizon* NewOutline() { return kx_horizon_world_pcs(0.25, 2e-13); }

}  // namespace

extern constexpr ProjectionMethod kPolyconicMethod =
    MethodOf<Polyconic, MeridianParameters::And<Optional(KX_PAR_LATITUDE_OF_ORIGIN)>>({
        .horizon_gcs = kx_horizon_world,
        .horizon_pcs = ProjectedOutline<Polyconic, NewOutline>,
        .properties = kFixedProperties<kWorldWithPointedPoles>,
    });

}  // namespace tabrinx
