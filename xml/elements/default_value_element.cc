#include "xml/elements/default_value_element.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>

#include "platform/number_text.h"
#include "platform/ole_date.h"
#include "system/objects/error_manager.h"
#include "xml/stored_definition.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// Digits stand where this has letters; the separators may be anything.
constexpr TextView kDateTimeLayout = u"YYYY-MM-DD hh:mm:ss";
constexpr double kSecondsPerDay = 86400;
// 9999-12-31 23:59:59. What comes after it would be rounded into a year that no reader takes.
constexpr double kLastWholeSecond = 2958466 - 1 / kSecondsPerDay;

bool IsNumberType(qarvFieldType type) {
  return type >= qarvFieldTypeSmallInteger && type <= qarvFieldTypeDouble;
}

[[noreturn]] void RefuseDefault(const Field& field) {
  throw XmlException(ReportError(kErrValueTypeMismatch, field.Name()),
                     "The default value does not fit its field");
}

Variant ConvertDefault(const Variant& value, VARTYPE type, const Field& field) {
  Variant converted;
  if (FAILED(VariantChangeType(&converted, &value, 0, type))) RefuseDefault(field);
  return converted;
}

// The seconds may have a fraction. What follows them, a time zone, is ignored.
std::optional<double> ParseXmlDateTime(TextView text) {
  if (text.size() < kDateTimeLayout.size()) return std::nullopt;
  for (size_t i = 0; i < kDateTimeLayout.size(); ++i) {
    if (IsAlpha(kDateTimeLayout[i]) && !IsDigit(text[i])) return std::nullopt;
  }
  const auto part = [text](TextView letters) {
    return ParseInt32Prefix(text.substr(kDateTimeLayout.find(letters), letters.size()));
  };
  std::tm time = {};
  time.tm_year = part(u"YYYY") - kFirstTmYear;
  time.tm_mon = part(u"MM") - 1;
  time.tm_mday = part(u"DD");
  time.tm_hour = part(u"hh");
  time.tm_min = part(u"mm");
  time.tm_sec = part(u"ss");
  const std::optional<double> date = ConvertTmToDate(time);
  const TextView rest = text.substr(kDateTimeLayout.size());
  if (!date || !rest.starts_with(u'.')) return date;

  // Before day 0 the time of day counts away from zero too.
  const double fraction = ParseDoublePrefix(rest.substr(0, rest.find_first_of(u"eE")));
  return *date + std::copysign(fraction / kSecondsPerDay, *date);
}

Variant ReadDate(TextView text, const Field& field) {
  // The common forms come first, since only they know that "PM" after the seconds is no time zone.
  std::optional<double> date = ParseDate(text);
  if (!date) date = ParseXmlDateTime(text);
  if (!date || !IsValidDate(*date)) RefuseDefault(field);
  return Variant(*date, VT_DATE);
}

std::string DateToXmlText(const Field& field) {
  const double date = ConvertDefault(field.DefaultValue(), VT_DATE, field).date;
  const std::optional<std::tm> time = ConvertDateToTm(std::min(date, kLastWholeSecond));
  if (!time) RefuseDefault(field);
  char text[80];
  std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d", time->tm_year + kFirstTmYear,
                time->tm_mon + 1, time->tm_mday, time->tm_hour, time->tm_min, time->tm_sec);
  return text;
}

// A Single such as 0.1 is written so, and not with the digits that it has as a double.
double NumberToWrite(const Field& field) {
  const Variant value = ConvertDefault(field.DefaultValue(), field.VarType(), field);
  if (value.vt == VT_R4) {
    const std::optional<double> shorter = ParseDouble(Variant(value).ToText());
    if (shorter && static_cast<float>(*shorter) == value.fltVal) return *shorter;
  }
  return value.ToDouble();
}

std::string TextToWrite(const Field& field) {
  std::string bytes;
  if (ByteVariantToXmlString(field.DefaultValue(), &bytes) == S_OK) return bytes;
  return ToUtf8(ConvertDefault(field.DefaultValue(), VT_BSTR, field).Text());
}

Variant ReadValue(TextView text, const Field& field) {
  if (IsNumberType(field.Type())) return ConvertDefault(Variant(text), field.VarType(), field);
  if (field.Type() == qarvFieldTypeDate) return ReadDate(TrimSpace(text), field);
  if (field.Type() == qarvFieldTypeXML) return XmlStringToByteVariant(ToUtf8(text));
  return Variant(text);
}

}  // namespace

void ReadDefaultValue(TextView text, Field& field) {
  if (text.empty()) return field.ClearDefaultValue();
  ThrowIfFailed(field.put_DefaultValue(ReadValue(text, field)), "Cannot set the default value");
}

void WriteDefaultValueElement(xmlNode* fieldElement, const Field& field) {
  if (field.DefaultValue().IsNull() || field.DefaultValue().vt == VT_EMPTY) return;
  if (IsNumberType(field.Type())) {
    SetXsiType(AppendNumberElement(fieldElement, "DefaultValue", NumberToWrite(field)),
               "xs:double");
  } else if (field.Type() == qarvFieldTypeDate) {
    SetXsiType(AppendElement(fieldElement, "DefaultValue", DateToXmlText(field)), "xs:dateTime");
  } else {
    SetXsiType(AppendElement(fieldElement, "DefaultValue", TextToWrite(field)), "xs:string");
  }
}

}  // namespace tabrinx::XMLImplementation
