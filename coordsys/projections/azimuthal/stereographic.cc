// Stereographic and its kin:
// - Double_Stereographic draws Gauss's conformal sphere of the centre with the spherical formulas.
// - The polar forms have a fixed centre and take their scale from a standard parallel.
//   Polar_Stereographic is centred on the north pole, whatever the sign of that parallel.

#include "coordsys/projections/azimuthal/stereographic.h"

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/frame/gaussian_sphere.h"

namespace tabrinx {
namespace {

// cos chi / m at a pole, where both vanish.
double PolarRatio(double e2) {
  const double e = IsSphere(e2) ? 0 : std::sqrt(e2);
  return std::sqrt(std::pow(1 + e, 1 + e) * std::pow(1 - e, 1 - e));
}

class DoubleStereographic {
 public:
  explicit DoubleStereographic(const MapParameters& p)
      : m_onSphere(IsSphere(p.e2)),
        m_meridian(p),
        m_sphere(p.a, p.e2, p[KX_SLOT_LATITUDE_OF_ORIGIN]),
        m_squeezeFrom(kTwoPi / m_sphere.exponent() - kPi),
        m_plane(m_onSphere
                    ? p
                    : p.Centred()
                          .OnSphere(m_sphere.radius())
                          .With(KX_SLOT_LATITUDE_OF_ORIGIN, std::atan(m_sphere.centre_tangent()))) {
  }

  bool valid() const { return m_plane.valid(); }

  XY Forward(LonLat point) const {
    if (m_onSphere) return m_plane.Forward(point);
    double lon = m_meridian.DifferenceTo(point.lon);
    if (std::fabs(lon) > m_squeezeFrom) lon = (lon + SignOf(lon) * m_squeezeFrom) / 2;
    return m_plane.Forward({m_sphere.exponent() * lon, std::atan(m_sphere.TangentOf(point.lat))});
  }

  LonLat Inverse(XY point) const {
    const LonLat place = m_plane.Inverse(point);
    if (m_onSphere) return place;
    double lon = place.lon / m_sphere.exponent();
    if (std::fabs(lon) > m_squeezeFrom) lon = 2 * lon - SignOf(lon) * m_squeezeFrom;
    return {m_meridian.LongitudeAt(lon), m_sphere.LatitudeOfTangent(std::tan(place.lat))};
  }

 private:
  bool m_onSphere;
  CentralMeridian m_meridian;
  GaussianSphere m_sphere;
  // The ellipsoid takes more than one turn of the sphere. Longitudes beyond this difference are
  // squeezed to half their width, so that the two ends do not overlap.
  double m_squeezeFrom;
  Stereographic m_plane;
};

// The general parameters of a polar form. kSide is 1 for the north pole and -1 for the south pole.
template <int kSide>
MapParameters AtPole(const MapParameters& p) {
  const double e = IsSphere(p.e2) ? 0 : std::sqrt(p.e2);
  const double sine = kSide * std::sin(p[KX_SLOT_STANDARD_PARALLEL_1]);
  const double scale =
      (1 + sine) / 2 * PolarRatio(p.e2) *
      std::sqrt(std::pow((1 - e * sine) / (1 + e * sine), e) / (1 - Square(e * sine)));
  return p.With(KX_SLOT_SCALE_FACTOR, scale).With(KX_SLOT_LATITUDE_OF_ORIGIN, kSide * kHalfPi);
}

template <int kSide>
struct PolarStereographic : Stereographic {
  explicit PolarStereographic(const MapParameters& p) : Stereographic(AtPole<kSide>(p)) {}

  static ValidCap Cap(const MapParameters& p) { return StereographicCap(AtPole<kSide>(p)); }

  // Of the edge of the cap on the map; NaN when there is no map.
  static double Radius(const MapParameters& p) {
    const PolarStereographic map(p.Centred());
    const XY edge = map.Forward({0, kSide * (kHalfPi - Cap(p).radius)});
    return map.valid() ? std::fabs(edge.y) : kx_nan();
  }

