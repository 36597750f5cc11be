// The name under which an object is shown to people:  DISPNAME["WGS 84"].
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

// The head's name stays empty.
struct kx_dispname : kx_header {
  static constexpr uint32_t kKind = KX_TYPE_DISPNAME;

  char16_t text[KX_NAME_MAX] = {};
};

KX_OBJECT_MEMBERS(dispname);
KX_MEMBER(dispname, object_name, Name);
KX_MEMBER(dispname, from_tokens, FromTokens);

// An empty name is refused, a long one cut.
kx_dispname* kx_dispname_new_errext(const char16_t* name, kx_err* err);
kx_dispname* kx_dispname_new_utf8(const char* name, kx_err* err);
inline kx_dispname* kx_dispname_new(const char16_t* name) {
  return kx_dispname_new_errext(name, nullptr);
}
inline kx_dispname* kx_dispname_new_utf8_noerr(const char* name) {
  return kx_dispname_new_utf8(name, nullptr);
}

char16_t* kx_dispname_name(const kx_object* dispname, char16_t* buffer);
// Null when the name is empty.
const char16_t* kx_dispname_name_ptr(const kx_object* dispname);
// Returns the number of units copied.
int kx_dispname_set_name(kx_object* dispname, const char16_t* name);

}  // namespace tabrinx
