// How schema objects, spatial references and geometries hand their answers out. Like StoreResult,
// the functions named Store... need their output and answer E_POINTER without it.
#pragma once

#include "platform/automation.h"
#include "platform/unicode.h"

namespace tabrinx {

// S_OK for yes and S_FALSE for no.
inline HRESULT Verdict(bool yes) { return yes ? S_OK : S_FALSE; }

// The verdict, and the same as a flag for a caller who gives a place for it.
inline HRESULT VerdictAndOptionalFlag(VARIANT_BOOL* out, bool yes) {
  if (out != nullptr) *out = ToVariantBool(yes);
  return Verdict(yes);
}

// S_OK whatever the flag is.
inline HRESULT StoreFlag(VARIANT_BOOL* out, bool flag) {
  return StoreResult(out, ToVariantBool(flag));
}

// Of UTF-16 with its NUL.
inline int32_t TextBytes(TextView text) {
  return static_cast<int32_t>((text.size() + 1) * sizeof(char16_t));
}

// As a new BSTR, and optionally its size.
inline HRESULT StoreText(BSTR* out, TextView text, int32_t* bytes = nullptr) {
  if (out == nullptr) return E_POINTER;
  *out = SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()));
  if (bytes != nullptr) *bytes = TextBytes(text);
  return *out != nullptr ? S_OK : E_OUTOFMEMORY;
}

}  // namespace tabrinx
