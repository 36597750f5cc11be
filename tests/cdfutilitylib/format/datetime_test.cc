/*
 * Checks that datetime_t counts milliseconds from the start of 1900 with 31 days to a month, so
 * that a year takes 372 * 86400000 = 32140800000, and that the parts join to the same value again.
 */
#include "cdfutilitylib/format/datetime.h"

#include <gtest/gtest.h>

#include <array>

namespace tabrinx::cdf {
namespace {

// Day 61 is 31 February, since 5270400000 / 86400000 = 61 = 31 + 30.
TEST(Datetime, SplitsAndJoinsOnBothSidesOf1900) {
  const struct {
    int64_t value;
    std::array<int, 7> parts;
  } cases[] = {
      {0, {1900, 1, 1, 0, 0, 0, 0}},
      {32140800000, {1901, 1, 1, 0, 0, 0, 0}},
      {-1, {1899, 12, 31, 23, 59, 59, 999}},
      {-32140800000, {1899, 1, 1, 0, 0, 0, 0}},
      {5270400000 + 3723004, {1900, 2, 31, 1, 2, 3, 4}},
  };
  for (const auto& [value, p] : cases) {
    const datetime_t time(value);
    EXPECT_EQ(p, (std::array{time.Year(), time.Month(), time.Day(), time.Hour(), time.Minute(),
                             time.Second(), time.Millisecond()}));
    EXPECT_EQ(datetime_t(p[0], p[1], p[2], p[3], p[4], p[5], p[6]).value, value);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
