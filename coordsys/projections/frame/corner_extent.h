// The extent function (slots.h) of a map whose outermost points are known in the plane.
#pragma once

#include <vector>

#include "coordsys/projections/frame/map.h"

namespace tabrinx {

struct kx_projcs;

// Those points, in metres without the false origin.
using CornersFunction = std::vector<XY> (*)(const MapParameters& p);

// False when a corner is not finite.
bool ExtentOfCorners(const kx_projcs* projcs, CornersFunction corners, double* minimum,
                     double* maximum);

template <CornersFunction kCorners>
bool ExtentByCorners(const kx_projcs* projcs, double* minimum, double* maximum) {
  return ExtentOfCorners(projcs, kCorners, minimum, maximum);
}

}  // namespace tabrinx
