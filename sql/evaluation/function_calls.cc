// The value of a function call for one row.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

#include "platform/number_text.h"
#include "platform/ole_date.h"
#include "platform/unicode.h"
#include "sql/nodes.h"

namespace tabrinx {
namespace {

using enum SqlFunctionId;

// Cuts toward zero. What does not fit into 32 bits becomes the smallest integer that does. The
// result is wider so that sums, remainders and negation cannot overflow.
int64_t ToInteger(double number) {
  // NaN fails this comparison too, so it never reaches the cast, which would be undefined for it,
  // and yields kSmallest. -2147483648 also fails, but the fallback is that same value. Thus 2.9
  // gives 2, -2.9 gives -2 and 3e9 gives -2147483648.
  constexpr int32_t kSmallest = std::numeric_limits<int32_t>::min();
  return std::abs(number) < -double{kSmallest} ? static_cast<int32_t>(number) : kSmallest;
}

// The sign flips because decimals count to the right of the point and powers to the left: 2
// decimals become power -2. A count of decimals that does not fit arrives from ToInteger as
// -2147483648, and its negation is one more than an int can hold, hence the cap.
double RoundToDecimals(double number, double decimals, bool round) {
  const int64_t power = std::min<int64_t>(-ToInteger(decimals), std::numeric_limits<int>::max());
  return RoundToPower(number, static_cast<int>(power), round);
}

// Positions count from 1. Those before the text count toward `length`, as in standard SQL.
std::u16string_view Substring(std::u16string_view text, int64_t start, int64_t length) {
  // With "ABCDE", start -1 and length 4, begin is clamped from -2 to 0 and end is -2 + 4 = 2,
  // which leaves "AB". A negative length reads to the end, and so does one too large for 32 bits,
  // since ToInteger makes it negative.
  const int64_t size = std::ssize(text);
  const int64_t begin = std::clamp<int64_t>(start - 1, 0, size);
  // The lower bound is `begin`, not 0, so the count handed to substr cannot be negative. A start
  // behind the text gives begin = end = size and an empty result.
  const int64_t end = length < 0 ? size : std::clamp(start - 1 + length, begin, size);
  return text.substr(begin, end - begin);
}

// Each end is trimmed unless the opposite one was asked for. Only the first code unit of
// `unwanted` counts. The result is a view into `text`, so it lives no longer than that text does.
std::u16string_view Trim(SqlTrimSide side, std::u16string_view unwanted, std::u16string_view text) {
  // front() is undefined on an empty view, so this test must come before the loops.
  if (unwanted.empty()) return text;
  if (side != SqlTrimSide::kTrailing) {
    while (text.starts_with(unwanted.front())) text.remove_prefix(1);
  }
  if (side != SqlTrimSide::kLeading) {
    while (text.ends_with(unwanted.front())) text.remove_suffix(1);
  }
  return text;
}

// No value means that the date could not be converted. TakeNumber then reports a failure instead
// of a NULL.
std::optional<double> Extract(SqlDatePart part, double date) {
  const std::optional<std::tm> time = ConvertDateToTm(date);
  if (!time) return std::nullopt;
  switch (part) {
    case SqlDatePart::kYear:
      // std::tm stores the year as an offset and counts months from 0, so both need a correction;
      // the other fields are used as they are.
      return time->tm_year + kFirstTmYear;
    case SqlDatePart::kMonth:
      return time->tm_mon + 1;
    case SqlDatePart::kDay:
      return time->tm_mday;
    case SqlDatePart::kHour:
      return time->tm_hour;
    case SqlDatePart::kMinute:
      return time->tm_min;
    case SqlDatePart::kSecond:
      return time->tm_sec;
  }
  return std::nullopt;
}

// Functions that take fewer than two numbers ignore the rest. No value comes back for an id
// without a case here, or when Extract has none.
std::optional<double> ApplyToNumbers(SqlFunctionId id, double a, double b) {
  switch (id) {
    case kAbs:
      return std::abs(a);
    case kAcos:
      return std::acos(a);
    case kAsin:
      return std::asin(a);
    case kAtan:
      return std::atan(a);
    case kCeiling:
      return std::ceil(a);
    case kCos:
      return std::cos(a);
    case kCosh:
      return std::cosh(a);
    case kFloor:
      return std::floor(a);
    case kLog:
      return std::log(a);
    case kLog10:
      return std::log10(a);
    case kPower:
      return std::pow(a, b);
    case kRound:
      return RoundToDecimals(a, b, /*round=*/true);
    case kSign:
      // The two comparisons count as 0 or 1, so -3 gives 0 - 1 = -1, and zero gives 0.
      return (a > 0) - (a < 0);
    case kSin:
      return std::sin(a);
    case kSinh:
      return std::sinh(a);
    case kTan:
      return std::tan(a);
    case kTanh:
      return std::tanh(a);
    case kTruncate:
      return RoundToDecimals(a, b, /*round=*/false);
    case kExtract:
      // The parser's choice of date part travels as the number of the first argument; the date
      // itself is the second.
      return Extract(static_cast<SqlDatePart>(a), b);
    case kCurrentTimestamp:
      return CurrentDate();
    case kCurrentDate:
      // A date is a count of days with the time of day as its fraction: 45000.75 splits into day
      // 45000 here and time 0.75, or 18:00, in the next case.
      return std::floor(CurrentDate());
    case kCurrentTime:
      return std::fmod(CurrentDate(), 1.0);
    default:
      return std::nullopt;
  }
}

// A source that is not text hands over its value as it is, so a datetime becomes its day count.
// Text that parses to an infinity or NaN is refused like text that does not parse.
std::optional<double> CastToNumber(const SqlNode& source) {
  if (source.dataType != dataTypeCharacter) return source.value;
  const std::optional<double> number = ParseDouble(source.text);
  return number && std::isfinite(*number) ? number : std::nullopt;
}

// A number keeps its fraction and thus its time of day, while text is cut to the day.
std::optional<double> CastToDate(const SqlNode& source) {
  if (source.dataType != dataTypeCharacter) {
    return IsValidDate(source.value) ? std::optional(source.value) : std::nullopt;
  }
  const std::optional<double> date = ParseDate(source.text);
  // trunc and not floor: in OLE dates before day 0 the fraction still counts forward from the day.
  // -1.25 is 06:00 on day -1, which trunc keeps and floor would turn into day -2.
  return date ? std::optional(std::trunc(*date)) : std::nullopt;
}

// Writes "M/D/YYYY".
bool WriteDay(double date, std::u16string& out) {
  const std::optional<std::tm> day = ConvertDateToTm(date);
  if (!day) return false;
  // Three ints of at most 11 characters, two slashes and the terminator need 36, so the text
  // cannot be cut off and `length` is its true size.
  char text[40];
  const int length = std::snprintf(text, sizeof text, "%d/%d/%04d", day->tm_mon + 1, day->tm_mday,
                                   day->tm_year + kFirstTmYear);
  out.resize(length);
  std::copy_n(text, length, out.begin());
  return true;
}

}  // namespace

bool SqlNodeFunction::Evaluate(SqlColumnRefs* columnRefs) {
  // Clearing first keeps the previous row's value from surviving any of the early returns below.
  // False means that evaluation failed; true with a NULL node is a proper answer.
  SetNull();
  if (IsAggregate()) return false;
  const SqlFunctionId id = GetFunctionId();
  const bool acceptsNull = id == kNullIf || id == kCoalesce;
  // The first NULL settles the result, so later arguments are not evaluated and cannot fail the
  // call. NULLIF and COALESCE have to see their NULLs and go on.
  for (int i = 0; i < m_function.argumentCount; ++i) {
    if (!arguments[i]->Evaluate(columnRefs)) return false;
    if (arguments[i]->isNull && !acceptsNull) return true;
  }
  return ComputeFromArguments();
}

// The node is NULL on entry, and stays so unless there is a result.
bool SqlNodeFunction::ComputeFromArguments() {
  const SqlFunctionId id = GetFunctionId();
  // An empty slot reads as 0, which lets the default case ask for two numbers whatever the
  // function takes.
  const auto numberAt = [this](int i) { return arguments[i] ? arguments[i]->value : 0; };
  const auto textAt = [this](int i) { return arguments[i]->text; };
  switch (id) {
    case kMod:
      // A zero divisor leaves the node NULL and is no failure. The remainder has the sign of the
      // dividend: -7 and 3 give -1.
      if (const int64_t divisor = ToInteger(numberAt(1)); divisor != 0) {
        SetNumber(static_cast<double>(ToInteger(numberAt(0)) % divisor));
      }
      return true;
    case kCharLength:
      SetNumber(static_cast<double>(textAt(0).size()));
      return true;
    case kPosition: {
      // The text to find is the first argument. 'b' in 'abc' is found at index 1 and gives 2; an
      // empty text is found at index 0 and gives 1.
      const size_t position = textAt(1).find(textAt(0));
      SetNumber(position == std::u16string_view::npos ? 0 : static_cast<double>(position + 1));
      return true;
    }
    case kConcat:
      SetText(m_resultText.assign(textAt(0)).append(textAt(1)));
      return true;
    case kLower:
    case kUpper:
      SetText(m_resultText.assign(textAt(0)));
      // Case changes one code unit at a time, so the text keeps its length.
      for (char16_t& c : m_resultText) c = id == kLower ? ToLower(c) : ToUpper(c);
      return true;
    case kSubstring:
      SetText(Substring(textAt(0), ToInteger(numberAt(1)), ToInteger(numberAt(2))));
      return true;
    case kTrim:
      SetText(Trim(static_cast<SqlTrimSide>(numberAt(0)), textAt(1), textAt(2)));
      return true;
    case kCast:
      return ComputeCast();
    case kNullIf:
      if (!arguments[0]->HasSameValue(*arguments[1])) CopyValue(*arguments[0]);
      return true;
    case kCoalesce: {
      // COALESCE has a single argument, a list node that holds the candidates. If all of them are
      // NULL, nothing is copied and the node stays NULL.
      const auto& values = static_cast<SqlNodeValues&>(*arguments[0]).values;
      const auto first = std::ranges::find(values, false, &SqlNode::isNull);
      if (first != values.end()) CopyValue(**first);
      return true;
    }
    default:
      return TakeNumber(ApplyToNumbers(id, numberAt(0), numberAt(1)));
  }
}

bool SqlNodeFunction::ComputeCast() {
  const SqlNode& source = *arguments[0];
  // A NULL source does not get here, because Evaluate has already answered NULL for it.
  if (source.dataType == dataTypeUnknown) return false;
  if (dataType == source.dataType) {
    CopyValue(source);
    return true;
  }
  if (dataType == dataTypeNumeric) return TakeNumber(CastToNumber(source));
  if (dataType == dataTypeDatetime) return TakeNumber(CastToDate(source));
  // Equal types have returned above, so the target is text now. A source that is not numeric is
  // written as a day, without its time.
  if (source.dataType == dataTypeNumeric) {
    m_resultText = DoubleToText(source.value);
  } else if (!WriteDay(source.value, m_resultText)) {
    return false;
  }
  SetText(m_resultText);
  return true;
}

bool SqlNodeFunction::TakeNumber(std::optional<double> number) {
  if (number) SetNumber(*number);
  return number.has_value();
}

}  // namespace tabrinx
