#include "cdfutilitylib/table/key_ranges.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cdfutilitylib/reader/value_convertor.h"
#include "platform/ole_date.h"

namespace tabrinx {
namespace {

using enum cdf::CdfFieldType;

constexpr double kSecond = 1.0 / (24 * 60 * 60);
// Before the first ordered date, a time that is rounded up to midnight names the day before.
constexpr double kEarlyDateMargin = 2;

// More than any number differs by that DoubleEqualsWithTolerance finds equal to this one.
double MarginOf(double number, double tolerance) {
  return std::isinf(number) ? 0 : 2 * tolerance * (std::abs(number) + 1);
}

KeyRange RangeOfNumber(double number, double tolerance, bool keysAreWhole) {
  const double margin = MarginOf(number, tolerance);
  const double low = std::nextafter(number - margin, -INFINITY);
  const double high = std::nextafter(number + margin, INFINITY);
  // This loses no whole number, and as a rule leaves one, so that the next key field can narrow.
  if (keysAreWhole) return {std::ceil(low), std::floor(high)};
  return {low, high};
}

KeyRange RangeOfDate(double date, double tolerance) {
  const double days = DateToElapsedDays(date);
  const double margin =
      MarginOf(days, tolerance) + (days - kSecond < kFirstOrderedDate ? kEarlyDateMargin : kSecond);
  const auto keyOf = [](double bound) -> std::optional<cdf::KeyValue> {
    const std::optional<cdf::datetime_t> time =
        cdf::ConvertDateToDateTime(ElapsedDaysToDate(bound));
    if (!time) return std::nullopt;
    return time->value;
  };
  return {keyOf(days - margin), keyOf(days + margin)};
}

// SQL ignores trailing blanks and keys have them, so the equal ones reach up to the text + "!".
std::optional<KeyRange> RangeOfText(std::u16string text) {
  text.erase(text.find_last_not_of(u' ') + 1);
  const bool hasControl = std::ranges::any_of(text, [](char16_t unit) { return unit < u' '; });
  const bool hasLoneSurrogate = FromUtf8(ToUtf8(text)) != text;
  if (hasControl || hasLoneSurrogate) return std::nullopt;
  return KeyRange{text, text + u'!'};
}

// The texts of an older table can hold half a surrogate pair, which its index has as U+FFFD. That
// sorts later, so an upper bound that could lie between the two is moved beyond both.
void RaiseAboveReplacedUnits(std::u16string* high) {
  const auto unit =
      std::ranges::find_if(*high, [](char16_t c) { return c >= 0xD800 && c <= 0xFFFD; });
  if (unit == high->end()) return;
  *unit = u'\uFFFE';
  high->erase(unit + 1, high->end());
}

// The keys that may count as equal to a literal.
std::optional<KeyRange> RangeOf(const Variant& value, double tolerance, cdf::CdfFieldType type) {
  if (type == kString || type == kGlobalId) {
    if (value.vt != VT_BSTR) return std::nullopt;
    return RangeOfText(type == kGlobalId ? ToUpper(value.Text()) : std::u16string(value.Text()));
  }
  if (type == kDateTime) {
    if (value.vt != VT_DATE || !IsValidDate(value.date)) return std::nullopt;
    return RangeOfDate(value.date, tolerance);
  }
  if (!VariantIsNumeric(value) || std::isnan(value.ToDouble())) return std::nullopt;
  return RangeOfNumber(value.ToDouble(), tolerance, type != kFloat && type != kDouble);
}

}  // namespace

std::optional<std::vector<KeyRange>> KeyRangesOf(const IndexCondition& condition,
                                                 cdf::CdfFieldType type) {
  const bool isList = condition.relation == SEARCH_EQ || condition.relation == SEARCH_IN;
  const bool hasLow = (condition.relation & (kLowerBoundRelations | SEARCH_BETWEEN)) != 0;
  const bool hasHigh = (condition.relation & (kUpperBoundRelations | SEARCH_BETWEEN)) != 0;
  if (!isList && !hasLow && !hasHigh) return std::nullopt;

  std::vector<KeyRange> ranges;
  for (const Variant& value : condition.values) {
    std::optional<KeyRange> range = RangeOf(value, condition.tolerance, type);
    if (!range) return std::nullopt;
    ranges.push_back(std::move(*range));
  }
  if (isList) return ranges;

  KeyRange between;
  if (hasLow) between.low = ranges.front().low;
  if (hasHigh) between.high = ranges.back().high;
  if (hasHigh && type == kString) RaiseAboveReplacedUnits(&std::get<std::u16string>(*between.high));
  ranges = {between};
  // To the filter a NaN is unequal to a number, and greater or less by the side that it stands on.
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  if (hasHigh && (type == kFloat || type == kDouble)) ranges.push_back({kNaN, kNaN});
  return ranges;
}

}  // namespace tabrinx
