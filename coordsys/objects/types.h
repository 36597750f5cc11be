// The layout of the library's objects: the head that all share, the layers that families of kinds
// add to it, and the pointer by which one object owns another.
//
// An object is one block of the library's heap. It is made by a constructor, a reader or the
// factory of its kind and freed by the kind's `del`. Any number of threads may read one object;
// a setter needs it alone.
#pragma once

#include <atomic>
#include <cstdint>

#include "coordsys/runtime/kinds.h"
#include "coordsys/text/wkt_tokens.h"

namespace tabrinx {

inline constexpr uint32_t KX_MAGIC = 0x11235813;

// Options of the writers. Of a pair "top" and "all" exactly one must be set to have an effect.
enum : uint32_t {
  KX_OPT_AUTHORITY_TOP = 0x1,                   // AUTHORITY of the outermost object
  KX_OPT_AUTHORITY_ALL = 0x2,                   // AUTHORITY of every object
  KX_OPT_AUTHORITY_VERSION = 0x4,               // the version inside AUTHORITY
  KX_OPT_DISPNAME_TOP = 0x10,                   // DISPNAME of the outermost object
  KX_OPT_DISPNAME_ALL = 0x20,                   // DISPNAME of every object
  KX_OPT_UNIT_STRINGS = 0x40,                   // display string, plural and abbreviation of units
  KX_OPT_CANONICAL_NAMES = 0x80,                // no synonyms
  KX_OPT_INDENT_SPACES = KX_WKT_INDENT_SPACES,  // several lines, with spaces
  KX_OPT_INDENT_TABS = KX_WKT_INDENT_TABS,      // several lines, with tabs
  KX_OPT_XML = 0x2000,                          // XML instead of WKT
  KX_OPT_NO_METADATA = 0x4000,                  // no METADATA
  KX_OPT_NESTED = 0x8000,  // the text becomes part of another: do not lay it out
};

inline constexpr uint32_t KX_TYPES_OF_TRANSFORMATIONS = KX_TYPE_GEOGTRAN | KX_TYPE_VERTTRAN;
// Definitions that no authority knows: they have neither an authority nor synonyms.
inline constexpr uint32_t KX_TYPES_WITHOUT_AUTHORITY = KX_TYPE_ADJHCS | KX_TYPE_ARRAY;

// The head of every object. In each object struct `kKind` holds the kind bits of the objects that
// may be viewed as that struct.
struct kx_header {
  static constexpr uint32_t kKind = ~0u;

  uint32_t magic = KX_MAGIC;  // 0 once deleted
  uint32_t kind = 0;
  uint32_t status = KX_STATUS_NEW;
  int32_t database_id = 0;
  int32_t code = -1;
  int32_t authority_code = 0;  // the superseded code that was asked for, if any
  char name[KX_NAME_MAX] = {};
  char synonym_name[KX_NAME_MAX] = {};  // the spelling read, which the writers give back
  char authority_name[KX_NAME_MAX] = {};
  char authority_version[KX_VERSION_MAX] = {};
};

// An object of any kind. Functions take their objects as this and test the kind themselves.
using kx_object = kx_header;

// `object` as a T, or null when it is null, no library object or of another kind.
template <class T>
const T* ObjectAs(const kx_object* object) {
  const bool valid = object && object->magic == KX_MAGIC && (object->kind & T::kKind);
  return valid ? static_cast<const T*>(object) : nullptr;
}
template <class T>
T* ObjectAs(kx_object* object) {
  return const_cast<T*>(ObjectAs<T>(static_cast<const kx_object*>(object)));
}

// A deep copy; null for null. Throws std::bad_alloc, which no kx_ function lets out.
kx_object* CopyObject(const kx_object* object);
// Frees an object with all that it owns; nothing for what is no library object.
void DeleteObject(kx_object* object);

// The owning pointer to an object. Copying it copies the object, so the implicit copy constructor
// of an object struct is its deep copy.
template <class T>
class OwnedObject {
 public:
  OwnedObject() = default;
  explicit OwnedObject(T* object) : m_object(object) {}
  OwnedObject(const OwnedObject& other) : m_object(CopyObject(other.untyped())) {}
  OwnedObject(OwnedObject&& other) noexcept : m_object(other.release()) {}
  OwnedObject& operator=(OwnedObject other) noexcept {
    reset(other.release());
    return *this;
  }
  ~OwnedObject() { DeleteObject(untyped()); }

  T* get() const { return static_cast<T*>(untyped()); }
  T* operator->() const { return get(); }
  T& operator*() const { return *get(); }
  explicit operator bool() const { return untyped() != nullptr; }

  T* release() {
    T* object = get();
    m_object.store(nullptr, std::memory_order_relaxed);
    return object;
  }

  void reset() { DeleteObject(m_object.exchange(nullptr, std::memory_order_relaxed)); }
  void reset(T* object) {
    kx_object* old = untyped();
    m_object.store(object, std::memory_order_relaxed);
    if (old != object) DeleteObject(old);
  }

  // Fills an empty pointer while other threads may do the same, and returns the one that stays.
  T* Publish(T* object) {
    kx_object* first = nullptr;
    if (m_object.compare_exchange_strong(first, object, std::memory_order_acq_rel)) return object;
    DeleteObject(object);
    return static_cast<T*>(first);
  }

 private:
  kx_object* untyped() const { return m_object.load(std::memory_order_acquire); }

  std::atomic<kx_object*> m_object = nullptr;
};

struct kx_authority;
struct kx_dispname;
struct kx_metadata;

// An object that an authority can have given a code: any but an authority or a display name.
struct kx_coded : kx_header {
  static constexpr uint32_t kKind = ~(KX_TYPE_AUTHORITY | KX_TYPE_DISPNAME);

  mutable OwnedObject<kx_authority> authority;  // made from the head's codes on first request
};

// A definition proper, as against the three small kinds that only describe one.
struct kx_definition : kx_coded {
  static constexpr uint32_t kKind = kx_coded::kKind & ~KX_TYPE_METADATA;

  OwnedObject<kx_dispname> dispname;
};

// A coordinate system of any sort, or a transformation: a definition with an area of use.
struct kx_system : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_COORDSYS | KX_TYPE_GEOXYZCS | KX_TYPE_VERTCS |
                                    KX_TYPE_HVCOORDSYS | KX_TYPES_OF_TRANSFORMATIONS;

  OwnedObject<kx_metadata> metadata;
};

}  // namespace tabrinx
