// Three equal-area maps of the sphere of radius a whose meridians are algebraic curves. With dlon
// the longitude from the central meridian, and each up to its constant factors:
//   Quartic_Authalic     x = dlon cos lat / cos(lat/2)                y = sin(lat/2)
//   Flat_Polar_Quartic   x = dlon (1 + 2 cos theta / cos(theta/2))    y = sin(theta/2)
//   Craster_Parabolic    x = dlon (2 cos(2 lat/3) - 1)                y = sin(lat/3)
// where sin(theta/2) + sin theta = (1 + 1/√2) sin lat.

#include <numbers>

#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {
namespace {

struct QuarticAuthalic : SphericalParallels {
  using SphericalParallels::SphericalParallels;

  Parallel AtLatitude(double lat) const {
    const SinCos half = SinCos::Of(lat / 2);
    return {lat, 2 * radius * half.sin, IsPole(lat) ? 0 : radius * std::cos(lat) / half.cos};
  }
  Parallel AtY(double y) const { return AtLatitude(2 * ClampedAsin(y / (2 * radius))); }
};

// A y beyond the map gives the pole.
struct FlatPolarQuartic : SphericalParallels {
  using SphericalParallels::SphericalParallels;
  static constexpr double kDivisor = 3.2004125807650623;
  static constexpr double kHeight = 1.874758284622695;
  static constexpr double kHalfSineAtPole = std::numbers::sqrt2 / 2;
  static constexpr double kAtPole = 1 + kHalfSineAtPole;

  Parallel AtLatitude(double lat) const {
    constexpr double kRisesUpTo = 1.8;
    const double target = kAtPole * std::sin(lat);
    const auto equation = [target](double theta) {
      const SinCos half = SinCos::Of(theta / 2);
      const SinCos whole = half + half;
      return ValueAndSlope{half.sin + whole.sin - target, half.cos / 2 + whole.cos};
    };
    const SinCos half =
        SinCos::Of(SolveRising(equation, -kRisesUpTo, kRisesUpTo, lat, 0x1p-30) / 2);
    return {lat, kHeight * radius * half.sin, Scale(half)};
  }
  Parallel AtY(double y) const {
    const double sine = std::clamp(y / (kHeight * radius), -kHalfSineAtPole, kHalfSineAtPole);
    const SinCos half = {sine, Cosine(sine)};
    return {ClampedAsin(SnapToOne((half.sin + (half + half).sin) / kAtPole)), y, Scale(half)};
  }
  double Scale(SinCos half) const {
    return radius / kDivisor * (1 + 2 * (half + half).cos / half.cos);
  }
};

struct CrasterParabolic : SphericalParallels {
  using SphericalParallels::SphericalParallels;
  static constexpr double kScale = 0.9772050238058398;   // √(3 / pi)
  static constexpr double kHeight = 3.0699801238394655;  // √(3 pi)

  Parallel AtLatitude(double lat) const { return With(lat, std::sin(lat / 3)); }
  Parallel AtY(double y) const {
    const double sine = y / (kHeight * radius);
    return With(3 * std::asin(sine), sine);
  }
  Parallel With(double lat, double sineOfThird) const {
    const double length = IsPole(lat) ? 0 : 1 - 4 * Square(sineOfThird);
    return {lat, kHeight * radius * sineOfThird, kScale * radius * length};
  }
};

}  // namespace

extern constexpr ProjectionMethod kQuarticAuthalicMethod =
    PointedWorldMethod<PlainPseudocylinder<QuarticAuthalic>, MeridianParameters,
                       PointedWorld<kWideMargin>>();
extern constexpr ProjectionMethod kFlatPolarQuarticMethod =
    FlatWorldMethod<Pseudocylinder<FlatPolarQuartic>>();
extern constexpr ProjectionMethod kCrasterParabolicMethod =
    PointedWorldMethod<Pseudocylinder<CrasterParabolic>, MeridianParameters,
                       PointedWorld<kWideMargin>>();

}  // namespace tabrinx
