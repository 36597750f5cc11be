// Dates as doubles: days since midnight of 30 December 1899 in the Gregorian calendar. The
// fraction is the time of day and counts forward also before that day: -1.25 is 29 December 1899,
// 06:00. The range is 1 January 100, 00:00, and 2 January 100 to 31 December 9999.
#pragma once

#include <cmath>
#include <ctime>
#include <optional>
#include <string>

#include "platform/unicode.h"

namespace tabrinx {

// The year from which tm_year counts.
constexpr int kFirstTmYear = 1900;

constexpr bool IsValidDate(double date) { return date >= -657434.0 && date < 2958466.0; }

// From 31 December 1899 on, a date is in order with every other as a plain number. Before that day
// it is not: -1.75 is later than -1.25, and -0.5 is the same time as 0.5.
constexpr double kFirstOrderedDate = 1;

// The time since midnight of day 0, which is what dates are compared and added to as: -0.75 for the
// date -1.25. Exact.
inline double DateToElapsedDays(double date) {
  if (date >= 0 || !std::isfinite(date)) return date;
  const double day = std::trunc(date);
  return day + (day - date);
}

// The way back.
inline double ElapsedDaysToDate(double days) {
  if (days >= 0 || !std::isfinite(days)) return days;
  const double day = std::floor(days);
  const double date = day - (days - day);
  // A time that is rounded up to 24:00 would name the day before, not the day after.
  return date > day - 1 ? date : day + 1;
}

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
