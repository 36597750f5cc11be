// A named list of 1 to 16 numbers, such as the coefficients of an adjustment:
//   ARRAY["Coefficients",6,1.0,0.0,0.0,0.0,1.0,0.0]
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

inline constexpr int KX_ARRAY_MAX = 16;

struct kx_array : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_ARRAY;

  int32_t num_values = 0;
  double values[KX_ARRAY_MAX] = {};  // 0.0 behind those in use
};

KX_FAMILY_WITHOUT_CODE(array);

kx_array* kx_array_new_errext(const char* name, int count, const double* values, kx_err* err);
inline kx_array* kx_array_new(const char* name, int count, const double* values) {
  return kx_array_new_errext(name, count, values, nullptr);
}

int kx_array_num_values(const kx_object* array);
const double* kx_array_values(const kx_object* array);
// `out` gets KX_ARRAY_MAX numbers.
void kx_array_values_copy(const kx_object* array, double* out);
bool kx_array_set_name(kx_object* array, const char* name);
// The count of an array never changes: another one is refused.
bool kx_array_set_values(kx_object* array, int count, const double* values);

}  // namespace tabrinx
