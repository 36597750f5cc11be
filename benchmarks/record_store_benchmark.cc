// The floor under the speed of tables: records without any encoding, and locks.

#include <benchmark/benchmark.h>

#include <random>

#include "storage/records/table_subfile.h"
#include "tests/catalog/number_table.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

// These cases time bare records, appended to a new file or viewed in order and at random, and then
// the cost of locks and of opening a table. Fill writes the million records: AppendRecords times
// it, while ReadRecords uses it as preparation. Each case works in a scratch folder of its own.
constexpr int32_t kRows = 1'000'000;

bool Fill(TableSubfile& table) {
  const std::vector<uint8_t> record(34, 'x');
  if (!table.Create(eReadWrite)) return false;
  // The loop has no step of its own: AppendRecord stores the new record's ID in objectId, and the
  // loop ends once that reaches kRows.
  for (int32_t objectId = 0; objectId < kRows;) {
    if (!table.AppendRecord(record, &objectId)) return false;
  }
  return table.WriteHeaders();
}

void AppendRecords(benchmark::State& state) {
  for (auto _ : state) {
    // The folder and the file are made and removed inside the loop, so their cost is part of the
    // time.
    const ScratchFolder folder;
    TableSubfile table(folder.Wide("a.kvttable"));
    if (!Fill(table)) state.SkipWithError("cannot write");
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}
BENCHMARK(AppendRecords)->Unit(benchmark::kMillisecond);

template <class NextId>
void ReadRecords(benchmark::State& state, NextId nextId) {
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a.kvttable"));
  if (!Fill(table)) state.SkipWithError("cannot write");
  std::span<const uint8_t> data;
  for (auto _ : state) {
    // IDs start at 1: the numbers 0 and 1,000,000 both lead to record 1.
    if (!table.ViewRecord(1 + nextId() % kRows, &data)) state.SkipWithError("cannot read");
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK_CAPTURE(ReadRecords, InOrder, [next = 0u]() mutable { return next++; });
BENCHMARK_CAPTURE(ReadRecords, AtRandom, std::minstd_rand());

// Each row takes the write lock, refreshes the table, and flushes it to give the lock back.
void InsertWithoutHeldLock(benchmark::State& state) {
  const ScratchFolder folder;
  Catalog catalog{Path(folder.Wide())};
  Datafile* table = nullptr;
  if (FAILED(catalog.Create()) || FAILED(catalog.CreateTable(u"T", NumberFields(), {}, &table))) {
    state.SkipWithError("cannot create");
  }
  for (auto _ : state) {
    // The chain stops at the first failure, so no row is inserted without the lock.
    if (FAILED(catalog.SetTableLock(u"T", LockKind::kWrite)) || FAILED(InsertNumber(table, 1)) ||
        FAILED(catalog.FreeTableLock(u"T", LockKind::kWrite))) {
      state.SkipWithError("cannot insert");
    }
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(InsertWithoutHeldLock);

void OpenAndReleaseTable(benchmark::State& state) {
  const ScratchFolder folder;
  Catalog catalog{Path(folder.Wide())};
  catalog.Create();
  for (int i = 0; i < state.range(0); ++i) {
    catalog.CreateTable(FormatText(u"T%d", i), NumberFields());
  }
  // The table created last, T999 of 1000, so that a cost growing with the number of tables shows
  // between the two arguments.
  const std::u16string last = FormatText(u"T%d", state.range(0) - 1);
  for (auto _ : state) {
    Datafile* table = nullptr;
    if (FAILED(catalog.OpenDatafile(last, OpenMode::kReadOnly, &table))) {
      state.SkipWithError("cannot open");
    }
    // Released in every round, so that the next one opens it again.
    catalog.ReleaseDatafile(table);
  }
}
BENCHMARK(OpenAndReleaseTable)->ArgName("tables")->Arg(1)->Arg(1000);

}  // namespace
}  // namespace tabrinx
