// The horizon and properties functions (slots.h) that projections have in common. The extents are
// in coordsys/horizons: horizon.h and point_extent.h.
#pragma once

#include <span>

#include "coordsys/horizons/builders.h"
#include "coordsys/horizons/part.h"
#include "coordsys/horizons/point_extent.h"
#include "coordsys/projections/frame/conversion.h"

namespace tabrinx {

// Takes over a list in radians, which may be null, and returns it projected. Null when no point of
// a part has an image: radians must never go out as metres. A ring loses the points without one.
kx_horizon* ProjectOutline(kx_horizon* outline, kx_convert_fn forward, const MapParameters& p);

template <class Map>
kx_horizon* ProjectOutline(kx_horizon* outline, const MapParameters& p) {
  return ProjectOutline(outline, kForwardOf<Map>, p);
}

// A horizon_pcs function: the outline that kBuild() draws around longitude 0, projected.
template <class Map, kx_horizon* (*kBuild)()>
kx_horizon* ProjectedOutline(const double* spheroid, double* values) {
  return ProjectOutline<Map>(kBuild(), MapParameters(spheroid, values).Centred());
}

// Replaces each latitude of a list, which may be null, by change(latitude) and returns the list.
template <class Change>
kx_horizon* ChangeLatitudes(kx_horizon* list, Change change) {
  for (kx_horizon& part : std::span(list, list ? list->nparts : 0)) {
    for (int i = 0; i < part.npoints; ++i) part.points[2 * i + 1] = change(part.points[2 * i + 1]);
  }
  return list;
}

// The parameters of a system, for its extent function.
MapParameters ParametersOf(const kx_projcs& projcs);

// The box between a corner of a map and its opposite about the origin, with the sides a micrometre
// inside. Null for a corner that is not finite.
kx_horizon* NewRectangleOutline(XY corner);

// The outline of a map that is a rectangle from the latitude -`top` to `top`.
template <class Map>
kx_horizon* RectangleOutline(const MapParameters& p, double top) {
  const Map map(p.Centred());
  return IsValidMap(map) ? NewRectangleOutline(map.Forward({kPi, top})) : nullptr;
}

// The two-bit fields of kx_properties::flags, from KX_POLE_ values.
constexpr uint32_t NorthPole(uint32_t position, uint32_t shape) {
  return position << KX_NORTH_POLE_POSITION_SHIFT | shape << KX_NORTH_POLE_SHAPE_SHIFT;
}
constexpr uint32_t SouthPole(uint32_t position, uint32_t shape) {
  return position << KX_SOUTH_POLE_POSITION_SHIFT | shape << KX_SOUTH_POLE_SHAPE_SHIFT;
}
constexpr uint32_t BothPoles(uint32_t position, uint32_t shape) {
  return NorthPole(position, shape) | SouthPole(position, shape);
}

// The pole fields by the first part of a geographic horizon: a pole is inside the map when a valid
// part reaches it, or an excluded one does not.
uint32_t PolesOfRegion(const kx_horizon& region);

inline constexpr uint32_t kConvexWorld =
    KX_PROPERTY_CONVEX | KX_PROPERTY_WHOLE_WORLD | KX_PROPERTY_REGULAR;
inline constexpr uint32_t kWorldWithPointedPoles =
    kConvexWorld | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_POINT);
inline constexpr uint32_t kWorldWithPoleLines =
    kConvexWorld | KX_PROPERTY_POLE_LINES | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_STRAIGHT_LINE);

// A properties function whose flags are kFlags(parameters), with the poles at the longitude in
// kSlot.
template <uint32_t (*kFlags)(const MapParameters&), int kSlot = KX_SLOT_CENTRAL_MERIDIAN>
int PropertiesBy(kx_properties* properties, const kx_projcs*, const double* spheroid,
                 double angularFactor, double* values) {
  properties->pole_longitude = values[kSlot] / angularFactor;
  properties->flags |= kFlags(MapParameters(spheroid, values));
  return 0;
}

template <uint32_t kFlags>
uint32_t FixedFlags(const MapParameters&) {
  return kFlags;
}

// The same for flags that never change.
template <uint32_t kFlags, int kSlot = KX_SLOT_CENTRAL_MERIDIAN>
inline constexpr kx_properties_fn kFixedProperties = PropertiesBy<FixedFlags<kFlags>, kSlot>;

}  // namespace tabrinx
