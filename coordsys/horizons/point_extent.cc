/*
 * Finds the extent of a map by projecting a few chosen points through a private copy of the system
 * and boxing the results. The centre parameters are set to 0 on that copy alone, so the caller's
 * system stays as it was.
 */
#include "coordsys/horizons/point_extent.h"

#include <cassert>
#include <cmath>

#include "coordsys/geodesy/vectors.h"
#include "coordsys/objects/systems/projection_driver.h"

namespace tabrinx {

bool ExtentOfPoints(const kx_projcs* projcs, std::initializer_list<int> centreSlots,
                    std::initializer_list<LonLat> points, double* minimum, double* maximum) {
  constexpr size_t kMaxPoints = 32;
  assert(points.size() <= kMaxPoints);
  const OwnedObject centred(kx_projcs_clone(projcs));
  if (!centred) return false;
  // An empty slot stands for 0 already.
  for (const int slot : centreSlots) kx_parameter_set_value(centred->parameters[slot], 0);

  // The points come in radians but are projected in the system's own angular unit. With degrees
  // the factor is about 0.01745, so a longitude of 3.14159 becomes 180.
  const double factor = centred->geogcs->angunit->factor;
  double pairs[2 * kMaxPoints];
  double* next = pairs;
  for (const LonLat point : points) {
    *next++ = point.lon / factor;
    *next++ = point.lat / factor;
  }
  const int count = static_cast<int>(points.size());
  // On failure `minimum` and `maximum` are left untouched.
  if (kx_projcs_geog_to_proj(centred.get(), count, pairs) < 2) return false;
  kx_points_extent(pairs, count, minimum, maximum);
  return true;
}

// An infinity or NaN at either end makes the difference non-finite, so one test covers both ends
// of an axis.
bool IsFiniteBox(const double* minimum, const double* maximum) {
  return std::isfinite(maximum[0] - minimum[0]) && std::isfinite(maximum[1] - minimum[1]);
}

}  // namespace tabrinx
