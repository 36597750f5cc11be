// Draws against the probabilities and moments of their distributions. The seed is fixed, and the
// limits lie about five standard errors out.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <vector>

#include "system/random/random_generator.h"

namespace tabrinx {
namespace {

constexpr int kDraws = 100000;
constexpr int32_t kLargest = std::numeric_limits<int32_t>::max();

// A new fixture is built for each test, so the generator restarts from the same seed and the draws
// do not depend on which tests ran before.
class DistributionsTest : public testing::Test {
 protected:
  static void ExpectMoments(const std::function<double()>& draw, double mean, double variance) {
    double sum = 0;
    double squares = 0;
    double fourthPowers = 0;
    for (int i = 0; i < kDraws; ++i) {
      const double z = (draw() - mean) / std::sqrt(variance);
      sum += z;
      squares += z * z;
      fourthPowers += z * z * z * z;
    }
    EXPECT_NEAR(sum / kDraws, 0, 5 / std::sqrt(kDraws)) << "mean " << mean;
    // The error of a mean of squares depends on the fourth moment, so it is estimated from the
    // draws themselves. Heavy tails, as with a gamma shape of 0.1, thus get a wider limit.
    EXPECT_NEAR(squares / kDraws, 1, 5 * std::sqrt(fourthPowers) / kDraws)
        << "variance " << variance;
  }

  // Kolmogorov's test, given the log probability of each count.
  static void ExpectLaw(const std::function<int()>& draw,
                        const std::function<double(int)>& logChance) {
    std::map<int, int> counts;
    for (int i = 0; i < kDraws; ++i) ++counts[draw()];
    ASSERT_GE(counts.begin()->first, 0);
    double gap = 0;
    // The gap adds up over k, so it compares cumulative chances. Counts that were never drawn
    // enter the map as zero.
    for (int k = 0, last = counts.rbegin()->first; k <= last; ++k) {
      gap += static_cast<double>(counts[k]) / kDraws - std::exp(logChance(k));
      ASSERT_LT(std::abs(gap), 2.5 / std::sqrt(kDraws)) << "at " << k;
    }
  }

