// The Earth as seen from outside, on the plane that touches it at the centre of the map. With
// (east, north, up) the place of a point relative to that centre:
// - Orthographic, always of a sphere: (x, y) = (east, north), for the near side only.
// - Local: the same of the spheroid and of both sides, turned and scaled.
// - Vertical_Near_Side_Perspective, from the height h: (x, y) = (east, north) h / (h - up).
// Each inverse follows the line of sight to where it first meets the spheroid.

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/azimuthal/cap.h"

namespace tabrinx {
namespace {

// What rounding may put a point of the rim beyond it, as a share of the radius.
constexpr double kRimTolerance = 4 * KX_TOLERANCE;
constexpr double kFineStep = 0.1;
constexpr Vector3 kDown = {0, 0, -1};

class TangentPlane {
 public:
  explicit TangentPlane(const MapParameters& p)
      : m_aspect(CentreOfMap(p)), m_a(p.a), m_e2(p.e2), m_axisRatio(std::sqrt(1 - p.e2)) {
    const auto [sine, cosine] = m_aspect.centre();
    const double w = std::sqrt(1 - m_e2 * sine * sine);
    m_centre = {0, -m_a * m_e2 * sine * cosine / w, m_a * w};
  }

  // From the middle of the Earth.
  Vector3 centre() const { return m_centre; }

  Vector3 NormalAt(LonLat point) const {
    return m_aspect.DirectionOf(point.lon, SinCos::Of(point.lat));
  }

  // Of the point of the surface with this normal, from the centre of the map.
  Vector3 OffsetOf(Vector3 normal) const {
    const Vector3 axis = {0, m_aspect.centre().cos, m_aspect.centre().sin};
    const double sine = Dot(normal, axis);
    return m_a / std::sqrt(1 - m_e2 * sine * sine) * (normal - m_e2 * sine * axis) - m_centre;
  }

  // Where a line through a point of the plane enters the spheroid, if it does.
  LonLat FirstHit(XY through, Vector3 along) const {
    const Vector3 start = OnUnitSphere(m_centre + Vector3{through.x, through.y, 0});
    const Vector3 direction = UnitVector(OnUnitSphere(along));
    const Vector3 nearest = start - Dot(start, direction) * direction;
    const double halfChord2 = 1 - Dot(nearest, nearest);
    if (!(halfChord2 >= -2 * kRimTolerance)) return kNoLonLat;
    const auto [lon, reduced] =
        m_aspect.PlaceOfGlobal(nearest - std::sqrt(std::max(halfChord2, 0.0)) * direction);
    return {lon, std::atan2(reduced.sin, m_axisRatio * reduced.cos)};
  }

 private:
  // In the space in which the spheroid is the unit sphere.
  Vector3 OnUnitSphere(Vector3 local) const {
    const Vector3 global = 1 / m_a * m_aspect.ToGlobal(local);
    return {global.x, global.y, global.z / m_axisRatio};
  }

  AzimuthalAspect m_aspect;
  double m_a;
  double m_e2;
  double m_axisRatio;
  Vector3 m_centre;
};

class Orthographic {
 public:
  explicit Orthographic(const MapParameters& p) : m_plane(p.OnSphere(p.a)), m_radius(p.a) {}

  XY Forward(LonLat point) const {
    const Vector3 normal = m_plane.NormalAt(point);
    return normal.z >= -KX_TOLERANCE ? XY{m_radius * normal.x, m_radius * normal.y} : kNoXY;
  }
  LonLat Inverse(XY point) const { return m_plane.FirstHit(point, kDown); }

 private:
  TangentPlane m_plane;
  double m_radius;
};

// The y axis points along the azimuth.
class Local {
 public:
  explicit Local(const MapParameters& p)
      : m_plane(p), m_turn(SinCos::Of(p[KX_SLOT_AZIMUTH])), m_scale(p[KX_SLOT_SCALE_FACTOR]) {}

  XY Forward(LonLat point) const {
    const Vector3 offset = m_scale * m_plane.OffsetOf(m_plane.NormalAt(point));
    return {m_turn.cos * offset.x - m_turn.sin * offset.y,
            m_turn.sin * offset.x + m_turn.cos * offset.y};
  }
  LonLat Inverse(XY point) const {
    return m_plane.FirstHit({(m_turn.cos * point.x + m_turn.sin * point.y) / m_scale,
                             (m_turn.cos * point.y - m_turn.sin * point.x) / m_scale},
                            kDown);
  }

 private:
  TangentPlane m_plane;
  SinCos m_turn;
  double m_scale;
};

class VerticalPerspective {
 public:
  explicit VerticalPerspective(const MapParameters& p) : m_plane(p), m_height(p[KX_SLOT_HEIGHT]) {
    // The horizon is taken from the sphere of the equator.
    m_horizonCosine = p.a / kx_hypot(m_plane.centre().y, m_plane.centre().z + m_height);
    if (m_horizonCosine >= 1) {
      // A low eye lies inside that sphere. It sees at least as far as over the flattest ground.
      const double flattest = p.a / std::sqrt(1 - p.e2);
      m_horizonCosine = flattest / (flattest + m_height);
    }
  }

