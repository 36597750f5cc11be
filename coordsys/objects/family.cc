/*
 * Holds the operations shared by all kinds of object. Copying, deleting, comparing and writing go
 * from the object's kind to its class row and call the function found there. The rest manage what
 * an object carries: codes, authority, display name and metadata. Codes are stored as plain
 * numbers and texts, and an authority object is made from them only when one is asked for.
 */
#include "coordsys/objects/family.h"

#include <new>

#include "coordsys/objects/authority.h"
#include "coordsys/objects/class_table.h"
#include "coordsys/objects/dispname.h"
#include "coordsys/objects/metadata.h"
#include "coordsys/runtime/names.h"
#include "coordsys/text/wkt_writer.h"
#include "coordsys/text/xml_objects.h"

namespace tabrinx {
namespace {

const kx_class_entry* ClassOfObject(const kx_object* object) {
  return ObjectAs<kx_object>(object) ? kx_class_lookup(object->kind) : nullptr;
}

}  // namespace

// May throw std::bad_alloc, which comes from the row's copy function. Clone() is the form that
// returns null instead.
kx_object* CopyObject(const kx_object* object) {
  const kx_class_entry* kind = ClassOfObject(object);
  return kind ? kind->copy(*object) : nullptr;
}

void DeleteObject(kx_object* object) {
  if (const kx_class_entry* kind = ClassOfObject(object)) kind->del(object);
}

namespace family {

char* CopyName(const char* name, char* buffer) {
  if (buffer) kx_str_copy(buffer, name);
  return buffer;
}

kx_object* Clone(const kx_object* object) {
  try {
    return CopyObject(object);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

// Only the kind of `a` is looked up, and the row's function takes both objects to be of that kind,
// so the caller must have compared the kinds before.
bool Equal(const kx_object& a, const kx_object& b) {
  const kx_class_entry* kind = ClassOfObject(&a);
  return kind && kind->eq(a, b);
}

void SetCodes(kx_object* object, int code, int authorityCode, int databaseId,
              const char* authorityName, const char* authorityVersion) {
  if (!object) return;
  object->code = code;
  object->authority_code = authorityCode;
  object->database_id = databaseId;
  kx_str_copy_n(object->authority_name, authorityName, KX_NAME_MAX);
  kx_str_copy_n(object->authority_version, authorityVersion, KX_VERSION_MAX);
}

kx_authority* Authority(const kx_coded* object) {
  if (!object || (object->kind & KX_TYPES_WITHOUT_AUTHORITY)) return nullptr;
  // An authority that was set or made earlier takes precedence over the codes, whatever SetCodes()
  // stored since.
  if (kx_authority* authority = object->authority.get()) return authority;
  if (object->code < 1) return nullptr;
  // The authority's own number is preferred, with the object's code as fallback: code 5 gives 5
  // when `authority_code` is 0, and 7 when it is 7.
  const int code = object->authority_code > 0 ? object->authority_code : object->code;
  return object->authority.Publish(
      kx_authority_new(object->authority_name, code, object->authority_version));
}

// The object takes the authority over and drops its former one. When `object` is null nothing is
// taken, and the authority remains the caller's. SetDispname() and SetMetadata() work alike.
void SetAuthority(kx_coded* object, kx_authority* authority) {
  if (object) object->authority.reset(authority);
}

kx_dispname* Dispname(const kx_definition* object) {
  return object ? object->dispname.get() : nullptr;
}

void SetDispname(kx_definition* object, kx_dispname* dispname) {
  if (object) object->dispname.reset(dispname);
}

char16_t* DisplayName(const kx_definition* object, int style, char16_t* buffer) {
  if (!buffer) return nullptr;
  return kx_display_name_compose(buffer, object ? object->name : "",
                                 kx_dispname_name_ptr(Dispname(object)), style);
}

bool SetDisplayName(kx_definition* object, const char16_t* text) {
  if (!object) return false;
  const bool hasText = text && *text;
  object->dispname.reset(hasText ? kx_dispname_new(text) : nullptr);
  // Null or empty text removes the display name and counts as success; false means that a given
  // text could not be stored.
  return !hasText || object->dispname;
}

kx_metadata* Metadata(const kx_system* object) { return object ? object->metadata.get() : nullptr; }

void SetMetadata(kx_system* object, kx_metadata* metadata) {
  if (object) object->metadata.reset(metadata);
}

int ToString(const kx_object* object, const char* auth, uint32_t options, int length,
             char* buffer) {
  if (!buffer) return -1;
  // A negative length stands for a buffer of KX_BUFFER_MAX.
  if (length < 0) length = KX_BUFFER_MAX;
  const auto write = (options & KX_OPT_XML) ? kx_pxml_object_to_str : WriteWkt;
  const int result = ClassOfObject(object) ? write(object, auth, options, length, buffer) : -1;
  // A result other than 0 leaves an empty string, so that no half-written text is taken for a
  // definition. With length 0 there is no room even for the terminator.
  if (result != 0 && length > 0) buffer[0] = '\0';
  return result;
}

}  // namespace family
}  // namespace tabrinx