  RandomGeneratorMersenneTwister m_random{1};
};

TEST_F(DistributionsTest, ContinuousDrawsHaveTheirMoments) {
  // The argument is the mean and not the rate: a rate of 2 would give a mean of 0.5.
  ExpectMoments([&] { return m_random.Exponential(2); }, 2, 4);
  ExpectMoments([&] { return m_random.Normal(-3, 2); }, -3, 4);
  // The two values of a pair are independent.
  ExpectMoments([&] { return m_random.Normal(0, 1) * m_random.Normal(0, 1); }, 0, 1);
  for (const double shape : {0.1, 0.5, 1.0, 1.2, 2.5, 2.6, 40.0, 1e6}) {
    ExpectMoments([&] { return m_random.Gamma(shape, 3); }, 3 * shape, 9 * shape);
  }
  EXPECT_TRUE(std::isnan(m_random.Gamma(0, 1)));
}

TEST_F(DistributionsTest, CountsFollowTheirLaws) {
  // In a double, exp(-mean) is still above zero at 709 but vanishes at 746, where a method that
  // starts from it breaks down.
  for (const double mean : {0.3, 20.0, 709.0, 746.0, 50000.0}) {
    SCOPED_TRACE(mean);
    ExpectLaw([&] { return m_random.Poisson(mean); },
              [&](int k) { return k * std::log(mean) - mean - std::lgamma(k + 1); });
  }
  // 0.25 after 0.75 has the same smaller tail, and must not be turned round as well.
  for (const auto& [n, p] :
       {std::pair(20, 0.75), {20, 0.25}, {21, 0.5}, {1000, 0.3}, {1000, 0.98}}) {
    SCOPED_TRACE(testing::Message() << n << " times " << p);
    ExpectLaw([&] { return m_random.Binomial(n, p); },
              [&](int k) {
                return std::lgamma(n + 1) - std::lgamma(k + 1) - std::lgamma(n - k + 1) +
                       k * std::log(p) + (n - k) * std::log(1 - p);
              });
  }
  // Here p is the chance to go on, so k has the chance (1 - p) * p^k and a larger p gives larger
  // counts.
  for (const double p : {0.5, 0.95, 0.99}) {
    ExpectLaw([&] { return m_random.Geometric(p); },
              [&](int k) { return std::log(1 - p) + k * std::log(p); });
  }
  // Three runs with odds 0.75 / 0.25 = 3 have mean 9, and the variance is 9 / 0.25 = 36.
  ExpectMoments([&] { return m_random.NegativeBinomial(3, 0.75); }, 9, 36);
  ExpectMoments([&] { return m_random.Poisson(1e9); }, 1e9, 1e9);
}

TEST_F(DistributionsTest, CertainAndEndlessCountsEnd) {
  EXPECT_EQ(m_random.Binomial(0, 0.3), 0);
  EXPECT_EQ(m_random.Binomial(7, 0), 0);
  EXPECT_EQ(m_random.Binomial(7, 1), 7);
  EXPECT_EQ(m_random.Geometric(1), 0);
  // The mean is about 1e15, far beyond an int32_t, so the draw is held at the largest value. A p
  // of exactly 1 gives 0 instead.
  EXPECT_EQ(m_random.Geometric(1 - 1e-15), kLargest);
  EXPECT_EQ(m_random.NegativeBinomial(2, 1), kLargest);
  for (int k = 0; k < 300; ++k) EXPECT_DOUBLE_EQ(LogFactorial(k), std::lgamma(k + 1.0L)) << k;
}

TEST_F(DistributionsTest, AllTrialsAreSharedOut) {
  const double weights[] = {0.1, 0, 0.2, 0.7, 0};
  int32_t counts[5];
  ExpectMoments(
      [&] {
        m_random.Multinomial(100, 5, weights, counts);
        // A trial that lands on a zero weight, even the last one, yields NAN. That spoils the sums
        // in ExpectMoments and fails its checks.
        return counts[0] + counts[2] + counts[3] == 100 ? counts[2] : NAN;
      },
      20, 16);
}

TEST_F(DistributionsTest, SpacedPointsKeepTheirDistance) {
  double places[100];
  for (const bool gapAfterLast : {false, true}) {
    const uint32_t count = m_random.SpacedPoints(10, gapAfterLast, 3, 100, places);
    // Four points need three gaps, 9 of the 10 available. A fourth gap would need 12, so only
    // three points fit.
    ASSERT_EQ(count, gapAfterLast ? 3u : 4u);
    for (uint32_t i = 1; i < count; ++i) EXPECT_GE(places[i] - places[i - 1], 3);
    EXPECT_TRUE(places[0] > 0 && places[count - 1] < (gapAfterLast ? 7 : 10));
  }
  // The second of three uniform places.
  ExpectMoments(
      [&] { return m_random.SpacedPoints(1, false, 0, 3, places) == 3 ? places[1] : NAN; }, 0.5,
      0.05);

  std::vector<WKSPoint> points(300);
  const WKSEnvelope area(-1, 2, 1, 3);
  // The least of these distances would ask for 2e24 cells of its size.
  for (const double distance : {0.5, 0.07, 0.03, 1e-12}) {
    const uint32_t count = m_random.PointsInEnvelope(area, distance, 300, points.data());
    EXPECT_EQ(count == 300, distance < 0.05);
    EXPECT_GE(count, 6u);
    for (uint32_t i = 0; i < count; ++i) {
      ASSERT_TRUE(area.Contains(points[i]));
      for (uint32_t j = 0; j < i; ++j) ASSERT_GE(points[i].Distance(points[j]), distance);
    }
  }
}

TEST_F(DistributionsTest, PointsFillTheirFigureEvenly) {
  // Three ways to cut the rectangle 0..4 by 0..1 into unequal parts.
  const WKSPoint ring[] = {{0, 0}, {0, 1}, {1, 1}, {4, 1}, {4, 0}};
  // The areas are 0.5, 1.5 and 2. Choosing among the triangles with equal chance would shift the
  // mean of x away from 2.
  const WKSPoint triangles[] = {{0, 0}, {0, 1}, {1, 1}, {0, 0}, {4, 1},
                                {1, 1}, {0, 0}, {4, 1}, {4, 0}};
  const WKSPoint quadrilaterals[] = {{0, 0}, {0, 1}, {1, 1}, {2, 0},
                                     {1, 1}, {4, 1}, {4, 0}, {2, 0}};
  double weights[4];
  const std::function<WKSPoint()> draws[] = {
      [&] { return m_random.PointInRing(ring, 5, weights); },
      [&] { return m_random.PointInTriangles(triangles, 3, weights); },
      [&] { return m_random.PointInQuadrilaterals(quadrilaterals, 2, weights); },
      [&] {
        return m_random.PointInEnvelope({0, 0, 4, 1});
      },
      [&] {
        return m_random.PointOnSegment({0, 1}, {4, 0});
      }};
  for (const auto& draw : draws) {
    // The ring, triangle and quadrilateral draws share this array. The negative first entry marks
    // it as not filled, so that a figure does not use the weights of the one before.
    weights[0] = -1;
    ExpectMoments([&] { return draw().x; }, 2, 16.0 / 12);
    ExpectMoments([&] { return draw().y; }, 0.5, 1.0 / 12);
  }
  const WKSPoint line[] = {{0, 0}, {1, 1}, {2, 2}, {3, 3}};
  weights[0] = -1;
  // Points on one line enclose no area to draw from. The result is empty, and the weights stay
  // marked as not filled.
  EXPECT_TRUE(m_random.PointInRing(line, 4, weights).IsEmpty());
  EXPECT_LT(weights[0], 0);
}

}  // namespace
}  // namespace tabrinx
