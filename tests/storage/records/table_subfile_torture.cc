// A writer changes records at random and is killed at a random moment, again and again. Afterwards
// every change that it saw succeed must be there, and the one under way either whole or not at all.
//
//   storage_records_table_subfile_torture [seconds]

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>

#include "storage/records/table_subfile.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

constexpr int32_t kSlots = 6000;
constexpr int32_t kTableHeaderSlot = 0;
// Not an index into the seeds: Apply, Enter and Holds each test for it before they use the slot.
constexpr int32_t kResetSlot = -1;

// A record is made from a seed; 0 stands for none.
struct Ledger {
  std::atomic<uint32_t> seeds[kSlots];
  // The slot of the change under way, or kSlots when there is none.
  std::atomic<int32_t> pendingSlot;
  std::atomic<uint32_t> pendingSeed;
  std::atomic<int64_t> operations;
  // Spreads the ids, so that there are many blocks and at times a bitmap longer than a block.
  int32_t firstId = 0;
  int32_t idStep = 1;

  int32_t IdOf(int32_t slot) const { return firstId + slot * idStep; }
};

// The first four bytes hold the seed and the rest repeat its second byte, so a mix of two records
// shows. Sizes run from 4 to 92 bytes, or up to 24000 when 61 divides the seed. Seed 1 gives 4 *
// (1 + 1) = 8 bytes.
std::vector<uint8_t> RecordOf(uint32_t seed) {
  const size_t size = 4 * (1 + (seed % 61 == 0 ? seed % 6000 : seed % 23));
  std::vector<uint8_t> data(size, static_cast<uint8_t>(seed >> 8));
  StoreLittleEndian<uint32_t>(data.data(), seed);
  return data;
}

// Must run before Enter, because the old seed in the ledger decides between an update and a new
// record.
bool Apply(TableSubfile& table, const Ledger& ledger, int32_t slot, uint32_t seed) {
  if (slot == kResetSlot) return table.Reset(RecordOf(ledger.seeds[kTableHeaderSlot]));
  if (slot == kTableHeaderSlot) return table.WriteTableHeader(RecordOf(seed));
  const int32_t id = ledger.IdOf(slot);
  if (seed == 0) return table.DeleteRecord(id);
  return ledger.seeds[slot] != 0 ? table.UpdateRecord(id, RecordOf(seed))
                                 : table.WriteNewRecord(id, RecordOf(seed));
}

void Enter(Ledger& ledger, int32_t slot, uint32_t seed) {
  if (slot == kResetSlot) {
    // Starts at 1, since a reset is given the current table header again and so keeps it.
    std::fill(ledger.seeds + 1, ledger.seeds + kSlots, 0);
  } else {
    ledger.seeds[slot] = seed;
  }
}

int Write(const std::u16string& path, Ledger& ledger, unsigned randomSeed) {
  std::mt19937 random(randomSeed);
  TableSubfile table(path);
  if (!table.Open(eReadWrite)) return EXIT_FAILURE;
  // Headers are written after one change in 1 to 2048 on average, fixed for each writer.
  const unsigned runLength = 1u << random() % 12;
  const unsigned appendShare = random() % 5;
  for (;; ++ledger.operations) {
    // The slot after the highest id. With firstId 100000000, idStep 7 and highest id 100000035 it
    // is 35 / 7 + 1 = 6; the clamp to 0 makes it at least 1.
    const int32_t next = std::max(table.GetMaxObjectID() - ledger.firstId, 0) / ledger.idStep + 1;
    int32_t slot = next < kSlots && random() % 4 < appendShare ? next : random() % next;
    // Then later rows come to lie in blocks between others.
    if (random() % 200 == 0) slot = std::min<int32_t>(next + random() % 200, kSlots - 1);
    if (random() % 50 == 0) slot = kTableHeaderSlot;
    if (random() % 20000 == 0) slot = kResetSlot;
    const bool remove = slot > 0 && ledger.seeds[slot] != 0 && random() % 3 == 0;
    // The high bit keeps a written record's seed from being 0, which would mean a delete.
    const uint32_t seed = remove ? 0 : static_cast<uint32_t>(random()) | 0x80000000;

    // The seed goes first, so that a kill between the two stores never leaves a slot paired with
    // the seed of an earlier change.
    ledger.pendingSeed = seed;
    ledger.pendingSlot = slot;
    if (!Apply(table, ledger, slot, seed)) return EXIT_FAILURE;
    Enter(ledger, slot, seed);
    // Cleared only after Enter. A kill in between does no harm, as Verify then enters the same
    // seed once more.
    ledger.pendingSlot = kSlots;
    if (random() % runLength == 0 && !(table.WriteHeaders() && table.Refresh())) {
      return EXIT_FAILURE;
    }
  }
}

