// Reading and writing the text of a projected system. Goal: under 20 microseconds each for WKT.

#include <benchmark/benchmark.h>

#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx {
namespace {

template <class T>
void ReadText(benchmark::State& state, uint32_t options) {
  // Written by the library itself from the parsed sample, so `options` alone decide which form of
  // text is read below.
  const std::string text = Written(Read(kProjcsWkt).get(), options);
  // A failing read would otherwise be timed as if it were a fast one. After SkipWithError the loop
  // makes no passes.
  if (!Read<T>(text)) state.SkipWithError("the text is not read");
  // The object is freed within the same statement, so its release is timed too.
  for (auto _ : state) benchmark::DoNotOptimize(Read<T>(text).get());
}

void WriteText(benchmark::State& state, uint32_t options) {
  const auto projcs = Read(kProjcsWkt);
  char buffer[KX_BUFFER_MAX];
  // Each pass overwrites the same buffer, so the caller allocates nothing while the clock runs.
  for (auto _ : state) {
    benchmark::DoNotOptimize(kx_projcs_to_string_opts(projcs.get(), options, buffer));
  }
}

void ReadProjcsWkt(benchmark::State& state) { ReadText<kx_projcs>(state, 0); }
// The way in which spatial references read a text.
void ReadProjcsWktAsCompound(benchmark::State& state) { ReadText<kx_hvcoordsys>(state, 0); }
void ReadProjcsXml(benchmark::State& state) { ReadText<kx_projcs>(state, KX_OPT_XML); }
void WriteProjcsWkt(benchmark::State& state) { WriteText(state, 0); }
void WriteProjcsXml(benchmark::State& state) { WriteText(state, KX_OPT_XML); }

void CloneAndCompareProjcs(benchmark::State& state) {
  const auto projcs = Read(kProjcsWkt);
  for (auto _ : state) {
    const OwnedObject copy(kx_projcs_clone(projcs.get()));
    // The copy should equal its source, which leaves a comparison no difference to stop at early.
    // Freeing the copy is timed too.
    benchmark::DoNotOptimize(kx_projcs_eq(projcs.get(), copy.get()));
  }
}

BENCHMARK(ReadProjcsWkt)->Unit(benchmark::kMicrosecond);
BENCHMARK(ReadProjcsWktAsCompound)->Unit(benchmark::kMicrosecond);
BENCHMARK(ReadProjcsXml)->Unit(benchmark::kMicrosecond);
BENCHMARK(WriteProjcsWkt)->Unit(benchmark::kMicrosecond);
BENCHMARK(WriteProjcsXml)->Unit(benchmark::kMicrosecond);
BENCHMARK(CloneAndCompareProjcs)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tabrinx
