// Processes share one workspace, insert rows and create, rename and delete tables, and are killed
// at random. The workspace must always open, every acknowledged row must be there exactly once, and
// no name may be registered twice.
//
//   catalog_tables_catalog_torture [seconds]

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <random>
#include <set>

#include "catalog/system_names.h"
#include "system/result_codes.h"
#include "tests/catalog/number_table.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

constexpr int kWorkers = 3;
constexpr int32_t kMaxRows = 1 << 18;
constexpr char16_t kTable[] = u"Numbers";

// Each round makes one of these in memory shared with its workers, so what a worker has noted here
// is still there after it is killed.
struct Ledger {
  std::atomic<int32_t> nextNumber;
  std::atomic<bool> acknowledged[kMaxRows];
};

bool IsConflict(HRESULT result) {
  return result == kErrLockConflict || result == kErrSchemaLockConflict;
}

// The write lock is held over the whole batch, so numbers are taken and inserted by one worker at
// a time. That keeps the rows in ascending order, which Verify expects, and keeps the test against
// kMaxRows valid until the increment that follows it.
HRESULT InsertSome(Catalog& catalog, Datafile* table, Ledger& ledger, unsigned count) {
  TableLockHolder lock(&catalog, kTable, LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  while (count-- > 0 && ledger.nextNumber < kMaxRows) {
    // A number is used up before its row is inserted. If the worker dies or fails in between, the
    // number is skipped and not given out again.
    const int32_t number = ledger.nextNumber++;
    RETURN_IF_FAILED(InsertNumber(table, number));
    // Set after the insert has succeeded and before the lock is released. A worker killed just
    // before this line leaves a row that nobody has acknowledged, which Verify accepts.
    ledger.acknowledged[number] = true;
  }
  return lock.Release();
}

HRESULT ChangeTables(Catalog& catalog, std::mt19937& random) {
  const std::u16string names[] = {u"One", u"Two"};
  const size_t pick = random() % 2;
  const unsigned action = random() % 3;
  // With pick 0 a rename goes from One to Two, with pick 1 from Two to One.
  const HRESULT result = action == 0   ? catalog.CreateTable(names[pick], NumberFields())
                         : action == 1 ? catalog.RenameTable(names[pick], names[1 - pick])
                                       : catalog.DeleteTable(names[pick]);
  // All workers share the two names, so a name that is already taken or already gone is an
  // ordinary outcome.
  return result == kErrTableExists || result == kErrTableNotFound ? S_OK : result;
}

// One opening of the workspace.
HRESULT Visit(const Path& path, Ledger& ledger, std::mt19937& random) {
  Catalog catalog(path);
  RETURN_IF_FAILED(catalog.Open());
  Datafile* table = nullptr;
  RETURN_IF_FAILED(catalog.OpenDatafile(kTable, OpenMode::kReadWrite, &table));
  for (unsigned steps = random() % 60; steps > 0; --steps) {
    const HRESULT result = random() % 10 == 0
                               ? ChangeTables(catalog, random)
                               : InsertSome(catalog, table, ledger, random() % 2 ? 1 : 80);
    if (FAILED(result) && !IsConflict(result)) return result;
    // A conflict costs one step and a pause of under half a millisecond. A conflict while opening
    // leaves Visit at once, and Work then opens the workspace again.
    if (IsConflict(result)) usleep(random() % 500);
  }
  return catalog.Close();
}

int Work(const Path& path, Ledger& ledger, unsigned seed) {
  std::mt19937 random(seed);
  // Ends at the first error that is no conflict. A healthy worker stays in this loop until it is
  // killed, so returning at all counts as failure.
  HRESULT result = S_OK;
  while (SUCCEEDED(result) || IsConflict(result)) result = Visit(path, ledger, random);
  std::fprintf(stderr, "a worker met 0x%08X\n", static_cast<unsigned>(result));
  return EXIT_FAILURE;
}

// Returns what is wrong, or null.
const char* Verify(const Path& path, const Ledger& ledger) {
  Catalog catalog(path);
  std::vector<int32_t> numbers;
  if (FAILED(catalog.Open())) return "the workspace does not open";
  if (FAILED(ReadNumbers(catalog, kTable, &numbers))) return "the rows cannot be read";
  // Finds the first neighbours that do not ascend: 2, 2 is a doubled row and 3, 1 a misplaced one.
  // Passing this also makes the binary search below valid.
  if (std::ranges::adjacent_find(numbers, std::greater_equal()) != numbers.end()) {
    return "a row is doubled or out of order";
  }
  for (int32_t number = 0; number < ledger.nextNumber; ++number) {
    if (ledger.acknowledged[number] && !std::ranges::binary_search(numbers, number)) {
      return "an acknowledged row is lost";
    }
  }

  TableUse list(&catalog, kSystemCatalogTable, OpenMode::kReadOnly);
  std::set<std::u16string> names;
  const auto isFoundOnce = [&](const FieldValues& row) {
    TableEntry entry;
    catalog.LookUpTable(row[1].value.Text(), &entry);
    if (entry.format == DatafileFormat::kStandard &&
        !catalog.TableFilePath(entry.id, false).Exists())
      return E_FAIL;
    // The name must be new to the set, and looking it up must lead back to the id of this very
    // row.
    return names.emplace(row[1].value.Text()).second && entry.id == row[0].value.lVal ? S_OK
                                                                                      : E_FAIL;
  };
  const bool sound = SUCCEEDED(list.Begin()) && SUCCEEDED(list.ForEachRow(2, isFoundOnce));
  return sound ? nullptr : "a table is listed twice, has no files, or is not found by its name";
}

const char* RunRound(Ledger& ledger, std::mt19937& random, int kills) {
  const ScratchFolder folder;
  const Path path(folder.Wide("db.kvt"));
  // The catalog lives as long as this if statement, so it is gone before the first worker starts.
  if (Catalog catalog(path);
      FAILED(catalog.Create()) || FAILED(catalog.CreateTable(kTable, NumberFields()))) {
    return "the workspace cannot be made";
  }
  std::optional<ChildProcess> workers[kWorkers];
  // With 40 kills there are 43 turns. Turns 0 to 2 find empty places, turns 3 to 42 each kill the
  // worker started three turns earlier, and the last three start no new one, so none is left when
  // Verify runs.
  for (int turn = 0; turn < kills + kWorkers; ++turn) {
    std::optional<ChildProcess>& worker = workers[turn % kWorkers];
    usleep(random() % 20000);
    if (worker && worker->Kill() != ChildProcess::kKilled) return "a worker failed";
    // The seed is drawn while the worker is being made, so each worker gets the next number of
    // this generator.
    if (turn < kills) worker.emplace([&, seed = random()] { return Work(path, ledger, seed); });
  }
  return Verify(path, ledger);
}

int Torture(std::chrono::seconds duration) {
  constexpr int kKillsPerRound = 40;
  std::mt19937 random(std::random_device{}());
  int64_t rows = 0;
  int kills = 0;
  // The time is checked between rounds, and rounds go on past it until some number has been given
  // out. Even a duration of 0 runs one round.
  for (const auto end = std::chrono::steady_clock::now() + duration;
       std::chrono::steady_clock::now() < end || rows == 0; kills += kKillsPerRound) {
    const SharedMemory<Ledger> ledger;
    if (const char* fault = RunRound(*ledger, random, kKillsPerRound)) {
      std::fprintf(stderr, "FAILED after %d kills: %s\n", kills, fault);
      return EXIT_FAILURE;
    }
    rows += ledger->nextNumber;
  }
  std::printf("%ld rows, %d kills\n", rows, kills);
  return EXIT_SUCCESS;
}

}  // namespace
}  // namespace tabrinx

// An argument that is not a number is read as 0 seconds.
int main(int argc, char** argv) {
  return tabrinx::Torture(std::chrono::seconds(argc > 1 ? std::atoi(argv[1]) : 4));
}
