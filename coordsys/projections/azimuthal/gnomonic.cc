// The gnomonic projections, from the middle of the Earth onto the plane that touches it at the
// centre of the map. With (east, north, up) the direction of a point from that middle:
//   x = d east / up,   y = d north / up + y0
// where d is the distance of the plane from the middle and (0, y0) the foot of that distance. Only
// the hemisphere around the centre has an image. Gnomonic is Gnomonic_Ellipsoidal on a sphere.

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/azimuthal/cap.h"

namespace tabrinx {
namespace {

constexpr double kCapRadius = 75 * kRadiansPerDegree;

class EllipsoidalGnomonic {
 public:
  explicit EllipsoidalGnomonic(const MapParameters& p) : m_aspect(CentreOfMap(p)), m_e2(p.e2) {
    const double w = kx_radius_w(m_e2, CentreOfMap(p).lat);
    m_distance = p.a * w;
    m_foot = p.a * m_e2 * m_aspect.centre().sin * m_aspect.centre().cos / w;
  }

  double distance() const { return m_distance; }
  double foot() const { return m_foot; }

  XY Forward(LonLat point) const {
    const SinCos geocentric =
        SinCos::Towards((1 - m_e2) * std::sin(point.lat), std::cos(point.lat));
    const Vector3 direction = m_aspect.DirectionOf(point.lon, geocentric);
    if (direction.z <= KX_TOLERANCE) return kNoXY;
    const double factor = m_distance / direction.z;
    return {factor * direction.x, factor * direction.y + m_foot};
  }

  LonLat Inverse(XY point) const {
    const Vector3 ray = {point.x, point.y - m_foot, m_distance};
    const double size = std::max({std::fabs(ray.x), std::fabs(ray.y), ray.z});
    const auto [lon, lat] = m_aspect.PlaceOf(1 / size * ray);
    return {lon, std::atan2(lat.sin, (1 - m_e2) * lat.cos)};
  }

 private:
  AzimuthalAspect m_aspect;
  double m_e2;
  double m_distance;
  double m_foot;
};

struct Gnomonic : EllipsoidalGnomonic {
  explicit Gnomonic(const MapParameters& p) : EllipsoidalGnomonic(p.OnSphere(p.a)) {}
};

ValidCap Cap(const MapParameters& p) { return {CentreOfMap(p), kCapRadius}; }

// The cap is one of directions from the middle of the Earth.
kx_horizon* ToGeodetic(kx_horizon* list, double e2) {
  if (IsSphere(e2)) return list;
  return ChangeLatitudes(list, [e2](double lat) { return kx_lat_geocentric_to_geodetic(e2, lat); });
}

kx_horizon* EllipsoidalRegion(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return ToGeodetic(Cap(p).Region(), p.e2);
}

kx_horizon* EllipsoidalOutline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return ProjectOutline<EllipsoidalGnomonic>(ToGeodetic(Cap(p).Outline(), p.e2), p);
}

bool EllipsoidalExtent(const kx_projcs* projcs, double* minimum, double* maximum) {
  if (!projcs) return false;
  const EllipsoidalGnomonic map(ParametersOf(*projcs));
  return ExtentOfDisc(*projcs, map.distance() * std::tan(kCapRadius), map.foot(), minimum, maximum);
}

double Radius(const MapParameters& p) { return p.a * std::tan(kCapRadius); }
double AuxiliaryDiscRadius(const MapParameters& p) {
  return Radius(AuxiliarySphere(p).ToSphere(p));
}

constexpr kx_properties_fn kProperties = PropertiesBy<CapFlags<Cap>, KX_SLOT_LONGITUDE_OF_CENTER>;

}  // namespace

extern constexpr ProjectionMethod kGnomonicEllipsoidalMethod =
    MethodOf<EllipsoidalGnomonic, CentreParameters>({
        .horizon_gcs = EllipsoidalRegion,
        .horizon_pcs = EllipsoidalOutline,
        .properties = kProperties,
        .extent = EllipsoidalExtent,
    });

extern constexpr ProjectionMethod kGnomonicMethod = MethodOf<Gnomonic, CentreParameters>({
    .horizon_gcs = CapRegion<Cap>,
    .horizon_pcs = CapOutline<Gnomonic, Cap>,
    .properties = kProperties,
    .extent = DiscExtent<Radius>,
});

extern constexpr ProjectionMethod kGnomonicAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<Gnomonic>, WithSphereType<CentreParameters>>({
        .horizon_gcs = RegionOnAuxiliarySphere<CapRegion<Cap>>,
        .horizon_pcs = OutlineOnAuxiliarySphere<CapOutline<Gnomonic, Cap>>,
        .properties = kProperties,
        .extent = DiscExtent<AuxiliaryDiscRadius>,
    });

}  // namespace tabrinx
