// Van_der_Grinten_I: the sphere of radius a in a circle of radius pi a, with circles for meridians
// and parallels. Take that radius as the unit. The equator is divided evenly, and the parallel with
// b = |2 lat / pi| crosses the central meridian at t = b / (1 + √(1 - b²)) as the circle
//   (t - |y|) (1 - |y| t²) + x² t² = 0.
// The usual formulas cancel near the central meridian; these are the same without differences.

#include "coordsys/projections/frame/auxiliary_sphere.h"
#include "coordsys/projections/world/world_map.h"

namespace tabrinx {
namespace {

class VanDerGrinten {
 public:
  static constexpr bool kMadePerCall = true;

  explicit VanDerGrinten(const MapParameters& p) : m_meridian(p), m_radius(kPi * p.a) {}

  XY Forward(LonLat point) const {
    const double difference = m_meridian.DifferenceTo(point.lon);
    const double onEquator = difference / kPi;
    if (IsNearZero(point.lat)) return {m_radius * onEquator, 0};
    const double height = std::copysign(m_radius, point.lat);
    if (IsPole(point.lat)) return {0, height};
    const double b = std::min(std::fabs(point.lat) / kHalfPi, 1.0);
    const double t = b / (1 + std::sqrt((1 - b) * (1 + b)));
    if (IsNearZero(difference)) return {0, height * t};

    // The letters are those of Snyder's Working Manual, with d = p² - g².
    const double a = std::fabs(1 / onEquator - onEquator) / 2;
    const double g = (1 + 1 / t) / 2;
    const double p = g * (2 / b - 1);
    const double q = a * a + g;
    const double d = 4 * g * g * (1 - b) / (b * b);
    const double e = a * (d + g * (g - 1));
    const double x = d / (e + std::sqrt(e * e + (p * p + a * a) * d));
    const double y = (a * a / t + g * g) / (p * q + a * std::sqrt(a * a * (d + Square(g - 1)) + d));
    return {std::copysign(m_radius * x, difference), height * y};
  }

  LonLat Inverse(XY point) const {
    const double x = point.x / m_radius;
    const double y = std::fabs(point.y / m_radius);
    double difference = 0;
    double t = y;
    if (!IsNearZero(x)) {
      const double inside = 1 - (x * x + y * y);
      difference = kTwoPi * x / (std::sqrt(inside * inside + 4 * x * x) + inside);
      // A point outside the map has the latitude of its mirror image in the rim.
      const double shrink = inside < 0 ? 1 / (1 - inside) : 1;
      t = CrossingOfParallel(shrink * x, shrink * y);
    }
    return {m_meridian.LongitudeAt(difference), std::copysign(kPi * t / (1 + t * t), point.y)};
  }

 private:
  // The t of the parallel through a point of the northern half.
  static double CrossingOfParallel(double x, double y) {
    const auto circle = [x, y](double t) {
      return ValueAndSlope{(t - y) * (1 - y * t * t) + Square(x * t),
                           1 - y * t * t - 2 * t * (y * (t - y) - x * x)};
    };
    return SolveRising(circle, 0, y, y, 0x1p-30);
  }

  CentralMeridian m_meridian;
  double m_radius;
};

}  // namespace

extern constexpr ProjectionMethod kVanDerGrintenMethod = PointedWorldMethod<VanDerGrinten>();
extern constexpr ProjectionMethod kVanDerGrintenAuxiliarySphereMethod =
    PointedWorldMethod<OnAuxiliarySphere<VanDerGrinten>, AuxiliaryParameters>();

}  // namespace tabrinx
