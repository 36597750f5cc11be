/*
 * Converts between day numbers, calendar fields and text, with std::tm as the form in the middle.
 * ParseDate lets DateScanner take the pieces in order, stores them unchecked and leaves it to
 * ConvertTmToDate to refuse what is missing or impossible. DateToText starts from ConvertDateToTm,
 * which rounds to whole seconds before it splits them, so a text never shows 60 seconds.
 */
#include "platform/ole_date.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>

namespace tabrinx {
namespace {

namespace chrono = std::chrono;

constexpr chrono::sys_days kDayZero = chrono::year(1899) / 12 / 30;
constexpr int kSecondsPerDay = 86400;

bool InRange(int value, int low, int high) { return value >= low && value <= high; }

// Takes the pieces of a date from the front of a text. A piece that is missing gives -1, which
// no calendar field accepts.
class DateScanner {
 public:
  // Blanks after the last piece would otherwise keep AtEnd() from becoming true.
  explicit DateScanner(TextView text) : m_rest(TrimSpace(text)) {}

  bool AtEnd() const { return m_rest.empty(); }

  int Number() {
    int value = 0;
    size_t digits = 0;
    // Four digits at most, so the value cannot overflow: "20240131" gives 2024 and leaves "0131".
    for (; digits < std::min<size_t>(4, m_rest.size()) && IsDigit(m_rest[digits]); ++digits) {
      value = value * 10 + (m_rest[digits] - u'0');
    }
    m_rest.remove_prefix(digits);
    return digits > 0 ? value : -1;
  }
  int NumberAfter(TextView separator) { return Take(separator) ? Number() : -1; }

  bool Take(TextView word) {
    if (!StartsWithNoCase(m_rest, word)) return false;
    m_rest.remove_prefix(word.size());
    return true;
  }
  bool TakeSpace() {
    const size_t before = m_rest.size();
    m_rest = TrimSpace(m_rest);
    return m_rest.size() < before;
  }

