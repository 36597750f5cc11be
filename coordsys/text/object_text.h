// What the WKT and the XML form of a definition have in common.
#pragma once

#include "coordsys/objects/class_table.h"
#include "coordsys/objects/parameter.h"

namespace tabrinx {

// A name as read from a text, translated into the library's spelling.
class CanonicalName {
 public:
  // `name` must outlive this object.
  CanonicalName(uint32_t kind, const char* name, const char* auth);
  CanonicalName(const CanonicalName&) = delete;
  CanonicalName& operator=(const CanonicalName&) = delete;

  const char* name() const { return m_name; }
  // What the object keeps as its synonym name; often empty.
  const char* spelling() const { return m_spelling; }

 private:
  // The same for a parameter of the list that has other separators, or is in another case.
  void TakeListedParameter();

  const char* m_name;
  char m_buffers[2][KX_NAME_MAX];
  char m_spelling[KX_NAME_MAX] = "";
};

// The name under which `object` is written: the one that `auth` uses if that is given, else the
// spelling that it was read with, else its own. May use `buffer`, of KX_NAME_MAX bytes.
const char* WrittenName(const kx_object& object, const char* auth, char* buffer);

// What a reader has found inside a definition. It owns all of it until HandOver().
struct ObjectParts {
  // The place for an inner object, and the rule for it. Both are null where there is no such place.
  struct Place {
    OwnedObject<kx_object>* object = nullptr;
    const PartRule* rule = nullptr;
    bool isDescription = false;  // an authority, a display name or metadata
  };

  // The first free place of an `owner` whose rule `accepts`, a predicate over PartRule::kinds; the
  // last such place when none is free.
  template <class Predicate>
  Place Find(const kx_class_entry& owner, Predicate accepts) {
    for (size_t i = 0; i < owner.partRules.size(); ++i) {
      const PartRule& rule = owner.partRules[i];
      const bool hasTwin =
          i + 1 < owner.partRules.size() && owner.partRules[i + 1].kinds == rule.kinds;
      if (parts[i] && hasTwin) continue;
      if (accepts(rule.kinds)) return {&parts[i], &rule, false};
    }
    for (size_t i = 0; i < kDescriptions.size(); ++i) {
      const auto& [owners, rule] = kDescriptions[i];
      if ((owner.kind & owners) && accepts(rule.kinds)) return {&m_descriptions[i], &rule, true};
    }
    return {};
  }

  // Puts a parameter into its slot. Returns 0, or the WKT error that says why an `ownerKind` cannot
  // have it; `parameter` then keeps it.
  int AddParameter(uint32_t ownerKind, OwnedObject<kx_parameter>& parameter);

  // Follows the constructor that has taken parts and parameters over, and gives the new object its
  // synonym name, authority, display name and metadata. Nothing happens for null. Returns `object`.
  kx_object* HandOver(kx_object* object, const char* synonymName);

  kx_object* operator[](int index) const { return parts[index].get(); }

  std::array<OwnedObject<kx_object>, kMaxParts> parts;  // in the order of the kind's rules
  ParameterArray parameters;

 private:
  struct Description {
    uint32_t owners;
    PartRule rule;
  };
  static const std::array<Description, 3> kDescriptions;

  std::array<OwnedObject<kx_object>, 3> m_descriptions;
};

// What the writer options make of one object.
struct WrittenDescriptions {
  WrittenDescriptions(const kx_object& object, uint32_t options);

  // Metadata, display name and authority; each null unless it exists and is asked for.
  std::array<const kx_object*, 3> objects = {};
  // The options for everything inside the object.
  uint32_t innerOptions;
};

}  // namespace tabrinx
