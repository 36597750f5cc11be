// The equidistant conic, whose meridians are true to scale. With r the radius of a parallel and M
// its distance from the equator:
//   rho = r1 / n + M1 - M,   n = (r1 - r2) / (M2 - M1)
// Symmetric parallels make it the equidistant cylindrical projection.

#include "coordsys/projections/conic/cone.h"
#include "coordsys/projections/frame/meridian_arc.h"

namespace tabrinx {
namespace {

constexpr double kSeamMargin = 2e-9;

class EquidistantConic {
 public:
  explicit EquidistantConic(const MapParameters& p)
      : m_meridian(p),
        m_arc(p.a, p.e2),
        m_valid(StandardParallels(p).Shape() != ConeShape::kOppositePoles),
        m_originArc(m_arc.Of(p[KX_SLOT_LATITUDE_OF_ORIGIN])) {
    const StandardParallels parallels(p);
    const double arc1 = m_arc.Of(parallels.first);
    const double r2 = RadiusOfParallel(p.a, p.e2, parallels.second);
    m_parallelRadius = RadiusOfParallel(p.a, p.e2, parallels.first);
    m_constant = parallels.TangentConstant().value_or((m_parallelRadius - r2) /
                                                      (m_arc.Of(parallels.second) - arc1));
    if (std::fabs(m_constant) < kFlattestCone) m_constant = 0;
    m_apexArc = m_parallelRadius / m_constant + arc1;
  }

  // Between the two poles the whole world would fall into one line.
  bool valid() const { return m_valid; }
  double constant() const { return m_constant; }

  // Where the horizons of a cone end: so far from the pole on the side of the apex that the chords
  // of the outline do not cut into that pole's arc.
  double LastParallel() const {
    constexpr double kHalfStep = kPi / (kParallelPoints - 1);
    const double pole = SignOf(m_constant) * kHalfPi;
    const double apex = m_apexArc / m_arc.quarter() * kHalfPi;
    return apex + (pole - apex) / std::cos(m_constant * kHalfStep);
  }

  XY Forward(LonLat point) const {
    const double lon = m_meridian.DifferenceTo(point.lon);
    const double arc = m_arc.Of(point.lat);
    if (m_constant == 0) return {m_parallelRadius * lon, arc - m_originArc};
    return AroundApex{m_apexArc - arc, m_constant * lon}.ToXY(m_apexArc - m_originArc);
  }

  LonLat Inverse(XY point) const {
    if (m_constant == 0) {
      return {m_meridian.LongitudeAt(point.x / m_parallelRadius),
              m_arc.ToLatitude(point.y + m_originArc)};
    }
    const auto [radius, angle] = AroundApex::Of(point, m_apexArc - m_originArc, SignOf(m_constant));
    return {m_meridian.LongitudeAt(IsNearZero(radius) ? 0 : angle / m_constant),
            m_arc.ToLatitude(m_apexArc - radius)};
  }

 private:
  CentralMeridian m_meridian;
  MeridianArc m_arc;
  bool m_valid;
  double m_originArc;
  double m_parallelRadius;
  double m_constant;  // 0 for the cylinder
  double m_apexArc;
};

// A cone that is drawn as a cylinder has its poles as those do.
bool HasArcsForPoles(const MapParameters& p) {
  return StandardParallels(p).Shape() == ConeShape::kCone && EquidistantConic(p).constant() != 0;
}

kx_horizon* Region(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const StandardParallels parallels(p);
  if (parallels.Shape() == ConeShape::kPlane) return NewUncutRegion(-kHalfPi, kHalfPi, kSeamMargin);
  const double pole = parallels.side() * kHalfPi;
  return NewCutRegion(p, -pole, HasArcsForPoles(p) ? EquidistantConic(p).LastParallel() : pole,
                      kSeamMargin);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p = MapParameters(spheroid, values).Centred();
  if (!HasArcsForPoles(p)) {
    return ProjectOutline<EquidistantConic>(kx_horizon_conic_pcs(spheroid, values), p);
  }
  const double side = StandardParallels(p).side();
  const double seam = side * (kPi - kSeamMargin);
  RingBuilder ring(2 * kParallelPoints + 1);
  AddWholeParallel(ring, {seam, -side * kHalfPi});
  AddWholeParallel(ring, {-seam, EquidistantConic(p).LastParallel()});
  ring.Close();
  return ProjectOutline<EquidistantConic>(ring.Finish(), p);
}

bool Extent(const kx_projcs* projcs, double* minimum, double* maximum) {
  if (!projcs) return false;
  const double widest = WidestLongitude(EquidistantConic(ParametersOf(*projcs)).constant());
  return ExtentOfFan(projcs, kHalfPi, -kHalfPi, widest, minimum, maximum);
}

std::optional<uint32_t> Flags(const MapParameters& p) {
  return FlagsOfWorldCone(p, EquidistantConic(p).constant());
}

}  // namespace

extern constexpr ProjectionMethod kEquidistantConicMethod =
    MethodOf<EquidistantConic, ConeParameters<>>({
        .equal = SameCone<>,
        .horizon_gcs = Region,
        .horizon_pcs = Outline,
        .properties = ConeProperties<Flags>,
        .extent = Extent,
    });

}  // namespace tabrinx