 private:
  TextView m_rest;
};

// Reads what follows the hour.
void ScanTime(DateScanner& scanner, int hour, std::tm* time) {
  // Minutes are required: a bare "12" leaves -1 here, which ConvertTmToDate refuses. Seconds may
  // be missing, but not after their colon.
  time->tm_min = scanner.NumberAfter(u":");
  time->tm_sec = scanner.Take(u":") ? scanner.Number() : 0;
  scanner.TakeSpace();
  const bool afternoon = scanner.Take(u"PM");
  if (afternoon || scanner.Take(u"AM")) {
    // 12 AM becomes 0, 12 PM stays 12 and 1 PM becomes 13; 13 PM becomes -1 and is refused later.
    hour = InRange(hour, 0, 12) ? hour % 12 + (afternoon ? 12 : 0) : -1;
  }
  time->tm_hour = hour;
}

void SetDay(std::tm* time, int year, int month, int day) {
  time->tm_year = year - kFirstTmYear;
  time->tm_mon = month - 1;
  time->tm_mday = day;
}

}  // namespace

std::optional<double> ConvertTmToDate(const std::tm& time) {
  if (!InRange(time.tm_year, 100 - kFirstTmYear, 9999 - kFirstTmYear) ||
      !InRange(time.tm_mon, 0, 11) || !InRange(time.tm_mday, 1, 31) ||
      !InRange(time.tm_hour, 0, 23) || !InRange(time.tm_min, 0, 59) ||
      !InRange(time.tm_sec, 0, 59)) {
    return std::nullopt;
  }
  const auto day = chrono::year(time.tm_year + kFirstTmYear) / (time.tm_mon + 1) / time.tm_mday;
  // Catches days that the month lacks, such as 30 February.
  if (!day.ok()) return std::nullopt;
  const double days = (chrono::sys_days(day) - kDayZero).count();
  const double fraction =
      (time.tm_hour * 3600 + time.tm_min * 60 + time.tm_sec) / double{kSecondsPerDay};
  // Before day 0 the time is subtracted: 28 December 1899, 18:00 has days -2 and fraction 0.75,
  // which gives -2.75.
  const double date = days >= 0 ? days + fraction : days - fraction;
  // On 1 January 100 a time after midnight falls below the lower limit: 06:00 would be -657434.25.
  if (!IsValidDate(date)) return std::nullopt;
  return date;
}

std::optional<std::tm> ConvertDateToTm(double date) {
  // NaN fails this test too and so never reaches the casts to int.
  if (!IsValidDate(date)) return std::nullopt;
  // Day and time are rounded apart: before day 0, too, 23:59:59.6 belongs to the following day.
  const double wholeDays = std::trunc(date);
  // Can reach 86400: 1.999999 does, which adds a day below, and % 24 turns hour 24 into 0.
  const int seconds = static_cast<int>(std::lround(std::abs(date - wholeDays) * kSecondsPerDay));
  const chrono::sys_days day =
      kDayZero + chrono::days(static_cast<int>(wholeDays) + seconds / kSecondsPerDay);
  const chrono::year_month_day calendar(day);

  std::tm time{};
  SetDay(&time, int{calendar.year()}, static_cast<int>(unsigned{calendar.month()}),
         static_cast<int>(unsigned{calendar.day()}));
  time.tm_hour = seconds / 3600 % 24;
  time.tm_min = seconds / 60 % 60;
  time.tm_sec = seconds % 60;
  time.tm_wday = static_cast<int>(chrono::weekday(day).c_encoding());
  time.tm_yday = static_cast<int>((day - chrono::sys_days(calendar.year() / 1 / 1)).count());
  // Negative means that it is unknown whether daylight saving time applies.
  time.tm_isdst = -1;
  return time;
}

std::optional<double> ParseDate(TextView text) {
  DateScanner scanner(text);
  std::tm time{};
  const int first = scanner.Number();
  // The first separator settles the order of the fields, and the second must be the same. Without
  // one the number is an hour: "18:00" gives 0.75.
  if (const bool yearFirst = scanner.Take(u"-"); yearFirst || scanner.Take(u"/")) {
    const int second = scanner.Number();
    const int third = scanner.NumberAfter(yearFirst ? u"-" : u"/");
    yearFirst ? SetDay(&time, first, second, third) : SetDay(&time, third, first, second);
    if (scanner.Take(u"T") || scanner.TakeSpace()) ScanTime(scanner, scanner.Number(), &time);
  } else {
    SetDay(&time, 1899, 12, 30);
    ScanTime(scanner, first, &time);
  }
  return scanner.AtEnd() ? ConvertTmToDate(time) : std::nullopt;
}

std::optional<std::u16string> DateToText(double date) {
  const std::optional<std::tm> time = ConvertDateToTm(date);
  if (!time) return std::nullopt;
  const bool dayZero =
      time->tm_year == 1899 - kFirstTmYear && time->tm_mon == 11 && time->tm_mday == 30;
  const bool midnight = time->tm_hour == 0 && time->tm_min == 0 && time->tm_sec == 0;

  char text[80];
  int length = 0;
  if (!dayZero) {
    length = std::snprintf(text, sizeof text, "%d/%d/%d", time->tm_mon + 1, time->tm_mday,
                           time->tm_year + kFirstTmYear);
  }
  // Day 0 at midnight still shows its time, "12:00:00 AM", or the text would be empty.
  if (dayZero || !midnight) {
    // (hour + 11) % 12 + 1 turns 0 into 12, leaves 12 and turns 13 into 1.
    length += std::snprintf(text + length, sizeof text - length, "%s%d:%02d:%02d %s",
                            dayZero ? "" : " ", (time->tm_hour + 11) % 12 + 1, time->tm_min,
                            time->tm_sec, time->tm_hour < 12 ? "AM" : "PM");
  }
  return std::u16string(text, text + length);
}

double CurrentDate() {
  const std::time_t now = std::time(nullptr);
  std::tm time{};
  localtime_r(&now, &time);
  // ConvertTmToDate refuses second 60, and the result would fall back to 0.
  time.tm_sec = std::min(time.tm_sec, 59);  // a leap second
  return ConvertTmToDate(time).value_or(0);
}

}  // namespace tabrinx
