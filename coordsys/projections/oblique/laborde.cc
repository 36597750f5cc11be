// Laborde_Oblique_Mercator, the projection of Madagascar. The ellipsoid goes onto its Gaussian
// sphere, that by a transverse Mercator projection about the centre onto w = u + i v, and a cubic
// term turns the line of true scale from the meridian to the azimuth:
//   y + i x = R k0 (w + G w³),   G = sin azimuth (sin azimuth + i cos azimuth) / 6

#include "coordsys/geodesy/complex_values.h"
#include "coordsys/projections/frame/gaussian_sphere.h"
#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/oblique/description.h"

namespace tabrinx {
namespace {

// Of the valid cap, on the sphere.
constexpr double kCapRadius = kPi / 3;
constexpr double kCapStep = 0.25;

GaussianSphere SphereOf(const MapParameters& p) {
  return {p.a, p.e2, p[KX_SLOT_LATITUDE_OF_CENTER]};
}

class Laborde {
 public:
  explicit Laborde(const MapParameters& p)
      : m_meridian(p[KX_SLOT_LONGITUDE_OF_CENTER]),
        m_sphere(SphereOf(p)),
        m_centre(SinCos::Towards(m_sphere.centre_tangent(), 1)),
        m_radius(m_sphere.radius() * p[KX_SLOT_SCALE_FACTOR]) {
    const SinCos azimuth = SinCos::Of(p[KX_SLOT_AZIMUTH]);
    m_cubic = azimuth.sin / 6 * kx_cx{azimuth.sin, azimuth.cos};
  }

  XY Forward(LonLat point) const {
    // The point is the direction (cos lon, sin lon, tangent), here turned about its second axis.
    const SinCos lon = SinCos::Of(m_sphere.exponent() * m_meridian.DifferenceTo(point.lon));
    const double tangent = m_sphere.TangentOf(point.lat);
    const double ahead = lon.cos * m_centre.cos + tangent * m_centre.sin;
    const double north = tangent * m_centre.cos - lon.cos * m_centre.sin;
    const double inMeridian = std::hypot(ahead, north);
    if (IsNearZero(inMeridian)) return kNoXY;
    const kx_cx w = {std::atan2(north, ahead), std::asinh(lon.sin / inMeridian)};
    const kx_cx plane = w + m_cubic * w * w * w;
    return {m_radius * plane.im, m_radius * plane.re};
  }

  LonLat Inverse(XY point) const {
    const kx_cx w = SolveCubic({point.y / m_radius, point.x / m_radius});
    const SinCos lat = SinCos::Of(w.re) + m_centre;
    const double east = std::sinh(w.im);
    const double fromAxis = std::hypot(lat.cos, east);
    if (IsNearZero(fromAxis)) return {m_meridian.LongitudeAt(0), SignOf(lat.sin) * kHalfPi};
    return {m_meridian.LongitudeAt(std::atan2(east, lat.cos) / m_sphere.exponent()),
            m_sphere.LatitudeOfTangent(lat.sin / fromAxis)};
  }

 private:
  // The root near `plane` of w + G w³ = plane, by Newton's method; NaN unless it settles.
  kx_cx SolveCubic(kx_cx plane) const {
    constexpr int kMaxSteps = 50;
    kx_cx w = plane;
    for (int i = 0; i < kMaxSteps; ++i) {
      const kx_cx bend = m_cubic * w * w;
      const kx_cx miss = w + bend * w - plane;
      if (IsNearZero(kx_cx_abs(miss))) return w;
      w = w - miss / (kx_cx{1} + 3 * bend);
    }
    return {kx_nan(), kx_nan()};
  }

  CentralMeridian m_meridian;
  GaussianSphere m_sphere;
  SinCos m_centre;  // its latitude on the sphere
  double m_radius;
  kx_cx m_cubic;
};

// Carries a list, which may be null, from the sphere back to the ellipsoid, where the sphere's
// longitude 0 is `meridian`.
kx_horizon* FromSphere(kx_horizon* list, const GaussianSphere& sphere, double meridian) {
  for (int i = 0; list && i < list->npoints; ++i) {
    double& lon = list->points[2 * i];
    double& lat = list->points[2 * i + 1];
    lon = lon / sphere.exponent() + meridian;
    if (!IsPole(lat)) lat = sphere.LatitudeOfTangent(std::tan(lat));
  }
  return list;
}

// The sphere does not close around the ellipsoid, so of a band around a pole only one turn is used.
kx_horizon* NewSingleTurn(const kx_horizon& band, double pole) {
  RingBuilder ring(band.npoints + 3);
  std::optional<double> lastLongitude;
  for (int i = 0; i < band.npoints; ++i) {
    const LonLat point = PointOf(band, i);
    if (!(std::fabs(point.lon) <= kPi)) continue;
    if (!lastLongitude) ring.Add({point.lon, pole});
    ring.Add(point);
    lastLongitude = point.lon;
  }
  if (!lastLongitude) return nullptr;
  ring.Add({*lastLongitude, pole});
  ring.Close();
  return ring.Finish();
}

kx_horizon* Region(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const LonLat centre = {kx_angle_normalize(p[KX_SLOT_LONGITUDE_OF_CENTER]),
                         p[KX_SLOT_LATITUDE_OF_CENTER]};
  if (IsSphere(p.e2)) return kx_horizon_cap(p.a, 0, centre.lon, centre.lat, kCapRadius, kCapStep);

  const GaussianSphere sphere = SphereOf(p);
  OwnedHorizon cap(
      kx_horizon_cap(p.a, 0, 0, std::atan(sphere.centre_tangent()), kCapRadius, kCapStep));
  if (!cap || IsPole(centre.lat)) return FromSphere(cap.release(), sphere, 0);

  const bool holdsPole =
      std::fabs(kx_lat_geodetic_to_conformal(p.e2, centre.lat)) > kHalfPi - kCapRadius;
  if (holdsPole) cap.reset(NewSingleTurn(*cap, SignOf(centre.lat) * kHalfPi));
  if (cap) cap->wrap = WrapAround(centre.lon, holdsPole ? kPi / sphere.exponent() : kHalfPi);
  return FromSphere(cap.release(), sphere, centre.lon);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p = MapParameters(spheroid, values).With(KX_SLOT_LONGITUDE_OF_CENTER, 0);
  const GaussianSphere sphere = SphereOf(p);
  kx_horizon* cap =
      kx_horizon_cap_pcs(p.a, 0, 0, std::atan(sphere.centre_tangent()), kCapRadius, kCapStep);
  // A ring around a pole comes with longitudes beyond half a turn, which the exponent must not see.
  for (int i = 0; cap && i < cap->npoints; ++i)
    cap->points[2 * i] = kx_angle_normalize(cap->points[2 * i]);
  return ProjectOutline<Laborde>(FromSphere(cap, sphere, 0), p);
}

uint32_t Flags(const MapParameters& p) {
  const uint32_t poles = NearerPoleInside(p[KX_SLOT_LATITUDE_OF_CENTER], 30 * kRadiansPerDegree);
  return IsStraight(p[KX_SLOT_AZIMUTH]) ? poles | KX_PROPERTY_REGULAR : poles;
}

}  // namespace

extern constexpr ProjectionMethod kLabordeMethod = MethodOf<Laborde, CentreAndAzimuthParameters>({
    .horizon_gcs = Region,
    .horizon_pcs = Outline,
    .properties = PropertiesBy<Flags, KX_SLOT_LONGITUDE_OF_CENTER>,
});

}  // namespace tabrinx
