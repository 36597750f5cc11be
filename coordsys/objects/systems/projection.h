// The map projection of a projected system,  PROJECTION["Transverse_Mercator"],  and the list of
// the projections that the library knows (coordsys/projections/projections.def).
#pragma once

#include "coordsys/objects/family.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// A projection of the list holds no function and finds its row by its code. One made around a
// caller's functions holds those, and each that is not null goes before the row's.
// Gauss_Kruger and Transverse_Mercator are equal.
struct kx_projection : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_PROJECTION;

  kx_convert_fn forward = nullptr;
  kx_convert_fn inverse = nullptr;
  kx_horizon_fn horizon_gcs = nullptr;
  kx_horizon_fn horizon_pcs = nullptr;
  kx_horizon_fn face_gcs = nullptr;
  kx_horizon_fn face_pcs = nullptr;
  kx_constants_fn constants = nullptr;
};

KX_FAMILY(projection);

// Without both `forward` and `inverse` the result is the list's projection of that name.
kx_projection* kx_projection_new_extended(const char* name, kx_convert_fn forward,
                                          kx_convert_fn inverse, kx_horizon_fn horizonGcs,
                                          kx_horizon_fn horizonPcs, kx_horizon_fn faceGcs,
                                          kx_horizon_fn facePcs, kx_constants_fn constants,
                                          kx_err* err);
inline kx_projection* kx_projection_new_err(const char* name, kx_convert_fn forward,
                                            kx_convert_fn inverse, kx_horizon_fn horizonGcs,
                                            kx_err* err) {
  return kx_projection_new_extended(name, forward, inverse, horizonGcs, nullptr, nullptr, nullptr,
                                    nullptr, err);
}
inline kx_projection* kx_projection_new(const char* name, kx_convert_fn forward,
                                        kx_convert_fn inverse, kx_horizon_fn horizonGcs) {
  return kx_projection_new_err(name, forward, inverse, horizonGcs, nullptr);
}

// The projection's own function, else its row's, else null.
kx_convert_fn kx_projection_forward(const kx_object* projection);
kx_convert_fn kx_projection_inverse(const kx_object* projection);
kx_horizon_fn kx_projection_horizon_gcs_fn(const kx_object* projection);
kx_horizon_fn kx_projection_horizon_pcs_fn(const kx_object* projection);
kx_horizon_fn kx_projection_face_gcs_fn(const kx_object* projection);
kx_horizon_fn kx_projection_face_pcs_fn(const kx_object* projection);
kx_constants_fn kx_projection_constants_fn(const kx_object* projection);

// Overwrites the array with new default parameters of the projection and returns their number.
int kx_projection_parameter_defaults(const kx_object* projection, kx_parameter** parameters);
inline constexpr auto& kx_parameter_projection_defaults = kx_projection_parameter_defaults;

// Runs the check function of the projection with that code; true where there is no code or no such
// function. Does not clear `err`.
bool kx_projection_valid(kx_parameter** parameters, const char* context, int code, kx_err* err);
inline constexpr auto& kx_parameter_projection_valid = kx_projection_valid;

// A row of the projection list: what converts points.
struct kx_projlist_entry {
  int code;
  const char* authority;
  const char* version;
  const char* name;
  kx_convert_fn forward = nullptr;
  kx_convert_fn inverse = nullptr;
  kx_constants_fn constants = nullptr;
  kx_check_fn check = nullptr;
  kx_equal_fn equal = nullptr;
  kx_fixup_fn fixup = nullptr;
};

// A row of the description list: what describes the map.
struct kx_projdesc_entry {
  int code;
  kx_horizon_fn horizon_gcs = nullptr;
  kx_horizon_fn horizon_pcs = nullptr;
  kx_horizon_fn face_gcs = nullptr;
  kx_horizon_fn face_pcs = nullptr;
  kx_properties_fn properties = nullptr;
  kx_parameter_list_fn parameter_list = nullptr;
  kx_extent_fn extent = nullptr;
};

int kx_projlist_count();
// Null where there is no row.
const kx_projlist_entry* kx_projlist_entry_from_index(int index);
const kx_projlist_entry* kx_projlist_entry_from_code(int code);
const kx_projlist_entry* kx_projlist_entry_from_name(const char* name);
const kx_projdesc_entry* kx_projdesc_entry_from_code(int code);

kx_projection* kx_projection_new_projlist(const kx_projlist_entry* row, kx_err* err);
kx_projection* kx_projlist_projection_from_code(int code, kx_err* err);
kx_projection* kx_projlist_projection_from_name(const char* name, kx_err* err);
// Gives the projection the code of the row of its name, if there is one.
void kx_projlist_projection_set_code(kx_object* projection);

// Defines kx_<list>_<column>(projection): that column of the projection's row, or null.
#define KX_PROJECTION_COLUMN(list, column)                                         \
  inline auto kx_##list##_##column(const kx_object* projection) {                  \
    const auto* row = kx_##list##_entry_from_code(kx_projection_code(projection)); \
    return row ? row->column : nullptr;                                            \
  }
KX_PROJECTION_COLUMN(projlist, forward)
KX_PROJECTION_COLUMN(projlist, inverse)
KX_PROJECTION_COLUMN(projlist, constants)
KX_PROJECTION_COLUMN(projlist, check)
KX_PROJECTION_COLUMN(projlist, equal)
KX_PROJECTION_COLUMN(projlist, fixup)
KX_PROJECTION_COLUMN(projdesc, horizon_gcs)
KX_PROJECTION_COLUMN(projdesc, horizon_pcs)
KX_PROJECTION_COLUMN(projdesc, face_gcs)
KX_PROJECTION_COLUMN(projdesc, face_pcs)
KX_PROJECTION_COLUMN(projdesc, properties)
KX_PROJECTION_COLUMN(projdesc, parameter_list)
KX_PROJECTION_COLUMN(projdesc, extent)
#undef KX_PROJECTION_COLUMN

inline constexpr auto& kx_projlist_horizon_gcs = kx_projdesc_horizon_gcs;
inline constexpr auto& kx_projlist_horizon_pcs = kx_projdesc_horizon_pcs;
inline constexpr auto& kx_projlist_face_gcs = kx_projdesc_face_gcs;
inline constexpr auto& kx_projlist_face_pcs = kx_projdesc_face_pcs;
inline constexpr auto& kx_projlist_properties = kx_projdesc_properties;
inline constexpr auto& kx_projlist_parameter_list = kx_projdesc_parameter_list;

}  // namespace tabrinx
