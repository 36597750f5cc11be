// The extent of a map from the few points at which it is widest and highest. Not for callers.
#pragma once

#include <initializer_list>

#include "coordsys/geodesy/lines/line_conventions.h"

namespace tabrinx {

struct kx_projcs;

// The box, as a kx_extent_fn gives it, around `points` (radians) on the map that the system draws
// once the parameters in `centreSlots` are 0. Points that cannot be projected are passed over;
// false when fewer than two are left.
bool ExtentOfPoints(const kx_projcs* projcs, std::initializer_list<int> centreSlots,
                    std::initializer_list<LonLat> points, double* minimum, double* maximum);

bool IsFiniteBox(const double* minimum, const double* maximum);

}  // namespace tabrinx
