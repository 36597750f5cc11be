#include "coordsys/runtime/number_text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

// Below this decimal exponent a 16th digit after "00" or "99" is taken for binary noise.
constexpr int kNoiseExponentLimit = 12;
// Smaller or longer numbers are written with an exponent.
constexpr int kSmallestFixedExponent = -9;
constexpr int kLongestFixedFraction = 23;  // characters, without the sign
constexpr int kExponentDigits = 3;
constexpr double kLargestPlainInteger = 1e15;

char* Print(char* buffer, double value, std::chars_format format, int precision) {
  return std::to_chars(buffer, buffer + KX_NUMBER_MAX - 1, value, format, precision).ptr;
}

// Fixed notation without trailing zeros, but with a digit behind the point.
char* PrintFixed(char* buffer, double value, int decimals) {
  char* end = Print(buffer, value, std::chars_format::fixed, decimals);
  if (decimals == 0) return std::copy_n(".0", 2, end);
  while (end[-1] == '0' && end[-2] != '.') --end;
  return end;
}

char* PrintGeneral(char* buffer, double value, int digits) {
  char* end = Print(buffer, value, std::chars_format::general, digits);
  const char* marker = std::find(buffer, end, 'e');
  // The standard library writes a sign and at least two digits.
  if (marker != end && end - (marker + 2) < kExponentDigits) {
    std::copy_backward(end - 2, end, end + 1);
    end[-2] = '0';
    ++end;
  }
  return end;
}

char* PrintFinite(char* buffer, double value, int digits) {
  const bool full = digits == KX_DIGITS_MAX;
  if (full && std::fabs(value) <= kLargestPlainInteger && value == std::trunc(value)) {
    return PrintFixed(buffer, value, 0);
  }

  char* end = Print(buffer, value, std::chars_format::scientific, full ? digits - 1 : digits);
  *end = '\0';
  const char* marker = std::find(buffer, end, 'e');
  const int exponent = kx_atoi(marker + 1);
  if (full && exponent < kNoiseExponentLimit && marker[-3] == marker[-2] &&
      (marker[-2] == '0' || marker[-2] == '9')) {
    --digits;
  }

  const int decimals = digits - 1 - exponent;
  if (decimals >= 0 && exponent >= kSmallestFixedExponent) {
    end = PrintFixed(buffer, value, decimals);
    if (end - buffer - (value < 0) <= kLongestFixedFraction) return end;
  }
  return PrintGeneral(buffer, value, digits);
}

// Moves past white space and a sign; true when the sign is a minus.
bool SkipSign(const char*& text) {
  text = kx_str_skip_space(text);
  return (*text == '+' || *text == '-') && *text++ == '-';
}

template <typename Value>
void SwapBytes(Value* values, int count) {
  for (int i = 0; i < count; ++i) {
    auto* bytes = reinterpret_cast<unsigned char*>(values + i);
    std::reverse(bytes, bytes + sizeof(Value));
  }
}

}  // namespace

char* kx_double_to_string(double value, char* buffer, int digits) {
  if (buffer == nullptr) return nullptr;
  if (!std::isfinite(value)) return std::strcpy(buffer, std::isnan(value) ? "NaN" : "Inf");
  *PrintFinite(buffer, value, std::clamp(digits, 1, KX_DIGITS_MAX)) = '\0';
  return buffer;
}

double kx_string_to_double(const char* text) {
  if (text == nullptr) return 0;
  const bool negative = SkipSign(text);
  if (!kx_isdigit(text[*text == '.'])) return 0;
  double value = 0;
  if (std::from_chars(text, text + std::strlen(text), value).ec != std::errc()) {
    // from_chars does not tell whether the number was too large or too small.
    static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr);
    value = strtod_l(text, nullptr, neutral);
  }
  return negative ? -value : value;
}

int kx_atoi(const char* text) {
  if (text == nullptr) return 0;
  using Limits = std::numeric_limits<int>;
  const int sign = SkipSign(text) ? -1 : 1;
  int64_t value = 0;
  for (; kx_isdigit(*text) && value <= Limits::max(); ++text) value = value * 10 + (*text - '0');
  return static_cast<int>(std::clamp<int64_t>(sign * value, Limits::min(), Limits::max()));
}

char* kx_int_to_string(int value, char* buffer) {
  constexpr int kLongestInt = sizeof("-2147483648") - 1;
  if (buffer != nullptr) *std::to_chars(buffer, buffer + kLongestInt, value).ptr = '\0';
  return buffer;
}

void kx_byteswap_int32(int32_t* values, int count) { SwapBytes(values, count); }

void kx_byteswap_float32(float* values, int count) { SwapBytes(values, count); }

void kx_byteswap_double(double* values, int count) { SwapBytes(values, count); }

}  // namespace tabrinx
