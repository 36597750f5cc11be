// The one number format of the engine: '.' is the decimal point whatever the host's locale.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/unicode.h"

namespace tabrinx {

// Reads white space, sign, digits, point and exponent (e or E) from the start of `text`; never
// "inf", "nan" or hexadecimal. `*consumed` gets the number of characters taken; 0, with the value
// 0, when no number stands there. Too large a number is infinite, too small a one 0.
double ParseDoublePrefix(TextView text, size_t* consumed = nullptr);

// The number that is the whole of `text`, but for white space around it.
std::optional<double> ParseDouble(TextView text);

// Reads white space, sign and digits; 0 without digits, and the nearest limit beyond 32 bits.
int32_t ParseInt32Prefix(TextView text);

std::u16string IntegerToText(int64_t value);

// Like "%.15G": "0.1", "1E+20", "1E-05".
std::u16string DoubleToText(double value, int significantDigits = 15);

}  // namespace tabrinx
