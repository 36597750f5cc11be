// The reference ellipsoid of a datum:  SPHEROID["WGS_1984",6378137.0,298.257223563].
// The text holds the inverse flattening, 0 for a sphere. ELLIPSOID is read in place of SPHEROID.
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

// Two whose flattenings differ are still equal when their quarter meridians agree to a micrometre.
struct kx_spheroid : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_SPHEROID;

  double axis = 1.0;        // semi-major, in metres; above 0
  double flattening = 0.0;  // 0 to 1
};

KX_FAMILY(spheroid);

kx_spheroid* kx_spheroid_new_errext(const char* name, double axis, double flattening, kx_err* err);
inline kx_spheroid* kx_spheroid_new(const char* name, double axis, double flattening) {
  return kx_spheroid_new_errext(name, axis, flattening, nullptr);
}

// What is no spheroid answers as the unit sphere.
double kx_spheroid_axis(const kx_object* spheroid);
double kx_spheroid_flattening(const kx_object* spheroid);
double kx_spheroid_e2(const kx_object* spheroid);
double kx_spheroid_minor_axis(const kx_object* spheroid);

}  // namespace tabrinx