  // A circle, clockwise from the x axis.
  static kx_horizon* Outline(const double* spheroid, double* values) {
    constexpr int kPoints = 1440;
    const double radius = Radius(MapParameters(spheroid, values));
    if (!std::isfinite(radius)) return nullptr;
    RingBuilder ring(kPoints + 1);
    for (int i = 0; i < kPoints; ++i) {
      const SinCos angle = SinCos::Of(-i * kTwoPi / kPoints);
      ring.Add({radius * angle.cos, radius * angle.sin});
    }
    ring.Close();
    return ring.Finish();
  }
};

template <int kSide>
constexpr ProjectionMethod PolarMethod() {
  using Map = PolarStereographic<kSide>;
  constexpr uint32_t kFlags = KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR |
                              (kSide > 0 ? NorthPole : SouthPole)(KX_POLE_INSIDE, KX_POLE_POINT);
  return MethodOf<Map, MeridianParameters::And<Required(KX_PAR_STANDARD_PARALLEL_1)>>({
      .horizon_gcs = CapRegion<Map::Cap>,
      .horizon_pcs = Map::Outline,
      .properties = kFixedProperties<kFlags>,
      .extent = DiscExtent<Map::Radius>,
  });
}

double RadiusOnAuxiliarySphere(const MapParameters& p) {
  return 2 * AuxiliarySphere(p).radius() * p[KX_SLOT_SCALE_FACTOR] *
         std::tan(StereographicCap(p).radius / 2);
}

using ScaledParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_CENTRAL_MERIDIAN),
               Optional(KX_PAR_LATITUDE_OF_ORIGIN)>;

template <class Map>
constexpr ProjectionMethod ObliqueMethod() {
  return MethodOf<Map, ScaledParameters>({
      .horizon_gcs = CapRegion<StereographicCap>,
      .horizon_pcs = CapOutline<Map, StereographicCap>,
      .properties = PropertiesBy<CapFlags<StereographicCap>>,
  });
}

}  // namespace

Stereographic::Stereographic(const MapParameters& p)
    : m_conformal(p.e2), m_aspect(OriginOfMap(p), m_conformal.Of(OriginOfMap(p).lat)) {
  const double lat0 = OriginOfMap(p).lat;
  const double ratio = m_aspect.is_polar()
                           ? PolarRatio(p.e2)
                           : m_aspect.centre().cos * kx_radius_w(p.e2, lat0) / std::cos(lat0);
  m_scale = 2 * p.a * p[KX_SLOT_SCALE_FACTOR] / ratio;
}

ValidCap StereographicCap(const MapParameters& p) {
  const double radius = kPi - kPi / 4 * p[KX_SLOT_SCALE_FACTOR];
  return {OriginOfMap(p), std::clamp(radius, kRadiansPerDegree, kPi - kRadiansPerDegree)};
}

extern constexpr ProjectionMethod kStereographicMethod = ObliqueMethod<Stereographic>();
extern constexpr ProjectionMethod kDoubleStereographicMethod = ObliqueMethod<DoubleStereographic>();
extern constexpr ProjectionMethod kNorthPolarStereographicMethod = PolarMethod<1>();
extern constexpr ProjectionMethod kSouthPolarStereographicMethod = PolarMethod<-1>();

extern constexpr ProjectionMethod kStereographicAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<Stereographic>, WithSphereType<ScaledParameters>>({
        .horizon_gcs = RegionOnAuxiliarySphere<CapRegion<StereographicCap>>,
        .horizon_pcs = OutlineOnAuxiliarySphere<CapOutline<Stereographic, StereographicCap>>,
        .properties = PropertiesBy<CapFlags<StereographicCap>>,
        .extent = DiscExtent<RadiusOnAuxiliarySphere>,
    });

}  // namespace tabrinx