  bool valid() const { return m_height > KX_TOLERANCE; }

  // Of the angle from the centre to the horizon.
  double horizon_cosine() const { return m_horizonCosine; }

  XY Forward(LonLat point) const {
    const Vector3 normal = m_plane.NormalAt(point);
    if (normal.z < m_horizonCosine - KX_TOLERANCE) return kNoXY;
    const Vector3 offset = m_plane.OffsetOf(normal);
    const double factor = m_height / (m_height - offset.z);
    return {factor * offset.x, factor * offset.y};
  }
  LonLat Inverse(XY point) const { return m_plane.FirstHit(point, {point.x, point.y, -m_height}); }

 private:
  TangentPlane m_plane;
  double m_height;
  double m_horizonCosine;
};

// Nearly the hemisphere. For a centre close to the equator it stays clear of the poles.
ValidCap NearSide(const MapParameters& p) {
  constexpr double kMargin = 6e-5;
  constexpr double kCloseToEquator = 0.5 * kRadiansPerDegree;
  const double lat = std::fabs(CentreOfMap(p).lat);
  return {CentreOfMap(p), kHalfPi - (lat < kCloseToEquator ? lat : 0) - kMargin, kFineStep};
}

// The outline lies a little farther out.
ValidCap WholeNearSide(const MapParameters& p) {
  constexpr double kMargin = 2e-5;
  return {CentreOfMap(p), kHalfPi - kMargin, kFineStep};
}

ValidCap CapInSight(const MapParameters& p) {
  constexpr double kMargin = 2e-5;
  const VerticalPerspective map(p);
  const double cosine = map.valid() ? map.horizon_cosine() : kx_nan();
  return {CentreOfMap(p), std::acos(cosine) - (1 - cosine) * kMargin, kFineStep};
}

double Radius(const MapParameters& p) { return p.a; }
double AuxiliaryDiscRadius(const MapParameters& p) { return AuxiliarySphere(p).radius(); }

int LocalProperties(kx_properties* properties, const kx_projcs*, const double* spheroid,
                    double angularFactor, double* values) {
  const MapParameters p(spheroid, values);
  const LonLat centre = CentreOfMap(p);
  const double azimuth = kx_angle_normalize(p[KX_SLOT_AZIMUTH]);
  const bool polar = IsPole(centre.lat);
  properties->flags |= KX_PROPERTY_CONVEX | WholeNearSide(p).PoleFlags();
  if (polar || IsAlongMeridian(azimuth)) properties->flags |= KX_PROPERTY_REGULAR;
  properties->pole_longitude =
      (polar ? TurnAtPole(centre.lat, azimuth) : centre.lon) / angularFactor;
  return 0;
}

constexpr kx_properties_fn kOrthographicProperties =
    PropertiesBy<CapFlags<WholeNearSide>, KX_SLOT_LONGITUDE_OF_CENTER>;

using LocalParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_LONGITUDE_OF_CENTER),
               Required(KX_PAR_LATITUDE_OF_CENTER), Required(KX_PAR_AZIMUTH)>;

}  // namespace

extern constexpr ProjectionMethod kOrthographicMethod = MethodOf<Orthographic, CentreParameters>({
    .horizon_gcs = CapRegion<NearSide>,
    .horizon_pcs = CapOutline<Orthographic, WholeNearSide>,
    .properties = kOrthographicProperties,
    .extent = DiscExtent<Radius>,
});

extern constexpr ProjectionMethod kOrthographicAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<Orthographic>, WithSphereType<CentreParameters>>({
        .horizon_gcs = RegionOnAuxiliarySphere<CapRegion<NearSide>>,
        .horizon_pcs = OutlineOnAuxiliarySphere<CapOutline<Orthographic, NearSide>>,
        .properties = kOrthographicProperties,
        .extent = DiscExtent<AuxiliaryDiscRadius>,
    });

extern constexpr ProjectionMethod kLocalMethod = MethodOf<Local, LocalParameters>({
    .horizon_gcs = CapRegion<NearSide>,
    .horizon_pcs = CapOutline<Local, WholeNearSide>,
    .properties = LocalProperties,
});

extern constexpr ProjectionMethod kVerticalPerspectiveMethod =
    MethodOf<VerticalPerspective, CentreParameters::And<Required(KX_PAR_HEIGHT)>>({
        .horizon_gcs = CapRegion<CapInSight>,
        .horizon_pcs = CapOutline<VerticalPerspective, CapInSight>,
        .properties = PropertiesBy<CapFlags<CapInSight>, KX_SLOT_LONGITUDE_OF_CENTER>,
    });

}  // namespace tabrinx
