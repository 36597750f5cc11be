#include "coordsys/horizons/convergence.h"

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/math.h"
#include "coordsys/objects/systems/projection_driver.h"
#include "coordsys/runtime/memory.h"

namespace tabrinx {
namespace {

// Of rectifying latitude: a metre on the Earth.
constexpr double kMeridianStep = kHalfPi * 1e-7;

double AngularFactor(const kx_projcs& projcs) { return projcs.geogcs->angunit->factor; }

// The latitude some steps north of `lat`, both in the system's unit.
double StepNorth(const kx_projcs& projcs, double lat, int steps) {
  const double e2 = kx_spheroid_e2(projcs.geogcs->datum->spheroid.get());
  const double factor = AngularFactor(projcs);
  const double rectifying = kx_lat_geodetic_to_rectifying(e2, lat * factor);
  return kx_lat_rectifying_to_geodetic(e2, rectifying + steps * kMeridianStep) / factor;
}

// How far the projected meridian between two latitudes leans west of grid north.
double Lean(const kx_projcs& projcs, double lon, double south, double north) {
  double points[] = {lon, south, lon, north};
  if (kx_projcs_geog_to_proj(&projcs, 2, points) < 2) return kx_nan();
  return std::atan2(points[0] - points[2], points[3] - points[1]);
}

}  // namespace

double ConvergenceAtPole(const kx_projcs& projcs, const kx_properties& properties, double lon,
                         double lat) {
  const bool north = lat > 0;
  const auto field = [&](int shift) { return properties.flags >> shift & KX_POLE_FIELD_MASK; };
  const uint32_t position =
      field(north ? KX_NORTH_POLE_POSITION_SHIFT : KX_SOUTH_POLE_POSITION_SHIFT);
  const uint32_t shape = field(north ? KX_NORTH_POLE_SHAPE_SHIFT : KX_SOUTH_POLE_SHAPE_SHIFT);
  if (position == KX_POLE_INSIDE && shape == KX_POLE_POINT) return 0;
  if (position != KX_POLE_ON_OUTLINE) return kx_nan();

  // All meridians meet in a point, each at its own angle; the map names the one that counts.
  if (shape == KX_POLE_POINT) lon = properties.pole_longitude;
  return north ? Lean(projcs, lon, StepNorth(projcs, lat, -1), lat)
               : Lean(projcs, lon, lat, StepNorth(projcs, lat, 1));
}

double kx_projcs_convergence(const kx_object* object, int mode, double x, double y, int sign,
                             bool check, const kx_horizon* horizon) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs || (mode != KX_MODE_GEOGRAPHIC && mode != KX_MODE_PROJECTED)) return kx_nan();
  if (check && kx_horizon_locate(projcs, horizon, mode, x, y) == KX_OUTSIDE) return kx_nan();
  double point[] = {x, y};
  if (mode == KX_MODE_PROJECTED && kx_projcs_proj_to_geog(projcs, 1, point) < 1) return kx_nan();

  const auto [lon, lat] = point;
  if (!IsPole(lat * AngularFactor(*projcs))) {
    return SignOf(sign) * Lean(*projcs, lon, lat, StepNorth(*projcs, lat, 1));
  }
  const HeapBlock<kx_properties> properties(kx_projcs_properties(projcs, KX_EXTENT_NONE));
  return properties ? SignOf(sign) * ConvergenceAtPole(*projcs, *properties, lon, lat) : kx_nan();
}

}  // namespace tabrinx
