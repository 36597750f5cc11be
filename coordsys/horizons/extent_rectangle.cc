/*
 * Measures, compares and intersects boxes of longitude and latitude and places points in them. Box
 * brings stored bounds into radians from Greenwich, so that units and prime meridians may differ,
 * and Span handles longitudes across the antimeridian. Intersect lets CommonSpans find the shared
 * longitudes and converts them back to the terms of the first box. Emptiness is tested on the
 * stored bounds, before a Box is made.
 */
#include "coordsys/horizons/extent_rectangle.h"

#include <algorithm>
#include <span>

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/math.h"
#include "coordsys/geodesy/radii.h"

namespace tabrinx {
namespace {

constexpr double kWgs84Axis = 6378137.0;
constexpr double kWgs84E2 = 0.006694379990141317;

// In [-pi, pi]. A unit's factor is rounded, which must not carry 180 degrees to the other side.
double ReduceLongitude(double radians) {
  return IsHalfTurn(radians) ? std::copysign(kPi, radians) : kx_angle_normalize(radians);
}

// `primem` is in degrees whatever `factor` is. 170 degrees from a meridian at 20 make 190, which
// comes out as -170 degrees in radians.
double GreenwichLongitude(double value, double factor, double primem) {
  return ReduceLongitude(value * factor + primem * kRadiansPerDegree);
}

// Longitudes in [-pi, pi], eastward from `west` and perhaps across the antimeridian.
struct Span {
  bool Crosses() const { return west > east; }
  bool Holds(double lon) const {
    return Crosses() ? lon >= west || lon <= east : lon >= west && lon <= east;
  }
  // From 180 to -180 the span crosses but has no width, while from -180 to 180 it is the whole
  // world and not degenerate.
  bool IsDegenerate() const {
    return kx_double_eq(west, east) || (Crosses() && IsHalfTurn(west) && IsHalfTurn(east));
  }

  double west;
  double east;
};

// A box in radians from Greenwich.
struct Box {
  explicit Box(const kx_extent& extent)
      : lons{GreenwichLongitude(extent.llon, extent.factor, extent.primem),
             GreenwichLongitude(extent.rlon, extent.factor, extent.primem)},
        south(extent.slat * extent.factor),
        north(extent.nlat * extent.factor) {}

  bool Holds(double lon, double lat) const {
    return lons.Holds(lon) && lat >= south && lat <= north;
  }
  bool IsDegenerate() const { return lons.IsDegenerate() || kx_double_eq(south, north); }

  Span lons;
  double south;
  double north;
};

// The longitudes that two spans share, which on a circle are at most two spans.
class CommonSpans {
 public:
  CommonSpans(Span a, Span b) {
    a = OffAntimeridian(a);
    b = OffAntimeridian(b);
    if (!a.Crosses() && !b.Crosses()) {
      AddOverlap(a, b);
    } else if (a.Crosses() && b.Crosses()) {
      // Both spans hold the antimeridian, so one piece always crosses it. Another appears where
      // one span's east end passes the other's west: 100 to 50 and 20 to -100 degrees also share
      // 20 to 50. Only one of the two calls below can add a piece, so two slots suffice.
      m_spans[m_count++] = {std::max(a.west, b.west), std::min(a.east, b.east)};
      AddOverlap({-kPi, a.east}, {b.west, kPi});
      AddOverlap({a.west, kPi}, {-kPi, b.east});
    } else {
      if (b.Crosses()) std::swap(a, b);
      AddOverlap({-kPi, a.east}, b);
      AddOverlap({a.west, kPi}, b);
      // With `b` from -175 to 175, a span from 170 to -170 does stay in two: -175 to -170 and 170
      // to 175.
      if (m_count == 2 && IsHalfTurn(b.west) && IsHalfTurn(b.east)) {
        m_spans[0] = a;  // the whole world does not cut it in two
        m_count = 1;
      }
    }
  }

  std::span<const Span> spans() const { return {m_spans, m_count}; }

  // A span that only begins or ends on the antimeridian does not cross it.
  static Span OffAntimeridian(Span span) {
    return {IsHalfTurn(span.west) ? -kPi : span.west, IsHalfTurn(span.east) ? kPi : span.east};
  }

 private:
  // Of two spans that do not cross.
  void AddOverlap(Span a, Span b) {
    if (a.west < b.east && b.west < a.east && m_count < std::size(m_spans)) {
      m_spans[m_count++] = {std::max(a.west, b.west), std::min(a.east, b.east)};
    }
  }

