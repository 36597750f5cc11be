// The definition databases. Goal: a projected system from its code in under 20 microseconds.

#include <benchmark/benchmark.h>

#include "coordsys/database/factory.h"
#include "coordsys/database/lookups.h"
#include "coordsys/database/object_codes.h"
#include "coordsys/database/synonyms.h"

namespace tabrinx {
namespace {

constexpr int kUtm33North = 32633;

void BuildByCode(benchmark::State& state) {
  for (auto _ : state) kx_object_del(kx_factory_coordsys(static_cast<int>(state.range(0))));
}
BENCHMARK(BuildByCode)->Arg(4326)->Arg(kUtm33North);

void RecordByCode(benchmark::State& state) {
  kx_dbrec record;
  for (auto _ : state)
    kx_factory_lookup_code(KX_ALL_DATABASES, KX_TYPE_PROJCS, kUtm33North, &record);
}
BENCHMARK(RecordByCode);

void RecordByName(benchmark::State& state) {
  kx_dbrec record;
  for (auto _ : state) {
    kx_factory_lookup_name(KX_ALL_DATABASES, KX_TYPE_PROJCS, "WGS 1984 UTM Zone 33N", "", &record);
  }
}
BENCHMARK(RecordByName);

void TranslateName(benchmark::State& state) {
  kx_database_init(nullptr, /*cleanUpAtExit=*/true);
  char buffer[KX_NAME_MAX];
  for (auto _ : state) {
    kx_name_from_synonym(KX_TYPE_PROJCS, "WGS_1984_UTM_Zone_33N", nullptr, buffer, nullptr);
  }
}
BENCHMARK(TranslateName);

// What opening a table costs: its stored text is read, with the databases answering for the
// synonyms, and asked for its code.
void ReadText(benchmark::State& state) {
  const bool findsCode = state.range(0) != 0;
  char text[KX_BUFFER_MAX];
  kx_object_to_string(OwnedObject(kx_factory_projcs(kUtm33North)).get(), text);
  for (auto _ : state) {
    const OwnedObject system(kx_projcs_from_string(text));
    if (findsCode && kx_unit_code(system.get()) != kUtm33North) state.SkipWithError("wrong code");
  }
}
BENCHMARK(ReadText)->ArgName("findsCode")->Arg(0)->Arg(1);

}  // namespace
}  // namespace tabrinx
