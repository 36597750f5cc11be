#pragma once

#include "platform/automation.h"
#include "system/objects/interface_ptr.h"

namespace tabrinx {

// Copying and comparing of spatial references, geometries and schema objects.
struct IClone : IUnknown {
  TABRINX_INTERFACE(IClone, IUnknown);
  virtual HRESULT Clone(IClone** copy) = 0;
  virtual HRESULT Assign(IClone* source) = 0;
  virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) = 0;
};

// A copy of `object`; empty when that is null or cannot be copied.
template <class T>
InterfacePtr<T> CloneObject(T* object) {
  const InterfacePtr<IClone> source = object;
  InterfacePtr<IClone> copy;
  if (source != nullptr) source->Clone(&copy);
  return copy;
}

}  // namespace tabrinx
