// Fuller: the sphere of radius a on the net of an icosahedron (fuller_net.h). A point is projected
// from the centre onto its face. The three lines through it parallel to the edges cut arcs off
// those edges, and the same lengths along the sides of a flat triangle give its place there.
#pragma once

#include "coordsys/projections/polyhedral/fuller_net.h"
#include "coordsys/projections/slots.h"

namespace tabrinx::fuller {

class Map {
 public:
  static constexpr bool kMadePerCall = true;

  explicit Map(const MapParameters& p) : m_radius(p.a), m_option(OptionOf(p)) {}

  XY Forward(LonLat point) const;
  LonLat Inverse(XY point) const;

 private:
  double m_radius;
  int m_option;
};

// The horizon and face functions. The faces on the map come without the false origin.
kx_horizon* Region(const double* spheroid, double* values);
kx_horizon* Outline(const double* spheroid, double* values);
kx_horizon* FacesOnGlobe(const double* spheroid, double* values);
kx_horizon* FacesOnMap(const double* spheroid, double* values);

}  // namespace tabrinx::fuller
