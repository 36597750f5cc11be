#pragma once

#include <compare>
#include <cstdint>

namespace tabrinx::cdf {

// A date and time as compressed tables store it: milliseconds from the start of 1900, in a calendar
// of 12 months of 31 days. So not every value is a date that exists.
struct datetime_t {
  static constexpr int64_t kSecond = 1000;
  static constexpr int64_t kMinute = 60 * kSecond;
  static constexpr int64_t kHour = 60 * kMinute;
  static constexpr int64_t kDay = 24 * kHour;
  static constexpr int64_t kMonth = 31 * kDay;
  static constexpr int64_t kYear = 12 * kMonth;
  static constexpr int kFirstYear = 1900;

  constexpr datetime_t() = default;
  constexpr explicit datetime_t(int64_t milliseconds) : value(milliseconds) {}
  // Months and days count from 1.
  constexpr datetime_t(int year, int month, int day, int hour, int minute, int second,
                       int millisecond)
      : value((year - kFirstYear) * kYear + (month - 1) * kMonth + (day - 1) * kDay + hour * kHour +
              minute * kMinute + second * kSecond + millisecond) {}

  constexpr int Year() const {
    const bool roundDown = value % kYear < 0;
    return static_cast<int>(value / kYear) - (roundDown ? 1 : 0) + kFirstYear;
  }
  constexpr int Month() const { return Count(kMonth, kYear) + 1; }
  constexpr int Day() const { return Count(kDay, kMonth) + 1; }
  constexpr int Hour() const { return Count(kHour, kDay); }
  constexpr int Minute() const { return Count(kMinute, kHour); }
  constexpr int Second() const { return Count(kSecond, kMinute); }
  constexpr int Millisecond() const { return Count(1, kSecond); }

  friend constexpr auto operator<=>(datetime_t, datetime_t) = default;

  int64_t value = 0;

 private:
  // How many whole `unit`s have passed since the present `period` began.
  constexpr int Count(int64_t unit, int64_t period) const {
    return static_cast<int>((value % period + period) % period / unit);
  }
};

}  // namespace tabrinx::cdf
