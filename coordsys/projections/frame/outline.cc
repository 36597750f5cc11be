/*
 * Carries horizons from longitude and latitude to map coordinates, and reads off which poles a
 * region holds. Projection works in place, part by part, on a list that the function owns until it
 * succeeds. Polygon rings are then cleared of NaN points and closed again.
 */
#include "coordsys/projections/frame/outline.h"

#include "coordsys/objects/systems/projcs.h"

namespace tabrinx {
namespace {

// One such point would spoil every test of a point against the ring.
void DropPointsWithoutImage(kx_horizon& ring) {
  // When the first point goes, the ring loses its closing point too, so the first survivor is
  // repeated at the end: A B C D A without A becomes B C D B.
  const bool losesEnds = std::isnan(ring.points[0]);
  int kept = 0;
  for (int i = 0; i < ring.npoints; ++i) {
    const LonLat point = PointOf(ring, i);
    if (std::isnan(point.lon)) continue;
    point.Store(ring.points + 2 * kept, ring.points + 2 * kept + 1);
    ++kept;
  }
  if (losesEnds) {
    std::copy_n(ring.points, 2, ring.points + 2 * kept);
    ++kept;
  }
  ring.npoints = kept;
}

bool Reaches(const kx_horizon& part, double lat) {
  for (int i = 0; i < part.npoints; ++i) {
    if (kx_double_eq(PointOf(part, i).lat, lat)) return true;
  }
  return false;
}

}  // namespace

kx_horizon* ProjectOutline(kx_horizon* outline, kx_convert_fn forward, const MapParameters& p) {
  OwnedHorizon list(outline);
  const double spheroid[] = {p.a, p.e2};
  for (kx_horizon& part : std::span(outline, outline ? outline->nparts : 0)) {
    // A fresh copy for each part, since the conversion takes the values by mutable pointer.
    auto values = p.values;
    if (forward(spheroid, values.data(), part.npoints, part.points, nullptr, nullptr) < 1) {
      return nullptr;
    }
    if (part.kind == KX_HORIZON_POLYGON) DropPointsWithoutImage(part);
    part.wrap = KX_WRAP_NONE;
  }
  return list.release();
}

MapParameters ParametersOf(const kx_projcs& projcs) {
  const ProjectionInputs inputs(projcs);
  return MapParameters(inputs.spheroid, inputs.values);
}

// The absolute values put the corners in order: (-5, 3) gives x from -4.999999 to 4.999999 and y
// from -3 to 3.
kx_horizon* NewRectangleOutline(XY corner) {
  constexpr double kInset = 1e-6;
  if (!std::isfinite(corner.x) || !std::isfinite(corner.y)) return nullptr;
  // A standard parallel beyond a pole mirrors the map.
  const double x = std::fabs(corner.x) - kInset;
  const double y = std::fabs(corner.y);
  return NewBoxHorizon({-x, -y}, {x, y}, KX_WRAP_NONE);
}

uint32_t PolesOfRegion(const kx_horizon& region) {
  const bool valid = region.inclusive != 0;
  uint32_t flags = 0;
  // An excluded ring without a vertex at the pole gives false == false, which sets the flag.
  if (Reaches(region, kHalfPi) == valid) flags |= NorthPole(KX_POLE_INSIDE, KX_POLE_POINT);
  if (Reaches(region, -kHalfPi) == valid) flags |= SouthPole(KX_POLE_INSIDE, KX_POLE_POINT);
  return flags;
}

}  // namespace tabrinx
