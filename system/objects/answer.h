// How spatial references and geometries hand their answers out.
#pragma once

#include "platform/automation.h"
#include "platform/unicode.h"

namespace tabrinx {

// Through `out`, unless that is null, and as S_OK for yes or S_FALSE for no.
inline HRESULT Answer(VARIANT_BOOL* out, bool yes) {
  if (out) *out = ToVariantBool(yes);
  return yes ? S_OK : S_FALSE;
}

// Of UTF-16 with its NUL.
inline int32_t TextBytes(TextView text) {
  return static_cast<int32_t>((text.size() + 1) * sizeof(char16_t));
}

// As a new BSTR, and optionally its size.
inline HRESULT ReturnText(TextView text, BSTR* copy, int32_t* bytes = nullptr) {
  if (!copy) return E_POINTER;
  *copy = SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()));
  if (bytes) *bytes = TextBytes(text);
  return *copy ? S_OK : E_OUTOFMEMORY;
}

}  // namespace tabrinx
