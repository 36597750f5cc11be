// A horizontal coordinate system, geographic or projected.
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

// Its readers take the PROJCS of a text that has one, else its GEOGCS.
struct kx_coordsys : kx_system {
  static constexpr uint32_t kKind = KX_TYPE_COORDSYS;
};

KX_SYSTEM_FAMILY(coordsys);

}  // namespace tabrinx
