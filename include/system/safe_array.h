#pragma once

#include "platform/automation.h"
#include "system/assertion.h"

namespace tabrinx {

// Keeps the array of the caller's VARIANT locked while it lives; a value without an array counts
// as empty. It lives on the stack of one thread, around one use of the array.
class SafeArray {
 public:
  explicit SafeArray(const VARIANT& var) {
    TABRINX_ASSERT(var.vt & VT_ARRAY);
    if (var.vt & VT_ARRAY) m_array = var.vt & VT_BYREF ? *var.pparray : var.parray;
    SafeArrayLock(m_array);
  }
  SafeArray(const SafeArray&) = delete;
  SafeArray& operator=(const SafeArray&) = delete;
  ~SafeArray() { SafeArrayUnlock(m_array); }

  uint32_t GetCount() const { return m_array != nullptr ? m_array->count : 0; }

  // Null without an array. Each access that gave data ends with one UnaccessData.
  void* AccessData() { return SUCCEEDED(SafeArrayLock(m_array)) ? m_array->data : nullptr; }
  void UnaccessData() { SafeArrayUnlock(m_array); }

 private:
  SAFEARRAY* m_array = nullptr;
};

}  // namespace tabrinx