  Span m_spans[2];
  size_t m_count = 0;
};

// With the boxes as copies, so that `out` may be where they came from.
int Intersect(kx_extent first, kx_extent second, kx_extent* out) {
  // Cleared first, so that every early return leaves two cleared boxes.
  out[0] = out[1] = {};
  if (kx_extent_is_empty(&first) || kx_extent_is_empty(&second)) return KX_INTERSECT_INVALID;
  const Box a(first);
  const Box b(second);
  // The stored bounds 0 and 360 degrees differ, yet both reduce to the same meridian, which the
  // test above cannot see.
  if (a.IsDegenerate() || b.IsDegenerate()) return KX_INTERSECT_INVALID;
  if (!(a.south < b.north && b.south < a.north)) return KX_INTERSECT_DISJOINT;
  const CommonSpans common(a.lons, b.lons);
  if (common.spans().empty()) return KX_INTERSECT_DISJOINT;

  // Undoes GreenwichLongitude for the first box: -170 less a prime meridian at 20 is -190, which
  // must be reduced again to 170.
  const auto ownLongitude = [&](double lon) {
    return ReduceLongitude(lon - first.primem * kRadiansPerDegree) / first.factor;
  };
  for (const Span& span : common.spans()) {
    *out++ = {ownLongitude(span.west),
              std::max(a.south, b.south) / first.factor,
              ownLongitude(span.east),
              std::min(a.north, b.north) / first.factor,
              first.primem,
              first.factor};
  }
  if (common.spans().size() == 2) return KX_INTERSECT_TWO_PIECES;
  // The pieces come from adjusted spans. Without the same adjustment, a box that begins at 180
  // would not match its piece, which begins at -180.
  const Span whole = CommonSpans::OffAntimeridian(a.lons);
  const bool inside = a.south >= b.south && a.north <= b.north &&
                      kx_double_eq(common.spans()[0].west, whole.west) &&
                      kx_double_eq(common.spans()[0].east, whole.east);
  return inside ? KX_INTERSECT_FIRST_INSIDE : KX_INTERSECT_ONE_PIECE;
}

}  // namespace

void kx_extent_clear(kx_extent* extent) {
  if (extent) *extent = {};
}

bool kx_extent_is_empty(const kx_extent* extent) {
  return !extent || kx_double_eq(extent->llon, extent->rlon) ||
         kx_double_eq(extent->slat, extent->nlat);
}

bool kx_extent_eq(const kx_extent* a, const kx_extent* b) {
  if (!a || !b) return false;
  if (kx_extent_is_empty(a) || kx_extent_is_empty(b)) {
    return kx_extent_is_empty(a) && kx_extent_is_empty(b);
  }
  return kx_double_eq(a->llon, b->llon) && kx_double_eq(a->slat, b->slat) &&
         kx_double_eq(a->rlon, b->rlon) && kx_double_eq(a->nlat, b->nlat) &&
         kx_double_eq(a->primem, b->primem) && kx_double_eq(a->factor, b->factor);
}

bool kx_extent_is_world(const kx_extent* extent) {
  if (kx_extent_is_empty(extent)) return false;
  const Box box(*extent);
  return kx_double_eq(box.south, -kHalfPi) && kx_double_eq(box.north, kHalfPi) &&
         kx_double_eq(box.lons.east - box.lons.west, kTwoPi);
}

double kx_extent_area(const kx_extent* extent, double a, double e2) {
  if (kx_extent_is_empty(extent)) return 0;
  const double factor = extent->factor;
  // The prime meridian cancels out in a difference. From 170 to -170 the width is -340 degrees,
  // which a full turn makes 20.
  const double width = extent->rlon * factor - extent->llon * factor;
  return kx_area_quadrangle(a, e2, extent->slat * factor, extent->nlat * factor,
                            width < 0 ? width + kTwoPi : width);
}

double kx_extent_area_wgs84(const kx_extent* extent) {
  return kx_extent_area(extent, kWgs84Axis, kWgs84E2);
}

// Authalic latitude maps the spheroid to a sphere of equal area, where the area is the width times
// the difference of the sines times the squared radius. The absolute value lets the parallels come
// in either order.
double kx_area_quadrangle(double a, double e2, double lat1, double lat2, double width) {
  const double height = std::sin(kx_lat_geodetic_to_authalic(e2, lat2)) -
                        std::sin(kx_lat_geodetic_to_authalic(e2, lat1));
  return std::fabs(height * width) * Square(kx_radius_authalic(a, e2));
}

int kx_extent_locate(const kx_extent* extent, double x, double y, double unit, double primem) {
  if (kx_extent_is_empty(extent)) return KX_OUTSIDE;
  const Box box(*extent);
  const double lon = GreenwichLongitude(x, unit, primem);
  const double lat = y * unit;
  if (!box.Holds(lon, lat)) return KX_OUTSIDE;
  const bool onMeridian = kx_double_eq(lon, box.lons.west) || kx_double_eq(lon, box.lons.east);
  const bool onParallel = kx_double_eq(lat, box.south) || kx_double_eq(lat, box.north);
  if (onMeridian && onParallel) return KX_ON_VERTEX;
  return onMeridian || onParallel ? KX_ON_EDGE : KX_INSIDE;
}

bool kx_extent_contains(const kx_extent* extent, double x, double y, double unit, double primem) {
  if (kx_extent_is_empty(extent)) return false;
  Box box(*extent);
  // Holds would reject every latitude if the south bound lay above the north one.
  if (box.south > box.north) std::swap(box.south, box.north);
  return box.Holds(GreenwichLongitude(x, unit, primem), y * unit);
}

int kx_extent_intersect(const kx_extent* first, const kx_extent* second, kx_extent* out) {
  // Gives Intersect its two boxes to write when the caller wants only the code. A null input
  // becomes a zeroed box, which counts as empty.
  kx_extent unwanted[2];
  return Intersect(first ? *first : kx_extent{}, second ? *second : kx_extent{},
                   out ? out : unwanted);
}

}  // namespace tabrinx
