/*
 * Checks the conversions between dates, broken-down times and text, where a date is a number of
 * days from 1899-12-30. Before day 0 the whole part counts back while the fraction still counts
 * forward from midnight, so -1.25 is 06:00 on 1899-12-29. The tests try this rule at the borders:
 * rounding, parsing and both ends of the range.
 */
#include "platform/ole_date.h"

#include <gtest/gtest.h>

#include <cmath>

namespace tabrinx {
namespace {

TEST(OleDate, EveryDayAgreesWithTheCLibrary) {
  constexpr int64_t kDaysBefore1970 = 25569;
  for (int day = -657433; day <= 2958465; ++day) {
    const std::time_t seconds = (day - kDaysBefore1970) * 86400 + 6 * 3600;
    std::tm expected{};
    gmtime_r(&seconds, &expected);
    // Moves away from zero for negative days, since their fraction still means 06:00 of that day.
    const double date = day >= 0 ? day + 0.25 : day - 0.25;
    const std::tm time = ConvertDateToTm(date).value();
    if (time.tm_year != expected.tm_year || time.tm_mon != expected.tm_mon ||
        time.tm_mday != expected.tm_mday || time.tm_wday != expected.tm_wday ||
        time.tm_yday != expected.tm_yday || time.tm_hour != 6 || ConvertTmToDate(time) != date) {
      FAIL() << day;
    }
  }
}

TEST(OleDate, RoundsToTheNextDayOnBothSidesOfDayZero) {
  EXPECT_EQ(DateToText(36525 + 86399.6 / 86400), u"1/1/2000");
  EXPECT_EQ(DateToText(36525 + 86399.4 / 86400), u"12/31/1999 11:59:59 PM");
  // Day -10 at 23:59:59.6 rounds up to day -9, nearer to zero.
  EXPECT_EQ(DateToText(-10 - 86399.6 / 86400), u"12/21/1899");
  EXPECT_EQ(DateToText(0.5), u"12:00:00 PM");
  for (double outside : {2958466.0, -657434.5, std::nan("")}) EXPECT_FALSE(DateToText(outside));
}

TEST(OleDate, ElapsedDaysCountForward) {
  for (const auto& [date, days] : {std::pair(2.5, 2.5), {-1, -1}, {-1.25, -0.75}, {-2.75, -1.25}}) {
    EXPECT_EQ(DateToElapsedDays(date), days);
    EXPECT_EQ(ElapsedDaysToDate(days), date);
  }
  // Day 0 has two spellings of noon, so this one has no way back.
  EXPECT_EQ(DateToElapsedDays(-0.5), 0.5);
  // So shortly before midnight that no date lies between.
  EXPECT_EQ(ElapsedDaysToDate(-1e-20), 0);
  // A hair before -1 would need a fraction of 1 on day -2, which would read as day -3.
  EXPECT_EQ(ElapsedDaysToDate(std::nextafter(-1, -2)), -1);
}

TEST(OleDate, ParsesWhatExistsAndNothingElse) {
  const std::pair<const char16_t*, double> good[] = {
      {u"2000-01-01", 36526},
      {u" 1/1/2000 6:00 pm ", 36526.75},
      {u"2000-02-29T12:00:00", 36585.5},
      {u"1899-12-29 06:00", -1.25},
      {u"12:00:00 AM", 0},
      {u"18:00", 0.75},
      {u"0100-01-01", -657434},
  };
  for (const auto& [text, date] : good) EXPECT_EQ(ParseDate(text), date) << ToUtf8(text);
  for (const char16_t* text :
       {u"", u"5", u"1900-02-29", u"2000-13-01", u"2000-01", u"1/1/99", u"2000-01-01 24:00",
        u"13:00 PM", u"2000-01-01x", u"12000-01-01", u"0100-01-01 00:00:01", u"2000-01-01 10"}) {
    EXPECT_FALSE(ParseDate(text)) << ToUtf8(text);
  }
  std::tm wrapped{};
  wrapped.tm_mday = 1;
  // Cut to 16 bits this would be 100, the valid year 2000.
  wrapped.tm_year = 65536 + 100;
  EXPECT_FALSE(ConvertTmToDate(wrapped));
}

}  // namespace
}  // namespace tabrinx