bool Holds(TableSubfile& table, const Ledger& ledger, int32_t slot, uint32_t seed) {
  if (slot == kResetSlot) return table.GetRowCount() == 0;
  std::vector<uint8_t> header;
  if (slot == kTableHeaderSlot) return table.ReadTableHeader(&header) && header == RecordOf(seed);
  if (seed == 0) return !table.RowExists(ledger.IdOf(slot));
  std::span<const uint8_t> data;
  return table.ViewRecord(ledger.IdOf(slot), &data) && std::ranges::equal(data, RecordOf(seed));
}

// Returns what is wrong, or null.
const char* Verify(const std::u16string& path, Ledger& ledger) {
  TableSubfile table(path);
  if (!table.Open(eReadOnly)) return "the table does not open";
  // The exchange also clears the slot, or a next writer killed before its first change would leave
  // this old one to be judged again.
  const int32_t pending = ledger.pendingSlot.exchange(kSlots);
  // A change that is there whole becomes part of the ledger. Otherwise the ledger keeps the old
  // state, and the loop below demands exactly that, so a half-done change fails both ways.
  if (pending != kSlots && Holds(table, ledger, pending, ledger.pendingSeed)) {
    Enter(ledger, pending, ledger.pendingSeed);
  }
  int32_t rows = 0;
  for (int32_t slot = 0; slot < kSlots; ++slot) {
    if (!Holds(table, ledger, slot, ledger.seeds[slot])) return "a record is lost or torn";
    rows += slot != kTableHeaderSlot && ledger.seeds[slot] != 0;
  }
  return rows == table.GetRowCount() ? nullptr : "the row count is wrong";
}

// Brings ledger and table to the same state: no rows, and a header made from seed 1.
bool StartOver(const std::u16string& path, Ledger& ledger, std::mt19937& random) {
  Enter(ledger, kResetSlot, 0);
  Enter(ledger, kTableHeaderSlot, 1);
  ledger.pendingSlot = kSlots;
  ledger.firstId = random() % 3 == 0 ? 100'000'000 : 0;
  ledger.idStep = random() % 2 == 0 ? 1 : 1 + random() % 300;
  TableSubfile table(path);
  return table.Create(eReadWrite, false, 4 + random() % 4) && table.WriteTableHeader(RecordOf(1));
}

int Torture(std::chrono::seconds duration) {
  constexpr int kKillsPerTable = 12;
  const ScratchFolder folder;
  const std::u16string path = folder.Wide("a00000009.kvttable");
  const SharedMemory<Ledger> ledger;
  std::mt19937 random(std::random_device{}());
  int kills = 0;
  for (const auto end = std::chrono::steady_clock::now() + duration;
       std::chrono::steady_clock::now() < end; ++kills) {
    if (kills % kKillsPerTable == 0 && !StartOver(path, *ledger, random)) return EXIT_FAILURE;
    const int64_t operationsBefore = ledger->operations;
    ChildProcess writer([&, seed = random()] { return Write(path, *ledger, seed); });
    // Most writers get to work, however busy the machine; the others may die while they repair.
    for (int patience = random() % 4 == 0 ? 0 : 10000;
         patience > 0 && ledger->operations == operationsBefore; --patience) {
      usleep(100);
    }
    usleep(random() % 4000);
    // Write returns only on failure, so a writer that ended before the kill is a fault in itself.
    const char* fault =
        writer.Kill() == ChildProcess::kKilled ? Verify(path, *ledger) : "the writer failed";
    if (fault != nullptr) {
      std::fprintf(stderr, "FAILED after %d kills: %s\n", kills, fault);
      return EXIT_FAILURE;
    }
  }
  std::printf("%ld operations, %d kills\n", ledger->operations.load(), kills);
  // A run in which no change was completed has tested nothing and counts as failed.
  return ledger->operations > 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace tabrinx

int main(int argc, char** argv) {
  return tabrinx::Torture(std::chrono::seconds(argc > 1 ? std::atoi(argv[1]) : 4));
}
