// What the file of a kind builds on: the frame of its constructor and the making of its row in the
// class table.
//
// A kind describes itself in a struct that derives from KindOf<its object struct>. That struct
// gives kKeyword and Equal(), and either Assemble(), when it has nothing but a name and parts, or
// Read() and WriteValues(). ClassOf<>() turns it into the row.
#pragma once

#include <cstring>
#include <new>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/text/wkt_reader.h"
#include "coordsys/text/wkt_writer.h"

namespace tabrinx {

// One call of a constructor. Clears the error record and warns of a name that will be cut.
template <class T>
class Constructor : public Reporter {
 public:
  Constructor(const char* name, kx_err* err, const char* member = "new_errext",
              uint32_t kind = T::kKind)
      : Reporter(err, KX_CATEGORY_ARGUMENT, kind, member), m_name(name ? name : "") {
    kx_err_clear(err);
    if (strnlen(m_name, KX_NAME_MAX) == KX_NAME_MAX) Warning(KX_ERR_ARG_NAME_TOO_LONG, m_name);
  }

  const char* name() const { return m_name; }

  std::nullptr_t Refuse(int code) const { return Error(code, m_name); }
  std::nullptr_t Refuse(int code, double value) const { return Error(code, m_name, value); }

  // A new object with its head filled; null, and reported, without memory.
  T* Allocate(uint32_t kind = T::kKind) const {
    void* block = kx_mem_alloc(sizeof(T));
    if (!block) return NoMemory(m_name);
    T* object = new (block) T;
    object->kind = kind;
    kx_str_copy_n(object->name, m_name, KX_NAME_MAX);
    return object;
  }

 private:
  const char* m_name;
};

// Hands a constructor's argument, whose kind it has tested, over to the new object.
template <class Part>
void Adopt(OwnedObject<Part>& place, kx_object* part) {
  place.reset(static_cast<Part*>(part));
}

// Gives an object the identity of a row of one of the library's lists. Either may be null.
template <class Row>
void SetCodesFromRow(kx_object* object, const Row* row) {
  if (row) family::SetCodes(object, row->code, 0, 0, row->authority, row->version);
}

inline bool SameName(const char* a, const char* b) { return kx_name_compare(a, b) == 0; }

// The same, where it does not matter whether a name begins with exactly `prefix`.
inline bool SameNameWithoutPrefix(const char* a, const char* b, const char* prefix) {
  const size_t length = strlen(prefix);
  const auto rest = [&](const char* name) {
    return strncmp(name, prefix, length) == 0 ? name + length : name;
  };
  return SameName(rest(a), rest(b));
}

// Equality of two optional parts.
template <class T>
bool AbsentOrEqual(const T* a, const T* b) {
  return (!a && !b) || Family<T>::Equal(a, b);
}

// What the values in `unit` are multiplied by to be in `other`; nothing when `other` is no unit of
// that kind or has the same factor.
template <class Unit>
std::optional<double> RatioOfChange(const Unit& unit, const kx_object* other) {
  const Unit* wanted = ObjectAs<Unit>(other);
  if (!wanted || kx_double_eq(unit.factor, wanted->factor)) return std::nullopt;
  return unit.factor / wanted->factor;
}

// For a system that is no longer the definition which its code stands for: leaves it the head of a
// new object of its name, and no authority, display name or metadata.
inline void ForgetIdentity(kx_system& system) {
  system.status = KX_STATUS_NEW;
  family::SetCodes(&system, -1, 0, 0, "", "");
  system.synonym_name[0] = '\0';
  system.authority.reset();
  system.dispname.reset();
  system.metadata.reset();
}

// The defaults of a kind's description.
template <class T>
struct KindOf {
  using Object = T;
  static constexpr uint32_t kKind = T::kKind;
  static constexpr const char* kOtherKeyword = nullptr;
  static constexpr const char* kWrittenKeyword = nullptr;  // the same as kKeyword
  static constexpr int kMinimumTokens = 2;
  static constexpr std::span<const PartRule> kParts = {};
  static constexpr bool kTakesParameters = false;
  static constexpr std::nullptr_t Assemble = nullptr;
  static constexpr std::nullptr_t Correct = nullptr;

  static PartList ListParts(const T&) { return {}; }
  static void WriteValues(const T&, WktWriter&) {}
  static kx_object* Read(WktClause& clause) {
    return clause.ReadRest() ? clause.Assemble() : nullptr;
  }
};

template <class T>
kx_object* CopyAs(const kx_object& source) {
  HeapBlock<void> block(kx_mem_alloc(sizeof(T)));
  if (!block) throw std::bad_alloc();
  new (block.get()) T(static_cast<const T&>(source));
  return static_cast<T*>(block.release());
}

template <class T>
void DeleteAs(kx_object* object) {
  T* typed = static_cast<T*>(object);
  void* block = typed;
  typed->~T();
  // The magic number. Volatile, because a compiler may drop a store to an object that has ended.
  *static_cast<volatile uint32_t*>(block) = 0;
  kx_mem_free(block);
}

template <class Kind>
constexpr kx_class_entry ClassOf() {
  using T = typename Kind::Object;
  return {
      .kind = Kind::kKind,
      .keyword = Kind::kKeyword,
      .otherKeyword = Kind::kOtherKeyword,
      .writtenKeyword = Kind::kWrittenKeyword ? Kind::kWrittenKeyword : Kind::kKeyword,
      .minimumTokens = Kind::kMinimumTokens,
      .partRules = Kind::kParts,
      .takesParameters = Kind::kTakesParameters,
      .copy = CopyAs<T>,
      .del = DeleteAs<T>,
      .eq =
          [](const kx_object& a, const kx_object& b) {
            return Kind::Equal(static_cast<const T&>(a), static_cast<const T&>(b));
          },
      .listParts =
          [](const kx_object& object) { return Kind::ListParts(static_cast<const T&>(object)); },
      .writeValues = [](const kx_object& object,
                        WktWriter& out) { Kind::WriteValues(static_cast<const T&>(object), out); },
      .read = Kind::Read,
      .assemble = Kind::Assemble,
      .correct = Kind::Correct,
  };
}

}  // namespace tabrinx
