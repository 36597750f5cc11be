/*
 * Implements the display name, kept as UTF-16 in a field of its own instead of the head's name.
 * UTF-8 input, including WKT, is converted first and then goes through the UTF-16 constructor, so
 * the refusal of empty names stands in one place.
 */
#include "coordsys/objects/dispname.h"

#include "coordsys/objects/object_kind.h"
#include "coordsys/runtime/utf_text.h"

namespace tabrinx {
namespace {

struct DispnameKind : KindOf<kx_dispname> {
  static constexpr const char* kKeyword = "dispname";

  static bool Equal(const kx_dispname& a, const kx_dispname& b) {
    return kx_wcs_name_compare(a.text, b.text) == 0;
  }

  static kx_object* Read(WktClause& clause) {
    return kx_dispname_new_utf8(clause.name(), clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kDispnameClass = ClassOf<DispnameKind>();

kx_dispname* kx_dispname_new_errext(const char16_t* name, kx_err* err) {
  const Constructor<kx_dispname> constructor("", err);
  if (!name || !*name) return constructor.Refuse(KX_ERR_ARG_DISPNAME);
  kx_dispname* dispname = constructor.Allocate();
  // The setter does nothing for what is not a display name, so a failed allocation needs no test
  // here and null is returned.
  kx_dispname_set_name(dispname, name);
  return dispname;
}

kx_dispname* kx_dispname_new_utf8(const char* name, kx_err* err) {
  char16_t wide[KX_NAME_MAX];
  kx_utf8_to_wcs_n(wide, name, KX_NAME_MAX);
  return kx_dispname_new_errext(wide, err);
}

char16_t* kx_dispname_name(const kx_object* dispname, char16_t* buffer) {
  kx_wcs_copy(buffer, kx_dispname_name_ptr(dispname));
  return buffer;
}

// Missing and empty names both give null, so callers have a single case to handle.
const char16_t* kx_dispname_name_ptr(const kx_object* object) {
  const auto* dispname = ObjectAs<kx_dispname>(object);
  return dispname && *dispname->text ? dispname->text : nullptr;
}

// Unlike the constructor, this does not refuse an empty text, so an existing object can come to
// have no name.
int kx_dispname_set_name(kx_object* object, const char16_t* name) {
  auto* dispname = ObjectAs<kx_dispname>(object);
  return dispname ? kx_wcs_copy_n(dispname->text, name, KX_NAME_MAX) : 0;
}

}  // namespace tabrinx
