// What the conic projections share. Parallels are arcs of the radius rho around the apex, and
// meridians its rays, closer together than on the globe by the cone constant n:
//   x = rho sin(n (lon - lon0)),   y = rho0 - rho cos(n (lon - lon0))
// The radii have the sign of n, which is negative for an apex in the south.
#pragma once

#include <optional>

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {

// The apex of a flatter cone is so far away that rounding moves points more than the cone differs
// from a cylinder: by some decimetres at this constant.
inline constexpr double kFlattestCone = 1e-8;

// The distance of a parallel from the axis.
inline double RadiusOfParallel(double a, double e2, double lat) {
  return kx_radius_prime_vertical(a, e2, lat) * std::cos(lat);
}

// A point by its radius, with the sign `side`, and its angle from the central meridian.
struct AroundApex {
  static AroundApex Of(XY point, double originRadius, double side) {
    const double down = originRadius - point.y;
    return {side * std::sqrt(point.x * point.x + down * down),
            kx_atan2(side * down, side * point.x)};
  }
  XY ToXY(double originRadius) const {
    return {radius * std::sin(angle), originRadius - radius * std::cos(angle)};
  }

  double radius;
  double angle;
};

// What the standard parallels make of the cone.
enum class ConeShape {
  kPlane,          // both at one pole
  kOppositePoles,  // no map at all
  kCylinder,       // symmetric about the equator
  kApexAtPole,     // one at a pole
  kCone,
};

struct StandardParallels {
  explicit StandardParallels(const MapParameters& p)
      : first(p[KX_SLOT_STANDARD_PARALLEL_1]), second(p[KX_SLOT_STANDARD_PARALLEL_2]) {}

  ConeShape Shape() const;
  // 1 for an apex in the north, -1 for one in the south.
  double side() const { return SignOf(std::fabs(first) > std::fabs(second) ? first : second); }
  double mean() const { return (first + second) / 2; }

  // Whether the formulas of the cylinder are to be used.
  bool IsFlat() const { return std::fabs(mean()) < kFlattestCone; }
  // The cone constant of parallels so close that the quotient of differences by which it is
  // otherwise found would be mostly rounding.
  std::optional<double> TangentConstant() const;

  double first;
  double second;
};

// After the check the first parallel is the one nearer to the equator, or the southern one.
enum class ParallelOrder { kFromEquator, kFromSouth };
bool CheckCone(ParallelOrder order, bool originIsEnough, kx_parameter** parameters,
               const char* context, kx_err* err);

// The parameters of a cone, for MethodOf(). One standard parallel is required, or with
// kOriginIsEnough the latitude of origin. Those in kMore are listed but never missed.
template <ParallelOrder kOrder = ParallelOrder::kFromEquator, bool kOriginIsEnough = false,
          int... kMore>
struct ConeParameters {
  static bool Check(kx_parameter** parameters, const char* context, kx_err* err) {
    return CheckCone(kOrder, kOriginIsEnough, parameters, context, err);
  }
  static int List(kx_parameter** parameters) {
    return ListParameters({Required(KX_PAR_CENTRAL_MERIDIAN), Optional(KX_PAR_LATITUDE_OF_ORIGIN),
                           Optional(KX_PAR_STANDARD_PARALLEL_1),
                           Optional(KX_PAR_STANDARD_PARALLEL_2), Optional(kMore)...},
                          parameters);
  }
};

// An equal function that takes the parallels in either order, and compares these further slots.
template <int... kSlots>
bool SameCone(const double* a, const double* b) {
  constexpr int kFirst = KX_SLOT_STANDARD_PARALLEL_1;
  constexpr int kSecond = KX_SLOT_STANDARD_PARALLEL_2;
  return SameValues<KX_SLOT_CENTRAL_MERIDIAN, KX_SLOT_LATITUDE_OF_ORIGIN, kSlots...>(a, b) &&
         ((a[kFirst] == b[kFirst] && a[kSecond] == b[kSecond]) ||
          (a[kFirst] == b[kSecond] && a[kSecond] == b[kFirst]));
}

// The box between two latitudes, in either order, that is not cut at any longitude.
kx_horizon* NewUncutRegion(double lat, double otherLat, double margin = 2e-7);
// The same cut `margin` short of the meridian opposite the central one.
kx_horizon* NewCutRegion(const MapParameters& p, double lat, double otherLat, double margin = 2e-7);

// The longitude difference at which a cone is widest.
inline double WidestLongitude(double constant) {
  return std::fabs(constant) > 0.5 ? kHalfPi / std::fabs(constant) : kPi;
}

// The extent of a map between two parallels that is widest at the longitude differences ±`widest`.
bool ExtentOfFan(const kx_projcs* projcs, double lat, double otherLat, double widest,
                 double* minimum, double* maximum);

// The flags of a cone that shows the whole world; nothing where there is no map.
std::optional<uint32_t> FlagsOfWorldCone(const MapParameters& p, double constant);

// A properties function whose flags are kFlags(parameters), and that fails without them.
template <std::optional<uint32_t> (*kFlags)(const MapParameters&)>
int ConeProperties(kx_properties* properties, const kx_projcs*, const double* spheroid,
                   double angularFactor, double* values) {
  const std::optional<uint32_t> flags = kFlags(MapParameters(spheroid, values));
  if (!flags) return -1;
  properties->pole_longitude = values[KX_SLOT_CENTRAL_MERIDIAN] / angularFactor;
  properties->flags |= *flags;
  return 0;
}

// The fields of the pole with the sign `side`.
constexpr uint32_t PoleOnSide(double side, uint32_t position, uint32_t shape) {
  return side > 0 ? NorthPole(position, shape) : SouthPole(position, shape);
}

// A fan of at most half a turn is convex.
inline uint32_t ConvexityOfFan(double constant) {
  return std::fabs(constant) <= 0.5 + KX_TOLERANCE ? uint32_t{KX_PROPERTY_CONVEX} : 0;
}

}  // namespace tabrinx
