// printf-style formatting of engine text, with typed arguments in place of a variable list.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "platform/unicode.h"

namespace tabrinx {

// One argument of a format. It refers to the caller's text and lives for one call.
struct FormatArgument {
  enum class Kind { kInteger, kDouble, kText, kNarrowText };

  template <class T>
  requires std::integral<T> || std::is_enum_v<T> FormatArgument(T value)
      : integer(static_cast<int64_t>(value)), isWide(sizeof(T) > 4) {}
  FormatArgument(double value) : kind(Kind::kDouble), number(value) {}
  template <std::convertible_to<TextView> T>
  FormatArgument(const T& value) : kind(Kind::kText), text(value) {}
  FormatArgument(const char* value) : FormatArgument(std::string_view(value ? value : "")) {}
  FormatArgument(const std::string& value) : FormatArgument(std::string_view(value)) {}
  FormatArgument(std::string_view value) : kind(Kind::kNarrowText), narrowText(value) {}

  Kind kind = Kind::kInteger;
  int64_t integer = 0;
  bool isWide = false;  // "%x" of a negative 32-bit integer has 8 digits
  double number = 0;
  TextView text;
  std::string_view narrowText;
};

// Knows flags, width and precision (also "*") and the conversions c C s S d i o u x X e E f g G.
// Size marks (h, l, ll, I64) are passed over, as each argument knows its type; narrow text is
// UTF-8. A directive without a fitting argument gives nothing.
std::u16string FormatTextV(TextView format, std::initializer_list<FormatArgument> arguments);

template <class... Arguments>
std::u16string FormatText(TextView format, const Arguments&... arguments) {
  return FormatTextV(format, {FormatArgument(arguments)...});
}

// Replaces the inserts %1 to %99, each a text unless a directive follows ("%2!04d!"); "%n" is a
// line end and "%0" the end. Nothing when an insert has no argument or the result is empty.
std::optional<std::u16string> FormatMessageV(TextView format,
                                             std::initializer_list<FormatArgument> arguments);

}  // namespace tabrinx
