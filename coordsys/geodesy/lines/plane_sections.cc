// Stretched along its axis, the ellipsoid becomes the unit sphere of reduced latitudes. Planes stay
// planes, so there every section is a circle, and only lengths and azimuths need the way back.

#include "coordsys/geodesy/lines/plane_sections.h"

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/lines/great_circle.h"
#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/geodesy/vectors.h"

namespace tabrinx {
namespace {

enum class Plane { kThroughCentre, kThroughVertical };

// A point of the sphere with its local axes.
struct Station {
  Station(double e2, double lat, SinCos lon) {
    const SinCos reduced = ReducedLatitude(std::sqrt(1 - e2), lat);
    up = {reduced.cos * lon.cos, reduced.cos * lon.sin, reduced.sin};
    east = {-lon.sin, lon.cos, 0};
    north = {-reduced.sin * lon.cos, -reduced.sin * lon.sin, reduced.cos};
    northScale = std::sqrt(1 - e2 * Square(reduced.cos));
    verticalLean = e2 * reduced.sin * reduced.cos / Square(northScale);
  }

  // Between a tangent of the sphere and a direction of travel on the ellipsoid.
  Vector3 Tangent(SinCos heading) const {
    return UnitVector(heading.sin * northScale * east + heading.cos * north);
  }
  SinCos Heading(Vector3 tangent) const {
    return {Dot(tangent, east), northScale * Dot(tangent, north)};
  }

  // How far north of `up` the line leans that all planes of a kind through this point share.
  double Lean(Plane plane) const { return plane == Plane::kThroughVertical ? verticalLean : 0; }

  Vector3 up;
  Vector3 east;
  Vector3 north;
  double northScale;    // the length on the ellipsoid of a unit step north
  double verticalLean;  // the tangent of the angle from `up` to the ellipsoid's vertical
};

// The circle through a station along a tangent. Its points are told by their angle from there.
class Section {
 public:
  Section(double e2, Plane plane, const Station& start, Vector3 tangent) : m_tangent(tangent) {
    const Vector3 axis = start.up + start.Lean(plane) * start.north;
    m_outward = UnitVector(axis - Dot(axis, tangent) * tangent);
    m_radius = Dot(start.up, m_outward);
    m_centre = start.up - m_radius * m_outward;
    // On the ellipsoid the circle is an ellipse whose major axis is the level diameter.
    m_e2 = e2 * (Square(m_outward.z) + Square(m_tangent.z));
    m_start = kx_atan2(m_tangent.z, m_outward.z);
  }

  double AngleOf(Vector3 point) const {
    return std::atan2(Dot(point - m_centre, m_tangent), Dot(point - m_centre, m_outward));
  }
  Vector3 PointAt(SinCos angle) const {
    return m_centre + m_radius * (angle.cos * m_outward + angle.sin * m_tangent);
  }
  Vector3 TangentAt(SinCos angle) const { return angle.cos * m_tangent - angle.sin * m_outward; }

  double LengthTo(double angle) const { return Arc(m_start + angle) - Arc(m_start); }
  double AngleAfter(double length) const {
    const double quarters = (Arc(m_start) + length) / kx_quarter_meridian(m_radius, m_e2);
    const HalfTurns turns(quarters * kHalfPi);
    const double lat = kx_lat_rectifying_to_geodetic(m_e2, turns.rest);
    return turns.count * kPi + kx_lat_geodetic_to_reduced(m_e2, lat) - m_start;
  }

 private:
  // The ellipse is measured as a meridian: an angle from its major axis is a reduced latitude.
  double Arc(double reduced) const {
    const HalfTurns turns(reduced);
    const double lat = turns.count * kPi + kx_lat_reduced_to_geodetic(m_e2, turns.rest);
    return kx_meridian_arc(m_radius, m_e2, lat);
  }

