// Pseudocylindrical maps that keep neither areas nor angles. With dlon the longitude from the
// central meridian and lat1 the standard parallel:
//   Winkel_I    x = a dlon (cos lat1 + cos lat) / 2                    y = a lat
//   Winkel_II   x = a dlon (cos lat1 + √(1 - (2 lat / pi)²)) / 2       y = a lat
//   Times       x = (R / pi) dlon (2.33246 - 1.086778 sin²(t pi/4))    y = R (1 + 1/√2) t
// where t = tan(lat / 2) and R is the mean of the two semi-axes.

#include <numbers>

#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {
namespace {

// The mean of a rectangular map and one whose parallels have the relative length kLength(lat).
template <double (*kLength)(double)>
class Winkel {
 public:
  explicit Winkel(const MapParameters& p)
      : m_radius(p.a), m_standard(std::cos(p[KX_SLOT_STANDARD_PARALLEL_1])) {}

  Parallel AtLatitude(double lat) const {
    return {lat, m_radius * lat, m_radius * (m_standard + kLength(lat)) / 2};
  }
  Parallel AtY(double y) const { return AtLatitude(y / m_radius); }

 private:
  double m_radius;
  double m_standard;
};

double SinusoidalLength(double lat) { return std::cos(lat); }
double EllipticLength(double lat) {
  return Cosine(std::clamp(SnapToOne(lat / kHalfPi), -1.0, 1.0));
}

class Times {
 public:
  static constexpr bool kEndAtTheRim = true;

  explicit Times(const MapParameters& p)
      : m_radius(IsSphere(p.e2) ? p.a : (p.a * std::sqrt(1 - p.e2) + p.a) / 2) {}

  Parallel AtLatitude(double lat) const {
    const double t = std::tan(lat / 2);
    return {lat, m_radius * kHeight * t, Scale(t)};
  }
  Parallel AtY(double y) const {
    const double t = SnapToOne(y / (m_radius * kHeight));
    return {std::fabs(t) <= 1 ? 2 * std::atan(t) : kx_nan(), y, Scale(t)};
  }

 private:
  static constexpr double kHeight = 1 + std::numbers::sqrt2 / 2;
  static constexpr double kHalfEquator = 2.33246;
  static constexpr double kNarrowing = 1.086778;

  double Scale(double t) const {
    return m_radius / kPi * (kHalfEquator - kNarrowing * Square(std::sin(kPi / 4 * t)));
  }

  double m_radius;
};

}  // namespace

extern constexpr ProjectionMethod kWinkelIMethod =
    FlatWorldMethod<PlainPseudocylinder<Winkel<SinusoidalLength>>, WinkelParameters>();
extern constexpr ProjectionMethod kWinkelIIMethod =
    FlatWorldMethod<PlainPseudocylinder<Winkel<EllipticLength>>, WinkelParameters,
                    FlatWorld<kWideMargin>>();
extern constexpr ProjectionMethod kTimesMethod = FlatWorldMethod<Pseudocylinder<Times>>();

}  // namespace tabrinx
