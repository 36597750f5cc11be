/*
 * Chains a conformal sphere, a turned aspect, Lambert's cone and a change of axes to map a
 * position to the plane, and undoes them in reverse order for the inverse. The cone's origin is
 * its apex, so the axes turn and scale about that point. The outline takes Lambert's horizon on
 * the same sphere through the same axes. Zero scales must be replaced before a map is built,
 * because the inverse divides by both.
 */
#include "coordsys/projections/conic/krovak.h"

#include "coordsys/projections/azimuthal/aspect.h"
#include "coordsys/projections/conic/conformal.h"
#include "coordsys/projections/frame/gaussian_sphere.h"

namespace tabrinx {
namespace {

// Those of Lambert's cone on the turned sphere, with the origin at its apex.
MapParameters ParametersOfCone(const MapParameters& p) {
  const double parallel = p[KX_SLOT_STANDARD_PARALLEL_1];
  // Equal parallels make the cone tangent. The origin follows the parallel's side: -30 degrees
  // puts it at the south pole.
  return p.OnSphere(GaussianSphere(p.a, p.e2, CentreOfMap(p).lat).radius())
      .Centred()
      .With(KX_SLOT_STANDARD_PARALLEL_2, parallel)
      .With(KX_SLOT_LATITUDE_OF_ORIGIN, SignOf(std::sin(parallel)) * kHalfPi);
}

// From the east and north of the cone to the axes of the system, and back.
class Axes {
 public:
  explicit Axes(const MapParameters& p)
      : m_scale{p[KX_SLOT_X_SCALE], p[KX_SLOT_Y_SCALE]},
        m_turn(SinCos::Of(p[KX_SLOT_XY_PLANE_ROTATION])) {}

  // Swapping east and north is itself a reflection, so scales of opposite sign cancel it.
  bool mirrors() const { return m_scale.x * m_scale.y > 0; }

  // With scales -1 and 1 and a quarter turn, (3, 4) becomes x = 4, y = -3 and turns back into (3,
  // 4).
  XY FromCone(XY point) const {
    const double x = -point.y * m_scale.x;
    const double y = -point.x * m_scale.y;
    return {m_turn.cos * x - m_turn.sin * y, m_turn.sin * x + m_turn.cos * y};
  }
  XY ToCone(XY point) const {
    return {(m_turn.sin * point.x - m_turn.cos * point.y) / m_scale.y,
            -(m_turn.cos * point.x + m_turn.sin * point.y) / m_scale.x};
  }

 private:
  XY m_scale;
  SinCos m_turn;
};

class Krovak {
 public:
  // The aspect reads the cone's constant, so m_cone must stay declared before m_aspect. On a
  // southern cone the apex is the turned south pole, hence the change of sign.
  explicit Krovak(const MapParameters& p)
      : m_meridian(CentreOfMap(p).lon),
        m_sphere(p.a, p.e2, CentreOfMap(p).lat),
        m_cone(ParametersOfCone(p)),
        m_aspect(0, {std::cos(p[KX_SLOT_AZIMUTH]),
                     SignOf(m_cone.constant()) * std::sin(p[KX_SLOT_AZIMUTH])}),
        m_axes(p) {}

  bool valid() const { return m_cone.valid() && std::fabs(m_cone.constant()) >= kFlattestCone; }

  XY Forward(LonLat point) const {
    // The ellipsoid takes more than one turn of the sphere. What would overlap has no image.
    constexpr double kRimTolerance = 1e-12;
    // With an exponent of 1.0005, points more than about 179.91 degrees from the centre's meridian
    // pass half a turn and get no image.
    const double lon = m_sphere.exponent() * m_meridian.DifferenceTo(point.lon);
    if (std::fabs(lon) > kPi + kRimTolerance) return kNoXY;
    const Vector3 direction =
        m_aspect.DirectionOf(lon, SinCos::Towards(m_sphere.TangentOf(point.lat), 1));
    const LonLat turned = {std::atan2(direction.x, -direction.y),
                           std::atan2(direction.z, kx_hypot(direction.x, direction.y))};
    // The cone clamps latitudes before taking a radius, so the apex is set to the exact origin
    // here. The opposite pole goes on through the cone.
    if (IsPole(turned.lat) && turned.lat * m_cone.constant() > 0) return {0, 0};
    return m_axes.FromCone(m_cone.Forward(turned));
  }

  LonLat Inverse(XY point) const {
    const LonLat turned = m_cone.Inverse(m_axes.ToCone(point));
    const SinCos lon = SinCos::Of(turned.lon);
    const SinCos lat = SinCos::Of(turned.lat);
    const auto place = m_aspect.PlaceOf({lat.cos * lon.sin, -lat.cos * lon.cos, lat.sin});
    return {m_meridian.LongitudeAt(place.lon / m_sphere.exponent()),
            m_sphere.LatitudeOfTangent(place.lat.sin / place.lat.cos)};
  }

 private:
  CentralMeridian m_meridian;
  GaussianSphere m_sphere;
  ConformalCone m_cone;
  AzimuthalAspect m_aspect;  // of the north pole of the turned sphere
  Axes m_axes;
};

// An absent scale reads as 0.
void Fixup(kx_parameter* const*, double* values) {
  for (const int slot : {KX_SLOT_X_SCALE, KX_SLOT_Y_SCALE}) {
    // An explicit 0 also becomes 1.
    if (values[slot] == 0) values[slot] = 1;
  }
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  if (!Krovak(p).valid()) return nullptr;
  MapParameters cone = ParametersOfCone(p);
  const double sphere[] = {cone.a, cone.e2};
  kx_horizon* ring = kx_lambert_conformal_conic_horizon_pcs(sphere, cone.values.data());
  if (!ring) return nullptr;
  const Axes axes(p);
  ConvertEach(ring->npoints, ring->points, [&axes](double x, double y) {
    return axes.FromCone({x, y});
  });
  // A mirrored ring runs the other way round, so its points are reversed to keep the direction
  // Lambert's ring had.
  return axes.mirrors() ? ReversedRing(ring) : ring;
}

using KrovakParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_LONGITUDE_OF_CENTER),
               Required(KX_PAR_LATITUDE_OF_CENTER), Required(KX_PAR_PSEUDO_STANDARD_PARALLEL_1),
               Required(KX_PAR_AZIMUTH), Optional(KX_PAR_X_SCALE), Optional(KX_PAR_Y_SCALE),
               Optional(KX_PAR_XY_PLANE_ROTATION)>;

}  // namespace

extern constexpr ProjectionMethod kKrovakMethod = MethodOf<Krovak, KrovakParameters>({
    .fixup = Fixup,
    .horizon_gcs = kx_krovak_horizon_gcs,
    .horizon_pcs = Outline,
    .properties = kx_krovak_properties,
});

}  // namespace tabrinx
