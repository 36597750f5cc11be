/*
 * Answers which SQL functions exist and how each is called, from one constant table that is
 * searched row by row. A name or an id leads to a row number, which then serves as an index into
 * the span from SqlNodeFunctionTable(). The words that TRIM and EXTRACT accept stand in lists of
 * their own, where the position is the meaning. Rounding to a power of ten is separate arithmetic
 * and shares no state with the lookups.
 */
#include "sql/functions.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "platform/unicode.h"

namespace tabrinx {
namespace {

using enum SqlFunctionId;

constexpr SqlDataType kAny = dataTypeUnknown;
constexpr SqlDataType kNumber = dataTypeNumeric;
constexpr SqlDataType kDate = dataTypeDatetime;
constexpr SqlDataType kText = dataTypeCharacter;

// A separator at position i stands before argument i + 1: SUBSTRING puts FROM before its second
// argument and FOR before its third, while TRIM has nothing between its side and the text.
// COALESCE counts one argument because a single node holds its whole list.
constexpr SqlFunction kFunctions[] = {
    {u"ABS", kAbs, kNumber, 1, {kNumber}},
    {u"ACOS", kAcos, kNumber, 1, {kNumber}},
    {u"ASIN", kAsin, kNumber, 1, {kNumber}},
    {u"ATAN", kAtan, kNumber, 1, {kNumber}},
    {u"CEILING", kCeiling, kNumber, 1, {kNumber}},
    {u"COS", kCos, kNumber, 1, {kNumber}},
    {u"COSH", kCosh, kNumber, 1, {kNumber}},
    {u"FLOOR", kFloor, kNumber, 1, {kNumber}},
    {u"LOG", kLog, kNumber, 1, {kNumber}},
    {u"LOG10", kLog10, kNumber, 1, {kNumber}},
    {u"MOD", kMod, kNumber, 2, {kNumber, kNumber}, {u","}},
    {u"POWER", kPower, kNumber, 2, {kNumber, kNumber}, {u","}},
    {u"ROUND", kRound, kNumber, 2, {kNumber, kNumber}, {u","}},
    {u"SIGN", kSign, kNumber, 1, {kNumber}},
    {u"SIN", kSin, kNumber, 1, {kNumber}},
    {u"SINH", kSinh, kNumber, 1, {kNumber}},
    {u"TAN", kTan, kNumber, 1, {kNumber}},
    {u"TANH", kTanh, kNumber, 1, {kNumber}},
    {u"TRUNCATE", kTruncate, kNumber, 2, {kNumber, kNumber}, {u","}},
    {u"CHAR_LENGTH", kCharLength, kNumber, 1, {kText}},
    {u"CONCAT", kConcat, kText, 2, {kText, kText}, {u","}},
    {u"LOWER", kLower, kText, 1, {kText}},
    {u"POSITION", kPosition, kNumber, 2, {kText, kText}, {u"IN"}},
    {u"SUBSTRING", kSubstring, kText, 3, {kText, kNumber, kNumber}, {u"FROM", u"FOR"}},
    {u"TRIM", kTrim, kText, 3, {kNumber, kText, kText}, {u"", u"FROM"}},
    {u"UPPER", kUpper, kText, 1, {kText}},
    {u"CURRENT_DATE", kCurrentDate, kDate, 0},
    {u"CURRENT_TIME", kCurrentTime, kDate, 0},
    {u"CURRENT_TIMESTAMP", kCurrentTimestamp, kDate, 0},
    {u"EXTRACT", kExtract, kNumber, 2, {kNumber, kDate}, {u"FROM"}},
    {u"CAST", kCast, kAny, 2, {kAny, kAny}, {u"AS"}},
    {u"COUNT", kCount, kNumber, 1, {kAny}},
    {u"SUM", kSum, kNumber, 1, {kNumber}},
    {u"AVG", kAvg, kNumber, 1, {kNumber}},
    {u"MAX", kMax, kAny, 1, {kAny}},
    {u"MIN", kMin, kAny, 1, {kAny}},
    {u"STDDEV", kStddev, kNumber, 1, {kNumber}},
    {u"STDDEV_SAMP", kStddevSamp, kNumber, 1, {kNumber}},
    {u"STDDEV_POP", kStddevPop, kNumber, 1, {kNumber}},
    {u"VAR", kVar, kNumber, 1, {kNumber}},
    {u"VAR_SAMP", kVarSamp, kNumber, 1, {kNumber}},
    {u"VAR_POP", kVarPop, kNumber, 1, {kNumber}},
    {u"NULLIF", kNullIf, kAny, 2, {kAny, kAny}, {u","}},
    {u"COALESCE", kCoalesce, kAny, 1, {kAny}},
};

// The order must stay that of SqlTrimSide and SqlDatePart, because the tree stores only the
// position: TRAILING is 2, as is kTrailing.
constexpr std::u16string_view kTrimSides[] = {u"BOTH", u"LEADING", u"TRAILING"};
constexpr std::u16string_view kDateParts[] = {u"YEAR", u"MONTH",  u"DAY",
                                              u"HOUR", u"MINUTE", u"SECOND"};

template <typename Predicate>
int FindRow(Predicate matches) {
  const auto row = std::ranges::find_if(kFunctions, matches);
  return row == std::end(kFunctions) ? -1 : static_cast<int>(row - kFunctions);
}

}  // namespace

std::span<const SqlFunction> SqlNodeFunctionTable() { return kFunctions; }

int FindSqlFunction(std::u16string_view name) {
  return FindRow([name](const SqlFunction& row) { return EqualsNoCase(row.name, name); });
}

int FindSqlFunction(SqlFunctionId id) {
  return FindRow([id](const SqlFunction& row) { return row.id == id; });
}

std::span<const std::u16string_view> SqlLeadingWords(SqlFunctionId id) {
  if (id == kTrim) return kTrimSides;
  if (id == kExtract) return kDateParts;
  return {};
}

// Scales `x` so that the wanted digit becomes the units digit, makes that whole and scales back.
// With power 2, 1250 becomes 12.5, then 13 or 12, and so 1300 when rounded or 1200 when cut.
double RoundToPower(double x, int power, bool round) {
  constexpr int kMaxDecimals = 15;
  constexpr double kAlwaysWhole = 0x1p52;
  constexpr double kScalingError = 2 * std::numeric_limits<double>::epsilon();
  if (power < -kMaxDecimals) return x;

  // Whole powers of ten are exact doubles; their reciprocals are not.
  const double scale = std::pow(10.0, std::abs(power));
  const double scaled = power < 0 ? x * scale : x / scale;
  // From 2^52 on a double has no fraction left to remove. The negated test also catches NaN, which
  // fails every comparison.
  if (!(std::abs(scaled) < kAlwaysWhole)) return x;

  // 0.29 * 100 is just below 29, which must not be cut to 28.
  const double nearest = std::round(scaled);
  // The tolerance grows with the number, as the scaling error does. Power 0 has not been scaled,
  // so a value just below a whole number is really below it and is cut.
  const bool isWhole = power != 0 && std::abs(scaled - nearest) <= kScalingError * std::abs(scaled);
  const double whole = round || isWhole ? nearest : std::trunc(scaled);
  // Turns the negative zero left by cutting -0.4 into plain 0, and avoids 0 times infinity, which
  // is NaN, when the power is too large for a double.
  if (whole == 0) return 0;
  return power < 0 ? whole / scale : whole * scale;
}

}  // namespace tabrinx
