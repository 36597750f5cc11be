/*
 * Copies, converts and compares the single value that a VARIANT holds while keeping its ownership
 * in order. Assigning a number reads the tag already held, so a date or truth value can keep its
 * kind; where the tag may change, Reset clears the old value first. Failed copies and conversions
 * end in Throw, which logs the HRESULT before throwing it, while a failed allocation of text or
 * bytes gives std::bad_alloc.
 */
#include "system/objects/variant.h"

#include <algorithm>
#include <new>

#include "platform/debug_output.h"
#include "system/text/text_format.h"

namespace tabrinx {

void Variant::Throw(HRESULT failure) {
  WriteDebugOutput(FormatText(u"*** Error:\n*** %X\n", failure));
  throw failure;
}

Variant::Variant(double value, VARTYPE type) : VARIANT{type, {}} {
  if (type != VT_R8 && type != VT_DATE) throw E_INVALIDARG;
  dblVal = value;
}

Variant::Variant(int32_t value, VARTYPE type) : VARIANT{type, {}} {
  // The tag is already set, and the assignment below reads it: 5 with VT_BOOL is stored as true, 5
  // with VT_ERROR keeps that tag. For VT_NULL the value is ignored.
  if (type == VT_NULL) return;
  if (type != VT_I4 && type != VT_ERROR && type != VT_BOOL) throw E_INVALIDARG;
  *this = value;
}

Variant& Variant::operator=(const VARIANT& source) {
  if (const HRESULT result = VariantCopy(this, &source); FAILED(result)) Throw(result);
  return *this;
}

Variant& Variant::operator=(Variant&& source) noexcept {
  const HRESULT moved = VariantMove(this, &source);
  // A noexcept function cannot throw the failure, so it is asserted.
  TABRINX_ASSERT(moved == S_OK);
  return *this;
}

Variant& Variant::operator=(int32_t value) {
  if (vt == VT_BOOL) {
    boolVal = ToVariantBool(value != 0);
  } else {
    // The argument is evaluated before Reset clears the tag that it reads.
    Reset(vt == VT_ERROR ? VT_ERROR : VT_I4).lVal = value;
  }
  return *this;
}

Variant& Variant::operator=(int16_t value) {
  if (vt == VT_BOOL) return *this = int32_t{value};
  SetShort(value);
  return *this;
}

Variant& Variant::operator=(double value) {
  Reset(vt == VT_DATE ? VT_DATE : VT_R8).dblVal = value;
  return *this;
}

Variant& Variant::operator=(const char16_t* text) {
  if (text == nullptr) return Reset(VT_BSTR);
  SetText(text);
  return *this;
}

Variant& Variant::operator=(IUnknown* object) {
  // A plain VARIANT has no destructor, so the caller's reference is not released here; the copy
  // takes its own.
  VARIANT borrowed{VT_UNKNOWN, {}};
  borrowed.punkVal = object;
  return *this = borrowed;
}

void Variant::SetText(TextView text) {
  // A part of the own text moves to the front before the new end is written over it.
  if (vt == VT_BSTR && bstrVal != nullptr && text.size() <= SysStringLen(bstrVal)) {
    // If "abcdef" is held and its part "cde" is given, the block reads "cdedef" after the move and
    // "cde" after the cut.
    std::char_traits<char16_t>::move(bstrVal, text.data(), text.size());
    ResizeText(text.size());
  } else {
    std::ranges::copy(text, ResizeText(text.size()));
  }
}

char16_t* Variant::ResizeText(size_t length) {
  if (vt != VT_BSTR) Reset(VT_BSTR);
  // Without the length test, 2^32 would be cast to 0.
  if (length > UINT32_MAX || SysResizeString(&bstrVal, static_cast<uint32_t>(length)) == nullptr) {
    throw std::bad_alloc();
  }
  return bstrVal;
}

void Variant::SetBytes(std::span<const uint8_t> bytes) {
  if (bytes.size() > UINT32_MAX) throw std::bad_alloc();
  VARIANT array{kByteArrayType, {}};
  // The new array exists before the held value is given up, so a failed allocation leaves that
  // value as it was.
  array.parray = SafeArrayCreateBytes(bytes.data(), static_cast<uint32_t>(bytes.size()));
  if (array.parray == nullptr) throw std::bad_alloc();
  if (const HRESULT result = VariantMove(this, &array); FAILED(result)) Throw(result);
}

void Variant::ChangeType(VARTYPE type, const VARIANT* source) {
  const HRESULT result = VariantChangeType(this, source != nullptr ? source : this, 0, type);
  if (FAILED(result)) Throw(result);
}

int32_t Variant::ToInt32() const {
  if (vt == VT_I4) return lVal;
  // The conversion goes into a temporary because this value must keep its type.
  Variant converted;
  converted.ChangeType(VT_I4, this);
  return converted.lVal;
}

double Variant::ToDouble() const {
  if (vt == VT_R8) return dblVal;
  if (vt == VT_I4) return lVal;
  Variant converted;
  converted.ChangeType(VT_R8, this);
  return converted.dblVal;
}

BSTR Variant::ToText() {
  ChangeType(VT_BSTR);
  // The variant still owns this text: the caller must not free it, nor use it after the next
  // change.
  return bstrVal;
}

bool Variant::operator==(const VARIANT& other) const {
  if (vt != other.vt) return false;
  switch (vt) {
    case VT_EMPTY:
    case VT_NULL:
      return true;
    case VT_I1:
    case VT_UI1:
      // The tags are equal here, so signed and unsigned values can share one comparison of their
      // bits.
      return bVal == other.bVal;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return iVal == other.iVal;
    case VT_I4:
    case VT_UI4:
    case VT_ERROR:
      return lVal == other.lVal;
    case VT_R4:
      return fltVal == other.fltVal;
    case VT_R8:
    case VT_DATE:
      return dblVal == other.dblVal;
    case VT_BSTR:
      return BstrView(bstrVal) == BstrView(other.bstrVal);
    case kByteArrayType:
      // A null array equals an empty one.
      if (other.parray == nullptr) return Bytes().empty();
      return std::ranges::equal(Bytes(), std::span(other.parray->data, other.parray->count));
    default:
      return llVal == other.llVal;
  }
}

}  // namespace tabrinx
