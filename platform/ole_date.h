// Dates as doubles: days since midnight of 30 December 1899 in the Gregorian calendar. The
// fraction is the time of day and counts forward also before that day: -1.25 is 29 December 1899,
// 06:00. The range is 1 January 100, 00:00, and 2 January 100 to 31 December 9999.
#pragma once

#include <ctime>
#include <optional>
#include <string>

#include "platform/unicode.h"

namespace tabrinx {

constexpr bool IsValidDate(double date) { return date >= -657434.0 && date < 2958466.0; }

// Nothing for a day or time that does not exist or lies outside the range. Reads neither tm_wday,
// tm_yday nor tm_isdst.
std::optional<double> ConvertTmToDate(const std::tm& time);

// Rounded to the nearest second. Nothing outside the range.
std::optional<std::tm> ConvertDateToTm(double date);

// Reads "YYYY-MM-DD" or "M/D/YYYY", a time "hh:mm[:ss][ AM|PM]", or a day, a blank or "T", and a
// time. A time alone lies on day 0.
std::optional<double> ParseDate(TextView text);

// "M/D/YYYY h:mm:ss AM"; midnight is left out, and so is day 0.
std::optional<std::u16string> DateToText(double date);

// The local time, in whole seconds.
double CurrentDate();

}  // namespace tabrinx
