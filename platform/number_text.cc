/*
 * Turns text into numbers and back through from_chars and to_chars, which pay no heed to the
 * locale. Parsing walks the text by index: white space, an optional sign, then runs of digits. The
 * sign is put back last, since from_chars accepts no plus. ParseDouble builds on
 * ParseDoublePrefix, which in turn reads its exponent with ParseInt32Prefix.
 */
#include "platform/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace tabrinx {
namespace {

size_t SkipWhile(TextView text, size_t index, bool (*belongs)(char16_t)) {
  while (index < text.size() && belongs(text[index])) ++index;
  return index;
}

// Moves past a sign, if there is one; true for a minus.
bool TakeSign(TextView text, size_t* index) {
  if (*index == text.size() || (text[*index] != u'-' && text[*index] != u'+')) return false;
  return text[(*index)++] == u'-';
}

}  // namespace

double ParseDoublePrefix(TextView text, size_t* consumed) {
  if (consumed != nullptr) *consumed = 0;
  size_t start = SkipWhile(text, 0, IsSpace);
  const bool negative = TakeSign(text, &start);
  const size_t point = SkipWhile(text, start, IsDigit);
  const bool hasPoint = point < text.size() && text[point] == u'.';
  size_t end = hasPoint ? SkipWhile(text, point + 1, IsDigit) : point;
  // Without a digit on either side of the point, as in "-" or ".", there is no number, and
  // `*consumed` is still 0.
  if (end - start == (hasPoint ? 1 : 0)) return 0;

  int64_t exponent = 0;
  if (end < text.size() && (text[end] | 0x20) == u'e') {
    size_t digits = end + 1;
    TakeSign(text, &digits);
    // An e without digits is not part of the number: "2e+" gives 2 with one character consumed.
    if (const size_t exponentEnd = SkipWhile(text, digits, IsDigit); exponentEnd > digits) {
      exponent = ParseInt32Prefix(text.substr(end + 1));
      end = exponentEnd;
    }
  }
  if (consumed != nullptr) *consumed = end;

  const std::string ascii(text.begin() + start, text.begin() + end);
  double value = 0;
  if (std::from_chars(ascii.data(), ascii.data() + ascii.size(), value).ec != std::errc()) {
    // Out of range; the place of the first digit that counts tells on which side.
    const int64_t place = static_cast<int64_t>(point - start - ascii.find_first_not_of("0."));
    // "1e400" has place 1, and 1 + 400 > 0 makes it infinite; "0.001e-400" has place 1 - 4 = -3
    // and becomes 0.
    value = place + exponent > 0 ? HUGE_VAL : 0;
  }
  return negative ? -value : value;
}

std::optional<double> ParseDouble(TextView text) {
  text = TrimSpace(text);
  size_t consumed = 0;
  const double value = ParseDoublePrefix(text, &consumed);
  // An empty text would pass the second test, as 0 equals 0.
  if (consumed == 0 || consumed != text.size()) return std::nullopt;
  return value;
}

int32_t ParseInt32Prefix(TextView text) {
  size_t index = SkipWhile(text, 0, IsSpace);
  const bool negative = TakeSign(text, &index);
  // One more on the negative side, for -2147483648.
  const int64_t limit = int64_t{INT32_MAX} + negative;
  int64_t magnitude = 0;
  for (; index < text.size() && IsDigit(text[index]); ++index) {
    // The cap at every digit keeps the product far inside 64 bits, however many digits follow.
    magnitude = std::min(magnitude * 10 + (text[index] - u'0'), limit);
  }
  return static_cast<int32_t>(negative ? -magnitude : magnitude);
}

std::u16string IntegerToText(int64_t value) {
  char digits[24];
  return {digits, std::to_chars(digits, std::end(digits), value).ptr};
}

std::u16string DoubleToText(double value, int significantDigits) {
  char digits[32];
  char* end = std::to_chars(digits, std::end(digits), value, std::chars_format::general,
                            std::min(significantDigits, 17))
                  .ptr;
  return ToUpper(std::u16string(digits, end));
}

}  // namespace tabrinx
