// The vertical methods without a grid: a constant, and a constant with an inclined plane. The
// inverses multiply by the height factors as well, so they undo the forward only when both are 1.

#include "coordsys/geodesy/angles.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

// Adds a constant, or a constant and a tilted plane, to heights in place. Each template yields a
// forward and an inverse through kForward, and the tables at the end pair these with a parameter
// list and its check. With both factors 1 and an offset of 2, a height of 10 becomes 12, and the
// inverse gives 10 again.
template <bool kForward>
int Offset(const kx_verttran*, const double*, double, double, double factor1, double factor2,
           const double* values, int n, const double*, double* heights) {
  if (!heights || n <= 0) return 0;
  const double offset = values[KX_SLOT_VERTICAL_OFFSET];
  for (double& height : std::span(heights, n)) {
    height =
        kForward ? (height * factor1 + offset) * factor2 : (height * factor2 - offset) * factor1;
  }
  return n;
}

template <bool kForward>
int OffsetAndSlope(const kx_verttran*, const double* spheroid, double angularFactor, double,
                   double factor1, double factor2, const double* values, int n,
                   const double* points, double* heights) {
  // The slope depends on the position, so points are required here. They are read as longitude and
  // latitude in turn and stay unchanged.
  if (!points || !heights || n <= 0) return 0;
  const double offset = values[KX_SLOT_VERTICAL_OFFSET];
  const double lon0 = values[KX_SLOT_LONGITUDE_OF_EVALUATION];
  const double lat0 = values[KX_SLOT_LATITUDE_OF_EVALUATION];
  // The radii at the evaluation point turn angles into lengths, so an inclination acts as a rise
  // per unit of length. lat0 and lon0 are used without angularFactor and must already be in
  // radians.
  const double riseNorth =
      values[KX_SLOT_INCLINATION_NORTH] * kx_radius_meridian(spheroid[0], spheroid[1], lat0);
  const double riseEast =
      values[KX_SLOT_INCLINATION_EAST] * kx_radius_prime_vertical(spheroid[0], spheroid[1], lat0);
  for (double& height : std::span(heights, n)) {
    const double lon = *points++ * angularFactor;
    const double lat = *points++ * angularFactor;
    // Normalizing matters across the antimeridian: 179 less -179 degrees is 358 as a plain
    // difference, though the two are 2 degrees apart.
    const double slope = riseNorth * kx_angle_normalize(lat - lat0) +
                         riseEast * kx_angle_normalize(lon - lon0) * std::cos(lat);
    // Unlike the constant alone, this one lies outside the factors.
    height = kForward ? (height * factor1 + slope) * factor2 + offset
                      : (height * factor2 - offset) * factor1 - slope;
  }
  return n;
}

using Constant = MethodParameters<KX_PAR_VERTICAL_OFFSET>;
using Plane = MethodParameters<KX_PAR_VERTICAL_OFFSET, KX_PAR_LONGITUDE_OF_EVALUATION,
                               KX_PAR_LATITUDE_OF_EVALUATION, KX_PAR_INCLINATION_NORTH,
                               KX_PAR_INCLINATION_EAST>;

}  // namespace

constexpr VerticalMethod kVerticalOffsetMethod = {Offset<true>, Offset<false>, Constant::List,
                                                  Constant::Check};
constexpr VerticalMethod kVerticalSlopeMethod = {OffsetAndSlope<true>, OffsetAndSlope<false>,
                                                 Plane::List, Plane::Check};

}  // namespace tabrinx
