// The base of every reference-counted class:
//
//   class Field final : public Implements<IField2, IFieldEdit2, IClone> {
//    public:
//     TABRINX_CLASS(Field);
//     explicit Field(IUnknown* outer = nullptr) : Implements(outer) {}
//     ...
#pragma once

#include <atomic>

#include "platform/automation.h"
#include "system/objects/interface_ptr.h"

// Gives a class its name and a class identifier that is never stored.
#define TABRINX_CLASS(Name) TABRINX_CLASS_WITH_ID(Name, ::tabrinx::GuidFromName("class " #Name))

#define TABRINX_CLASS_WITH_ID(Name, id)                               \
  const char16_t* GetClassName() const override { return u"" #Name; } \
  ::tabrinx::CLSID ClassId() const override { return kCLSID; }        \
  static constexpr ::tabrinx::CLSID kCLSID = id

namespace tabrinx {

struct IClassID : IUnknown {
  TABRINX_INTERFACE(IClassID, IUnknown);
  virtual HRESULT get_CLSID(CLSID* classId) = 0;
  virtual HRESULT get_ProgID(BSTR* name) = 0;
};

// Identity, reference count and aggregation of an object. The object starts with one reference
// and destroys itself with the last. Any thread may count; the rest is the derived class's matter.
class Unknown {
 public:
  Unknown(const Unknown&) = delete;
  Unknown& operator=(const Unknown&) = delete;

  // The Internal members answer for this object also when it is aggregated into an outer one.
  virtual HRESULT InternalQueryInterface(const IID& iid, void** part);
  uint32_t InternalAddRef() { return m_references.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t InternalRelease();

  // The object that all interface parts answer for: the outer one, or this one.
  IUnknown* GetOuterUnknown() const { return m_outer; }
  // The part that an outer object holds; no reference is added.
  IUnknown* GetInnerUnknown() { return &m_inner; }

  virtual const char16_t* GetClassName() const { return u"Unknown"; }
  virtual CLSID ClassId() const { return GUID_NULL; }
  HRESULT GetClassID(CLSID* classId) const;

  // A class that names an error source answers ISupportErrorInfo.
  virtual const char16_t* GetErrorSource() const { return nullptr; }
  virtual const char16_t* GetHelpFile() const { return nullptr; }

 protected:
  explicit Unknown(IUnknown* outer) : m_outer(outer != nullptr ? outer : &m_inner) {}
  virtual ~Unknown() = default;

  // Runs just before the object is destroyed.
  virtual void FinalRelease() {}

 private:
  struct InnerUnknown final : IUnknown {
    explicit InnerUnknown(Unknown* object) : object(object) {}
    HRESULT QueryInterface(const IID& iid, void** part) override {
      return object->InternalQueryInterface(iid, part);
    }
    uint32_t AddRef() override { return object->InternalAddRef(); }
    uint32_t Release() override { return object->InternalRelease(); }

    Unknown* object;
  };

  InnerUnknown m_inner{this};
  IUnknown* m_outer;
  std::atomic<uint32_t> m_references{1};
};

// `Base`, an Unknown, with further interfaces. QueryInterface answers each of them and all that
// they extend; the first listed wins where two share a base.
template <class Base, class... Interfaces>
class Extends : public Base, public Interfaces... {
 public:
  using Interface = void;  // a class, not an interface

  HRESULT QueryInterface(const IID& iid, void** part) override {
    return this->GetOuterUnknown()->QueryInterface(iid, part);
  }
  uint32_t AddRef() override { return this->GetOuterUnknown()->AddRef(); }
  uint32_t Release() override { return this->GetOuterUnknown()->Release(); }

  HRESULT InternalQueryInterface(const IID& iid, void** part) override {
    if (part == nullptr) return E_POINTER;
    if ((ReturnInterface<Interfaces>(this, iid, part) || ...)) return S_OK;
    return Base::InternalQueryInterface(iid, part);
  }

 protected:
  template <class... Arguments>
  explicit Extends(Arguments&&... arguments) : Base(std::forward<Arguments>(arguments)...) {}

 private:
  template <class I>
  static bool ReturnInterface(I* candidate, const IID& iid, void** part) {
    if constexpr (std::is_same_v<I, IUnknown>) {
      return false;
    } else {
      if (iid != InterfaceIID<I>::GetIID()) {
        return ReturnInterface<typename I::BaseInterface>(candidate, iid, part);
      }
      candidate->AddRef();
      *part = candidate;
      return true;
    }
  }
};

// An Unknown with these interfaces.
template <class... Interfaces>
class Implements : public Extends<Unknown, Interfaces...> {
 protected:
  explicit Implements(IUnknown* outer = nullptr) : Extends<Unknown, Interfaces...>(outer) {}
};

// Whether two pointers, through whichever interfaces, lead to one object.
template <class A, class B>
bool IsSameObject(A* a, B* b) {
  const auto identity = [](auto* object) {
    void* part = nullptr;
    if (object != nullptr && SUCCEEDED(object->QueryInterface(IUnknown::kIID, &part))) {
      static_cast<IUnknown*>(part)->Release();
    }
    return part;
  };
  return identity(a) == identity(b);
}

}  // namespace tabrinx
