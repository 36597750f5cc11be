// VariantChangeType. Every value passes through a long double, which holds each 64-bit integer
// and each double exactly.
#include <cfloat>
#include <cmath>
#include <limits>

#include "platform/automation.h"
#include "platform/number_text.h"
#include "platform/ole_date.h"

namespace tabrinx {
namespace {

using Number = long double;
// Stops the build where long double is no wider than double, as integers above 2^53 would then
// lose their last digits.
static_assert(std::numeric_limits<Number>::digits >= 64);

constexpr Number kCurrencyUnits = 10000;

// Gives nothing for types without a numeric meaning, which Convert reports as a type mismatch.
// Text does not come here: Convert parses it first.
std::optional<Number> NumberOf(const VARIANT& value) {
  switch (value.vt) {
    case VT_EMPTY:
      return 0;
    case VT_I1:
      return value.cVal;
    case VT_UI1:
      return value.bVal;
    case VT_I2:
      return value.iVal;
    case VT_UI2:
      return value.uiVal;
    case VT_I4:
      return value.lVal;
    case VT_UI4:
      return value.ulVal;
    case VT_I8:
      return value.llVal;
    case VT_CY:
      return value.llVal / kCurrencyUnits;
    case VT_BOOL:
      // Any nonzero truth value becomes -1, so a stored 1 also turns into the number -1.
      return value.boolVal != 0 ? -1 : 0;
    case VT_R4:
      return value.fltVal;
    case VT_R8:
    case VT_DATE:
      return value.dblVal;
    default:
      return std::nullopt;
  }
}

// For VT_BOOL the two words are tried first; other text must be a number, so "2" ends as true in
// StoreNumber.
std::optional<double> ParseFor(VARTYPE type, TextView text) {
  if (type == VT_DATE) return ParseDate(text);
  if (type == VT_BOOL && EqualsNoCase(TrimSpace(text), u"true")) return -1;
  if (type == VT_BOOL && EqualsNoCase(TrimSpace(text), u"false")) return 0;
  return ParseDouble(text);
}

template <class Integer>
HRESULT StoreRounded(Number number, Integer* out) {
  // Halves go to the even neighbour whatever rounding mode the host has set.
  Number rounded = number;
  // The remainder is taken from the nearest whole number, the even one for a half: 2.5 leaves 0.5
  // and gives 2, 3.5 leaves -0.5 and gives 4. Whole numbers and infinities skip the step.
  if (std::trunc(number) != number) rounded -= std::remainder(number, Number{1});
  // Tested after rounding, so for VT_UI1 255.4 fits as 255 while 255.5 becomes 256 and overflows.
  // The negated form also rejects NaN, for which both comparisons are false; casting such values
  // would be undefined.
  if (!(rounded >= std::numeric_limits<Integer>::min() &&
        rounded <= std::numeric_limits<Integer>::max())) {
    return DISP_E_OVERFLOW;
  }
  return StoreResult(out, static_cast<Integer>(rounded));
}

// The tag already set in the result picks the field to write and the range to check. VT_BSTR is
// missing because Convert sends it to StoreText.
HRESULT StoreNumber(Number number, VARIANT* out) {
  switch (out->vt) {
    case VT_I1:
      return StoreRounded(number, &out->cVal);
    case VT_UI1:
      return StoreRounded(number, &out->bVal);
    case VT_I2:
      return StoreRounded(number, &out->iVal);
    case VT_UI2:
      return StoreRounded(number, &out->uiVal);
    case VT_I4:
      return StoreRounded(number, &out->lVal);
    case VT_UI4:
      return StoreRounded(number, &out->ulVal);
    case VT_I8:
      return StoreRounded(number, &out->llVal);
    case VT_CY:
      // Scaled before rounding, so that four decimals survive: 1.5 is stored as 15000.
      return StoreRounded(number * kCurrencyUnits, &out->llVal);
    case VT_BOOL:
      return StoreResult(&out->boolVal, ToVariantBool(number != 0));
    case VT_R4:
      // Half a step above the largest float still rounds to it, as its decimal text does.
      if (std::abs(number) >= Number{FLT_MAX} + 0x1p103L) return DISP_E_OVERFLOW;
      return StoreResult(&out->fltVal, static_cast<float>(number));
    case VT_DATE:
      // Only the range check is special to dates; a valid one is then stored as a double like
      // VT_R8.
      if (!IsValidDate(static_cast<double>(number))) return DISP_E_OVERFLOW;
      [[fallthrough]];
    case VT_R8:
      return StoreResult(&out->dblVal, static_cast<double>(number));
    case VT_ERROR:
    case VT_UNKNOWN:
    case kByteArrayType:
      return DISP_E_TYPEMISMATCH;
    default:
      return DISP_E_BADVARTYPE;
  }
}

// The source's type chooses the format, since the number alone no longer tells a date from a
// double.
HRESULT StoreText(VARTYPE sourceType, Number number, VARIANT* out) {
  std::optional<std::u16string> text;
  switch (sourceType) {
    case VT_EMPTY:
      text.emplace();
      break;
    case VT_DATE:
      text = DateToText(static_cast<double>(number));
      break;
    case VT_R4:
      // More digits would show the float's binary error: 0.1 would read 0.100000001490116.
      text = DoubleToText(static_cast<double>(number), 7);
      break;
    case VT_R8:
    case VT_CY:
      text = DoubleToText(static_cast<double>(number));
      break;
    default:
      // Only integers and truth values are left, and int64_t holds them all.
      text = IntegerToText(static_cast<int64_t>(number));
  }
  if (!text) return E_INVALIDARG;
  out->bstrVal = SysAllocString(text->c_str());
  return out->bstrVal != nullptr ? S_OK : E_OUTOFMEMORY;
}

// Fills `out`, whose tag is set and differs from the source's.
HRESULT Convert(const VARIANT& source, VARIANT* out) {
  // These two types have no content, so any source converts to them, even an array or an object.
  if (out->vt == VT_EMPTY || out->vt == VT_NULL) return S_OK;
  if (source.vt == VT_BSTR) {
    const std::optional<double> number = ParseFor(out->vt, BstrView(source.bstrVal));
    if (!number) return DISP_E_TYPEMISMATCH;
    // An infinite result of parsing is refused here for every target type, VT_R8 included.
    return std::isinf(*number) ? DISP_E_OVERFLOW : StoreNumber(*number, out);
  }
  const std::optional<Number> number = NumberOf(source);
  if (!number) return DISP_E_TYPEMISMATCH;
  return out->vt == VT_BSTR ? StoreText(source.vt, *number, out) : StoreNumber(*number, out);
}

}  // namespace

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t /*flags*/,
                          VARTYPE type) {
  if (source->vt == type) return target == source ? S_OK : VariantCopy(target, source);
  // The result is built aside, so a failed conversion leaves the target alone, and the source may
  // be the target because it is read to the end before the move.
  VARIANT converted{type, {}};
  RETURN_IF_FAILED(Convert(*source, &converted));
  // Can still fail when the target holds a locked array; VariantMove then frees the converted
  // value.
  return VariantMove(target, &converted);
}

}  // namespace tabrinx
