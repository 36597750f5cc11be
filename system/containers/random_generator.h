#pragma once

#include <cstdint>
#include <ctime>
#include <memory>

namespace tabrinx {

// A source of uniform draws and the discrete operations on top of it. Not for secrets. A generator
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
};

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
