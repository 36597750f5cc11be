// Numbers of the coordinate-system library: their text, their equality and their byte order.
// Nothing here depends on the host's locale.

#pragma once

#include <bit>
#include <cstdint>
#include <limits>

namespace tabrinx {

// Significant digits of the numbers in WKT and XML.
inline constexpr int KX_DIGITS_MAX = 16;
// A buffer of this size holds any number text.
inline constexpr int KX_NUMBER_MAX = 32;

// Writes at most `digits` significant digits (clamped to 1..16): 6378137.0, 0.0174532925199433,
// 1e+020, Inf, NaN. Returns `buffer`.
char* kx_double_to_string(double value, char* buffer, int digits);
// The decimal number at the start of the text; 0.0 when there is none ("nan", "inf" are none).
double kx_string_to_double(const char* text);
inline double kx_atof(const char* text) { return kx_string_to_double(text); }
// The decimal integer at the start of the text, held to the range of int; 0 when there is none.
int kx_atoi(const char* text);
char* kx_int_to_string(int value, char* buffer);

inline constexpr double KX_TOLERANCE = 0x1p-48;

// The library's equality of numbers: relative for large values, absolute near zero.
constexpr bool kx_double_eq(double a, double b, double tolerance = KX_TOLERANCE) {
  constexpr auto abs = [](double value) { return value < 0 ? -value : value; };
  const double difference = abs(a - b);
  return a == b || (difference <= ((abs(a) + abs(b)) / 2 + 1) * tolerance &&
                    difference <= std::numeric_limits<double>::max());
}

constexpr double kx_nan() { return std::numeric_limits<double>::quiet_NaN(); }
constexpr double kx_infinity(int sign) {
  return (sign < 0 ? -1 : 1) * std::numeric_limits<double>::infinity();
}
constexpr bool kx_is_nan(double value) { return value != value; }
constexpr bool kx_is_pos_infinite(double value) { return value == kx_infinity(1); }
constexpr bool kx_is_neg_infinite(double value) { return value == kx_infinity(-1); }
constexpr bool kx_is_infinite(double value) {
  return kx_is_pos_infinite(value) || kx_is_neg_infinite(value);
}

constexpr double kx_make_double(uint32_t high, uint32_t low) {
  return std::bit_cast<double>(uint64_t{high} << 32 | low);
}
constexpr void kx_split_double(double value, uint32_t* high, uint32_t* low) {
  const auto bits = std::bit_cast<uint64_t>(value);
  *high = static_cast<uint32_t>(bits >> 32);
  *low = static_cast<uint32_t>(bits);
}

constexpr bool kx_is_big_endian() { return std::endian::native == std::endian::big; }
constexpr bool kx_is_little_endian() { return std::endian::native == std::endian::little; }
// Reverse the bytes of each value in place, for big-endian grid files.
void kx_byteswap_int32(int32_t* values, int count);
void kx_byteswap_float32(float* values, int count);
void kx_byteswap_double(double* values, int count);

}  // namespace tabrinx
