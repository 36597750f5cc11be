// Kills writers of a table with indexes at random moments, and checks what they leave:
//  - every acknowledged insert, update and delete is there, and no row is torn;
//  - the row count is the number of readable rows, and the extent covers them;
//  - the attribute and spatial indexes answer as a scan does.
//
// Two writers run at once, taking the write lock in turns.
// Usage: storage_standard_table_torture [rounds [seed]]

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <thread>

#include "system/text/text_format.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

constexpr std::u16string_view kName = u"t";
constexpr int32_t kMaxRows = 4000;
constexpr int32_t kNoRow = 0;

// What the writers have been told. It is written only under the table's write lock, and the writer
// that gets the lock after a kill first settles the one change that was under way.
struct Ledger {
  // A row is a function of its stamp.
  int32_t stamps[kMaxRows + 1];
  int32_t lastStamp;
  // The change under way; a truncation has the id -1.
  volatile int32_t pendingId;
  volatile int32_t pendingStamp;
  int64_t changes;
};

void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "FAILED: %s\n", what);
  _exit(1);
}

// The shapes drift outwards, so the extent keeps growing. Only the main record changes in an
// update: one that spans several files is not a single step.
std::vector<Variant> RowOf(int32_t objectId, int32_t stamp) {
  return {Variant(stamp), Variant(FormatText(u"%d", stamp % 97) + std::u16string(stamp % 40, u'x')),
          PointValue(stamp / 64.0, stamp % 100),
          objectId % 4 == 0 ? Variant::Null() : BlobValue(std::string(objectId % 7 * 900, 'b'))};
}

std::string DescribeRow(int32_t objectId, int32_t stamp) {
  std::string text = std::to_string(objectId);
  for (const Variant& value : RowOf(objectId, stamp)) text += '|' + Describe(value);
  return text;
}

int32_t StoredStamp(Datafile& table, int32_t objectId) {
  const int32_t onlyStamp[] = {-1, 0, -1, -1, -1};
  FieldValues values(1);
  QueryContext context(objectId);
  Require(table.CreateContext(context, onlyStamp) == S_OK, "cursor");
  const HRESULT result = table.FetchRow(context, values, onlyStamp);
  Require(SUCCEEDED(result), "the row of an interrupted change can be read");
  return result == S_OK ? values[0].value.lVal : kNoRow;
}

// An interrupted change has happened wholly or not at all.
void SettlePendingChange(Datafile& table, Ledger& ledger) {
  if (ledger.pendingId < 0 && table.GetRowCount() == 0) std::ranges::fill(ledger.stamps, kNoRow);
  if (ledger.pendingId > 0 && StoredStamp(table, ledger.pendingId) == ledger.pendingStamp) {
    ledger.stamps[ledger.pendingId] = ledger.pendingStamp;
  }
  ledger.pendingId = 0;
}

// Gives the id itself, since the ledger must have it first. Of itself the table passes over those
// that a killed writer has begun to use.
HRESULT Insert(Datafile& table, int32_t objectId, int32_t stamp) {
  const std::vector<Variant> row = RowOf(objectId, stamp);
  FieldValues values(row.size() + 1);
  for (size_t i = 0; i < row.size(); ++i) values[i + 1].value = row[i];
  return table.InsertRow(values, &objectId, {.assignObjectId = false});
}

HRESULT Update(Datafile& table, int32_t objectId, int32_t stamp) {
  const std::unique_ptr<FieldValues> values = table.CreateRowValues(false);
  const std::vector<Variant> row = RowOf(objectId, stamp);
  for (int32_t field = 1; field <= 3; ++field) values->Change(field) = row[field - 1];
  QueryContext context(objectId);
  return table.UpdateRow(context, *values, {});
}

void ChangeOneRow(Datafile& table, Ledger& ledger, std::mt19937& random) {
  const int32_t highest = table.GetMaxObjectID();
  if (highest == kMaxRows) {
    ledger.pendingId = -1;
    Require(table.Truncate() == S_OK, "truncate");
    return SettlePendingChange(table, ledger);
  }
  const int32_t chosen = 1 + random() % (highest + 1);
  const bool inserts = random() % 2 == 0 || ledger.stamps[chosen] == kNoRow;
  const bool deletes = !inserts && (random() % 2 == 0 || table.IsLoadOnlyMode());
  const int32_t objectId = inserts ? highest + 1 : chosen;
  const int32_t stamp = deletes ? kNoRow : ++ledger.lastStamp;
  ledger.pendingStamp = stamp;
  ledger.pendingId = objectId;
  const HRESULT result = inserts   ? Insert(table, objectId, stamp)
                         : deletes ? DeleteById(table, objectId)
                                   : Update(table, objectId, stamp);
  Require(result == S_OK, inserts ? "insert" : deletes ? "delete" : "update");
  ledger.stamps[objectId] = stamp;
  std::atomic_signal_fence(std::memory_order_seq_cst);
  ledger.pendingId = 0;
  ++ledger.changes;
}

int WriteUntilKilled(const ScratchFolder& folder, Ledger& ledger, uint32_t seed) {
  std::mt19937 random(seed);
  TestCatalog catalog(folder.Wide());
  catalog.waitForLocks = true;
  Datafile* table = nullptr;
  Require(catalog.OpenDatafile(kName, OpenMode::kReadWrite, &table) == S_OK, "writer opens");
  for (;;) {
    TableLockHolder lock(&catalog, kName, LockKind::kWrite);
    Require(lock.Acquire() == S_OK, "write lock");
    SettlePendingChange(*table, ledger);
    if (random() % 20 == 0) {
      Require(table->SetLoadOnlyMode(!table->IsLoadOnlyMode()) == S_OK, "load-only mode");
    }
    for (int count = 1 << random() % 8; count > 0; --count) ChangeOneRow(*table, ledger, random);
    Require(lock.Release() == S_OK, "flush");
    std::this_thread::yield();
  }
}