  Vector3 m_tangent;
  Vector3 m_outward;  // from the centre to the start
  Vector3 m_centre;
  double m_radius;
  double m_e2;
  double m_start;  // the angle from the major axis to the start
};

constexpr SinCos kFirstMeridian = {0, 1};

// For normalized points that share no meridian.
LineMeasure MeasureSection(Plane plane, double a, double e2, LonLat p1, LonLat p2) {
  const Station from(e2, p1.lat, kFirstMeridian);
  const Station to(e2, p2.lat, SinCos::Of(LongitudeStep(p1, p2)));
  // The chord, moved along the plane's axis into the level of the first point.
  const Vector3 chord = to.up - from.up;
  const SinCos level = SinCos::Towards(
      Dot(chord, from.east), Dot(chord, from.north) - from.Lean(plane) * Dot(chord, from.up));
  const Vector3 tangent = level.sin * from.east + level.cos * from.north;

  const Section section(e2, plane, from, tangent);
  const double angle = section.AngleOf(to.up);
  // Beside the antipode the shorter arc of a normal section can be the one backwards.
  const double way = SignOf(angle);
  return {a * std::fabs(section.LengthTo(angle)), from.Heading(way * tangent).Radians(),
          BackAzimuth(to.Heading(way * section.TangentAt(SinCos::Of(angle))))};
}

LonLat TravelSection(Plane plane, double a, double e2, LonLat start, double dist, double az) {
  const Station from(e2, start.lat, kFirstMeridian);
  const Section section(e2, plane, from, from.Tangent(SinCos::Exact(az)));
  const Vector3 end = section.PointAt(SinCos::Of(section.AngleAfter(dist / a)));
  return {kx_angle_normalize(start.lon + std::atan2(end.y, end.x)),
          std::atan2(end.z, std::sqrt((1 - e2) * (Square(end.x) + Square(end.y))))};
}

template <Plane kPlane>
void Inverse(double a, double e2, double lon1, double lat1, double lon2, double lat2, double* dist,
             double* az12, double* az21) {
  if (!dist && !az12 && !az21) return;
  if (IsSphere(e2)) return kx_geodesic_aux_a(a, lon1, lat1, lon2, lat2, dist, az12, az21);
  const LonLat p1 = LonLat::Normalized(lon1, lat1);
  const LonLat p2 = LonLat::Normalized(lon2, lat2);
  const std::optional<LineMeasure> meridian = MeasureAlongMeridian(a, e2, p1, p2);
  (meridian ? *meridian : MeasureSection(kPlane, a, e2, p1, p2)).Store(dist, az12, az21);
}

template <Plane kPlane>
void Direct(double a, double e2, double lon1, double lat1, double dist, double az, double* lon2,
            double* lat2) {
  if (!lon2 && !lat2) return;
  if (IsSphere(e2)) return kx_geodesic_aux_b(a, lon1, lat1, dist, az, lon2, lat2);
  if (IsNearZero(dist)) return LonLat{lon1, lat1}.Store(lon2, lat2);
  const LonLat start = LonLat::Normalized(lon1, lat1);
  az = kx_angle_normalize(az);
  const std::optional<LonLat> meridian = TravelAlongMeridian(a, e2, start, dist, az);
  (meridian ? *meridian : TravelSection(kPlane, a, e2, start, dist, az)).Store(lon2, lat2);
}

}  // namespace

void kx_great_ellipse_inverse(double a, double e2, double lon1, double lat1, double lon2,
                              double lat2, double* dist, double* az12, double* az21) {
  Inverse<Plane::kThroughCentre>(a, e2, lon1, lat1, lon2, lat2, dist, az12, az21);
}

void kx_great_ellipse_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                             double* lon2, double* lat2) {
  Direct<Plane::kThroughCentre>(a, e2, lon1, lat1, dist, az, lon2, lat2);
}

void kx_normal_section_inverse(double a, double e2, double lon1, double lat1, double lon2,
                               double lat2, double* dist, double* az12, double* az21) {
  Inverse<Plane::kThroughVertical>(a, e2, lon1, lat1, lon2, lat2, dist, az12, az21);
}

void kx_normal_section_direct(double a, double e2, double lon1, double lat1, double dist, double az,
                              double* lon2, double* lat2) {
  Direct<Plane::kThroughVertical>(a, e2, lon1, lat1, dist, az, lon2, lat2);
}

}  // namespace tabrinx
