#include "coordsys/geodesy/lines/polygon_area.h"

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/geodesy/lines/line_methods.h"
#include "coordsys/geodesy/radii.h"

namespace tabrinx {
namespace {

// An edge is cut into pieces of this share of the axis, a kilometre on the Earth, each of which
// is taken for a great circle of the authalic sphere.
constexpr double kLongestPiece = 1000.0 / 6378137.0;
// No line between two points is longer, in units of the axis.
constexpr double kLongestEdge = kTwoPi;
// A sum this little below 0 is rounding, or a tiny ring the other way round; not the whole globe.
constexpr double kNegligibleArea = 4e-13;

LonLat PointOf(const double* points, size_t index) {
  return {points[2 * index], points[2 * index + 1]};
}

// Measures the area between an edge and the south pole on the authalic sphere of radius 1,
// positive for an edge that runs east.
class EdgeAreas {
 public:
  EdgeAreas(double e2, bool parallels, int method)
      : m_e2(e2), m_parallels(parallels || method == KX_LINE_RHUMB), m_method(method) {
    kx_lat_authalic_coef(e2, m_authalic, KX_AUXLAT_FORWARD);
  }

  // For an edge that does not end at a pole.
  double Below(LonLat from, LonLat to) const {
    const double dlon = LongitudeStep(from, to);
    if (IsPole(from.lat)) return from.lat > 0 ? 2 * dlon : 0;
    if (m_parallels && kx_double_eq(from.lat, to.lat, 0x1p-52)) {
      return (std::sin(Authalic(from.lat)) + 1) * dlon;
    }
    if (dlon == 0 || (IsSphere(m_e2) && m_method != KX_LINE_RHUMB)) return BelowPiece(from, to);

    double length, az;
    kx_geodesic_inverse_method(1, m_e2, from.lon, from.lat, to.lon, to.lat, &length, &az, nullptr,
                               m_method);
    if (!(length <= kLongestEdge)) return kx_nan();
    double area = 0;
    LonLat last = from;
    for (int i = 1; i * kLongestPiece < length; ++i) {
      LonLat next;
      kx_geodesic_direct_method(1, m_e2, from.lon, from.lat, i * kLongestPiece, az, &next.lon,
                                &next.lat, m_method);
      area += BelowPiece(last, next);
      last = next;
    }
    return area + BelowPiece(last, to);
  }

 private:
  double Authalic(double lat) const {
    return kx_lat_geodetic_to_authalic_coef(m_e2, lat, m_authalic);
  }

  // The lune from the pole to the equator, and the trapezium from there to the piece. The excess of
  // a triangle's angles would be the same, but is lost in their rounding when the piece is short.
  double BelowPiece(LonLat from, LonLat to) const {
    const double dlon = LongitudeStep(from, to);
    const double t1 = std::tan(Authalic(from.lat) / 2);
    const double t2 = std::tan(Authalic(to.lat) / 2);
    return dlon +
           2 * std::atan2(std::sin(dlon / 2) * (t1 + t2), std::cos(dlon / 2) * (1 + t1 * t2));
  }

  double m_e2;
  bool m_parallels;
  int m_method;
  kx_auxlat_coef m_authalic;
};

}  // namespace

double kx_polygon_area_planar(int count, const double* points) {
  if (count < 3 || !points) return 0;
  // From the first point, so that large coordinates do not drown a small area.
  double twice = 0;
  const double* point = points + 2;
  for (int i = 2; i < count; ++i, point += 2) {
    twice += (point[0] - points[0]) * (point[3] - points[1]) -
             (point[1] - points[1]) * (point[2] - points[0]);
  }
  return std::fabs(twice) / 2;
}

double kx_polygon_area_ellipsoid(double a, double e2, int count, const double* points,
                                 bool clockwise, bool parallels, int method) {
  if (count < 3 || !points) return 0;
  const size_t size = count;
  // A pole takes the longitude of the point before it, so the walk must start elsewhere.
  size_t first = 0;
  while (first < size && IsPole(PointOf(points, first).lat)) ++first;
  if (first == size) return 0;

  const EdgeAreas edges(e2, parallels, method);
  double total = 0;
  LonLat from = PointOf(points, first);
  for (size_t i = 1; i <= size; ++i) {
    LonLat to = PointOf(points, (first + i) % size);
    if (IsPole(to.lat)) {
      to.lon = from.lon;
    } else {
      total += edges.Below(from, to);
    }
    from = to;
  }

  if (!clockwise) total = -total;
  total = total <= -kNegligibleArea ? total + 2 * kTwoPi : std::fabs(total);
  return total * Square(kx_radius_authalic(a, e2));
}

}  // namespace tabrinx
