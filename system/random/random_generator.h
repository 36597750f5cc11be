#pragma once

#include <cstdint>
#include <ctime>
#include <memory>

#include "system/planar/wks_envelope.h"
#include "system/random/distribution_setups.h"

namespace tabrinx {

// A source of uniform draws and the distributions on top of it. Not for secrets. A generator
// belongs to one thread at a time. A seed of 0 stands for CurrentTimeSeed().
class RandomGeneratorBase {
 public:
  virtual ~RandomGeneratorBase() = default;

  virtual uint32_t GetState() const = 0;
  virtual void SetState(uint32_t state) = 0;
  virtual void Seed(uint32_t seed) = 0;
  // Strictly between 0 and 1.
  virtual double NextDouble() = 0;
  virtual const char16_t* GetName() const = 0;

  double Uniform(double low, double high);

  // Between `a` and `b`, both included, in either order.
  int32_t UniformInt(int32_t a, int32_t b);

  // The index of the first entry that is not below one draw. The table must not decrease and must
  // end with an entry of at least 1.
  int32_t DrawIndex(const double* cumulative);
  int32_t DrawIndexBinary(const double* cumulative, int32_t count);

  // Permutes `count` elements of `size` bytes.
  void Shuffle(void* base, uint32_t count, uint32_t size);

  // Leaves `n` distinct numbers below `count`, ascending, at the start of `out`, which must have
  // room for `count` numbers.
  void Sample(int32_t n, int32_t count, int32_t* out);

  // Distributions (distributions.cc). A count that does not fit is given as the largest int32_t.

  double Exponential(double mean);
  double Normal(double mean, double deviation);
  // NaN unless the shape is positive.
  double Gamma(double shape, double scale);
  int32_t Poisson(double mean);
  int32_t Binomial(uint32_t trials, double chance);
  // The failures before the r-th success, where a trial fails with the probability p.
  int32_t NegativeBinomial(double r, double p);
  // k with the probability (1 - p) p^k. 0 for a p of 1 or more, the largest count for 0 or less.
  int32_t Geometric(double p);
  // Shares the trials out among `count` categories.
  void Multinomial(int32_t trials, int32_t count, const double* weights, int32_t* out);

  // Uniform points (sampling.cc).

  // Ascending positions between 0 and `length` that keep `minGap` from each other, and with
  // `gapAfterLast` from the end. Returns how many there was room for.
  uint32_t SpacedPoints(double length, bool gapAfterLast, double minGap, uint32_t maxCount,
                        double* out);
  WKSPoint PointOnSegment(const WKSPoint& a, const WKSPoint& b);
  WKSPoint PointInTriangle(const WKSPoint& p1, const WKSPoint& p2, const WKSPoint& p3);
  WKSPoint PointInTriangle(const WKSPoint* three) {
    return PointInTriangle(three[0], three[1], three[2]);
  }
  WKSPoint PointInEnvelope(const WKSEnvelope& envelope);
  // Returns how many it has found when 10 * count candidates have been too near to others.
  uint32_t PointsInEnvelope(const WKSEnvelope& envelope, double minDistance, uint32_t count,
                            WKSPoint* out);

  // Members that take `weights` cut a figure into triangles: a ring of `count` points, which should
  // be convex, into count - 2, and a quadrilateral into two. `weights` has an entry for each; the
  // caller sets the first to -1 and keeps them for as long as the figure is the same. No area gives
  // an empty point.
  WKSPoint PointInRing(const WKSPoint* points, uint32_t count, double* weights);
  WKSPoint PointInTriangles(const WKSPoint* points, uint32_t count, double* weights);
  WKSPoint PointInQuadrilaterals(const WKSPoint* points, uint32_t count, double* weights);

 private:
  bool m_hasSpareNormal = false;
  double m_spareNormal = 0;
  GammaSetup m_gamma;
  PoissonSetup m_poisson;
  BinomialSetup m_binomial;
  GeometricSetup m_geometric;
};

// ln(k!) for k >= 0.
double LogFactorial(int32_t k);
double IntPow(double base, int32_t n);

// The multiplicative congruential generator of ACM TOMS Algorithm 599. A value of GetState resumes
// the sequence.
class RandomGeneratorACM599 final : public RandomGeneratorBase {
 public:
  explicit RandomGeneratorACM599(uint32_t seed);

  uint32_t GetState() const override { return m_state; }
  void SetState(uint32_t state) override { m_state = state; }
  void Seed(uint32_t seed) override;
  double NextDouble() override;
  const char16_t* GetName() const override { return u"AlgorithmACM599"; }

 private:
  uint32_t m_state = 0;
};

// MT19937. Its state does not fit one word: GetState gives 0 and SetState seeds.
class RandomGeneratorMersenneTwister final : public RandomGeneratorBase {
 public:
  explicit RandomGeneratorMersenneTwister(uint32_t seed);
  ~RandomGeneratorMersenneTwister() override;

  uint32_t GetState() const override { return 0; }
  void SetState(uint32_t state) override { Seed(state); }
  void Seed(uint32_t seed) override;
  double NextDouble() override;
  const char16_t* GetName() const override { return u"MersenneTwister"; }

 private:
  struct Engine;  // Keeps <random> out of this header.
  std::unique_ptr<Engine> m_engine;
};

// 15 bits of the C library's rand(), whose one sequence the whole process shares. Only the
// constructor takes a seed of 0 for the time.
class RandomGeneratorRAND final : public RandomGeneratorBase {
 public:
  explicit RandomGeneratorRAND(uint32_t seed);

  uint32_t GetState() const override { return m_seed; }
  void SetState(uint32_t state) override;
  void Seed(uint32_t seed) override;
  double NextDouble() override;
  const char16_t* GetName() const override { return u"StandardCRand"; }

 private:
  uint32_t m_seed = 0;
};

enum class RandomAlgorithm : int32_t { kRand = 0, kAcm599 = 1, kMersenneTwister = 2 };

// Owns the generator of a chosen algorithm: `generator->UniformInt(1, 6)`.
class RandomGenerator {
 public:
  RandomGenerator(uint32_t seed, RandomAlgorithm algorithm) { SetAlgorithm(algorithm, seed); }

  // Starts anew. An unknown algorithm is reported to the assertion handler and leaves no generator.
  void SetAlgorithm(RandomAlgorithm algorithm, uint32_t seed);

  RandomGeneratorBase* operator->() { return m_generator.get(); }

 private:
  std::unique_ptr<RandomGeneratorBase> m_generator;
};

// The low 32 bits of the calendar time, which is also stored in `now` unless that is null.
uint32_t CurrentTimeSeed(std::time_t* now = nullptr);

// -1, 0 or 1; unordered values give 0.
inline int32_t CompareInts(int32_t a, int32_t b) { return (a > b) - (a < b); }
inline int32_t CompareDoubles(double a, double b) { return (a > b) - (a < b); }

}  // namespace tabrinx
