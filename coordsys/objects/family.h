// The operations that every kind of object offers under the names kx_<kind>_<member>.
//
// Each is written once, in the template Family<T>; a kind's header gives them their names with one
// of the macros at the end of this file. Family<T> only tests the kind and casts. What differs
// between kinds is reached through the class table (coordsys/objects/class_table.h), so a union of
// kinds such as kx_coordsys needs no code of its own.
//
// Arguments throughout: `auth` names the authority whose spellings of names are meant ("EPSG"),
// null or "" for none; `options` are KX_OPT_ bits; `err` may be null; a text buffer holds
// KX_BUFFER_MAX bytes unless a length is passed, a name buffer KX_NAME_MAX units. Given an
// object that is not of the kind, a member does nothing and returns null, false, 0, -1 or an
// emptied buffer. Getters lend a part; setters take their argument over and delete the old part.
#pragma once

#include "coordsys/objects/types.h"

namespace tabrinx {

struct kx_err;

// The bodies behind Family<T>. Their objects are valid or null.
namespace family {

char* CopyName(const char* name, char* buffer);
kx_object* Clone(const kx_object* object);
bool Equal(const kx_object& a, const kx_object& b);
void SetCodes(kx_object* object, int code, int authorityCode, int databaseId,
              const char* authorityName, const char* authorityVersion);
kx_authority* Authority(const kx_coded* object);
void SetAuthority(kx_coded* object, kx_authority* authority);
kx_dispname* Dispname(const kx_definition* object);
void SetDispname(kx_definition* object, kx_dispname* dispname);
char16_t* DisplayName(const kx_definition* object, int style, char16_t* buffer);
bool SetDisplayName(kx_definition* object, const char16_t* text);
kx_metadata* Metadata(const kx_system* object);
void SetMetadata(kx_system* object, kx_metadata* metadata);

int ToString(const kx_object* object, const char* auth, uint32_t options, int length, char* buffer);
kx_object* FromString(uint32_t kind, const char* text, const char* auth, kx_err* err);
kx_object* FromWkt(uint32_t kind, const char* text, const char* auth, kx_err* err);
kx_object* FromXml(uint32_t kind, const char* text, const char* auth, kx_err* err);
kx_object* FromTokens(uint32_t kind, const kx_tokens* tokens, const char* auth, int start,
                      int* next, kx_err* err);

}  // namespace family

template <class T>
struct Family {
  static bool IsValid(const kx_object* object) { return ObjectAs<T>(object) != nullptr; }
  static void Delete(kx_object* object) { DeleteObject(ObjectAs<T>(object)); }
  static T* Clone(const kx_object* object) { return Cast(family::Clone(ObjectAs<T>(object))); }

  // Compares names loosely and numbers with kx_double_eq(); codes, status, authority, display name
  // and metadata take no part.
  static bool Equal(const kx_object* a, const kx_object* b) {
    if (!IsValid(a) || !IsValid(b)) return false;
    const bool comparable = (a->kind & b->kind) || T::kKind == KX_TYPE_UNIT;
    return comparable && family::Equal(*a, *b);
  }

  static uint32_t Type(const kx_object* object) { return IsValid(object) ? object->kind : 0; }
  static uint32_t Status(const kx_object* object) { return IsValid(object) ? object->status : 0; }
  static int Code(const kx_object* object) { return IsValid(object) ? object->code : -1; }
  static int DatabaseId(const kx_object* object) {
    return IsValid(object) ? object->database_id : -1;
  }
  static char* Name(const kx_object* object, char* buffer) {
    return family::CopyName(IsValid(object) ? object->name : "", buffer);
  }
  static char* SynonymName(const kx_object* object, char* buffer) {
    return family::CopyName(IsValid(object) ? object->synonym_name : "", buffer);
  }
  static void SetStatus(kx_object* object, uint32_t status) {
    if (IsValid(object)) object->status = status;
  }
  // Leaves an authority object that exists already as it is.
  static void SetCodes(kx_object* object, int code, int authorityCode, int databaseId,
                       const char* authorityName, const char* authorityVersion) {
    family::SetCodes(ObjectAs<T>(object), code, authorityCode, databaseId, authorityName,
                     authorityVersion);
  }

  // The authority read or set, else one made from the object's codes; null without a code.
  static kx_authority* Authority(const kx_object* object) {
    return family::Authority(ObjectAs<T>(object));
  }
  static void SetAuthority(kx_object* object, kx_authority* authority) {
    family::SetAuthority(ObjectAs<T>(object), authority);
  }

