#pragma once

#include <cstdint>
#include <vector>

#include "schema/interfaces.h"
#include "system/objects/answer.h"
#include "system/objects/clone.h"
#include "system/objects/unknown.h"
#include "system/text/wide_string.h"

namespace tabrinx {

// Whether both are null, or IClone::IsEqual calls them equal.
bool ObjectsAreEqual(const InterfacePtr<IClone>& a, const InterfacePtr<IClone>& b);

// What the schema classes share: copying and comparing among objects of the one class `Derived`,
// and the dirty flag. They have no stored form of their own; table storage and the XML definitions
// write them property by property.
//
// Schema objects are reference-counted and shared: whoever changes one changes it for all its
// holders, so clone first (CloneObject). One thread at a time may use an object.
template <class Derived, class Main, class... Others>
class SchemaObject : public Implements<Main, Others..., IClone, IPersistStream> {
 public:
  // The object behind `Main` or an interface that it extends; null stays null.
  template <class I>
  requires std::is_base_of_v<I, Main>
  static Derived* From(I* object) { return static_cast<Derived*>(object); }
  template <class I>
  static Derived* From(const InterfacePtr<I>& object) {
    return static_cast<Derived*>(object.Get());
  }

  HRESULT Clone(IClone** copy) override {
    RETURN_IF_FAILED(StoreResult(copy, nullptr));
    const InterfacePtr<Derived> object = MakeObject<Derived>();
    RETURN_IF_FAILED(object->Assign(this));
    return object.CopyTo(copy);
  }

  // E_FAIL for a source of another class.
  HRESULT Assign(IClone* source) override {
    if (source == nullptr) return E_POINTER;
    Derived* other = dynamic_cast<Derived*>(source);
    if (other == nullptr) return E_FAIL;
    return other == this ? S_OK : CopyFrom(*other);
  }

  // S_FALSE when the two differ.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    RETURN_IF_FAILED(StoreResult(equal, VARIANT_FALSE));
    Derived* object = dynamic_cast<Derived*>(other);
    const HRESULT result = object != nullptr ? CompareWith(*object) : S_FALSE;
    *equal = ToVariantBool(result == S_OK);
    return result;
  }

  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    RETURN_IF_FAILED(StoreFlag(identical, other == this));
    return Verdict(other == this);
  }

  HRESULT GetClassID(CLSID* classId) override { return StoreResult(classId, Derived::kCLSID); }
  HRESULT IsDirty() override { return Verdict(m_isDirty); }
  HRESULT Load(IStream*) override { return E_NOTIMPL; }
  HRESULT Save(IStream*, bool) override { return E_NOTIMPL; }
  HRESULT GetSizeMax(uint64_t*) override { return E_NOTIMPL; }

 protected:
  explicit SchemaObject(IUnknown* outer)
      : Implements<Main, Others..., IClone, IPersistStream>(outer) {}

  // `source` is another object than this.
  virtual HRESULT CopyFrom(Derived& source) = 0;
  // S_OK when equal, S_FALSE when not, or a failure.
  virtual HRESULT CompareWith(Derived& other) = 0;

  // The whole of a setter that marks the object dirty.
  template <class Member, class Value>
  HRESULT Write(Member& member, const Value& value) {
    member = value;
    m_isDirty = true;
    return S_OK;
  }
  HRESULT WriteFlag(bool& member, VARIANT_BOOL flag) { return Write(member, flag == VARIANT_TRUE); }

  bool m_isDirty = false;  // Never cleared.
};

// The positions of a FieldSet or an IndexSet, each holding an object or empty.
template <class Item>
class Positions {
 public:
  int32_t Count() const { return static_cast<int32_t>(m_items.size()); }

  // Null for an empty position and outside the set. No reference is added.
  Item* At(int32_t position) const { return Has(position) ? m_items[position].Get() : nullptr; }

  // `for (Item* item : *set)`; an empty position gives null.
  auto begin() const { return m_items.begin(); }
  auto end() const { return m_items.end(); }

 protected:
  bool Has(int32_t position) const { return position >= 0 && position < Count(); }

  // The first position whose object passes the test, or kNoPosition.
  template <class Test>
  int32_t FindIf(Test test) const {
    for (int32_t position = 0; position < Count(); ++position) {
      if (Item* item = At(position); item != nullptr && test(*item)) return position;
    }
    return kNoPosition;
  }

  template <class I>
  HRESULT GetItem(int32_t position, I** item) const {
    RETURN_IF_FAILED(StoreResult(item, nullptr));
    if (!Has(position)) return E_INVALIDARG;
    return At(position) != nullptr ? m_items[position].CopyTo(item) : E_FAIL;
  }

  // Nothing changes when an object cannot be cloned.
  HRESULT CloneItems(const Positions& source) {
    std::vector<InterfacePtr<Item>> clones;
    for (Item* item : source) {
      clones.push_back(CloneObject(item));
      if (item != nullptr && clones.back() == nullptr) return E_FAIL;
    }
    m_items = std::move(clones);
    return S_OK;
  }

  bool ItemsAreEqual(const Positions& other) const {
    if (Count() != other.Count()) return false;
    for (int32_t position = 0; position < Count(); ++position) {
      if (!ObjectsAreEqual(At(position), other.At(position))) return false;
    }
    return true;
  }

  std::vector<InterfacePtr<Item>> m_items;
};

}  // namespace tabrinx
