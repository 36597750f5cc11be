/*
 * Turns the values of NTv2 records into clean, fixed-width or readable text. The text functions
 * work on copies and keep the terminator behind the eight characters. Numbers are first printed in
 * scientific form to learn their exponent and last digits, which then decide between plain and
 * exponent notation.
 */
#include "coordsys/transformations/ntv2/records.h"

#include <cmath>

#include "coordsys/runtime/text_util.h"
#include "coordsys/transformations/ntv2/ntv2.h"

namespace tabrinx {

Ntv2Text Ntv2Text::Of(const char* text) {
  Ntv2Text padded;
  std::ranges::fill(padded.chars(), ' ');
  std::copy_n(text, strnlen(text, kLength), padded.text);
  return padded;
}

Ntv2Text Ntv2Text::Cleaned(uint32_t& fixes) const {
  Ntv2Text clean = *this;
  const auto chars = clean.chars();
  // Zero bytes count as unprintable too, so a name padded with them gets blanks and a note in
  // fixes.
  const auto rest = std::ranges::find_if(chars, [](unsigned char c) { return c < 32 || c > 127; });
  if (rest != chars.end()) fixes |= KX_NTV2_FIX_UNPRINTABLE;
  std::fill(rest, chars.end(), ' ');
  return clean;
}

Ntv2Text Ntv2Text::Trimmed() const {
  Ntv2Text copy = *this;
  Ntv2Text trimmed;
  kx_str_copy(trimmed.text, kx_str_trim(copy.text));
  return trimmed;
}

char* kx_ntv2_number_text(char* buffer, double value) {
  constexpr int kLongestPlainText = 23;  // without the sign
  constexpr int kLowestPlainExponent = -9;
  if (!buffer) return nullptr;
  const std::span text(buffer, KX_NUMBER_MAX);
  if (!std::isfinite(value)) return kx_double_to_string(value, buffer, KX_DIGITS_MAX);

  // In "d.ddddddddddddddde+xx" the 14th and 15th digit are at 14 and 15, and the exponent at 18.
  PrintTo(text, "%.15e", std::fabs(value));
  const int exponent = kx_atoi(buffer + 18);
  // 0.1 + 0.2 prints its 14th and 15th digits as 00, so it is cut to 15 digits and comes out as
  // 0.3.
  const bool rounded = buffer[14] == buffer[15] && (buffer[14] == '0' || buffer[14] == '9');
  const int digits = exponent < 12 && rounded ? 15 : 16;

  const int decimals = digits - 1 - exponent;
  if (decimals >= 0 && exponent >= kLowestPlainExponent) {
    // The # keeps the point even without decimals, so stripping zeros stops there: 1e15 gives
    // "1000000000000000.0". For 1e16 the decimals would be -1, and it takes the exponent form
    // below.
    int length = PrintTo(text, "%#.*f", decimals, value);
    while (buffer[length - 1] == '0') --length;
    if (buffer[length - 1] == '.') buffer[length++] = '0';
    buffer[length] = '\0';
    if (length - std::signbit(value) <= kLongestPlainText) return buffer;
  }
  PrintTo(text, "%.*g", digits, value);
  return buffer;
}

}  // namespace tabrinx
