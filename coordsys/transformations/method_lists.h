// The transformation methods that the library knows (coordsys/transformations/methods.def):
// geographic, vertical, and horizontal adjustments. A row is a method's functions with its name.
#pragma once

#include <cstdint>

#include "coordsys/transformations/slots.h"

namespace tabrinx {

struct MethodIdentity {
  int code;
  const char* authority;
  const char* version;
  const char* name;
};

struct kx_methlist_entry : MethodIdentity, GeographicMethod {
  double unit_factor;
};

struct kx_vtmethlist_entry : MethodIdentity, VerticalMethod {
  uint32_t coordsys_type;  // kinds of the horizontal system that it takes; 0 when it needs none
};

struct kx_htmethlist_entry : MethodIdentity, AdjustmentMethod {};

// Null where there is no row. Names are compared loosely.
int kx_methlist_count();
const kx_methlist_entry* kx_methlist_entry_from_index(int index);
const kx_methlist_entry* kx_methlist_entry_from_code(int code);
const kx_methlist_entry* kx_methlist_entry_from_name(const char* name);

int kx_vtmethlist_count();
const kx_vtmethlist_entry* kx_vtmethlist_entry_from_index(int index);
const kx_vtmethlist_entry* kx_vtmethlist_entry_from_code(int code);
const kx_vtmethlist_entry* kx_vtmethlist_entry_from_name(const char* name);

int kx_htmethlist_count();
const kx_htmethlist_entry* kx_htmethlist_entry_by_index(int index);
const kx_htmethlist_entry* kx_htmethlist_entry_from_code(int code);
const kx_htmethlist_entry* kx_htmethlist_entry_from_name(const char* name);

}  // namespace tabrinx
