/*
 * Makes horizons for coordinate systems, places points in them and finds the corners of maps.
 * InUnit rescales in place what a projection's function returns, and the list then passes to the
 * caller, who frees it with kx_horizon_del. kx_horizon_locate brings a longitude into range and
 * goes through the parts in order, trying each where it stands and then a turn away if its wrap
 * code allows. The order of a list matters, as the first part that holds a point decides.
 */
#include "coordsys/horizons/horizon.h"

#include <cmath>
#include <memory>
#include <span>

#include "coordsys/geodesy/angles.h"
#include "coordsys/horizons/builders.h"
#include "coordsys/horizons/point_extent.h"
#include "coordsys/objects/systems/projection_driver.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

// Calls visit(x, y) for every point of every part.
template <class Visit>
void ForEachPoint(kx_horizon* list, Visit visit) {
  // The count is read from the first part, and a null list has no points. The points go out by
  // reference, so a visitor can rewrite them in place, as InUnit does.
  for (int i = 0; list && i < list->nparts; ++i) {
    double* point = list[i].points;
    for (int j = 0; j < list[i].npoints; ++j, point += 2) visit(point[0], point[1]);
  }
}

// Adds an origin to every point and divides it by the size of a unit.
kx_horizon* InUnit(kx_horizon* list, double factor, double originX = 0, double originY = 0) {
  ForEachPoint(list, [&](double& x, double& y) {
    // The origin must be in the unit that the points have before the division: with a factor of
    // 0.3048, 0 and an origin of 304.8 give 1000.
    x = (x + originX) / factor;
    y = (y + originY) / factor;
  });
  return list;
}

// What one of a projection's functions gives for a system; `factor` names the unit.
kx_horizon* AskProjection(const kx_object* projcs, kx_horizon_fn function,
                          double ProjectionInputs::*factor) {
  // Tested first because the cast below is dereferenced without a test: a function may only come
  // with a projected system.
  if (!function) return nullptr;
  ProjectionInputs inputs(*ObjectAs<kx_projcs>(projcs));
  return InUnit(function(inputs.spheroid, inputs.values), inputs.*factor);
}

int LocateInBox(const double* corners, double x, double y, double shift) {
  const double west = corners[0] + shift;
  const double east = corners[2] + shift;
  // Written as a negation so that a NaN coordinate falls outside.
  if (!(x >= west && x <= east && y >= corners[1] && y <= corners[3])) return KX_OUTSIDE;
  const bool onSide = x == west || x == east;
  const bool onEnd = y == corners[1] || y == corners[3];
  if (onSide && onEnd) return KX_ON_VERTEX;
  return onSide || onEnd ? KX_ON_EDGE : KX_INSIDE;
}

// Tries the part where it stands, then moved by a turn as its wrap code allows. `turn` is 0 for
// projected coordinates.
int LocateInPart(const kx_horizon& part, double x, double y, double turn) {
  const auto locate = [&](double shift) {
    if (part.kind == KX_HORIZON_BOX) return LocateInBox(part.points, x, y, shift);
    return kx_point_in_polygon(x - shift, y, part.points, part.npoints);
  };
  const int wrap = turn == 0 ? KX_WRAP_NONE : part.wrap;
  int place = locate(0);
  // A part from 170 to 190 degrees misses -175 where it stands, but moved by -360 it spans -190 to
  // -170 and holds it.
  if (place == KX_OUTSIDE && (wrap & KX_WRAP_EAST)) place = locate(-turn);
  if (place == KX_OUTSIDE && (wrap & KX_WRAP_WEST)) place = locate(turn);
  return place;
}

int LocateInList(const kx_horizon* list, double x, double y, double turn) {
  int inNoPart = KX_OUTSIDE;
  bool onlyExclusions = true;
  for (const kx_horizon& part : std::span(list, list ? list->nparts : 0)) {
    const bool isBox = part.kind == KX_HORIZON_BOX && part.npoints >= 2;
    // Folds and boxes short of a corner are passed over and have no say in the answer for a point
    // in no part.
    if (!isBox && part.kind != KX_HORIZON_POLYGON) continue;
    const int place = LocateInPart(part, x, y, turn);
    // An exclusion must stand before the valid part around it, or the valid part answers first.
    // Only its interior is cut out; a point on its edge is still reported as on the edge.
    if (place != KX_OUTSIDE) return place == KX_INSIDE && !part.inclusive ? KX_OUTSIDE : place;
    if (part.inclusive) onlyExclusions = false;
    // A valid box that misses does not take back what the exclusions before it have left over.
    if (onlyExclusions || !isBox) inNoPart = onlyExclusions ? KX_INSIDE : KX_OUTSIDE;
  }
  return inNoPart;
}

}  // namespace

kx_horizon* kx_horizon_new(int count) {
  if (count < 1) return nullptr;
  auto* list = static_cast<kx_horizon*>(kx_mem_alloc(count * sizeof(kx_horizon)));
  // Every part carries the count, and null points let kx_horizon_del free a list that is only
  // partly filled.
  kx_horizon part = {};
  part.nparts = count;
  if (list) std::uninitialized_fill_n(list, count, part);
  return list;
}

