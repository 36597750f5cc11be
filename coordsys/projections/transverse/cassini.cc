// Cassini, the equidistant cylindrical projection turned on its side: y is the distance along the
// central meridian and x the distance from it, both times the scale factor. On a sphere:
//   x = a asin(cos lat sin l),   y = a (atan2(tan lat, cos l) - lat0)
// On an ellipsoid each direction is a series of the fifth order. The two agree to a millimetre
// within two degrees of the central meridian and drift apart quickly beyond.

#include "coordsys/projections/transverse/gauss_kruger.h"

namespace tabrinx {
namespace {

class Cassini {
 public:
  explicit Cassini(const MapParameters& p)
      : m_meridian(p),
        m_e2(p.e2),
        m_radius(p.a * p[KX_SLOT_SCALE_FACTOR]),
        m_arc(m_radius, p.e2),
        m_originArc(m_arc.Of(p[KX_SLOT_LATITUDE_OF_ORIGIN])) {}

  XY Forward(LonLat point) const {
    point.lon = m_meridian.DifferenceTo(point.lon);
    const XY fromEquator = IsSphere(m_e2) ? ForwardOnSphere(point) : ForwardSeries(point);
    return {fromEquator.x, fromEquator.y - m_originArc};
  }

  LonLat Inverse(XY point) const {
    point.y += m_originArc;
    const LonLat place = IsSphere(m_e2) ? InverseOnSphere(point) : InverseSeries(point);
    return {m_meridian.LongitudeAt(place.lon), place.lat};
  }

 private:
  XY ForwardOnSphere(LonLat point) const {
    const SinCos lon = SinCos::Exact(point.lon);
    const SinCos lat = SinCos::Of(point.lat);
    const double ahead = lat.cos * lon.cos;
    return {m_radius * std::atan2(lat.cos * lon.sin, std::hypot(lat.sin, ahead)),
            m_radius * std::atan2(lat.sin, ahead)};
  }

  LonLat InverseOnSphere(XY point) const {
    const SinCos across = SinCos::Exact(point.x / m_radius);
    const SinCos along = SinCos::Of(point.y / m_radius);
    const double ahead = across.cos * along.cos;
    return {std::atan2(across.sin, ahead),
            std::atan2(across.cos * along.sin, std::hypot(across.sin, ahead))};
  }

  // The powers of l sin lat stand for those of l cos lat tan lat, which fail at the poles.
  XY ForwardSeries(LonLat point) const {
    const auto [sine, cosine] = SinCos::Of(point.lat);
    const double normal = m_radius / std::sqrt(1 - m_e2 * sine * sine);
    const double eta2 = m_e2 * cosine * cosine / (1 - m_e2);
    const double c = point.lon * cosine;
    const double s = point.lon * sine;
    return {normal * c * (1 - s * s / 6 - (8 * (1 + eta2) * c * c - s * s) * s * s / 120),
            m_arc.Of(point.lat) + normal * s * c * (0.5 + ((5 + 6 * eta2) * c * c - s * s) / 24)};
  }

  // About the footpoint, the point of the central meridian with the same y.
  LonLat InverseSeries(XY point) const {
    SinCos direction;
    const double foot = m_arc.ToLatitude(point.y, &direction);
    if (IsPole(foot) && IsNearZero(point.x / m_radius)) return {0, foot};
    const auto [sine, cosine] = direction;
    const double w2 = 1 - m_e2 * sine * sine;
    const double t = sine / cosine;
    const double d = point.x / m_radius * std::sqrt(w2);
    const double higher = (1 + 3 * t * t) * d * d;
    return {d * (1 - t * t * d * d * (1.0 / 3 - higher / 15)) / cosine,
            foot - w2 / (1 - m_e2) * t * d * d * (0.5 - higher / 24)};
  }

  CentralMeridian m_meridian;
  double m_e2;
  double m_radius;    // a k0
  MeridianArc m_arc;  // times k0
  double m_originArc;
};

// A sphere is valid but for a thin strip along the far half of the equator, where y jumps.
kx_horizon* Region(const double* spheroid, double* values) {
  constexpr double kHalfWidth = 2e-7;
  if (!IsSphere(spheroid[1])) return kx_gauss_kruger_horizon_gcs(spheroid, values);
  const FarEquator cut(values[KX_SLOT_CENTRAL_MERIDIAN], /*overhang=*/0);
  RingBuilder ring(5, cut.wrap);
  ring.Add({cut.west - kHalfWidth, -kHalfWidth});
  ring.Add({cut.west - kHalfWidth, kHalfWidth});
  ring.Add({cut.east + kHalfWidth, kHalfWidth});
  ring.Add({cut.east + kHalfWidth, -kHalfWidth});
  ring.Close();
  return AsExcluded(ring.Finish());
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  if (IsSphere(p.e2)) {
    const double radius = p.a * p[KX_SLOT_SCALE_FACTOR];
    const double middle = -radius * p[KX_SLOT_LATITUDE_OF_ORIGIN];
    const double reach = std::fabs(radius) * kPi;
    return NewBoxHorizon({-reach / 2, middle - reach}, {reach / 2, middle + reach}, KX_WRAP_NONE);
  }
  constexpr int kSteps = 1800;
  RingBuilder ring(2 * kSteps + 1);
  for (const double side : {1, -1}) {
    ring.Add({0, side * kHalfPi});
    ring.AddSteps({side * kZoneHalfWidth, side * kHalfPi}, kSteps - 1, {0, -side * kPi / kSteps});
  }
  ring.Close();
  return ProjectOutline<Cassini>(ring.Finish(), p.Centred());
}

uint32_t Flags(const MapParameters& p) {
  if (IsSphere(p.e2)) return GaussKrugerFlags(p);
  return KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_POINT);
}

}  // namespace

extern constexpr ProjectionMethod kCassiniMethod = MethodOf<Cassini, TransverseMercatorParameters>({
    .horizon_gcs = Region,
    .horizon_pcs = Outline,
    .properties = PropertiesBy<Flags>,
    .extent = kx_gauss_kruger_extent,
});

}  // namespace tabrinx
