// Turning the pieces of a map in its plane.
#pragma once

#include "coordsys/projections/frame/map.h"

namespace tabrinx {

// Anticlockwise about the origin, and back.
inline XY Turned(XY point, SinCos angle) {
  return {angle.cos * point.x - angle.sin * point.y, angle.sin * point.x + angle.cos * point.y};
}
inline XY TurnedBack(XY point, SinCos angle) { return Turned(point, {-angle.sin, angle.cos}); }

}  // namespace tabrinx
