// Cube: the sphere of radius a on the net of a cube. Four faces side by side hold the latitudes up
// to 45 degrees as a plain grid. Each cap is a square above or below one of them, with evenly
// spaced squares for parallels and straight meridians.
#pragma once

#include "coordsys/projections/frame/map.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// Half the side of a face, and the latitude at which the caps begin.
inline constexpr double kCubeEdge = kPi / 4;

// The faces of the band are counted from 0 in the west. The x of one on the unit sphere, and
// equally its longitude from the central meridian:
constexpr double WestOfFace(int face) { return (face - 2) * kHalfPi; }
constexpr double MiddleOfFace(int face) { return WestOfFace(face) + kCubeEdge; }

// What Option chooses: 4 * north + south for a net, or 901 or 902 for one square around the north
// or the south pole that goes on over the whole globe.
struct CubeLayout {
  explicit CubeLayout(const MapParameters& p);

  // The face that the cap on the side `pole`, 1 or -1, is attached to.
  int FaceOf(double pole) const { return pole > 0 ? north : south; }

  int north = 0;
  int south = 1;
  int onlyPole = 0;  // 1 or -1 for a single square
};

// The horizon and face functions. The faces are known only for Option 1 around longitude 0.
kx_horizon* CubeRegion(const double* spheroid, double* values);
kx_horizon* CubeOutline(const double* spheroid, double* values);
kx_horizon* CubeFacesOnGlobe(const double* spheroid, double* values);
kx_horizon* CubeFacesOnMap(const double* spheroid, double* values);

}  // namespace tabrinx
