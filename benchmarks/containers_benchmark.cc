// Object-id sets and the external sort. ExternalSortRecords is to keep up with
// StableSortAndFileTrip, which has all its keys in memory and an inlined comparison.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "platform/little_endian.h"
#include "system/containers/block_bit_set.h"
#include "system/files/external_sort.h"

namespace tabrinx {
namespace {

constexpr int64_t kIds = 1'000'000;
constexpr int32_t kSortBudget = 4 << 20;
constexpr int32_t kSortRuns = 1024;

// The set has kIds members whatever the step is; a larger step only spreads them. With step 1000
// the last id is 999,999,000.
BlockBitSet EveryNthId(int64_t step) {
  BlockBitSet set;
  for (int64_t id = 0; id < kIds * step; id += step) set.Set(id);
  return set;
}

void BlockBitSetWalk(benchmark::State& state) {
  const BlockBitSet set = EveryNthId(state.range(0));
  for (auto _ : state) {
    // Each id found is the starting point for the next search, so a walk makes one call for each
    // member and a last one that returns kEnd.
    for (int64_t id = set.NextSetBit(BlockBitSet::kStart); id != BlockBitSet::kEnd;) {
      id = set.NextSetBit(id);
      benchmark::DoNotOptimize(id);
    }
  }
  state.SetItemsProcessed(state.iterations() * kIds);
}
BENCHMARK(BlockBitSetWalk)->ArgName("step")->Arg(1)->Arg(10)->Arg(1000);

// An index search finds its ids in the order of their keys.
void BlockBitSetScatteredIds(benchmark::State& state) {
  for (auto _ : state) {
    BlockBitSet set;
    // 611,953 shares no factor with 1,000,000, so the ids are a permutation of 0 to 999,999: first
    // 0, then 611,953, then 223,906. No id is set twice.
    for (int64_t i = 0; i < kIds; ++i) set.Set(i * 611'953 % kIds);
    benchmark::DoNotOptimize(set.Count());
  }
  state.SetItemsProcessed(state.iterations() * kIds);
}
BENCHMARK(BlockBitSetScatteredIds);

void BlockBitSetIntersection(benchmark::State& state) {
  // The result holds the multiples of 6 below 2,000,000, which are 333,334 ids. The items counted
  // below are the members of both inputs, not those of the result.
  const BlockBitSet left = EveryNthId(2), right = EveryNthId(3);
  BlockBitSet result;
  for (auto _ : state) result.Combine(left, BlockBitSet::Operation::kIntersection, right);
  state.SetItemsProcessed(state.iterations() * 2 * kIds);
}
BENCHMARK(BlockBitSetIntersection);

// The fixed seed gives both sorting benchmarks the same keys for the same count.
std::vector<uint64_t> RandomKeys(size_t count) {
  std::vector<uint64_t> keys(count);
  std::generate(keys.begin(), keys.end(), std::mt19937_64(1));
  return keys;
}

int32_t CompareKeys(const ExternalSort::SortElement& a, const ExternalSort::SortElement& b) {
  const auto first = LoadLittleEndian<uint64_t>(a.data);
  const auto second = LoadLittleEndian<uint64_t>(b.data);
  // Yields 1, 0 or -1. The difference of two 64-bit keys would not fit the 32-bit result.
  return (first > second) - (first < second);
}

void ExternalSortRecords(benchmark::State& state) {
  const std::vector<uint64_t> keys = RandomKeys(state.range(0));
  for (auto _ : state) {
    ExternalSort sort;
    sort.Init(CompareKeys, kSortBudget, kSortRuns);
    for (const uint64_t& key : keys) sort.Add(sizeof key, &key);
    sort.EndInput();
    size_t count = 0;
    // An error ends this loop just as the end of the records does, so the count afterwards tells
    // the two apart.
    for (ExternalSort::SortElement record; sort.Next(&record.size, &record.data) == S_OK;) ++count;
    if (count != keys.size()) return state.SkipWithError("the sort failed");
  }
  state.SetItemsProcessed(state.iterations() * keys.size());
}
BENCHMARK(ExternalSortRecords)
    ->Arg(100)
    ->Arg(100'000)
    ->Arg(10'000'000)
    ->Unit(benchmark::kMicrosecond);

void StableSortAndFileTrip(benchmark::State& state) {
  const std::vector<uint64_t> keys = RandomKeys(state.range(0));
  for (auto _ : state) {
    // A fresh copy for each round, since sorting in place would hand the next round sorted keys.
    // The copying is timed too.
    std::vector<uint64_t> sorted = keys;
    std::stable_sort(sorted.begin(), sorted.end());
    std::FILE* file = std::tmpfile();
    if (file == nullptr) return state.SkipWithError("no temporary file");
    std::fwrite(sorted.data(), sizeof(uint64_t), sorted.size(), file);
    std::rewind(file);
    const size_t count = std::fread(sorted.data(), sizeof(uint64_t), sorted.size(), file);
    std::fclose(file);
    // A short write shows here as well, because fewer keys then come back.
    if (count != keys.size()) return state.SkipWithError("the file failed");
  }
  state.SetItemsProcessed(state.iterations() * keys.size());
}
BENCHMARK(StableSortAndFileTrip)->Arg(10'000'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tabrinx
