#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "platform/interfaces.h"

namespace tabrinx {

// True for an interface, false for a class that implements some.
template <class T>
concept IsInterface = std::is_same_v<typename T::Interface, T>;

template <class I>
struct InterfaceIID {
  static_assert(IsInterface<I>, "the interface lacks its TABRINX_INTERFACE line");
  static const IID& GetIID() { return I::kIID; }
};

// Lines for the debugger output.
void TraceQueryFailure(const IID& iid, HRESULT result);
void TraceCreationFailure(const CLSID& classId, HRESULT result);

// See system/objects/class_registry.h.
inline constexpr uint32_t CLSCTX_ALL = 0x17;
HRESULT CreateRegisteredObject(const CLSID& classId, IUnknown* outer, uint32_t context,
                               const IID& iid, void** part);

// Owns one reference to an object, through an interface or as its class. Nothing here throws.
// One thread at a time.
//
// It is made or assigned from any other pointer to the object, raw or smart, and adds a reference
// of its own. Where that is no plain upcast the object is asked, and the pointer is empty when the
// object is no T:
//
//   InterfacePtr<Field> field = MakeObject<Field>();
//   InterfacePtr<IClone> clone = field;
//   InterfacePtr<IClone> copy;
//   clone->Clone(&copy);
//   if (InterfacePtr<Field> again = copy) ...
template <class T>
class InterfacePtr {
 public:
  InterfacePtr() = default;
  InterfacePtr(std::nullptr_t) {}
  InterfacePtr(const InterfacePtr& other) : m_pointer(other.m_pointer) { AddRef(); }
  InterfacePtr(InterfacePtr&& other) noexcept : m_pointer(other.Detach()) {}
  template <class Other>
  InterfacePtr(Other* source) {
    const HRESULT result = QueryInterfaceFrom(source);
    if (FAILED(result) && result != E_NOINTERFACE) Trace(result);
  }
  template <class Other>
  InterfacePtr(const InterfacePtr<Other>& source) : InterfacePtr(source.Get()) {}
  explicit InterfacePtr(const CLSID& classId, IUnknown* outer = nullptr,
                        uint32_t context = CLSCTX_ALL) {
    const HRESULT result = CreateInstance(classId, outer, context);
    if (FAILED(result)) TraceCreationFailure(classId, result);
  }
  ~InterfacePtr() { Release(); }

  // The new reference is taken before the old one is given back.
  InterfacePtr& operator=(InterfacePtr other) noexcept {
    std::swap(m_pointer, other.m_pointer);
    return *this;
  }

  T* Get() const { return m_pointer; }
  operator T*() const { return m_pointer; }
  T& operator*() const { return *m_pointer; }
  T* operator->() const {
    if (m_pointer == nullptr) [[unlikely]]
      Trace(E_POINTER);
    return m_pointer;
  }

  // Empties the pointer and offers its place to an operation that stores a counted reference.
  T** operator&() {
    Release();
    return &m_pointer;
  }

  // Takes over, and hands over, one reference.
  void Attach(T* pointer) {
    if (T* old = std::exchange(m_pointer, pointer)) old->Release();
  }
  [[nodiscard]] T* Detach() { return std::exchange(m_pointer, nullptr); }

  // Fills an out parameter with a counted reference, or with null when empty.
  template <class Base>
  HRESULT CopyTo(Base** out) const {
    if (out == nullptr) return E_POINTER;
    *out = InterfacePtr<Base>(*this).Detach();
    return S_OK;
  }

  void AddRef() const {
    if (m_pointer != nullptr) m_pointer->AddRef();
  }
  void Release() { Attach(nullptr); }

  // Empty after a failure; E_NOINTERFACE for a null source.
  template <class Other>
  HRESULT QueryInterfaceFrom(Other* source) {
    T* found = nullptr;
    HRESULT result = E_NOINTERFACE;
    if constexpr (std::is_convertible_v<Other*, T*>) {
      found = source;
    } else if constexpr (!IsInterface<T>) {
      found = dynamic_cast<T*>(source);
    } else if (source != nullptr) {
      void* part = nullptr;
      result = source->QueryInterface(GetIID(), &part);
      Attach(SUCCEEDED(result) ? static_cast<T*>(part) : nullptr);
      return result;
    }
    if (found != nullptr) found->AddRef();
    Attach(found);
    return found != nullptr ? S_OK : result;
  }
  template <class Other>
  HRESULT QueryInterfaceFrom(const InterfacePtr<Other>& source) {
    return QueryInterfaceFrom(source.Get());
  }

  // Makes an object of a registered class.
  HRESULT CreateInstance(const CLSID& classId, IUnknown* outer = nullptr,
                         uint32_t context = CLSCTX_ALL) {
    void* part = nullptr;
    const HRESULT result = CreateRegisteredObject(classId, outer, context, GetIID(), &part);
    if (FAILED(result)) TraceCreationFailure(classId, result);
    Attach(static_cast<T*>(part));
    return result;
  }

  static const IID& GetIID() { return InterfaceIID<T>::GetIID(); }

 private:
  static void Trace(HRESULT result) {
    if constexpr (IsInterface<T>) {
      TraceQueryFailure(GetIID(), result);
    } else {
      TraceQueryFailure(IUnknown::kIID, result);
    }
  }

  T* m_pointer = nullptr;
};

// A new object, whose only reference the result holds.
template <class T, class... Arguments>
InterfacePtr<T> MakeObject(Arguments&&... arguments) {
  InterfacePtr<T> object;
  object.Attach(new T(std::forward<Arguments>(arguments)...));
  return object;
}

}  // namespace tabrinx
