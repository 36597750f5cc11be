#pragma once

#include <cstdint>
#include <span>

#include "platform/automation.h"
#include "platform/unicode.h"
#include "system/assertion.h"

namespace tabrinx {

// A VARIANT that frees what it owns: one field value, default, key or search value. A value; one
// thread at a time.
//
// A failed copy or conversion throws its HRESULT. Where failure is an ordinary outcome, as with a
// user's value, call VariantChangeType, which returns it.
class Variant : public VARIANT {
 public:
  Variant() { VariantInit(this); }
  Variant(const VARIANT& source) : Variant() { *this = source; }
  Variant(const Variant& source) : Variant() { *this = source; }
  Variant(Variant&& source) noexcept : VARIANT(source) { VariantInit(&source); }
  // VT_R8 or VT_DATE; any other type throws E_INVALIDARG.
  explicit Variant(double value, VARTYPE type = VT_R8);
  // VT_I4, VT_ERROR, VT_BOOL or VT_NULL; any other type throws E_INVALIDARG.
  explicit Variant(int32_t value, VARTYPE type = VT_I4);
  explicit Variant(const char16_t* text) : Variant() { *this = text; }
  explicit Variant(TextView text) : Variant() { SetText(text); }
  explicit Variant(IUnknown* object) : Variant() { *this = object; }
  ~Variant() {
    const HRESULT cleared = VariantClear(this);
    TABRINX_ASSERT(cleared == S_OK);
  }

  static Variant Null() { return Variant(0, VT_NULL); }

  Variant& operator=(const VARIANT& source);
  Variant& operator=(const Variant& source) { return *this = static_cast<const VARIANT&>(source); }
  Variant& operator=(Variant&& source) noexcept;
  Variant& operator=(int32_t value);         // VT_I4, but a VT_ERROR or VT_BOOL keeps its tag
  Variant& operator=(int16_t value);         // VT_I2, but a VT_BOOL keeps its tag
  Variant& operator=(double value);          // VT_R8, but a VT_DATE keeps its tag
  Variant& operator=(const char16_t* text);  // a null BSTR for a null text
  Variant& operator=(IUnknown* object);      // adds a reference

  // The Set members set tag and value whatever was held.
  void SetNull() { Reset(VT_NULL); }
  void SetShort(int16_t value) { Reset(VT_I2).iVal = value; }
  void SetInteger(int32_t value) { Reset(VT_I4).lVal = value; }
  void SetFloat(float value) { Reset(VT_R4).fltVal = value; }
  void SetDouble(double value) { Reset(VT_R8).dblVal = value; }
  void SetDate(DATE value) { Reset(VT_DATE).date = value; }
  // Reuses the block of a text that is held. Throws std::bad_alloc.
  void SetText(TextView text);
  // Makes the value a text of `length` characters for the caller to fill; shortening a text keeps
  // its start. Throws std::bad_alloc.
  char16_t* ResizeText(size_t length);
  // Throws std::bad_alloc.
  void SetBytes(std::span<const uint8_t> bytes);

  void Clear() {
    if (const HRESULT result = VariantClear(this); FAILED(result)) Throw(result);
  }

  bool IsNull() const { return vt == VT_NULL; }
  // Empty for a value of another type.
  TextView Text() const { return BstrView(vt == VT_BSTR ? bstrVal : nullptr); }
  // Empty for a value of another type.
  std::span<const uint8_t> Bytes() const {
    if (vt != kByteArrayType || parray == nullptr) return {};
    return {parray->data, parray->count};
  }

  // Converts `source`, or the value itself when that is null.
  void ChangeType(VARTYPE type, const VARIANT* source = nullptr);
  int32_t ToInt32() const;
  double ToDouble() const;
  // Converts the value itself; the text stays its own.
  BSTR ToText();

  // The same tag and the same value; objects by address.
  bool operator==(const VARIANT& other) const;
  bool operator==(const Variant& other) const {
    return *this == static_cast<const VARIANT&>(other);
  }

 private:
  [[noreturn]] static void Throw(HRESULT failure);

  Variant& Reset(VARTYPE type) {
    Clear();
    vt = type;
    return *this;
  }
};

constexpr bool VariantIsInteger(const VARIANT& value) {
  const VARTYPE type = value.vt;
  return type == VT_I2 || type == VT_I4 || type == VT_CY || (type >= VT_I1 && type <= VT_UI4);
}
constexpr bool VariantIsNumeric(const VARIANT& value) {
  return VariantIsInteger(value) || value.vt == VT_R4 || value.vt == VT_R8;
}

}  // namespace tabrinx
