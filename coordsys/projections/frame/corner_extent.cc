/*
 * Turns the known corners of a map into its extent in the units of the system.
 */
#include "coordsys/projections/frame/corner_extent.h"

#include "coordsys/geodesy/vectors.h"
#include "coordsys/objects/systems/projcs.h"

namespace tabrinx {

bool ExtentOfCorners(const kx_projcs* projcs, CornersFunction corners, double* minimum,
                     double* maximum) {
  const ProjectionInputs inputs(*projcs);
  const MapParameters p(inputs.spheroid, inputs.values);
  std::vector<double> pairs;
  for (const XY corner : corners(p)) {
    // The false origin is in metres like the corner, so it is added before the division: (1000 +
    // 500) / 0.3048 = 4921.26 feet.
    pairs.push_back((corner.x + p[KX_SLOT_FALSE_EASTING]) / inputs.linearFactor);
    pairs.push_back((corner.y + p[KX_SLOT_FALSE_NORTHING]) / inputs.linearFactor);
  }
  if (!std::ranges::all_of(pairs, [](double value) { return std::isfinite(value); })) return false;
  kx_points_extent(pairs.data(), static_cast<int>(pairs.size() / 2), minimum, maximum);
  return true;
}

}  // namespace tabrinx
