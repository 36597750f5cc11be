// Albers' equal-area conic. With r the radius of a parallel and q = 2 R² sin beta, from the radius
// and the latitude of the authalic sphere:
//   rho = sqrt(r1² + n (q1 - q)) / n,   n = (r1² - r2²) / (q2 - q1)
// Symmetric parallels make it the cylindrical equal-area projection.

#include "coordsys/projections/conic/cone.h"
#include "coordsys/projections/frame/spherical_latitude.h"

namespace tabrinx {
namespace {

double SnapToZero(double value) { return IsNearZero(value) ? 0 : value; }

class Albers {
 public:
  explicit Albers(const MapParameters& p)
      : m_meridian(p),
        m_authalic(p.e2),
        m_a(p.a),
        m_poleQ(2 * Square(kx_radius_authalic(1, p.e2))),
        m_valid(StandardParallels(p).Shape() != ConeShape::kOppositePoles) {
    // Radii are counted from the parallel nearer to a pole, which keeps them exact beside the apex.
    StandardParallels parallels(p);
    if (std::fabs(parallels.first) < std::fabs(parallels.second)) {
      std::swap(parallels.first, parallels.second);
    }
    const SinCos beta1 = m_authalic.Of(parallels.first);
    const SinCos beta2 = m_authalic.Of(parallels.second);
    const double r2 = RadiusOfParallel(1, p.e2, parallels.second);
    m_parallelRadius = RadiusOfParallel(1, p.e2, parallels.first);
    m_parallelSine = beta1.sin;
    // Near a pole the cosines tell the difference of the sines better.
    const double sum = beta1.sin + beta2.sin;
    const double rise =
        std::fabs(sum) > 1 ? (Square(beta1.cos) - Square(beta2.cos)) / sum : beta2.sin - beta1.sin;
    m_constant = parallels.TangentConstant().value_or((Square(m_parallelRadius) - Square(r2)) /
                                                      (m_poleQ * rise));
    if (std::fabs(m_constant) < kFlattestCone) m_constant = 0;
    m_originSine = m_authalic.Of(p[KX_SLOT_LATITUDE_OF_ORIGIN]).sin;
    m_originRadius = m_constant == 0 ? 0 : RadiusAt(m_originSine);
  }

  bool valid() const { return m_valid; }
  double constant() const { return m_constant; }

  XY Forward(LonLat point) const {
    const double lon = m_meridian.DifferenceTo(point.lon);
    const double sine = m_authalic.Of(point.lat).sin;
    if (m_constant != 0) return AroundApex{RadiusAt(sine), m_constant * lon}.ToXY(m_originRadius);
    return {m_a * m_parallelRadius * lon, CylinderHeight() * (sine - m_originSine)};
  }

  // What lies beyond a pole is that pole.
  LonLat Inverse(XY point) const {
    double lon;
    double sine;
    if (m_constant != 0) {
      const auto [radius, angle] = AroundApex::Of(point, m_originRadius, SignOf(m_constant));
      lon = angle / m_constant;
      sine = m_parallelSine + (Square(m_parallelRadius) - Square(radius * m_constant / m_a)) /
                                  (m_constant * m_poleQ);
    } else {
      lon = point.x / (m_a * m_parallelRadius);
      sine = point.y / CylinderHeight() + m_originSine;
      if (kx_double_eq(std::fabs(sine), 1)) sine = SignOf(sine);
    }
    sine = SnapToZero(std::clamp(sine, -1.0, 1.0));
    return {SnapToZero(m_meridian.LongitudeAt(lon)),
            m_authalic.ToLatitude({sine, std::sqrt((1 - sine) * (1 + sine))})};
  }

 private:
  // At a pole that is the apex, rounding may leave the square below 0.
  double RadiusAt(double sine) const {
    const double square = Square(m_parallelRadius) + m_constant * m_poleQ * (m_parallelSine - sine);
    return m_a / m_constant * std::sqrt(std::max(square, 0.0));
  }
  double CylinderHeight() const { return m_a * m_poleQ / (2 * m_parallelRadius); }

  CentralMeridian m_meridian;
  EqualAreaLatitude m_authalic;
  double m_a;
  double m_poleQ;
  bool m_valid;
  double m_constant;  // 0 for the cylinder
  // Of the higher standard parallel, in units of `m_a`. The sines are those of authalic latitudes.
  double m_parallelRadius;
  double m_parallelSine;
  double m_originSine;
  double m_originRadius;  // metres
};

kx_horizon* Region(const double* spheroid, double* values) {
  const StandardParallels parallels(MapParameters(spheroid, values));
  return parallels.Shape() == ConeShape::kPlane ? NewUncutRegion(-kHalfPi, kHalfPi)
                                                : kx_horizon_world(spheroid, values);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  return ProjectOutline<Albers>(kx_horizon_conic_pcs(spheroid, values),
                                MapParameters(spheroid, values).Centred());
}

std::optional<uint32_t> Flags(const MapParameters& p) {
  return FlagsOfWorldCone(p, Albers(p).constant());
}

}  // namespace

extern constexpr ProjectionMethod kAlbersMethod = MethodOf<Albers, ConeParameters<>>({
    .equal = SameCone<>,
    .horizon_gcs = Region,
    .horizon_pcs = Outline,
    .properties = ConeProperties<Flags>,
});

}  // namespace tabrinx
