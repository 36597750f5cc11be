// Who defines an object, and under which number:  AUTHORITY["EPSG",4326]  or, with its version,
// AUTHORITY["EPSG",4326,"8.4.0"].
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

// The head's name is the authority's. Two are equal when name and number are.
struct kx_authority : kx_header {
  static constexpr uint32_t kKind = KX_TYPE_AUTHORITY;

  int32_t number = 0;  // the code that the authority gave; 1 or more
  char version[KX_VERSION_MAX] = {};
};

KX_OBJECT_MEMBERS(authority);
KX_MEMBER(authority, name, Name);
KX_MEMBER(authority, database, DatabaseId);
KX_MEMBER(authority, from_tokens, FromTokens);

// Without a version, "EPSG" and "Qarv" get that of the built-in definitions.
kx_authority* kx_authority_new_errext(const char* name, int code, const char* version, kx_err* err);
inline kx_authority* kx_authority_new(const char* name, int code, const char* version) {
  return kx_authority_new_errext(name, code, version, nullptr);
}

// 0 for what is no authority.
int kx_authority_code(const kx_object* authority);
char* kx_authority_version(const kx_object* authority, char* buffer);

}  // namespace tabrinx
