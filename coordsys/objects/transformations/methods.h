// The objects that name the method of a transformation:
//   METHOD["NTv2"]   VTMETHOD["EGM96"]   HTMETHOD["Affine_Parametric"]
// One of the library's lists (coordsys/transformations/method_lists.h) finds its functions by its
// code. One made around a caller's functions holds those, and cannot be read back from a text.
#pragma once

#include "coordsys/objects/family.h"
#include "coordsys/transformations/method_lists.h"

namespace tabrinx {

// Between two geographic systems. HARN and NADCON are equal.
struct kx_method : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_METHOD;

  kx_method_fn forward = nullptr;
  kx_method_fn inverse = nullptr;
  kx_method_load_fn load = nullptr;
  kx_unload_fn unload = nullptr;
  // What kx_method_new() was given. The library only keeps them.
  kx_method_fn basic_forward = nullptr;
  kx_method_fn basic_inverse = nullptr;
};

// Between two vertical systems.
struct kx_vtmethod : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_VTMETHOD;

  kx_vtmethod_fn forward = nullptr;
  kx_vtmethod_fn inverse = nullptr;
  kx_vtmethod_load_fn load = nullptr;
  kx_unload_fn unload = nullptr;
};

// Within the plane of an adjusted system. One of the list holds its row's functions.
struct kx_htmethod : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_HTMETHOD;

  kx_htmethod_fn forward = nullptr;
  kx_htmethod_fn inverse = nullptr;
};

KX_FAMILY(method);
KX_FAMILY(vtmethod);
KX_FAMILY(htmethod);

// Constructors. Without both `forward` and `inverse` the result is the list's method of that name;
// with them, a name of the list gives the method that row's code.

kx_method* kx_method_new_extended(const char* name, kx_method_fn forward, kx_method_fn inverse,
                                  kx_method_load_fn load, kx_unload_fn unload, kx_err* err);
inline kx_method* kx_method_new_functions_errext(const char* name, kx_method_fn forward,
                                                 kx_method_fn inverse, kx_err* err) {
  return kx_method_new_extended(name, forward, inverse, nullptr, nullptr, err);
}
inline kx_method* kx_method_new_functions(const char* name, kx_method_fn forward,
                                          kx_method_fn inverse) {
  return kx_method_new_functions_errext(name, forward, inverse, nullptr);
}

kx_vtmethod* kx_vtmethod_new_extended(const char* name, kx_vtmethod_fn forward,
                                      kx_vtmethod_fn inverse, kx_vtmethod_load_fn load,
                                      kx_unload_fn unload, kx_err* err);
inline kx_vtmethod* kx_vtmethod_new_errext(const char* name, kx_vtmethod_fn forward,
                                           kx_vtmethod_fn inverse, kx_err* err) {
  return kx_vtmethod_new_extended(name, forward, inverse, nullptr, nullptr, err);
}
inline kx_vtmethod* kx_vtmethod_new(const char* name, kx_vtmethod_fn forward,
                                    kx_vtmethod_fn inverse) {
  return kx_vtmethod_new_errext(name, forward, inverse, nullptr);
}

kx_htmethod* kx_htmethod_new_errext(const char* name, kx_htmethod_fn forward,
                                    kx_htmethod_fn inverse, kx_err* err);
inline kx_htmethod* kx_htmethod_new(const char* name, kx_htmethod_fn forward,
                                    kx_htmethod_fn inverse) {
  return kx_htmethod_new_errext(name, forward, inverse, nullptr);
}

// A method with code 0 and nothing but the basic pair, of which both must be given. It can be
// cloned only when its name is in the list.
kx_method* kx_method_new(const char* name, kx_method_fn forward, kx_method_fn inverse, kx_err* err);
inline kx_method* kx_method_new_noerr(const char* name, kx_method_fn forward,
                                      kx_method_fn inverse) {
  return kx_method_new(name, forward, inverse, nullptr);
}
kx_method_fn kx_method_basic_forward(const kx_object* method);
kx_method_fn kx_method_basic_inverse(const kx_object* method);

// New methods of the lists.
kx_method* kx_method_new_methlist(const kx_methlist_entry* row, kx_err* err);
kx_method* kx_methlist_method_from_code(int code, kx_err* err);
kx_method* kx_methlist_method_from_name(const char* name, kx_err* err);
kx_vtmethod* kx_vtmethod_new_vtmethlist(const kx_vtmethlist_entry* row, kx_err* err);
kx_vtmethod* kx_vtmethlist_vtmethod_from_code(int code, kx_err* err);
kx_vtmethod* kx_vtmethlist_vtmethod_from_name(const char* name, kx_err* err);
kx_htmethod* kx_htmethod_new_htmethlist(const kx_htmethlist_entry* row, kx_err* err);
kx_htmethod* kx_htmethlist_htmethod_from_code(int code, kx_err* err);
kx_htmethod* kx_htmethlist_htmethod_from_name(const char* name, kx_err* err);

