// IGAC_Plano_Cartesiano, the plane of a Colombian city at the height H above the ellipsoid. With M
// and N the radii of curvature along and across the meridian:
//   e = N(lat) cos lat (lon - lon0)
//   x = k e (1 + H / N(lat0))
//   y = k M(lat0) (1 + H / M((lat + lat0) / 2)) (lat - lat0 + e² tan lat0 / (2 M(lat0) N(lat0)))

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/azimuthal/cap.h"

namespace tabrinx {
namespace {

constexpr double kReach = 5 * kRadiansPerDegree;
constexpr double kPolarMargin = 0.1 * kRadiansPerDegree;
constexpr double kHighestCentre = kHalfPi - 2 * kPolarMargin;

// How far the map reaches, short of a pole.
double CapRadius(double lat0) { return std::min(kReach, kHalfPi - kPolarMargin - std::fabs(lat0)); }

class PlanoCartesiano {
 public:
  explicit PlanoCartesiano(const MapParameters& p)
      : m_meridian(CentreOfMap(p).lon),
        m_a(p.a),
        m_e2(p.e2),
        m_lat0(CentreOfMap(p).lat),
        m_height(p[KX_SLOT_HEIGHT]),
        m_scale{p[KX_SLOT_SCALE_FACTOR] * (1 + m_height / N(m_lat0)),
                p[KX_SLOT_SCALE_FACTOR] * M(m_lat0)},
        m_bend(std::tan(m_lat0) / (2 * M(m_lat0) * N(m_lat0))) {}

  // The plane must lie above the centres of curvature of all that it shows.
  bool valid() const {
    constexpr double kDeepest = -0.99;
    const double lat = std::fabs(m_lat0);
    const double reach = CapRadius(lat);
    const double radius = std::min(M((reach >= lat ? lat : lat - reach) / 2), N(lat));
    return lat <= kHighestCentre + KX_TOLERANCE && m_height > kDeepest * radius;
  }

  XY Forward(LonLat point) const {
    const double east = N(point.lat) * std::cos(point.lat) * m_meridian.DifferenceTo(point.lon);
    return {m_scale.x * east,
            m_scale.y * Lift(point.lat) * (point.lat - m_lat0 + m_bend * east * east)};
  }

  LonLat Inverse(XY point) const {
    constexpr int kMaxSteps = 100;
    const double east = point.x / m_scale.x;
    const double north = point.y / m_scale.y;
    const double offset = m_bend * east * east - m_lat0;
    double lat = north / Lift(m_lat0) - offset;
    for (int i = 0; i < kMaxSteps; ++i) {
      const double lift = Lift(lat);
      const double step =
          (lift * (lat + offset) - north) / (lift + LiftSlope(lat) * (lat + offset));
      const bool settled = kx_double_eq(lat, lat - step);
      lat -= step;
      if (settled) return {m_meridian.LongitudeAt(east / (N(lat) * std::cos(lat))), lat};
    }
    return kNoLonLat;
  }

 private:
  double M(double lat) const { return kx_radius_meridian(m_a, m_e2, lat); }
  double N(double lat) const { return kx_radius_prime_vertical(m_a, m_e2, lat); }

  // By how much the height lengthens the meridian from the centre to `lat`, and its derivative.
  double Lift(double lat) const { return 1 + m_height / M((lat + m_lat0) / 2); }
  double LiftSlope(double lat) const {
    return -0.75 * m_e2 * m_height / ((1 - m_e2) * m_a) * std::sin(lat + m_lat0) *
           kx_radius_w(m_e2, (lat + m_lat0) / 2);
  }

  CentralMeridian m_meridian;
  double m_a;
  double m_e2;
  double m_lat0;
  double m_height;
  XY m_scale;
  double m_bend;
};

ValidCap Cap(const MapParameters& p) {
  const LonLat centre = CentreOfMap(p);
  const bool hasRoom = std::fabs(centre.lat) < kHighestCentre - KX_TOLERANCE;
  return {centre, hasRoom ? CapRadius(centre.lat) : kx_nan()};
}

}  // namespace

extern constexpr ProjectionMethod kPlanoCartesianoMethod =
    MethodOf<PlanoCartesiano, CentreParameters::And<Required(KX_PAR_HEIGHT)>>({
        .horizon_gcs = CapRegion<Cap>,
        .horizon_pcs = CapOutline<PlanoCartesiano, Cap>,
        .properties = kFixedProperties<KX_PROPERTY_REGULAR>,
    });

}  // namespace tabrinx
