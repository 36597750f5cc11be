// String::ApplyMask. The characters of a mask:
//
//   # A ? &   copy a digit, a letter or digit, a letter, anything (up to white space, if repeated)
//   @         drop a character
//   *         repeat the previous mask character while the value fits it
//   > < |     upper case, lower case, case as it is, from here on
//   . , : /   a separator, which swallows the same one in the value
//   \x        x itself, as is any other character
//
// What is left of the value, and then of the mask, is appended.
#include "system/text/wide_string.h"

namespace tabrinx {
namespace {

bool Fits(char16_t placeholder, char16_t c) {
  switch (placeholder) {
    case u'#':
      return IsDigit(c);
    case u'A':
      return IsAlnum(c);
    case u'?':
      return IsAlpha(c);
    default:
      return true;
  }
}

bool IsAnyOf(char16_t c, TextView set) { return set.find(c) != TextView::npos; }

}  // namespace

String String::ApplyMask(const String& value, const String& mask) {
  String result;
  int v = 0;
  int m = 0;
  char16_t current = 0;
  char16_t caseMark = u'|';
  bool repeating = false;
  const auto copyCharacter = [&] {
    const char16_t c = value[v++];
    result += caseMark == u'>' ? ToUpper(c) : caseMark == u'<' ? ToLower(c) : c;
  };

  while (v < value.Length() && m < mask.Length()) {
    if (!repeating) current = mask[m];
    if (current == u'*') {
      // Only placeholders and separators can repeat; anything else would never end.
      repeating = m > 0 && IsAnyOf(mask[m - 1], u"@#A?&.,:/");
      if (repeating) current = mask[m - 1];
    } else if (current == u'@') {
      ++v;
    } else if (IsAnyOf(current, u"#A?&")) {
      const bool fits = Fits(current, value[v]);
      if (fits) copyCharacter();
      if (!fits || (current == u'&' && IsSpace(value[v]))) repeating = false;
    } else if (IsAnyOf(current, u"><|")) {
      caseMark = current;
    } else if (IsAnyOf(current, u".,:/")) {
      result += current;
      if (value[v] == current) ++v;
      repeating = false;
    } else {
      result += current == u'\\' && m + 1 < mask.Length() ? mask[++m] : current;
    }
    if (!repeating) ++m;
  }
  while (v < value.Length()) copyCharacter();
  return result + mask.Mid(repeating ? m + 1 : m);
}

}  // namespace tabrinx
