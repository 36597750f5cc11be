// Processes open, empty, delete and move a few files at random while they are being killed. Whoever
// has a file open checks that it keeps its name and what was written to it.
//
//   system_files_file_sharing_torture [seconds]

#include <sched.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <random>

#include "system/files/file.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

constexpr int kWorkers = 4;

struct Totals {
  std::atomic<int64_t> granted = 0;
  std::atomic<int64_t> refused = 0;
};

// Returns what went wrong, or null.
const char* HoldFile(const std::u16string& name, int worker, std::mt19937& random, Totals* totals) {
  const bool exclusive = random() % 2 == 0;
  const auto disposition =
      random() % 3 == 0 ? FileDisposition::kCreateAlways : FileDisposition::kOpenAlways;
  File file(name);
  if (!file.Open(FileAccess::kReadWrite, exclusive ? FileShare::kNone : FileShare::kReadWrite,
                 disposition, /*deleteOnClose=*/random() % 3 == 0)) {
    ++totals->refused;
    return file.GetErrorCode() == kFileSharingViolation ? nullptr : "an opening failed";
  }
  ++totals->granted;

  // An exclusive holder takes the slots of all; any other opener would spoil one of them.
  const int first = exclusive ? 0 : worker;
  const std::vector<uint32_t> written(exclusive ? kWorkers : 1, random() | 1);
  std::vector<uint32_t> found(written.size());
  const size_t size = written.size() * sizeof(uint32_t);
  if (!file.WriteAt(first * sizeof(uint32_t), written.data(), size)) return "a write failed";
  if (random() % 4 == 0) sched_yield();
  if (!file.ReadAt(first * sizeof(uint32_t), found.data(), size)) return "emptied under its holder";
  if (found != written) return "changed under its holder";
  return file.IsCurrent() ? nullptr : "deleted or moved under its holder";
}

int Work(const ScratchFolder& folder, int worker, unsigned seed, Totals* totals) {
  const std::u16string names[] = {folder.Wide("one"), folder.Wide("two")};
  std::mt19937 random(seed);
  for (;;) {
    const size_t pick = random() % 2;
    const unsigned action = random() % 8;
    if (action == 0) {
      File::Delete(names[pick]);
    } else if (action == 1) {
      File::Move(names[pick], names[1 - pick]);
    } else if (const char* fault = HoldFile(names[pick], worker, random, totals)) {
      std::fprintf(stderr, "FAILED: %s\n", fault);
      return EXIT_FAILURE;
    }
  }
}

int Torture(std::chrono::seconds duration) {
  const ScratchFolder folder;
  const SharedMemory<Totals> totals;
  std::mt19937 random(std::random_device{}());
  std::optional<ChildProcess> workers[kWorkers];
  int kills = 0;
  const auto end = std::chrono::steady_clock::now() + duration;
  for (int turn = 0; std::chrono::steady_clock::now() < end; ++turn) {
    const int worker = turn % kWorkers;
    if (workers[worker]) {
      usleep(random() % 5000);
      if (workers[worker]->Kill() != ChildProcess::kKilled) return EXIT_FAILURE;
      ++kills;
    }
    workers[worker].emplace([&, seed = random()] { return Work(folder, worker, seed, &*totals); });
  }
  for (std::optional<ChildProcess>& worker : workers) {
    if (worker && worker->Kill() != ChildProcess::kKilled) return EXIT_FAILURE;
  }
  std::printf("%ld openings granted, %ld refused, %d kills\n", totals->granted.load(),
              totals->refused.load(), kills);
  // The dead must have let go of everything.
  return totals->granted > 0 && File::RemoveDirectoryTree(folder.Wide()) ? EXIT_SUCCESS
                                                                         : EXIT_FAILURE;
}

}  // namespace
}  // namespace tabrinx

int main(int argc, char** argv) {
  return tabrinx::Torture(std::chrono::seconds(argc > 1 ? std::atoi(argv[1]) : 2));
}