void kx_horizon_del(kx_horizon* list) {
  if (!list) return;
  for (int i = 0; i < list->nparts; ++i) {
    if (list[i].points) kx_mem_free(list[i].points);
  }
  kx_mem_free(list);
}

kx_horizon* kx_geogcs_horizon(const kx_object* geogcs) {
  const kx_angunit* unit = kx_geogcs_angunit(geogcs);
  double values[KX_PARAMETER_SLOTS] = {};
  return unit ? InUnit(kx_horizon_world(nullptr, values), unit->factor) : nullptr;
}

kx_horizon* kx_projcs_horizon_gcs(const kx_object* projcs) {
  return AskProjection(projcs, kx_projection_horizon_gcs_fn(kx_projcs_projection(projcs)),
                       &ProjectionInputs::angularFactor);
}

kx_horizon* kx_coordsys_horizon_gcs(const kx_object* coordsys) {
  return ObjectAs<kx_geogcs>(coordsys) ? kx_geogcs_horizon(coordsys)
                                       : kx_projcs_horizon_gcs(coordsys);
}

kx_horizon* kx_projcs_horizon_pcs(const kx_object* projcs) {
  const kx_horizon_fn horizon = kx_projection_horizon_pcs_fn(kx_projcs_projection(projcs));
  if (!horizon) return nullptr;
  ProjectionInputs inputs(*ObjectAs<kx_projcs>(projcs));
  // The projection's function leaves the false origin out, so InUnit adds it before it divides by
  // the linear unit.
  const double falseEasting = inputs.values[KX_SLOT_FALSE_EASTING];
  const double falseNorthing = inputs.values[KX_SLOT_FALSE_NORTHING];
  return InUnit(horizon(inputs.spheroid, inputs.values), inputs.linearFactor, falseEasting,
                falseNorthing);
}

kx_horizon* kx_projcs_face_gcs(const kx_object* projcs) {
  return AskProjection(projcs, kx_projection_face_gcs_fn(kx_projcs_projection(projcs)),
                       &ProjectionInputs::angularFactor);
}

// Unlike for a horizon, the false origin is the projection's to add. Cube does, Fuller does not.
kx_horizon* kx_projcs_face_pcs(const kx_object* projcs) {
  return AskProjection(projcs, kx_projection_face_pcs_fn(kx_projcs_projection(projcs)),
                       &ProjectionInputs::linearFactor);
}

int kx_horizon_locate(const kx_object* coordsys, const kx_horizon* list, int mode, double x,
                      double y) {
  if (mode != KX_MODE_GEOGRAPHIC && mode != KX_MODE_PROJECTED) return -1;
  const bool geographic = mode == KX_MODE_GEOGRAPHIC;
  OwnedHorizon own;
  // This costs a new list for each call, so many points are better tested against one passed in.
  // If none can be made, the point is outside.
  if (!list) {
    own.reset(geographic ? kx_coordsys_horizon_gcs(coordsys) : kx_projcs_horizon_pcs(coordsys));
    list = own.get();
  }
  if (!geographic) return LocateInList(list, x, y, 0);

  const kx_object* geogcs = ObjectAs<kx_geogcs>(coordsys) ? coordsys : kx_projcs_geogcs(coordsys);
  const double factor = kx_angunit_factor(kx_geogcs_angunit(geogcs));
  // A longitude in range stays untouched: the way through radians could move it off an edge.
  if (std::fabs(x * factor) > kPi) x = kx_angle_normalize(x * factor) / factor;
  return LocateInList(list, x, y, kTwoPi / factor);
}

bool kx_extent_generic(const kx_projcs* projcs, double* minimum, double* maximum) {
  minimum[0] = minimum[1] = maximum[0] = maximum[1] = kx_nan();
  kx_horizon* list = kx_projcs_horizon_pcs(projcs);
  // fmin and fmax pass over NaN, be it the start value or a point that could not be projected.
  ForEachPoint(list, [&](double x, double y) {
    minimum[0] = std::fmin(minimum[0], x);
    minimum[1] = std::fmin(minimum[1], y);
    maximum[0] = std::fmax(maximum[0], x);
    maximum[1] = std::fmax(maximum[1], y);
  });
  kx_horizon_del(list);
  return IsFiniteBox(minimum, maximum);
}

bool kx_extent_cylindrical(const kx_projcs* projcs, double* minimum, double* maximum) {
  // Enough where x grows with longitude alone and y with latitude alone.
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN}, {{-kPi, -kHalfPi}, {kPi, kHalfPi}},
                        minimum, maximum);
}

bool kx_extent_pseudocylindrical(const kx_projcs* projcs, double* minimum, double* maximum) {
  // Parallels may shrink towards the poles, so the corners alone could miss the full width at the
  // equator.
  const std::initializer_list<LonLat> points = {{-kPi, 0},      {-kPi, kHalfPi}, {0, kHalfPi},
                                                {kPi, kHalfPi}, {kPi, 0},        {kPi, -kHalfPi},
                                                {0, -kHalfPi},  {-kPi, -kHalfPi}};
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN}, points, minimum, maximum);
}

}  // namespace tabrinx