  static kx_dispname* Dispname(const kx_object* object) {
    return family::Dispname(ObjectAs<T>(object));
  }
  static void SetDispname(kx_object* object, kx_dispname* dispname) {
    family::SetDispname(ObjectAs<T>(object), dispname);
  }
  // The display name, else the name.
  static char16_t* DisplayName(const kx_object* object, char16_t* buffer) {
    return DisplayNameComposed(object, 0, buffer);
  }
  // `style` as for kx_display_name_compose(); the buffer holds KX_COMPOSED_MAX units.
  static char16_t* DisplayNameComposed(const kx_object* object, int style, char16_t* buffer) {
    return family::DisplayName(ObjectAs<T>(object), style, buffer);
  }
  // A null or empty text removes the display name.
  static bool SetDisplayName(kx_object* object, const char16_t* text) {
    return family::SetDisplayName(ObjectAs<T>(object), text);
  }

  static kx_metadata* Metadata(const kx_object* object) {
    return family::Metadata(ObjectAs<T>(object));
  }
  static void SetMetadata(kx_object* object, kx_metadata* metadata) {
    family::SetMetadata(ObjectAs<T>(object), metadata);
  }

  // Writes the whole text or nothing. Returns 0 when written, the text's length when it does not
  // fit `length` bytes with its terminator (negative: KX_BUFFER_MAX), and -1 for a bad argument.
  static int ToStringExt(const kx_object* object, const char* auth, uint32_t options, int length,
                         char* buffer) {
    return family::ToString(ObjectAs<T>(object), auth, options, length, buffer);
  }
  static int ToStringOptsLen(const kx_object* object, uint32_t options, int length, char* buffer) {
    return ToStringExt(object, nullptr, options, length, buffer);
  }
  static char* ToStringAuthOpts(const kx_object* object, const char* auth, uint32_t options,
                                char* buffer) {
    ToStringExt(object, auth, options, KX_BUFFER_MAX, buffer);
    return buffer;
  }
  static char* ToStringAuth(const kx_object* object, const char* auth, char* buffer) {
    return ToStringAuthOpts(object, auth, 0, buffer);
  }
  static char* ToStringOpts(const kx_object* object, uint32_t options, char* buffer) {
    return ToStringAuthOpts(object, nullptr, options, buffer);
  }
  static char* ToString(const kx_object* object, char* buffer) {
    return ToStringAuthOpts(object, nullptr, 0, buffer);
  }
  static int ToWkt(const kx_object* object, const char* auth, uint32_t options, int length,
                   char* buffer) {
    return ToStringExt(object, auth, options & ~KX_OPT_XML, length, buffer);
  }
  static int ToXml(const kx_object* object, const char* auth, uint32_t options, int length,
                   char* buffer) {
    return ToStringExt(object, auth, options | KX_OPT_XML, length, buffer);
  }

  // Reads XML when the text begins with '<', else WKT. The first clause of the kind is taken, also
  // from inside a larger definition.
  static T* FromStringErrExt(const char* text, const char* auth, kx_err* err) {
    return Cast(family::FromString(T::kKind, text, auth, err));
  }
  static T* FromStringAuth(const char* text, const char* auth) {
    return FromStringErrExt(text, auth, nullptr);
  }
  static T* FromStringErr(const char* text, kx_err* err) {
    return FromStringErrExt(text, nullptr, err);
  }
  static T* FromString(const char* text) { return FromStringErrExt(text, nullptr, nullptr); }
  static T* FromWkt(const char* text, const char* auth, kx_err* err) {
    return Cast(family::FromWkt(T::kKind, text, auth, err));
  }
  static T* FromXml(const char* text, const char* auth, kx_err* err) {
    return Cast(family::FromXml(T::kKind, text, auth, err));
  }
  // Reads the clause whose keyword is token `start`. `next`, unless null, gets the index behind
  // the clause, also when the clause is refused.
  static T* FromTokens(const kx_tokens* tokens, const char* auth, int start, int* next,
                       kx_err* err) {
    return Cast(family::FromTokens(T::kKind, tokens, auth, start, next, err));
  }

