// The plain types in which texts and values cross interfaces: BSTR, SAFEARRAY and VARIANT.
// They live in memory only. Bstr, SafeArray and Variant of system/ are their owning wrappers.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "platform/interfaces.h"

namespace tabrinx {

// A NUL-terminated text whose length (uint32, in characters) stands before its first character.
// Null counts as the empty text. The allocating functions return null when memory runs out.
using BSTR = char16_t*;

BSTR SysAllocString(const char16_t* text);                      // null for a null text
BSTR SysAllocStringLen(const char16_t* text, uint32_t length);  // zero-filled for a null text
void SysFreeString(BSTR text);

inline uint32_t SysStringLen(const char16_t* bstr) {
  uint32_t length = 0;
  if (bstr != nullptr) std::memcpy(&length, bstr - 2, sizeof length);
  return length;
}
inline std::u16string_view BstrView(const char16_t* bstr) {
  return {bstr != nullptr ? bstr : u"", SysStringLen(bstr)};
}

// Gives `*text` the length `length` and returns it for the caller to fill. The block is kept when
// it is large enough, so a cursor needs no allocation for each row. Null, with `*text` unchanged,
// when memory runs out.
BSTR SysResizeString(BSTR* text, uint32_t length);

using VARIANT_BOOL = int16_t;
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;
constexpr VARIANT_BOOL ToVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

// See platform/ole_date.h.
using DATE = double;

using VARTYPE = uint16_t;
inline constexpr VARTYPE VT_EMPTY = 0;
inline constexpr VARTYPE VT_NULL = 1;
inline constexpr VARTYPE VT_I2 = 2;
inline constexpr VARTYPE VT_I4 = 3;
inline constexpr VARTYPE VT_R4 = 4;
inline constexpr VARTYPE VT_R8 = 5;
inline constexpr VARTYPE VT_CY = 6;  // llVal counts ten-thousandths
inline constexpr VARTYPE VT_DATE = 7;
inline constexpr VARTYPE VT_BSTR = 8;
inline constexpr VARTYPE VT_ERROR = 10;
inline constexpr VARTYPE VT_BOOL = 11;
inline constexpr VARTYPE VT_UNKNOWN = 13;
inline constexpr VARTYPE VT_I1 = 16;
inline constexpr VARTYPE VT_UI1 = 17;
inline constexpr VARTYPE VT_UI2 = 18;
inline constexpr VARTYPE VT_UI4 = 19;
inline constexpr VARTYPE VT_I8 = 20;
inline constexpr VARTYPE VT_ARRAY = 0x2000;
inline constexpr VARTYPE VT_BYREF = 0x4000;
inline constexpr VARTYPE kByteArrayType = VT_ARRAY | VT_UI1;  // the only kind of array

// A one-dimensional array of bytes, which cannot be destroyed while it is locked.
struct SAFEARRAY {
  uint32_t count;
  uint32_t locks;
  uint8_t* data;  // never null, also for 0 bytes
};

// A copy of `bytes`, or zeroes when that is null. Null when memory runs out.
SAFEARRAY* SafeArrayCreateBytes(const void* bytes, uint32_t count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayLock(SAFEARRAY* array);
HRESULT SafeArrayUnlock(SAFEARRAY* array);

// A tagged value. It owns its text, object reference or array, unless VT_BYREF is set.
struct VARIANT {
  VARTYPE vt;
  union {
    int64_t llVal;
    int8_t cVal;
    uint8_t bVal;
    int16_t iVal;
    uint16_t uiVal;
    int32_t lVal;
    uint32_t ulVal;
    float fltVal;
    double dblVal;
    DATE date;
    VARIANT_BOOL boolVal;
    HRESULT scode;
    BSTR bstrVal;
    IUnknown* punkVal;
    SAFEARRAY* parray;
    SAFEARRAY** pparray;
  };
};
static_assert(sizeof(VARIANT) == 16);

// Makes raw memory an empty value.
inline void VariantInit(VARIANT* value) {
  value->vt = VT_EMPTY;
  value->llVal = 0;
}

constexpr bool VariantOwnsSomething(VARTYPE type) {
  return type == VT_BSTR || type == VT_UNKNOWN || type == kByteArrayType;
}

// The slow half of VariantClear.
HRESULT VariantFreeOwned(VARIANT* value);

// Frees what the value owns and leaves it empty. Fails only for a locked array.
inline HRESULT VariantClear(VARIANT* value) {
  if (VariantOwnsSomething(value->vt)) return VariantFreeOwned(value);
  VariantInit(value);
  return S_OK;
}

// Replaces `*target`, which must hold a value and may be `source` itself, and uses the source up.
// After a failure the target is unchanged.
HRESULT VariantMove(VARIANT* target, VARIANT* source);
// Replaces `*target`, which must hold a value and may be `source` itself. After a failure it is
// unchanged.
HRESULT VariantCopy(VARIANT* target, const VARIANT* source);

// The one value conversion of the library, fixed to US English:
//  - to an integer: halves round to even; DISP_E_OVERFLOW outside the type's range;
//  - text to number: blanks, sign, digits, point, exponent, and nothing else;
//  - number to text: 15 significant digits (7 for VT_R4), "1.5E+20"; a truth value is -1 or 0;
//  - dates to and from text: see platform/ole_date.h;
//  - VT_EMPTY gives 0 or the empty text; VT_NULL, objects and arrays DISP_E_TYPEMISMATCH.
// Replaces `*target`, which must hold a value and may be `source` itself. After a failure it is
// unchanged. `flags` is 0.
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);

}  // namespace tabrinx
