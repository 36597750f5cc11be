/*
 * Turns the integers of three number sources into fractions between 0 and 1 and builds ranges,
 * table lookups, shuffles and samples on them. The helpers reach a source only through NextDouble,
 * so for a given seed the number and order of the draws before a call decide its result.
 * RandomGenerator holds one source at a time and seeds it as it is made.
 */
#include "system/random/random_generator.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <random>

#include "system/assertion.h"

namespace tabrinx {
namespace {

constexpr double kWordToFraction = 0x1p-32;

uint32_t SeedOrTime(uint32_t seed) { return seed != 0 ? seed : CurrentTimeSeed(); }

}  // namespace

uint32_t CurrentTimeSeed(std::time_t* now) { return static_cast<uint32_t>(std::time(now)); }

double RandomGeneratorBase::Uniform(double low, double high) {
  return NextDouble() * (high - low) + low;
}

int32_t RandomGeneratorBase::UniformInt(int32_t a, int32_t b) {
  // Taken in 64 bits, because the full int32_t range has 2^32 values. For 6 and 1 the width is 6,
  // and a draw of 0.5 gives the offset 3 and the result 4.
  const int64_t width = std::abs(int64_t{a} - b) + 1;
  const auto offset = static_cast<int64_t>(Uniform(0, static_cast<double>(width)));
  return static_cast<int32_t>(std::min(a, b) + offset);
}

int32_t RandomGeneratorBase::DrawIndex(const double* cumulative) {
  const double draw = NextDouble();
  int32_t index = 0;
  while (draw > cumulative[index]) {
    ++index;
    TABRINX_ASSERT(cumulative[index - 1] <= cumulative[index]);
  }
  return index;
}

int32_t RandomGeneratorBase::DrawIndexBinary(const double* cumulative, int32_t count) {
  // The last entry stays out of the search, so a draw above all the others lands on it whatever it
  // holds. With 0.2, 0.7 and 1, a draw of 0.9 gives 2.
  const double* last = cumulative + std::max(count - 1, 0);
  return static_cast<int32_t>(std::lower_bound(cumulative, last, NextDouble()) - cumulative);
}

void RandomGeneratorBase::Shuffle(void* base, uint32_t count, uint32_t size) {
  auto* current = static_cast<uint8_t*>(base);
  for (uint32_t unplaced = count; unplaced >= 2; --unplaced, current += size) {
    // Picks among all elements not yet placed, the current one included. At distance 0 the two
    // ranges would overlap, which swap_ranges does not allow.
    const auto distance = static_cast<size_t>(Uniform(0, unplaced));
    if (distance != 0) std::swap_ranges(current, current + size, current + distance * size);
  }
}

void RandomGeneratorBase::Sample(int32_t n, int32_t count, int32_t* out) {
  TABRINX_ASSERT(n >= 0 && n <= count);
  if (n < 0 || n > count) return;
  std::iota(out, out + count, 0);
  for (int32_t i = 0; i < n; ++i) std::swap(out[i], out[UniformInt(i, count - 1)]);
  std::sort(out, out + n);
}

RandomGeneratorACM599::RandomGeneratorACM599(uint32_t seed) {
  Seed(seed);
  NextDouble();  // The first draw after a small seed is small too.
}

// The state is 1 modulo 4, and so is the multiplier, so the product keeps that form when it wraps
// at 2^32 and never becomes 0. Multiplying by 4 drops the top two bits of the seed.
void RandomGeneratorACM599::Seed(uint32_t seed) { m_state = 4 * SeedOrTime(seed) + 1; }

double RandomGeneratorACM599::NextDouble() {
  constexpr uint32_t kMultiplier = 663608941;
  m_state *= kMultiplier;
  return m_state * kWordToFraction;
}

struct RandomGeneratorMersenneTwister::Engine : std::mt19937 {};

RandomGeneratorMersenneTwister::RandomGeneratorMersenneTwister(uint32_t seed)
    : m_engine(std::make_unique<Engine>()) {
  Seed(seed);
}

// Defined here because unique_ptr needs the complete Engine to delete it.
RandomGeneratorMersenneTwister::~RandomGeneratorMersenneTwister() = default;

void RandomGeneratorMersenneTwister::Seed(uint32_t seed) { m_engine->seed(SeedOrTime(seed)); }

double RandomGeneratorMersenneTwister::NextDouble() {
  // The half keeps word 0 above 0, at 2^-33, and the largest word still comes out below 1.
  return (static_cast<double>((*m_engine)()) + 0.5) * kWordToFraction;
}

RandomGeneratorRAND::RandomGeneratorRAND(uint32_t seed) { SetState(SeedOrTime(seed)); }

// Keeps the seed for GetState, so passing that value back restarts the sequence from its
// beginning.
void RandomGeneratorRAND::SetState(uint32_t state) {
  m_seed = state;
  Seed(state);
}

void RandomGeneratorRAND::Seed(uint32_t seed) { std::srand(seed); }

double RandomGeneratorRAND::NextDouble() {
  constexpr int kDistinctDraws = 1 << 15;
  // Gives 1/32769 to 32768/32769, so neither 0 nor 1 can occur.
  return (std::rand() % kDistinctDraws + 1) / (kDistinctDraws + 1.0);
}

void RandomGenerator::SetAlgorithm(RandomAlgorithm algorithm, uint32_t seed) {
  m_generator.reset();
  switch (algorithm) {
    case RandomAlgorithm::kRand:
      m_generator = std::make_unique<RandomGeneratorRAND>(seed);
      break;
    case RandomAlgorithm::kAcm599:
      m_generator = std::make_unique<RandomGeneratorACM599>(seed);
      break;
    case RandomAlgorithm::kMersenneTwister:
      m_generator = std::make_unique<RandomGeneratorMersenneTwister>(seed);
      break;
  }
  TABRINX_ASSERT(m_generator != nullptr);
}

}  // namespace tabrinx
