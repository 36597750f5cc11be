// How a row of projections.def gets its functions: each folder here lists its projections in its
// methods.def, and the file of a projection defines the ProjectionMethod named there.
// frame/method.h tells how to write one.
#pragma once

#include "coordsys/projections/slots.h"

namespace tabrinx {

// All functions of one projection; null where it has none.
struct ProjectionMethod {
  kx_convert_fn forward = nullptr;
  kx_convert_fn inverse = nullptr;
  kx_constants_fn constants = nullptr;
  kx_check_fn check = nullptr;
  kx_equal_fn equal = nullptr;
  kx_fixup_fn fixup = nullptr;
  kx_horizon_fn horizon_gcs = nullptr;
  kx_horizon_fn horizon_pcs = nullptr;
  kx_horizon_fn face_gcs = nullptr;
  kx_horizon_fn face_pcs = nullptr;
  kx_properties_fn properties = nullptr;
  kx_parameter_list_fn parameter_list = nullptr;
  kx_extent_fn extent = nullptr;
};

// Without any function for a code that no folder lists.
ProjectionMethod MethodOfProjection(int code);

}  // namespace tabrinx
