// Allocation and copying of BSTR, SAFEARRAY and VARIANT. The conversions are in change_type.cc.
//
// The block of a BSTR: capacity (uint32), length (uint32), the characters, a NUL.
#include "platform/automation.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "platform/unicode.h"

namespace tabrinx {
namespace {

// The order of the fields matters: SysStringLen reads the length from the four bytes just before
// the characters, so it has to come last.
struct BstrHead {
  uint32_t capacity;
  uint32_t length;
};

// Steps back over the eight bytes of the head. The text must not be null and must come from
// SysResizeString.
BstrHead* HeadOf(BSTR text) { return reinterpret_cast<BstrHead*>(text) - 1; }

}  // namespace

BSTR SysResizeString(BSTR* text, uint32_t length) {
  if (length > INT32_MAX) return nullptr;
  BstrHead* head = *text != nullptr ? HeadOf(*text) : nullptr;
  if (head == nullptr || head->capacity < length) {
    // Length 5 gives capacity 7 and a block of 8 + 16 = 24 bytes, so later lengths up to 7 reuse
    // it without a call to realloc.
    const uint32_t capacity = length | 7;  // malloc rounds up as far anyway
    const size_t bytes = sizeof(BstrHead) + (size_t{capacity} + 1) * sizeof(char16_t);
    // A null head makes this a plain allocation. When realloc fails the old block survives, and as
    // the text pointer is assigned only afterwards, the caller's string stays valid.
    head = static_cast<BstrHead*>(std::realloc(head, bytes));
    if (head == nullptr) return nullptr;
    head->capacity = capacity;
    *text = reinterpret_cast<BSTR>(head + 1);
  }
  head->length = length;
  (*text)[length] = 0;
  return *text;
}

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) {
  BSTR copy = nullptr;
  if (SysResizeString(&copy, length) == nullptr) return nullptr;
  text != nullptr ? std::copy_n(text, length, copy) : std::fill_n(copy, length, u'\0');
  return copy;
}

BSTR SysAllocString(const char16_t* text) {
  if (text == nullptr) return nullptr;
  // Measured as size_t and checked before the cast, which would otherwise cut a huge length down
  // to a wrong small one.
  const size_t length = TextView(text).size();
  return length <= INT32_MAX ? SysAllocStringLen(text, static_cast<uint32_t>(length)) : nullptr;
}

void SysFreeString(BSTR text) {
  if (text != nullptr) std::free(HeadOf(text));
}

SAFEARRAY* SafeArrayCreateBytes(const void* bytes, uint32_t count) {
  // Head and bytes share one block, so a single free releases both, and the data pointer is not
  // null even for a count of 0.
  void* block = std::malloc(sizeof(SAFEARRAY) + count);
  if (block == nullptr) return nullptr;
  uint8_t* data = static_cast<uint8_t*>(block) + sizeof(SAFEARRAY);
  bytes != nullptr ? std::memcpy(data, bytes, count) : std::memset(data, 0, count);
  return new (block) SAFEARRAY{count, 0, data};
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
  // A null array counts as destroyed. A locked one is left whole, and the caller still owns it.
  if (array != nullptr && array->locks > 0) return DISP_E_ARRAYISLOCKED;
  std::free(array);
  return S_OK;
}

HRESULT SafeArrayLock(SAFEARRAY* array) {
  if (array == nullptr) return E_INVALIDARG;
  ++array->locks;
  return S_OK;
}

HRESULT SafeArrayUnlock(SAFEARRAY* array) {
  if (array == nullptr) return E_INVALIDARG;
  // Without this test an unlock too many would wrap the count to 2^32 - 1 and the array could not
  // be destroyed.
  if (array->locks == 0) return E_UNEXPECTED;
  --array->locks;
  return S_OK;
}

HRESULT VariantFreeOwned(VARIANT* value) {
  const VARIANT old = *value;
  // The array goes before the value is emptied, so that a locked one returns its error with the
  // value still intact.
  if (old.vt == kByteArrayType) RETURN_IF_FAILED(SafeArrayDestroy(old.parray));
  // Emptied first: the last release of an object may look at this value again.
  VariantInit(value);
  if (old.vt == VT_BSTR) SysFreeString(old.bstrVal);
  if (old.vt == VT_UNKNOWN && old.punkVal != nullptr) old.punkVal->Release();
  return S_OK;
}

HRESULT VariantMove(VARIANT* target, VARIANT* source) {
  // Taking the content out first lets target and source be the same: the clear then finds an empty
  // value, and the content is put back.
  VARIANT value = *source;
  VariantInit(source);
  const HRESULT result = VariantClear(target);
  if (SUCCEEDED(result)) *target = value;
  // The target kept its locked array, so the content taken from the source has no owner left and
  // is freed here.
  if (FAILED(result)) VariantClear(&value);
  return result;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
  // A bitwise copy at first; the branches below replace what is owned by a duplicate before the
  // target is touched, so running out of memory changes nothing.
  VARIANT copy = *source;
  if (copy.vt == VT_BSTR && copy.bstrVal != nullptr) {
    copy.bstrVal = SysAllocStringLen(copy.bstrVal, SysStringLen(copy.bstrVal));
    if (copy.bstrVal == nullptr) return E_OUTOFMEMORY;
  } else if (copy.vt == kByteArrayType && copy.parray != nullptr) {
    copy.parray = SafeArrayCreateBytes(copy.parray->data, copy.parray->count);
    if (copy.parray == nullptr) return E_OUTOFMEMORY;
  } else if (copy.vt == VT_UNKNOWN && copy.punkVal != nullptr) {
    // Counted before VariantMove releases the target's old reference, which may be the last one to
    // this very object.
    copy.punkVal->AddRef();
  }
  return VariantMove(target, &copy);
}

}  // namespace tabrinx
