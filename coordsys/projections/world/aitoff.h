// Aitoff's way to a map of the world: halve the longitudes, draw that hemisphere on an azimuthal
// map centred on the equator, and make the map twice as wide.
#pragma once

#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// A point of that hemisphere as a unit vector; `front` points to the centre of the map.
struct HalvedPoint {
  static HalvedPoint Of(SinCos halfDifference, SinCos lat) {
    return {lat.cos * halfDifference.sin, lat.sin, lat.cos * halfDifference.cos};
  }

  // The square of the sine of the arc from the centre.
  double SquaredSine() const { return east * east + north * north; }
  // The arc over its sine, by which the equidistant map lengthens `east` and `north`.
  double Stretch() const {
    const double sine = std::sqrt(SquaredSine());
    return IsNearZero(sine) ? 1 : std::atan2(sine, front) / sine;
  }

  double east;
  double north;
  double front;
};

}  // namespace tabrinx