// Give a method the code of the row of its name, if there is one.
void kx_methlist_method_set_codes(kx_object* method);
void kx_vtmethlist_vtmethod_set_codes(kx_object* method);
void kx_htmethlist_set_htmethod_codes(kx_object* method);

// `function` gives that column of the row of a method's code; null or 0 where there is no row.
#define KX_METHOD_COLUMN(function, list, kind, column)                       \
  inline auto function(const kx_object* method) {                            \
    const auto* row = kx_##list##_entry_from_code(kx_##kind##_code(method)); \
    return row ? row->column : decltype(row->column){};                      \
  }
#define KX_METHOD_COLUMNS(list, kind)                                      \
  KX_METHOD_COLUMN(kx_##list##_forward, list, kind, forward)               \
  KX_METHOD_COLUMN(kx_##list##_inverse, list, kind, inverse)               \
  KX_METHOD_COLUMN(kx_##list##_load, list, kind, load)                     \
  KX_METHOD_COLUMN(kx_##list##_unload, list, kind, unload)                 \
  KX_METHOD_COLUMN(kx_##list##_parameter_list, list, kind, parameter_list) \
  KX_METHOD_COLUMN(kx_##list##_check, list, kind, check)                   \
  KX_METHOD_COLUMN(kx_##list##_available, list, kind, available)
KX_METHOD_COLUMNS(methlist, method)
KX_METHOD_COLUMNS(vtmethlist, vtmethod)
KX_METHOD_COLUMN(kx_vtmethod_coordsys_type, vtmethlist, vtmethod, coordsys_type)
KX_METHOD_COLUMN(kx_htmethlist_htmethod_forward, htmethlist, htmethod, forward)
KX_METHOD_COLUMN(kx_htmethlist_htmethod_inverse, htmethlist, htmethod, inverse)
#undef KX_METHOD_COLUMNS
#undef KX_METHOD_COLUMN

// 1.0 where there is no row.
double kx_methlist_unit_factor(const kx_object* method);
inline bool kx_vtmethlist_needs_coordsys(const kx_object* method) {
  return kx_vtmethod_coordsys_type(method) != 0;
}
inline constexpr auto& kx_vtmethod_needs_coordsys = kx_vtmethlist_needs_coordsys;

// The method's own function, else its row's, else null.
kx_method_fn kx_method_forward_function(const kx_object* method);
kx_method_fn kx_method_inverse_function(const kx_object* method);
kx_method_load_fn kx_method_load_function(const kx_object* method);
// This one goes with the load: the method's own, even null, exactly when it has its own load.
kx_unload_fn kx_method_unload_function(const kx_object* method);
kx_vtmethod_fn kx_vtmethod_forward_function(const kx_object* method);
kx_vtmethod_fn kx_vtmethod_inverse_function(const kx_object* method);
kx_vtmethod_load_fn kx_vtmethod_load_function(const kx_object* method);
kx_unload_fn kx_vtmethod_unload_function(const kx_object* method);
kx_htmethod_fn kx_htmethod_forward(const kx_object* method);
kx_htmethod_fn kx_htmethod_inverse(const kx_object* method);

// Overwrite the array with new default parameters of the method and return their number.
int kx_method_parameter_defaults(const kx_object* method, kx_parameter** parameters);
int kx_vtmethod_parameter_defaults(const kx_object* method, kx_parameter** parameters);
inline constexpr auto& kx_parameter_method_defaults = kx_method_parameter_defaults;
inline constexpr auto& kx_parameter_vtmethod_defaults = kx_vtmethod_parameter_defaults;
// New coefficients that change nothing; null where there is no row.
kx_array* kx_htmethlist_htmethod_defaults(const kx_object* method);
inline constexpr auto& kx_array_htmethod_defaults = kx_htmethlist_htmethod_defaults;

// Whether the array holds all that the method with `code` needs; true for a code below 1. They do
// not clear `err`.
bool kx_method_valid(kx_parameter** parameters, const char* context, int code, kx_err* err);
bool kx_vtmethod_valid(kx_parameter** parameters, const char* context, int code, kx_err* err);
bool kx_parameter_method_valid(kx_parameter** parameters, const char* context, int code,
                               kx_err* err);
bool kx_parameter_vtmethod_valid(kx_parameter** parameters, const char* context, int code,
                                 kx_err* err);

}  // namespace tabrinx
