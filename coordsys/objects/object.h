// Operations on an object of any kind. They are the family of coordsys/objects/family.h; the
// readers take the kind from the text's leading keyword or root element.
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

KX_OBJECT_MEMBERS(object);
KX_DESCRIPTION_MEMBERS(kx_definition, object);
KX_MEMBER(object, name, Name);
KX_MEMBER(object, code, Code);
KX_MEMBER(object, database_id, DatabaseId);
KX_MEMBER(object, set_code, SetCodes);
KX_MEMBER(object, from_xml_errext, FromXml);
KX_MEMBER(object, to_xml, ToXml);

// The readers for a kind, or a union of kinds, that is known only at run time; 0 stands for any.
kx_object* kx_object_from_string_by_type_errext(uint32_t kind, const char* text, const char* auth,
                                                kx_err* err);
kx_object* kx_object_from_wkt_by_type_errext(uint32_t kind, const char* text, const char* auth,
                                             kx_err* err);
kx_object* kx_object_from_xml(uint32_t kind, const char* text, const char* auth, kx_err* err);
inline constexpr auto& kx_object_from_xml_by_type_errext = kx_object_from_xml;

inline kx_object* kx_object_from_string_by_type(uint32_t kind, const char* text) {
  return kx_object_from_string_by_type_errext(kind, text, nullptr, nullptr);
}
inline kx_object* kx_object_from_string_by_type_auth(uint32_t kind, const char* text,
                                                     const char* auth) {
  return kx_object_from_string_by_type_errext(kind, text, auth, nullptr);
}
inline kx_object* kx_object_from_string_by_type_err(uint32_t kind, const char* text, kx_err* err) {
  return kx_object_from_string_by_type_errext(kind, text, nullptr, err);
}

}  // namespace tabrinx
