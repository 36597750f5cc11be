// RandomGeneratorBase: draws that are not uniform. A seed fixes every result, so the methods, the
// limits between them and the order of their uniform draws must stay as they are.

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>

#include "system/random/random_generator.h"

namespace tabrinx {
namespace {

using std::numbers::e;
using std::numbers::pi;

constexpr int32_t kLargestCount = std::numeric_limits<int32_t>::max();

int32_t ToCount(double count) {
  return count < kLargestCount ? static_cast<int32_t>(count) : kLargestCount;
}

// The first k at which the sum of the probabilities reaches `draw`; `next(probability, k)` gives
// the probability of k from that of k - 1. Ends with the probabilities, should rounding keep the
// sum short.
template <class Next>
int32_t Invert(double draw, double chanceOfZero, Next next) {
  int32_t k = 0;
  for (double chance = chanceOfZero, sum = chance; draw > sum; sum += chance) {
    chance = next(chance, k + 1);
    if (!(chance > 0)) break;
    ++k;
  }
  return k;
}

// Algorithm GS of Ahrens and Dieter.
double GammaBelowOne(RandomGeneratorBase& random, double shape) {
  const double b = (shape + e) / e;
  for (;;) {
    const double p = b * random.NextDouble();
    if (p <= 1) {
      const double x = std::pow(p, 1 / shape);
      if (random.Exponential(1) >= x) return x;
    } else {
      const double x = -std::log((b - p) / shape);
      if (std::pow(random.NextDouble(), 1 / (shape - 1)) >= x) return x;
    }
  }
}

// Algorithms GKM1 and GKM2 of Cheng and Feast. The second draws from a narrower region.
double GammaAboveOne(RandomGeneratorBase& random, const GammaSetup& setup) {
  constexpr double kLargestShapeOfGkm1 = 2.5;
  constexpr double kShear = 1.857764;
  for (;;) {
    double u1 = random.NextDouble();
    const double u2 = random.NextDouble();
    if (setup.shape > kLargestShapeOfGkm1) u1 = u2 + (1 - kShear * u1) / setup.c5;
    if (u1 <= 0 || u1 >= 1) continue;
    const double w = setup.c2 * u2 / u1;
    if (setup.c3 * u1 - setup.c4 + w + 1 / w <= 0 ||
        setup.c3 * std::log(u1) - std::log(w) + w - 1 <= 0) {
      return setup.c1 * w;
    }
  }
}

// Stadlober's ratio of uniforms. Two bounds of the logarithm decide most candidates.
int32_t BinomialByRatio(RandomGeneratorBase& random, const BinomialSetup& setup) {
  for (;;) {
    const double u = random.NextDouble();
    const double x = (random.NextDouble() - 0.5) * setup.width / u + setup.center;
    if (x < 0 || x >= setup.end) continue;
    const auto k = static_cast<int32_t>(x);
    const double logRatio = (k - setup.mode) * setup.logOdds + setup.logFactorialsOfMode -
                            LogFactorial(k) - LogFactorial(setup.n - k);
    if (logRatio >= (4 - u) * u - 3) return k;
    if ((u - logRatio) * u < 1 && logRatio >= 2 * std::log(u)) return k;
  }
}

}  // namespace

double LogFactorial(int32_t k) {
  assert(k >= 0);
  static const auto kSmall = [] {
    std::array<double, 102> table{};
    long double sum = 0;
    for (size_t i = 2; i < table.size(); ++i) {
      sum += std::log(static_cast<long double>(i));
      table[i] = static_cast<double>(sum);
    }
    return table;
  }();
  if (static_cast<size_t>(k) < kSmall.size()) return kSmall[k];
  // Stirling's series.
  const double x = k;
  const double y = 1 / (x * x);
  const double tail = (1.0 / 12 - y * (1.0 / 360 - y * (1.0 / 1260 - y / 1680))) / x;
  return 0.5 * std::log(2 * pi) + (x + 0.5) * std::log(x) - x + tail;
}

double IntPow(double base, int32_t n) { return std::pow(base, n); }

GammaSetup::GammaSetup(double wantedShape)
    : shape(wantedShape),
      c1(shape - 1),
      c2((shape - 1 / (6 * shape)) / c1),
      c3(2 / c1),
      c4(c3 + 2),
      c5(std::sqrt(shape)) {}

BinomialSetup::BinomialSetup(int32_t trials, double wantedChance)
    : n(trials), chance(wantedChance), p(std::min(chance, 1 - chance)) {
  constexpr double kLargestMeanForInversion = 10;
  usesInversion = n * p <= kLargestMeanForInversion;
  if (usesInversion) {
    chanceOfZero = IntPow(1 - p, n);
    return;
  }
  constexpr double kWidthFactor = 1.7155277699214135;  // sqrt(8 / e)
  constexpr double kWidthOffset = 0.8989161620588986;  // 3 - 2 sqrt(3 / e)
  constexpr double kDeviationsToEnd = 7;
  const double deviation = std::sqrt(n * p * (1 - p) + 0.5);
  center = n * p + 0.5;
  width = kWidthFactor * deviation + kWidthOffset;
  end = std::min(std::floor(kDeviationsToEnd * deviation + center), n + 1.0);
  mode = static_cast<int32_t>((n + 1.0) * p);
  logOdds = std::log(p / (1 - p));
  logFactorialsOfMode = LogFactorial(mode) + LogFactorial(n - mode);
}

double RandomGeneratorBase::Exponential(double mean) { return -mean * std::log(NextDouble()); }

// Box and Muller: two uniform draws give two normal ones.
double RandomGeneratorBase::Normal(double mean, double deviation) {
  m_hasSpareNormal = !m_hasSpareNormal;
  if (!m_hasSpareNormal) return mean + deviation * m_spareNormal;
  const double radius = std::sqrt(2 * Exponential(1));
  const double angle = 2 * pi * NextDouble();
  const double cosine = std::cos(angle);
  m_spareNormal = radius * cosine;
  return mean + deviation * (std::sqrt(1 - cosine * cosine) * (angle > pi ? -radius : radius));
}

double RandomGeneratorBase::Gamma(double shape, double scale) {
  if (!(shape > 0) || std::isinf(shape)) return NaNDouble;
  if (shape == 1) return Exponential(1) * scale;
  if (shape < 1) return GammaBelowOne(*this, shape) * scale;
  if (shape != m_gamma.shape) m_gamma = GammaSetup(shape);
  return GammaAboveOne(*this, m_gamma) * scale;
}

int32_t RandomGeneratorBase::Poisson(double mean) {
  if (mean >= kLargestCount) return kLargestCount;
  // Beyond this exp(-mean) loses digits, and then becomes 0. The count is that of the events of a
  // process up to the time `mean`: most of them are passed in one step, by drawing when the last
  // of those happens (Ahrens and Dieter).
  constexpr double kLargestMeanForInversion = 708;
  double passed = 0;
  while (mean > kLargestMeanForInversion) {
    const double events = std::floor(mean * 7 / 8);
    const double time = Gamma(events, 1);
    if (time > mean)
      return ToCount(passed + Binomial(static_cast<uint32_t>(events) - 1, mean / time));
    passed += events;
    mean -= time;
  }
  if (mean != m_poisson.mean) m_poisson = {mean, std::exp(-mean)};
  const auto next = [mean](double chance, int32_t k) { return chance * mean / k; };
  return ToCount(passed + Invert(NextDouble(), m_poisson.chanceOfZero, next));
}

int32_t RandomGeneratorBase::Binomial(uint32_t trials, double chance) {
  const int32_t n = ToCount(trials);
  chance = chance > 0 ? std::min(chance, 1.0) : 0;
  if (n != m_binomial.n || chance != m_binomial.chance) m_binomial = BinomialSetup(n, chance);
  const double p = m_binomial.p;
  const auto next = [n, p](double last, int32_t k) {
    return last * (n - k + 1) * p / ((1 - p) * k);
  };
  const int32_t rarer = m_binomial.usesInversion
                            ? Invert(NextDouble(), m_binomial.chanceOfZero, next)
                            : BinomialByRatio(*this, m_binomial);
  return chance <= 0.5 ? rarer : n - rarer;
}

int32_t RandomGeneratorBase::NegativeBinomial(double r, double p) {
  return Poisson(Gamma(r, 1) * p / (1 - p));
}

int32_t RandomGeneratorBase::Geometric(double p) {
  if (!(p > 0)) return kLargestCount;
  if (p >= 1) return 0;
  constexpr double kLargestForInversion = 0.9;
  if (p <= kLargestForInversion) {
    return Invert(NextDouble(), 1 - p, [p](double chance, int32_t) { return chance * p; });
  }
  if (p != m_geometric.p) m_geometric = {p, -1 / std::log(p)};
  return ToCount(Exponential(1) * m_geometric.logScale);
}

void RandomGeneratorBase::Multinomial(int32_t trials, int32_t count, const double* weights,
                                      int32_t* out) {
  double total = 0;
  int32_t last = -1;
  for (int32_t i = 0; i < count; ++i) {
    out[i] = 0;
    total += weights[i];
    if (weights[i] > 0) last = i;
  }
  for (int32_t i = 0; i <= last && trials > 0; ++i) {
    // The last takes all that is left, however the total was rounded.
    out[i] = Binomial(trials, i == last ? 1 : weights[i] / total);
    trials -= out[i];
    total -= weights[i];
  }
}

}  // namespace tabrinx
