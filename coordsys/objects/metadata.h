// Where a coordinate system may be used, and how accurate it is there:
//   METADATA["name",west,south,east,north,prime meridian,unit factor,accuracy,area code]
// A text may leave out the last one or two numbers.
#pragma once

#include "coordsys/horizons/extent_rectangle.h"
#include "coordsys/objects/family.h"

namespace tabrinx {

inline constexpr double KX_ACCURACY_UNKNOWN = 999.0;

struct kx_metadata : kx_coded {
  static constexpr uint32_t kKind = KX_TYPE_METADATA;

  kx_extent extent = {};
  double accuracy = KX_ACCURACY_UNKNOWN;
  int32_t area_code = 0;  // 0 for none
};

KX_OBJECT_MEMBERS(metadata);
KX_MEMBER(metadata, name, Name);
KX_MEMBER(metadata, code, Code);
KX_MEMBER(metadata, database, DatabaseId);
KX_MEMBER(metadata, set_codes, SetCodes);
KX_MEMBER(metadata, authority, Authority);
KX_MEMBER(metadata, set_authority, SetAuthority);
KX_MEMBER(metadata, from_tokens, FromTokens);

kx_metadata* kx_metadata_new_errext(const char* name, const kx_extent* extent, double accuracy,
                                    int areaCode, kx_err* err);
inline kx_metadata* kx_metadata_new(const char* name, const kx_extent* extent, double accuracy,
                                    int areaCode) {
  return kx_metadata_new_errext(name, extent, accuracy, areaCode, nullptr);
}

// For what is no metadata: null, zeros, KX_ACCURACY_UNKNOWN and 0.
const kx_extent* kx_metadata_extent(const kx_object* metadata);
void kx_metadata_get_extent(const kx_object* metadata, kx_extent* out);
double kx_metadata_accuracy(const kx_object* metadata);
int kx_metadata_area_code(const kx_object* metadata);

}  // namespace tabrinx