// Returns how many of the queries an index has answered.
int CheckQueries(Datafile& table, const Ledger& ledger, std::mt19937& random) {
  int answered = 0;
  const int32_t stamp = ledger.lastStamp - random() % 500;
  for (const std::u16string& condition :
       {FormatText(u"Stamp > %d", stamp), FormatText(u"Stamp <= %d", stamp),
        FormatText(u"Name >= '%d'", stamp % 97)}) {
    TestQuery indexed(table);
    answered += indexed.Where(condition, true).HasCandidates();
    Require(indexed.Ids() == TestQuery(table).Where(condition, false).Ids(), "attribute index");
  }
  for (const WKSEnvelope& area :
       {WKSEnvelope(0, 0, 1e9, 100), WKSEnvelope(stamp / 64, 0, 1e9, 50)}) {
    TestQuery indexed(table);
    answered += indexed.Within(area, true).HasCandidates();
    Require(indexed.Ids() == TestQuery(table).Within(area, false).Ids(), "spatial index, extent");
  }
  return answered;
}

void CheckRows(Datafile& table, Ledger& ledger) {
  SettlePendingChange(table, ledger);
  std::vector<std::string> expected;
  for (int32_t objectId = 1; objectId <= kMaxRows; ++objectId) {
    const int32_t stamp = ledger.stamps[objectId];
    if (stamp != kNoRow) expected.push_back(DescribeRow(objectId, stamp));
  }
  Require(DumpRows(table) == expected, "the rows are those that were acknowledged");
  Require(table.GetRowCount() == std::ssize(expected), "row count");
}

// First as a reader finds the table, and every other time also after a writer has mended it.
void Check(const ScratchFolder& folder, Ledger& ledger, std::mt19937& random) {
  TestCatalog catalog(folder.Wide());
  Datafile* table = nullptr;
  Require(catalog.OpenDatafile(kName, OpenMode::kReadOnly, &table) == S_OK, "reader opens");
  TableLockHolder lock(&catalog, kName, LockKind::kRead);
  Require(lock.Acquire() == S_OK, "read lock");
  CheckRows(*table, ledger);
  CheckQueries(*table, ledger, random);
  lock.Release();
  if (random() % 2 == 0) return;

  Require(table->Open(OpenMode::kReadWrite) == S_OK, "reopening for writing");
  do {
    ChangeOneRow(*table, ledger, random);
  } while (table->GetRowCount() == 0);
  Require(lock.Acquire() == S_OK, "read lock");
  Require(CheckQueries(*table, ledger, random) >= 4, "a writer builds the lost indexes");
}

void CreateTable(const ScratchFolder& folder) {
  TestCatalog catalog(folder.Wide());
  catalog.parameters.blobStorage = u"OutOfLine";
  const auto fields = MakeTableFields(
      {MakeField(u"Stamp", qarvFieldTypeInteger), MakeField(u"Name", qarvFieldTypeString, 50),
       MakeShapeField(GeometryType::kPoint), MakeField(u"Photo", qarvFieldTypeBlob)});
  Datafile* table = nullptr;
  Require(catalog.CreateTable(kName, fields, &table) == S_OK &&
              CreateIndexOn(*table, u"ByStamp", {u"Stamp"}) == S_OK &&
              CreateIndexOn(*table, u"ByName", {u"Name"}) == S_OK,
          "create");
}

// Waits until the writers are at work, however slow the machine, and a random moment more. One
// time in eight it does not, and so meets them while they open and mend the table.
void WaitForMoment(const volatile Ledger& ledger, std::mt19937& random) {
  using std::chrono::microseconds;
  const int64_t goal = ledger.changes + (random() % 8 == 0 ? 0 : 1 + random() % 100);
  for (int patience = 20000; ledger.changes < goal && patience > 0; --patience) {
    std::this_thread::sleep_for(microseconds(200));
  }
  std::this_thread::sleep_for(microseconds(random() % 4000));
}

int Run(int rounds, uint32_t seed) {
  const ScratchFolder folder;
  const SharedMemory<Ledger> ledger;
  std::mt19937 random(seed);
  CreateTable(folder);
  for (int round = 0; round < rounds; ++round) {
    const auto writer = [&, seed = random()](uint32_t number) {
      return [&, seed, number] { return WriteUntilKilled(folder, *ledger, seed + number); };
    };
    ChildProcess first(writer(0)), second(writer(1));
    for (ChildProcess* victim : {&first, &second}) {
      WaitForMoment(*ledger, random);
      Require(victim->Kill() == ChildProcess::kKilled, "a writer ran until it was killed");
    }
    Check(folder, *ledger, random);
  }
  std::printf("%d kills, %lld changes: nothing lost\n", 2 * rounds,
              static_cast<long long>(ledger->changes));
  return 0;
}

}  // namespace
}  // namespace tabrinx

int main(int argc, char** argv) {
  return tabrinx::Run(argc > 1 ? std::atoi(argv[1]) : 30, argc > 2 ? std::atoi(argv[2]) : 1);
}
