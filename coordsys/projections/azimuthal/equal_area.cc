// Lambert's azimuthal equal-area projection. With (east, north, up) the direction of a point on the
// authalic sphere of radius R, seen from the centre:
//   x = k D east,   y = k north / D,   k = R sqrt(2 / (1 + up))
// where D makes the scale at the centre the same in all directions. The antipode of a pole is the
// rim of the map; that of any other centre has no image.

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/azimuthal/cap.h"
#include "coordsys/projections/frame/spherical_latitude.h"

namespace tabrinx {
namespace {

constexpr double kCapRadius = 179.75 * kRadiansPerDegree;

class AzimuthalEqualArea {
 public:
  explicit AzimuthalEqualArea(const MapParameters& p)
      : m_authalic(p.e2), m_aspect(OriginOfMap(p), m_authalic.Of(OriginOfMap(p).lat)) {
    const double lat0 = OriginOfMap(p).lat;
    const double radius = kx_radius_authalic(p.a, p.e2);
    const double parallel = kx_radius_prime_vertical(p.a, p.e2, lat0) * std::cos(lat0);
    const double stretch = m_aspect.is_polar() ? 1 : parallel / (radius * m_aspect.centre().cos);
    m_scale = {radius * stretch, radius / stretch};
  }

  XY Forward(LonLat point) const {
    const Vector3 direction = m_aspect.DirectionOf(point.lon, m_authalic.Of(point.lat));
    const double depth = OnePlusUp(direction);
    if (IsNearZero(depth) && !m_aspect.is_polar()) return kNoXY;
    const double factor = std::sqrt(2 / depth);
    return {m_scale.x * factor * direction.x, m_scale.y * factor * direction.y};
  }

  // What lies beyond the rim is the antipode.
  LonLat Inverse(XY point) const {
    const double u = point.x / m_scale.x;
    const double v = point.y / m_scale.y;
    const double chord = kx_hypot(u, v);
    const double halfSine = std::min(chord / 2, 1.0);
    const double halfCosine = std::sqrt((1 - halfSine) * (1 + halfSine));
    // A trace of the direction is kept on the rim, where it tells the longitude of a polar map.
    const double factor = std::max(halfCosine, Square(KX_TOLERANCE) / std::max(chord, 1.0));
    const auto [lon, lat] = m_aspect.PlaceOf({factor * u, factor * v, 1 - 2 * Square(halfSine)});
    return {lon, m_authalic.ToLatitude(lat)};
  }

 private:
  EqualAreaLatitude m_authalic;
  AzimuthalAspect m_aspect;
  XY m_scale;
};

ValidCap Cap(const MapParameters& p) { return CapOfWorld(p, kCapRadius); }
uint32_t Flags(const MapParameters& p) { return FlagsOfWorld(p, kCapRadius); }
double AuxiliaryDiscRadius(const MapParameters& p) { return 2 * RadiusOfWorldDisc(p); }

// The sphere on which the cap is drawn. That around a pole is one of geodetic latitudes.
AuxiliarySphere SphereOfCap(const MapParameters& p) {
  return AuxiliarySphere(p.With(KX_SLOT_AUXILIARY_SPHERE_TYPE, IsCentredOnPole(p)
                                                                   ? kAuthalicSphere
                                                                   : kAuthalicSphereAndLatitudes));
}

kx_horizon* Region(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const AuxiliarySphere sphere = SphereOfCap(p);
  return sphere.FromSphere(Cap(sphere.ToSphere(p)).Region());
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const AuxiliarySphere sphere = SphereOfCap(p);
  return ProjectOutline<AzimuthalEqualArea>(sphere.FromSphere(Cap(sphere.ToSphere(p)).Outline()),
                                            p);
}

bool Extent(const kx_projcs* projcs, double* minimum, double* maximum) {
  if (!projcs) return false;
  const MapParameters p = ParametersOf(*projcs);
  const AuxiliarySphere sphere = SphereOfCap(p);
  if (IsCentredOnPole(p)) return ExtentOfDisc(*projcs, 2 * sphere.radius(), 0, minimum, maximum);
  const double lat0 = sphere.ToSphere(OriginOfMap(p).lat);
  const auto edge = [&](double azimuth) {
    LonLat point;
    kx_geodesic_direct(1, 0, 0, lat0, kCapRadius, azimuth, &point.lon, &point.lat);
    return LonLat{point.lon, sphere.FromSphere(point.lat)};
  };
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN},
                        {edge(0), edge(kHalfPi), edge(kPi), edge(-kHalfPi)}, minimum, maximum);
}

}  // namespace

extern constexpr ProjectionMethod kAzimuthalEqualAreaMethod =
    MethodOf<AzimuthalEqualArea, OriginParameters>({
        .horizon_gcs = Region,
        .horizon_pcs = Outline,
        .properties = PropertiesBy<Flags>,
        .extent = Extent,
    });

extern constexpr ProjectionMethod kAzimuthalEqualAreaAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<AzimuthalEqualArea>, WithSphereType<OriginParameters>>({
        .horizon_gcs = WorldRegionOnAuxiliarySphere<Cap>,
        .horizon_pcs = OutlineOnAuxiliarySphere<Outline>,
        .properties = PropertiesBy<Flags>,
        .extent = DiscExtent<AuxiliaryDiscRadius>,
    });

}  // namespace tabrinx
