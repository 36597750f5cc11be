// Making objects by class identifier. Code that knows the class it wants calls MakeObject.
// schema/class_table.h enters the library's classes, some of which lie above this layer.
#pragma once

#include <new>

#include "system/objects/unknown.h"

namespace tabrinx {

// Makes objects of class T, whose constructor takes the outer object. Any thread may use it.
template <class T>
class ClassFactory final : public Implements<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** part) override {
    if (part == nullptr) return E_POINTER;
    if (outer != nullptr && iid != IUnknown::kIID) return CLASS_E_NOAGGREGATION;
    try {
      Unknown* object = new T(outer);
      const HRESULT result = object->InternalQueryInterface(iid, part);
      object->InternalRelease();
      return result;
    } catch (const std::bad_alloc&) {
      return E_OUTOFMEMORY;
    } catch (...) {
      return E_FAIL;
    }
  }
  HRESULT LockServer(bool) override { return S_OK; }
};

struct ClassRegistryEntry {
  CLSID classId;
  const char16_t* name;
  InterfacePtr<IClassFactory> factory;
};

// Not while another thread looks a class up: the table is filled once, at load.
void RegisterClass(ClassRegistryEntry entry);

template <class T>
void RegisterClass(const char16_t* name) {
  RegisterClass({T::kCLSID, name, MakeObject<ClassFactory<T>>()});
}

// Each gives CLASS_E_CLASSNOTAVAILABLE, with the out parameter untouched, for an unknown class.
// CreateRegisteredObject is declared in system/objects/interface_ptr.h. No context is looked at.
HRESULT LookUpClassRegistry(const CLSID& classId, const IID& iid, void** factory);
HRESULT GetRegisteredClassObject(const CLSID& classId, uint32_t context, IClassFactory** factory);

}  // namespace tabrinx
