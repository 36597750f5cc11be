// A small projection for the tests of what carries points: x = R (lon - lon0), y = R lat, where R
// is the axis times the scale factor. It refuses a negative scale and points south of -1 radian.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>

#include "coordsys/geodesy/angles.h"
#include "coordsys/horizons/horizon.h"
#include "coordsys/objects/systems/projection_driver.h"
#include "coordsys/runtime/memory.h"
#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx::testprojection {

inline std::atomic<int> constantsCalls = 0;

inline int Constants(kx_constants* constants, const double* spheroid, double* values) {
  ++constantsCalls;
  kx_constants_set_values(constants, NewHeapRecord<double>());
  constants->values[0] = spheroid[0] * values[KX_SLOT_SCALE_FACTOR];
  return constants->values[0] > 0 ? 1 : -1;
}

template <bool Forward>
int Convert(const double*, double* values, int count, double* points, const int32_t*,
            const double* constants) {
  const double radius = constants[0];
  const double meridian = values[KX_SLOT_CENTRAL_MERIDIAN];
  values[KX_SLOT_FALSE_EASTING] = NAN;  // a projection may use its values as scratch
  int converted = 0;
  for (double* p = points; p < points + 2 * count; p += 2) {
    if ((Forward ? p[1] : p[1] / radius) < -1) {
      p[0] = p[1] = NAN;
      continue;
    }
    p[0] = Forward ? radius * kx_angle_normalize(p[0] - meridian)
                   : kx_angle_normalize(p[0] / radius + meridian);
    p[1] = Forward ? radius * p[1] : p[1] / radius;
    ++converted;
  }
  return converted;
}

// Two parts, which together span x from -1000 to 2050 and y from 0 to 4000 metres.
inline kx_horizon* Horizon(const double*, double*) {
  const double corners[2][4] = {{-1000, 0, 0, NAN}, {0, 10, 2050, 4000}};
  kx_horizon* list = kx_horizon_new(2);
  for (int i = 0; i < 2; ++i) {
    list[i].npoints = 2;
    list[i].points = static_cast<double*>(kx_mem_alloc(sizeof corners[i]));
    std::copy_n(corners[i], 4, list[i].points);
  }
  return list;
}

// The system of `wkt` with this projection, or with `convert` in both its directions.
inline OwnedObject<kx_projcs> System(const std::string& wkt, kx_convert_fn convert = nullptr) {
  OwnedObject<kx_projcs> projcs = Read<kx_projcs>(wkt);
  projcs->projection.reset(kx_projection_new_extended(
      "Test", convert ? convert : Convert<true>, convert ? convert : Convert<false>, nullptr,
      convert ? nullptr : Horizon, nullptr, nullptr, convert ? nullptr : Constants, nullptr));
  return projcs;
}

}  // namespace tabrinx::testprojection
