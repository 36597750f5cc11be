// The parameters and the properties that the oblique maps share.
#pragma once

#include "coordsys/projections/frame/method.h"

namespace tabrinx {

using CentreAndAzimuthParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_LONGITUDE_OF_CENTER),
               Required(KX_PAR_LATITUDE_OF_CENTER), Required(KX_PAR_AZIMUTH)>;

// For a map that is valid in a cap: the nearer pole is inside from a centre latitude of ±`limit`
// on.
inline uint32_t NearerPoleInside(double centreLatitude, double limit) {
  if (std::fabs(centreLatitude) < limit) return 0;
  return (centreLatitude > 0 ? NorthPole : SouthPole)(KX_POLE_INSIDE, KX_POLE_POINT);
}

// Whether an angle is a whole number of half turns.
inline bool IsStraight(double angle) {
  angle = kx_angle_normalize(angle);
  return IsNearZero(angle) || IsHalfTurn(angle);
}

}  // namespace tabrinx
