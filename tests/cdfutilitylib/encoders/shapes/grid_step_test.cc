#include "cdfutilitylib/encoders/shapes/grid_step.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace tabrinx::cdf {
namespace {

constexpr double kResolution = 0.001;

// On a grid of `step` that does not pass through 0, as a table of that resolution stores them.
std::vector<double> OnGrid(double step, uint32_t cellCount, std::mt19937& random) {
  std::vector<double> values(300);
  for (double& value : values) {
    const double exact = 5000.123 + step * static_cast<double>(random() % cellCount);
    value = std::round(exact / kResolution) * kResolution;
  }
  return values;
}

TEST(FindGridStep, FindsACoarserGrid) {
  std::mt19937 random(5);
  for (const double step : {0.5, 30.0, 0.3048, 1.0 / 3}) {
    for (const uint32_t cellCount : {200, 3000}) {
      std::vector<double> xs = OnGrid(step, cellCount, random);
      std::vector<double> ys = OnGrid(step, cellCount, random);
      EXPECT_NEAR(FindGridStep(xs, ys, kResolution), step, kResolution / cellCount) << cellCount;
    }
  }
}

TEST(FindGridStep, ALaterGapMakesTheStepFiner) {
  // The gaps 2 and 4 suggest a step of 2, until the gap of 7.
  const std::vector<double> values = {0, 2, 6, 13, 23};
  EXPECT_DOUBLE_EQ(FindGridStep(values, values, kResolution), 1);
}

TEST(FindGridStep, KeepsTheResolutionWithoutEvidenceOnBothAxes) {
  const std::vector<double> good = {0, 1, 3, 6};
  const std::vector<double> poor[] = {
      {}, {1}, {1, 1, 1}, {0, 1, 2, 3}, {0, 1, 1000}, {-1e308, 0, 1.7e308}, {0, 0.001, 0.003},
  };
  for (const std::vector<double>& values : poor) {
    EXPECT_EQ(FindGridStep(good, values, kResolution), kResolution);
    EXPECT_EQ(FindGridStep(values, good, kResolution), kResolution);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
