// Aitoff and Hammer_Aitoff, of the sphere of radius a: the equidistant and the equal-area azimuthal
// map, widened into an ellipse.

#include "coordsys/projections/world/aitoff.h"

#include "coordsys/projections/world/world_map.h"

namespace tabrinx {
namespace {

class WidenedHemisphere {
 public:
  static constexpr bool kMadePerCall = true;

  explicit WidenedHemisphere(const MapParameters& p) : m_meridian(p), m_radius(p.a) {}

 protected:
  HalvedPoint Halved(LonLat point) const {
    return HalvedPoint::Of(SinCos::Of(m_meridian.DifferenceTo(point.lon) / 2),
                           SinCos::Of(point.lat));
  }
  LonLat Doubled(HalvedPoint point) const {
    // The rim is where `front` is 0, and rounding must not carry a point behind it.
    const double front = IsNearZero(point.front) ? 0 : point.front;
    const double lat = std::atan2(point.north, std::sqrt(Square(point.east) + Square(front)));
    return {m_meridian.LongitudeAt(IsPole(lat) ? 0 : 2 * std::atan2(point.east, front)), lat};
  }

  XY Widened(HalvedPoint point, double stretch) const {
    return {2 * m_radius * stretch * point.east, m_radius * stretch * point.north};
  }
  // On the azimuthal map of the unit sphere.
  XY Narrowed(XY point) const { return {point.x / (2 * m_radius), point.y / m_radius}; }

 private:
  CentralMeridian m_meridian;
  double m_radius;
};

struct Aitoff : WidenedHemisphere {
  using WidenedHemisphere::WidenedHemisphere;

  XY Forward(LonLat point) const {
    const HalvedPoint halved = Halved(point);
    return Widened(halved, halved.Stretch());
  }
  LonLat Inverse(XY point) const {
    const auto [x, y] = Narrowed(point);
    const double arc = std::sqrt(x * x + y * y);
    const double shrink = IsNearZero(arc) ? 1 : std::sin(arc) / arc;
    return Doubled({shrink * x, shrink * y, std::cos(arc)});
  }
};

struct HammerAitoff : WidenedHemisphere {
  using WidenedHemisphere::WidenedHemisphere;

  XY Forward(LonLat point) const {
    const HalvedPoint halved = Halved(point);
    return Widened(halved, std::sqrt(2 / (1 + halved.front)));
  }
  LonLat Inverse(XY point) const {
    const auto [x, y] = Narrowed(point);
    const double chord2 = x * x + y * y;
    const double shrink = std::sqrt(1 - chord2 / 4);
    return Doubled({shrink * x, shrink * y, 1 - chord2 / 2});
  }
};

}  // namespace

extern constexpr ProjectionMethod kAitoffMethod = PointedWorldMethod<Aitoff>();
extern constexpr ProjectionMethod kHammerAitoffMethod = PointedWorldMethod<HammerAitoff>();

}  // namespace tabrinx
