// Text and value operations that every row passes through.
#include <benchmark/benchmark.h>

#include "system/objects/variant.h"
#include "system/text/wide_string.h"

namespace tabrinx {
namespace {

// Each case repeats one operation on fixed input, growing a string, comparing two names or
// converting a variant, and passes the result to DoNotOptimize so that the compiler cannot drop
// the work.
void AppendText(benchmark::State& state) {
  for (auto _ : state) {
    String text;
    // The string starts empty in each iteration, so its growth to 5000 characters is timed too.
    for (int i = 0; i < 1000; ++i) text += u"word ";
    benchmark::DoNotOptimize(text.c_str());
  }
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(AppendText);

void CompareTextWithoutCase(benchmark::State& state) {
  const String name = u"KVT_ItemRelationshipTypes";
  // The names differ only in case, so the comparison has to go through all 25 characters.
  for (auto _ : state) benchmark::DoNotOptimize(name.CompareNoCase(u"kvt_itemrelationshiptypes"));
}
BENCHMARK(CompareTextWithoutCase);

void ChangeType(benchmark::State& state, const Variant& source, VARTYPE type) {
  Variant target;
  for (auto _ : state) benchmark::DoNotOptimize(VariantChangeType(&target, &source, 0, type));
}
BENCHMARK_CAPTURE(ChangeType, integer_to_double, Variant(12345), VT_R8);
BENCHMARK_CAPTURE(ChangeType, double_to_integer, Variant(12345.5), VT_I4);
BENCHMARK_CAPTURE(ChangeType, double_to_text, Variant(12345.678), VT_BSTR);
BENCHMARK_CAPTURE(ChangeType, text_to_double, Variant(u"12345.678"), VT_R8);
BENCHMARK_CAPTURE(ChangeType, text_to_date, Variant(u"2024-02-29 12:30:00"), VT_DATE);

}  // namespace
}  // namespace tabrinx
