// The meridian from which longitudes are counted:  PRIMEM["Paris",2.337229166666667].
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

struct kx_primem : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_PRIMEM;

  // East of Greenwich, -180 to 180. In degrees whatever the unit of the system that holds it.
  double longitude = 0.0;
};

KX_FAMILY(primem);

kx_primem* kx_primem_new_errext(const char* name, double longitude, kx_err* err);
inline kx_primem* kx_primem_new(const char* name, double longitude) {
  return kx_primem_new_errext(name, longitude, nullptr);
}

// What is no prime meridian answers as Greenwich.
double kx_primem_longitude(const kx_object* primem);

}  // namespace tabrinx
