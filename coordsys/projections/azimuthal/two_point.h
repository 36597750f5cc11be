// Two_Point_Equidistant, always of a sphere: every point lies at its true distances from two
// control points. These lie on the x axis, the first on the left, with the origin midway. The map
// is cut open along the arc between their antipodes.
#pragma once

#include "coordsys/projections/frame/map.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

struct ControlPoints {
  explicit ControlPoints(const MapParameters& p);

  bool coincide() const { return IsNearZero(separation); }
  // Antipodes have no one line between them.
  bool valid() const { return std::isfinite(separation) && !IsHalfTurn(separation); }

  LonLat first;
  LonLat second;
  LonLat middle;
  double separation;  // radians
};

kx_horizon* kx_two_point_equidistant_horizon_gcs(const double* spheroid, double* values);
// The edge of that horizon in radians, in the order in which it is projected.
kx_horizon* NewTwoPointOutline(const MapParameters& p);
int kx_two_point_equidistant_properties(kx_properties* properties, const kx_projcs* projcs,
                                        const double* spheroid, double angularFactor,
                                        double* values);

}  // namespace tabrinx
