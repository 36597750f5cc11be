/*
 * Maps points by their distance and azimuth from the centre. Both directions branch on whether the
 * centre is a pole: there the meridian arc gives the distance, elsewhere a geodesic is solved.
 * Longitudes are counted from the central meridian in between, so Inverse adds it back last.
 */
#include "coordsys/projections/azimuthal/equidistant.h"

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/projections/azimuthal/cap.h"

namespace tabrinx {
namespace {

// Near the antipode of an ellipsoid the shortest lines cross, the sooner the flatter it is.
double CapRadius(const MapParameters& p) {
  const double flattening = 1 - std::sqrt(1 - p.e2);
  // For a flattening of 1/298 and a centre on the equator this is about 179.4 - 0.25 = 179.15
  // degrees. The cosine lets the loss shrink towards the poles.
  return kPi * (1 - flattening * std::cos(OriginOfMap(p).lat)) - 0.25 * kRadiansPerDegree;
}

ValidCap Cap(const MapParameters& p) { return CapOfWorld(p, CapRadius(p)); }
ValidCap AuxiliaryCap(const MapParameters& p) {
  // On a sphere the shortest lines meet only at the antipode itself, so a far smaller margin will
  // do.
  return CapOfWorld(p, 179.9999 * kRadiansPerDegree);
}
uint32_t Flags(const MapParameters& p) { return FlagsOfWorld(p, CapRadius(p)); }
double AuxiliaryDiscRadius(const MapParameters& p) { return kPi * RadiusOfWorldDisc(p); }

}  // namespace

AzimuthalEquidistant::AzimuthalEquidistant(const MapParameters& p)
    : m_meridian(p), m_arc(p.a, p.e2), m_a(p.a), m_e2(p.e2), m_lat0(OriginOfMap(p).lat) {}

XY AzimuthalEquidistant::Forward(LonLat point) const {
  const double lon = m_meridian.DifferenceTo(point.lon);
  double distance;
  double azimuth;
  if (IsPole(m_lat0)) {
    // From the north pole, the equator lies one quarter away and the south pole two.
    distance = m_arc.quarter() - SignOf(m_lat0) * m_arc.Of(point.lat);
    azimuth = TurnAtPole(m_lat0, lon);
  } else {
    kx_geodesic_inverse(m_a, m_e2, 0, m_lat0, lon, point.lat, &distance, &azimuth, nullptr);
  }
  const SinCos heading = SinCos::Exact(azimuth);
  return {distance * heading.sin, distance * heading.cos};
}

LonLat AzimuthalEquidistant::Inverse(XY point) const {
  const double distance = kx_hypot(point.x, point.y);
  // The centre has no azimuth, so it is returned directly.
  if (IsNearZero(distance)) return {m_meridian.LongitudeAt(0), m_lat0};
  LonLat place;
  if (IsPole(m_lat0)) {
    const double side = SignOf(m_lat0);
    // Around the north pole the central meridian runs down the map, so a point with x = 0 and
    // negative y gets longitude 0; around the south pole it runs up.
    place.lon = std::atan2(point.x, -side * point.y);
    place.lat = LonLat::Normalized(0, side * m_arc.ToLatitude(m_arc.quarter() - distance)).lat;
  } else {
    kx_geodesic_direct(m_a, m_e2, 0, m_lat0, distance, std::atan2(point.x, point.y), &place.lon,
                       &place.lat);
  }
  return {m_meridian.LongitudeAt(place.lon), place.lat};
}

extern constexpr ProjectionMethod kAzimuthalEquidistantMethod =
    MethodOf<AzimuthalEquidistant, OriginParameters>({
        .horizon_gcs = CapRegion<Cap>,
        .horizon_pcs = CapOutline<AzimuthalEquidistant, Cap>,
        .properties = PropertiesBy<Flags>,
    });

extern constexpr ProjectionMethod kAzimuthalEquidistantAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<AzimuthalEquidistant>, WithSphereType<OriginParameters>>({
        .horizon_gcs = WorldRegionOnAuxiliarySphere<AuxiliaryCap>,
        .horizon_pcs = OutlineOnAuxiliarySphere<CapOutline<AzimuthalEquidistant, AuxiliaryCap>>,
        .properties = PropertiesBy<Flags>,
        .extent = DiscExtent<AuxiliaryDiscRadius>,
    });

}  // namespace tabrinx