 private:
  static T* Cast(kx_object* object) { return static_cast<T*>(object); }
};

// Names the member `Member` of Family<T> kx_<kind>_<member>.
#define KX_MEMBER_OF(T, kind, member, Member) \
  inline constexpr auto& kx_##kind##_##member = Family<T>::Member
#define KX_MEMBER(kind, member, Member) KX_MEMBER_OF(kx_##kind, kind, member, Member)

// What every object has.
#define KX_OBJECT_MEMBERS(kind)                           \
  KX_MEMBER(kind, is_valid, IsValid);                     \
  KX_MEMBER(kind, del, Delete);                           \
  KX_MEMBER(kind, clone, Clone);                          \
  KX_MEMBER(kind, eq, Equal);                             \
  KX_MEMBER(kind, type, Type);                            \
  KX_MEMBER(kind, status, Status);                        \
  KX_MEMBER(kind, set_status, SetStatus);                 \
  KX_MEMBER(kind, to_string, ToString);                   \
  KX_MEMBER(kind, to_string_opts, ToStringOpts);          \
  KX_MEMBER(kind, to_string_opts_len, ToStringOptsLen);   \
  KX_MEMBER(kind, to_string_auth, ToStringAuth);          \
  KX_MEMBER(kind, to_string_auth_opts, ToStringAuthOpts); \
  KX_MEMBER(kind, to_string_ext, ToStringExt);            \
  KX_MEMBER(kind, from_string, FromString);               \
  KX_MEMBER(kind, from_string_err, FromStringErr);        \
  KX_MEMBER(kind, from_string_auth, FromStringAuth);      \
  KX_MEMBER(kind, from_string_errext, FromStringErrExt);  \
  KX_MEMBER(kind, from_wkt_errext, FromWkt)

// Authority and display name of the objects that are a T.
#define KX_DISPLAY_MEMBERS(T, kind)                                  \
  KX_MEMBER_OF(T, kind, dispname, Dispname);                         \
  KX_MEMBER_OF(T, kind, set_dispname, SetDispname);                  \
  KX_MEMBER_OF(T, kind, display_name, DisplayName);                  \
  KX_MEMBER_OF(T, kind, display_name_composed, DisplayNameComposed); \
  KX_MEMBER_OF(T, kind, set_display_name, SetDisplayName)
#define KX_AUTHORITY_MEMBERS(T, kind)          \
  KX_MEMBER_OF(T, kind, authority, Authority); \
  KX_MEMBER_OF(T, kind, set_authority, SetAuthority)
#define KX_DESCRIPTION_MEMBERS(T, kind) \
  KX_AUTHORITY_MEMBERS(T, kind);        \
  KX_DISPLAY_MEMBERS(T, kind)

// The whole family of one of KX_TYPES_WITHOUT_AUTHORITY.
#define KX_FAMILY_WITHOUT_CODE(kind)        \
  KX_OBJECT_MEMBERS(kind);                  \
  KX_DISPLAY_MEMBERS(kx_##kind, kind);      \
  KX_MEMBER(kind, name, Name);              \
  KX_MEMBER(kind, database_id, DatabaseId); \
  KX_MEMBER(kind, from_tokens, FromTokens); \
  KX_MEMBER(kind, from_xml, FromXml);       \
  KX_MEMBER(kind, to_wkt, ToWkt);           \
  KX_MEMBER(kind, to_xml, ToXml)

// The whole family of any other kx_definition, its code getter named kx_<kind>_<codeMember>.
#define KX_FAMILY_WITH_CODE(kind, codeMember) \
  KX_FAMILY_WITHOUT_CODE(kind);               \
  KX_AUTHORITY_MEMBERS(kx_##kind, kind);      \
  KX_MEMBER(kind, codeMember, Code);          \
  KX_MEMBER(kind, synonym_name, SynonymName); \
  KX_MEMBER(kind, set_codes, SetCodes)
#define KX_FAMILY(kind) KX_FAMILY_WITH_CODE(kind, code)

// The whole family of a kx_system.
#define KX_SYSTEM_FAMILY(kind)         \
  KX_FAMILY(kind);                     \
  KX_MEMBER(kind, metadata, Metadata); \
  KX_MEMBER(kind, set_metadata, SetMetadata)

// The part of `object` in `member`; null when the object is no T.
template <class T, class Part>
Part* PartOf(const kx_object* object, OwnedObject<Part> T::*member) {
  const T* owner = ObjectAs<T>(object);
  return owner ? (owner->*member).get() : nullptr;
}

}  // namespace tabrinx
