// Bonne's equal-area projection: the parallels are arcs around the apex of the cone that touches
// along lat1, each true to scale. With r the radius of a parallel and M the meridian arc:
//   rho = r1 / sin lat1 + M1 - M,   E = r (lon - lon0) / rho
//   x = rho sin E,   y = rho1 - rho cos E
// With lat1 on the equator it is the sinusoidal projection.

#include "coordsys/projections/conic/cone.h"
#include "coordsys/projections/frame/meridian_arc.h"

namespace tabrinx {
namespace {

class Bonne {
 public:
  explicit Bonne(const MapParameters& p) : m_meridian(p), m_arc(p.a, p.e2), m_a(p.a), m_e2(p.e2) {
    const double parallel = p[KX_SLOT_STANDARD_PARALLEL_1];
    m_isSinusoidal = std::fabs(parallel) < kFlattestCone;
    m_side = SignOf(parallel);
    m_originArc = m_arc.Of(parallel);
    m_originRadius = RadiusOfParallel(m_a, m_e2, parallel) / std::sin(parallel);
  }

  XY Forward(LonLat point) const {
    const double east = RadiusOfParallel(m_a, m_e2, point.lat) * m_meridian.DifferenceTo(point.lon);
    const double north = m_arc.Of(point.lat) - m_originArc;
    if (m_isSinusoidal) return {east, north};
    const double radius = m_originRadius - north;
    return AroundApex{radius, radius == 0 ? 0 : east / radius}.ToXY(m_originRadius);
  }

  LonLat Inverse(XY point) const {
    double east = point.x;
    double north = point.y;
    if (!m_isSinusoidal) {
      const auto [radius, angle] = AroundApex::Of(point, m_originRadius, m_side);
      east = radius * angle;
      north = m_originRadius - radius;
    }
    const double lat = m_arc.ToLatitude(north + m_originArc);
    return {m_meridian.LongitudeAt(IsPole(lat) ? 0 : east / RadiusOfParallel(m_a, m_e2, lat)), lat};
  }

 private:
  CentralMeridian m_meridian;
  MeridianArc m_arc;
  double m_a;
  double m_e2;
  bool m_isSinusoidal;
  double m_side;
  double m_originArc;
  double m_originRadius;
};

// Towards the pole on the side of the standard parallel the edges of the map curve inward. There
// the outline keeps away from them, or its chords would run outside the map.
class EdgeInset {
 public:
  explicit EdgeInset(double parallel) {
    constexpr double kInsetAt45Degrees = 0.0004;
    if (parallel == 0 || IsPole(parallel)) return;
    m_side = SignOf(parallel);
    m_base = kInsetAt45Degrees * std::fabs(parallel) / (kPi / 4);
    m_from = (kHalfPi + std::fabs(parallel)) / 2;
    const double sine = std::sin(m_from);
    m_steepFrom = kHalfPi - ((1 - sine) * kPi / 8 + kRadiansPerDegree) * sine;
  }

  // Where the outline puts the pole with this sign.
  double Pole(double side) const { return side * (kHalfPi - (side == m_side ? m_base : 0)); }

  // In longitude.
  double At(double lat) const {
    constexpr double kLeast = 2e-12;
    const double towardsPole = m_side * lat;
    if (towardsPole < m_from) return kLeast;
    const double inset = ((towardsPole - m_from) / (kHalfPi - m_from) + 1) * m_base;
    return towardsPole >= m_steepFrom ? inset * std::tan(towardsPole) : inset;
  }

 private:
  double m_side = 1;
  double m_base = 0;
  double m_from = kHalfPi;
  double m_steepFrom = kHalfPi;
};

kx_horizon* Outline(const double* spheroid, double* values) {
  constexpr int kSteps = 3600;
  const EdgeInset inset(values[KX_SLOT_STANDARD_PARALLEL_1]);
  RingBuilder ring(2 * kSteps + 1);
  for (const double side : {-1, 1}) {
    ring.Add({0, inset.Pole(side)});
    for (int i = 1; i < kSteps; ++i) {
      const double lat = side * (kHalfPi - i * kPi / kSteps);
      ring.Add({side * (kPi - inset.At(lat)), lat});
    }
  }
  ring.Close();
  return ProjectOutline<Bonne>(ring.Finish(), MapParameters(spheroid, values).Centred());
}

uint32_t Flags(const MapParameters& p) {
  return IsNearZero(p[KX_SLOT_STANDARD_PARALLEL_1]) ? kWorldWithPointedPoles
                                                    : kWorldWithPointedPoles & ~KX_PROPERTY_CONVEX;
}

}  // namespace

extern constexpr ProjectionMethod kBonneMethod =
    MethodOf<Bonne, MeridianParameters::And<Required(KX_PAR_STANDARD_PARALLEL_1)>>({
        .horizon_gcs = kx_horizon_world,
        .horizon_pcs = Outline,
        .properties = PropertiesBy<Flags>,
    });

}  // namespace tabrinx
