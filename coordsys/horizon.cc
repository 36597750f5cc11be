/*
 * Creates and frees lists of horizon parts, and derives the valid region of a projected system and
 * its bounding box. The projection's own function makes the list, kx_projcs_horizon_pcs() shifts
 * and scales its points in place, and kx_extent_generic() reduces them to a box and frees the
 * list.
 */
#include "coordsys/horizon.h"

#include <cmath>
#include <memory>

#include "coordsys/memory.h"
#include "coordsys/numbertext.h"
#include "coordsys/projcs.h"

namespace tabrinx {
namespace {

// Calls visit(x, y) for every point of every part.
template <class Visit>
void ForEachPoint(kx_horizon* list, Visit visit) {
  for (int i = 0; list && i < list->nparts; ++i) {
    double* point = list[i].points;
    for (int j = 0; j < list[i].npoints; ++j, point += 2) visit(point[0], point[1]);
  }
}

}  // namespace

kx_horizon* kx_horizon_new(int count) {
  if (count < 1) return nullptr;
  auto* list = static_cast<kx_horizon*>(kx_mem_alloc(count * sizeof(kx_horizon)));
  kx_horizon part = {};
  part.nparts = count;
  // The null points let kx_horizon_del() take a list that is only partly filled.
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

kx_horizon* kx_projcs_horizon_pcs(const kx_object* projcs) {
  const kx_horizon_fn horizon = kx_projection_horizon_pcs_fn(kx_projcs_projection(projcs));
  if (!horizon) return nullptr;
  ProjectionInputs inputs(*ObjectAs<kx_projcs>(projcs));
  // Read before the call, since `horizon` gets `values` through a pointer that lets it write.
  const double falseEasting = inputs.values[KX_SLOT_FALSE_EASTING];
  const double falseNorthing = inputs.values[KX_SLOT_FALSE_NORTHING];
  kx_horizon* list = horizon(inputs.spheroid, inputs.values);
  // The false origin is added before the division: x = 100 with a false easting of 500 and a
  // factor of 0.5 becomes 600 / 0.5 = 1200.
  ForEachPoint(list, [&](double& x, double& y) {
    x = (x + falseEasting) / inputs.linearFactor;
    y = (y + falseNorthing) / inputs.linearFactor;
  });
  return list;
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
  // One bound per axis is enough, as the first number met replaces NaN in both.
  return !std::isnan(minimum[0]) && !std::isnan(minimum[1]);
}

}  // namespace tabrinx
