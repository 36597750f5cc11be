// Eckert's six maps of the sphere of radius a, whose poles are lines half as long as the equator.
// The meridians of I and II are straight, those of III and IV half ellipses, those of V and VI
// sinusoids. The odd ones space the parallels evenly; the even ones keep areas, and give the pole
// for a y beyond the map.

#include "coordsys/projections/frame/auxiliary_sphere.h"
#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {
namespace {

constexpr double kEllipticDivisor = 4.736662856426298;    // √(pi (4 + pi))
constexpr double kSinusoidalDivisor = 2.267508027238226;  // √(2 + pi)
constexpr double kLastStep = 0x1p-27;

struct EckertI : SphericalParallels {
  using SphericalParallels::SphericalParallels;
  static constexpr double kScale = 0.9213177319235613;  // √(8 / 3 pi)

  Parallel AtLatitude(double lat) const {
    return {lat, radius * kScale * lat, radius * kScale * (1 - std::fabs(lat) / kPi)};
  }
  Parallel AtY(double y) const { return AtLatitude(y / (radius * kScale)); }
};

// With s = √(4 - 3 sin |lat|), both the length and the distance of a parallel are linear in s.
struct EckertII : SphericalParallels {
  using SphericalParallels::SphericalParallels;
  static constexpr double kDivisor = 4.3416075273496055;  // √(6 pi)
  static constexpr double kHeight = 1.4472025091165353;   // √(2 pi / 3)

  Parallel AtLatitude(double lat) const {
    const double s = std::sqrt(4 - 3 * std::sin(std::fabs(lat)));
    return {lat, SignOf(lat) * kHeight * radius * (2 - s), 2 * radius * s / kDivisor};
  }
  Parallel AtY(double y) const {
    const double s = 2 - SnapToOne(std::fabs(y) / (kHeight * radius));
    const double lat = s <= 1 ? kHalfPi : ClampedAsin((4 - s * s) / 3);
    return {SignOf(y) * lat, y, 2 * radius * s / kDivisor};
  }
};

struct EckertIII : SphericalParallels {
  using SphericalParallels::SphericalParallels;

  Parallel AtLatitude(double lat) const {
    const double unit = 2 * radius / kEllipticDivisor;
    return {lat, 2 * unit * lat, unit * (1 + Cosine(lat / kHalfPi))};
  }
  Parallel AtY(double y) const {
    return AtLatitude(kHalfPi * SnapToOne(y / (kTwoPi * radius / kEllipticDivisor)));
  }
};

// theta + sin theta cos theta + 2 sin theta = (2 + pi/2) sin lat
struct EckertIV : SphericalParallels {
  using SphericalParallels::SphericalParallels;
  static constexpr double kHeight = 2 * 0.6632502140885012;
  static constexpr double kAtPole = 2 + kHalfPi;

  // Both sides are flat at the pole, so the equation is solved for the rest u = pi/2 - theta, with
  // each side taken from its value there.
  static double RestOfAngle(double lat) {
    if (lat == 0) return kHalfPi;
    const double target = 2 * kAtPole * Square(std::sin((kHalfPi - lat) / 2));
    if (target == 0) return 0;
    const auto equation = [target](double u) {
      const SinCos half = SinCos::Of(u / 2);
      const SinCos rest = half + half;
      return ValueAndSlope{u - rest.sin * rest.cos + 4 * Square(half.sin) - target,
                           2 * rest.sin * (1 + rest.sin)};
    };
    return SolveRising(equation, 0, 2, std::sqrt(target), kLastStep);
  }

  Parallel AtLatitude(double lat) const {
    const SinCos theta = SinCos::Of(kHalfPi - RestOfAngle(std::fabs(lat)));
    return {lat, SignOf(lat) * kHeight * radius * theta.sin, Scale(theta.cos)};
  }
  Parallel AtY(double y) const {
    const double sine = std::clamp(SnapToOne(y / (kHeight * radius)), -1.0, 1.0);
    const double cosine = Cosine(sine);
    return {ClampedAsin((std::asin(sine) + sine * cosine + 2 * sine) / kAtPole), y, Scale(cosine)};
  }
  double Scale(double cosine) const { return 2 * radius * (1 + cosine) / kEllipticDivisor; }
};

struct EckertV : SphericalParallels {
  using SphericalParallels::SphericalParallels;

  Parallel AtLatitude(double lat) const {
    const double unit = radius / kSinusoidalDivisor;
    return {lat, 2 * unit * lat, unit * (1 + std::cos(lat))};
  }
  Parallel AtY(double y) const { return AtLatitude(y / (2 * radius / kSinusoidalDivisor)); }
};

// Eckert V at the latitude theta, where theta + sin theta = (1 + pi/2) sin lat.
struct EckertVI : EckertV {
  using EckertV::EckertV;
  static constexpr double kAtPole = 1 + kHalfPi;

  Parallel AtLatitude(double lat) const {
    const double target = kAtPole * std::sin(lat);
    const auto equation = [target](double theta) {
      return ValueAndSlope{theta + std::sin(theta) - target, 1 + std::cos(theta)};
    };
    const Parallel even = EckertV::AtLatitude(SolveRising(equation, -2, 2, lat, kLastStep));
    return {lat, even.y, even.scale};
  }
  Parallel AtY(double y) const {
    const Parallel even = EckertV::AtY(y);
    return {ClampedAsin(SnapToOne((even.lat + std::sin(even.lat)) / kAtPole)), y, even.scale};
  }
};

template <double kMargin>
kx_horizon* HexagonalWorld() {
  constexpr double kEast = kPi - kMargin;
  RingBuilder ring(7);
  for (const double lat : {-kHalfPi, 0.0, kHalfPi}) ring.Add({-kEast, lat});
  for (const double lat : {kHalfPi, 0.0, -kHalfPi}) ring.Add({kEast, lat});
  ring.Close();
  return ring.Finish();
}

}  // namespace

extern constexpr ProjectionMethod kEckertIMethod =
    FlatWorldMethod<PlainPseudocylinder<EckertI>, MeridianParameters,
                    HexagonalWorld<kWideMargin>>();
extern constexpr ProjectionMethod kEckertIIMethod =
    FlatWorldMethod<PlainPseudocylinder<EckertII>, MeridianParameters,
                    HexagonalWorld<kNarrowMargin>>();
extern constexpr ProjectionMethod kEckertIIIMethod =
    FlatWorldMethod<PlainPseudocylinder<EckertIII>>();
extern constexpr ProjectionMethod kEckertIVMethod =
    FlatWorldMethod<PlainPseudocylinder<EckertIV>>();
extern constexpr ProjectionMethod kEckertVMethod = FlatWorldMethod<PlainPseudocylinder<EckertV>>();
extern constexpr ProjectionMethod kEckertVIMethod =
    FlatWorldMethod<PlainPseudocylinder<EckertVI>>();
extern constexpr ProjectionMethod kEckertIVAuxiliarySphereMethod =
    FlatWorldMethod<OnAuxiliarySphere<Pseudocylinder<EckertIV>>, AuxiliaryParameters>();
extern constexpr ProjectionMethod kEckertVIAuxiliarySphereMethod =
    FlatWorldMethod<OnAuxiliarySphere<Pseudocylinder<EckertVI>>, AuxiliaryParameters>();

}  // namespace tabrinx
