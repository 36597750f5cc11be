// A point and the control points make a triangle on the sphere, and one with the same sides on the
// map. With z0, z1, z2 the sides and s half their sum, Heron's formula and its spherical sister are
//   (y z0)² / 4 = s (s - z0) (s - z1) (s - z2)
//   (c sin z0)² / 4 = sin s sin(s - z0) sin(s - z1) sin(s - z2)
// where c is the sine of the point's distance from the great circle of the control points. Each
// loses half its digits beside that circle, but their quotient, which leads from c to y, does not.

#include "coordsys/projections/azimuthal/two_point.h"

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/projections/azimuthal/equidistant.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {
namespace {

Vector3 PointOfUnitSphere(LonLat place) {
  const SinCos lat = SinCos::Of(place.lat);
  return {lat.cos * std::cos(place.lon), lat.cos * std::sin(place.lon), lat.sin};
}

// The four factors of Heron's formula.
struct HeronFactors {
  HeronFactors(double z0, double z1, double z2) {
    const double s = (z0 + z1 + z2) / 2;
    values = {s, s - z0, s - z1, s - z2};
  }

  double Product() const { return values[0] * values[1] * values[2] * values[3]; }

  // The root of the product of their sines over that of themselves; 0 beyond the rim of the map.
  double SphericalRatio() const {
    double ratio = 1;
    for (const double value : values) ratio *= value == 0 ? 1 : std::sin(value) / value;
    return std::sqrt(std::max(ratio, 0.0));
  }

  // There it is the first sine that vanishes, and the plane formula that is exact.
  bool IsNearerToCut() const {
    return kPi - values[0] < std::min({values[1], values[2], values[3]});
  }

  std::array<double, 4> values;
};

class TwoPointEquidistant {
 public:
  static constexpr bool kMadePerCall = true;

  explicit TwoPointEquidistant(const MapParameters& p)
      : m_points(p),
        m_aroundOne(p.OnSphere(p.a)
                        .With(KX_SLOT_CENTRAL_MERIDIAN, m_points.first.lon)
                        .With(KX_SLOT_LATITUDE_OF_ORIGIN, m_points.first.lat)),
        m_radius(p.a),
        m_half(SinCos::Of(m_points.separation / 2)) {
    const Vector3 first = PointOfUnitSphere(m_points.first);
    const Vector3 second = PointOfUnitSphere(m_points.second);
    m_up = UnitVector(first + second);
    const Vector3 chord = second - first;
    m_along = UnitVector(chord - Dot(chord, m_up) * m_up);
    m_across = {m_up.y * m_along.z - m_up.z * m_along.y, m_up.z * m_along.x - m_up.x * m_along.z,
                m_up.x * m_along.y - m_up.y * m_along.x};
  }

  bool valid() const { return m_points.valid(); }

  XY Forward(LonLat point) const {
    if (m_points.coincide()) return m_aroundOne.Forward(point);
    const Vector3 place = PointOfUnitSphere(point);
    const double up = Dot(place, m_up);
    const double along = Dot(place, m_along);
    const double across = Dot(place, m_across);
    const auto distanceTo = [&](double side) {
      const double sideways = along * m_half.cos - side * up * m_half.sin;
      return std::atan2(std::sqrt(across * across + sideways * sideways),
                        up * m_half.cos + side * along * m_half.sin);
    };
    const double z0 = m_points.separation;
    const double z1 = distanceTo(-1);
    const double z2 = distanceTo(1);
    const HeronFactors factors(z0, z1, z2);
    const double ratio = factors.SphericalRatio();
    const double twiceArea = factors.IsNearerToCut() || ratio == 0
                                 ? 2 * SignOf(across) * std::sqrt(std::fabs(factors.Product()))
                                 : across * 2 * m_half.sin * m_half.cos / ratio;
    return {m_radius * (z1 - z2) * (z1 + z2) / (2 * z0), m_radius * twiceArea / z0};
  }

  LonLat Inverse(XY point) const {
    if (m_points.coincide()) return m_aroundOne.Inverse(point);
    const double x = point.x / m_radius;
    const double y = point.y / m_radius;
    const double z0 = m_points.separation;
    const double z1 = kx_hypot(x + z0 / 2, y);
    const double z2 = kx_hypot(x - z0 / 2, y);
    const SinCos mean = SinCos::Of((z1 + z2) / 2);
    const SinCos halfDifference = SinCos::Of(x * z0 / (z1 + z2));
    const double across =
        y * z0 * HeronFactors(z0, z1, z2).SphericalRatio() / (2 * m_half.sin * m_half.cos);
    const Vector3 place = mean.cos * halfDifference.cos / m_half.cos * m_up +
                          mean.sin * halfDifference.sin / m_half.sin * m_along + across * m_across;
    return {std::atan2(place.y, place.x), std::atan2(place.z, kx_hypot(place.x, place.y))};
  }

 private:
  ControlPoints m_points;
  AzimuthalEquidistant m_aroundOne;
  double m_radius;
  SinCos m_half;  // of the separation
  // The axes at the midpoint: out of the sphere, towards the second point, and to the left of that.
  Vector3 m_up;
  Vector3 m_along;
  Vector3 m_across;
};

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return ProjectOutline<TwoPointEquidistant>(NewTwoPointOutline(p), p);
}

using TwoPointParameters =
    Parameters<Required(KX_PAR_LONGITUDE_OF_1ST_POINT), Required(KX_PAR_LONGITUDE_OF_2ND_POINT),
               Required(KX_PAR_LATITUDE_OF_1ST_POINT), Required(KX_PAR_LATITUDE_OF_2ND_POINT)>;

}  // namespace

ControlPoints::ControlPoints(const MapParameters& p)
    : first{p[KX_SLOT_LONGITUDE_OF_1ST_POINT], p[KX_SLOT_STANDARD_PARALLEL_1]},
      second{p[KX_SLOT_LONGITUDE_OF_2ND_POINT], p[KX_SLOT_STANDARD_PARALLEL_2]} {
  double azimuth;
  kx_geodesic_inverse(1, 0, first.lon, first.lat, second.lon, second.lat, &separation, &azimuth,
                      nullptr);
  kx_geodesic_direct(1, 0, first.lon, first.lat, separation / 2, azimuth, &middle.lon, &middle.lat);
}

extern constexpr ProjectionMethod kTwoPointEquidistantMethod =
    MethodOf<TwoPointEquidistant, TwoPointParameters>({
        .horizon_gcs = kx_two_point_equidistant_horizon_gcs,
        .horizon_pcs = Outline,
        .properties = kx_two_point_equidistant_properties,
    });

}  // namespace tabrinx
