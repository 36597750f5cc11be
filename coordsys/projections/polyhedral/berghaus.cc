#include "coordsys/projections/polyhedral/berghaus.h"

#include "coordsys/projections/frame/corner_extent.h"
#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/polyhedral/plane.h"

namespace tabrinx {
namespace {

// The middle of the arm that holds a longitude. A border belongs to the arm nearer to longitude 0.
double ArmOf(double lon) {
  constexpr double kArm = BerghausStar::kArmAngle;
  const double size = std::fabs(lon) - kCutRounding;
  if (size <= kArm / 2) return 0;
  return std::copysign(size <= 3 * kArm / 2 ? kArm : 2 * kArm, lon);
}

// The star of the unit sphere around its north pole, with longitude 0 pointing down. An arm is
// worked out in that position, with its tip at (0, -pi), and then turned to its place.
XY StarPoint(LonLat point) {
  const double distance = kHalfPi - point.lat;
  if (point.lat >= 0) return Turned({0, -distance}, SinCos::Exact(point.lon));

  const double arm = ArmOf(point.lon);
  const XY start = Turned({0, -kHalfPi}, SinCos::Of(point.lon - arm));
  const XY toTip = {-start.x, -kPi - start.y};
  // The share of the way to the tip at which the distance is reached solves a quadratic equation.
  const double gain = -point.lat * (distance + kHalfPi);
  const double outward = start.x * toTip.x + start.y * toTip.y;
  const double length2 = Square(toTip.x) + Square(toTip.y);
  const double share = gain / (outward + std::sqrt(Square(outward) + length2 * gain));
  return Turned({start.x + share * toTip.x, start.y + share * toTip.y}, SinCos::Exact(arm));
}

LonLat StarPlace(XY point) {
  const double distance = kx_hypot(point.x, point.y);
  if (IsNearZero(distance)) return {0, kHalfPi};
  const double lat = kHalfPi - distance;
  const double direction = std::atan2(point.x, -point.y);
  if (lat >= 0) return {direction, lat};

  const double arm = ArmOf(direction);
  const XY inArm = TurnedBack(point, SinCos::Exact(arm));
  const XY fromTip = {inArm.x, inArm.y + kPi};
  // So near the tip, the direction from it is nothing but rounding.
  constexpr double kAtTip = 1e-13;
  if (std::fabs(fromTip.x) + std::fabs(fromTip.y) <= kAtTip) return {arm, std::fmax(lat, -kHalfPi)};
  // By the law of sines in the triangle of the centre, the tip and the meridian's equator point.
  const double atTip = std::atan(fromTip.x / fromTip.y);
  return {arm + std::asin(2 * std::sin(atTip)) - atTip, lat};
}

// Turns the sphere about the axis through the longitudes ±90, its north pole towards longitude 0.
LonLat Tilted(LonLat point, SinCos angle) {
  const SinCos lon = SinCos::Of(point.lon);
  const SinCos lat = SinCos::Of(point.lat);
  const auto [front, up] = TurnedBack({lat.cos * lon.cos, lat.sin}, angle);
  const double east = lat.cos * lon.sin;
  return {std::atan2(east, front), std::atan2(up, std::sqrt(front * front + east * east))};
}

uint32_t Flags(const MapParameters& p) {
  constexpr uint32_t kAlways =
      KX_PROPERTY_INTERRUPTED | KX_PROPERTY_WHOLE_WORLD | KX_PROPERTY_REGULAR;
  const double centre = p[KX_SLOT_LATITUDE_OF_ORIGIN];
  const bool atNorthPole = kx_double_eq(centre, kHalfPi);
  const uint32_t south =
      SouthPole(atNorthPole ? KX_POLE_ON_OUTLINE : KX_POLE_INSIDE, KX_POLE_POINT);
  if (centre < 0) return kAlways | south;
  return kAlways | south |
         NorthPole(centre > 0 ? KX_POLE_INSIDE : KX_POLE_ON_OUTLINE, KX_POLE_POINT);
}

std::vector<XY> Tips(const MapParameters& p) {
  const BerghausStar map(AroundNorthPole(p));
  std::vector<XY> tips;
  for (int arm = -2; arm <= 2; ++arm) {
    tips.push_back(map.Forward({arm * BerghausStar::kArmAngle, -kHalfPi}));
  }
  return tips;
}

using StarParameters = MeridianParameters::And<Required(KX_PAR_XY_PLANE_ROTATION),
                                               Optional(KX_PAR_LATITUDE_OF_ORIGIN)>;

}  // namespace

BerghausStar::BerghausStar(const MapParameters& p)
    : m_meridian(p),
      m_sphere(p.a, p.e2),
      m_pole(IsPole(p[KX_SLOT_LATITUDE_OF_ORIGIN]) ? SignOf(p[KX_SLOT_LATITUDE_OF_ORIGIN]) : 0),
      m_tilt(SinCos::Exact(kHalfPi - m_sphere.ToSphere(p[KX_SLOT_LATITUDE_OF_ORIGIN]))),
      m_rotation(SinCos::Exact(p[KX_SLOT_XY_PLANE_ROTATION])) {}

LonLat BerghausStar::ToCentre(LonLat point) const {
  if (m_pole == 0) return Tilted(point, {-m_tilt.sin, m_tilt.cos});
  return m_pole > 0 ? point : LonLat{kx_angle_normalize(kPi - point.lon), -point.lat};
}

LonLat BerghausStar::FromCentre(LonLat point) const {
  return m_pole == 0 ? Tilted(point, m_tilt) : ToCentre(point);
}

XY BerghausStar::Forward(LonLat point) const {
  const LonLat onSphere = {m_meridian.DifferenceTo(point.lon), m_sphere.ToSphere(point.lat)};
  const auto [x, y] = Turned(StarPoint(ToCentre(onSphere)), m_rotation);
  return {m_sphere.radius() * x, m_sphere.radius() * y};
}

LonLat BerghausStar::Inverse(XY point) const {
  const XY inStar =
      TurnedBack({point.x / m_sphere.radius(), point.y / m_sphere.radius()}, m_rotation);
  const LonLat onSphere = FromCentre(StarPlace(inStar));
  return {m_meridian.LongitudeAt(onSphere.lon), m_sphere.FromSphere(onSphere.lat)};
}

extern constexpr ProjectionMethod kBerghausStarMethod = MethodOf<BerghausStar, StarParameters>({
    .horizon_gcs = BerghausRegion,
    .horizon_pcs = BerghausOutline,
    .properties = PropertiesBy<Flags>,
    .extent = ExtentByCorners<Tips>,
});

}  // namespace tabrinx
