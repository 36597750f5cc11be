// Processes create, open and delete one Cartovault at the same time, and are killed at random.
// Each call must give one of its stated answers, a Cartovault that is open must keep its rows, and
// whatever a kill leaves must be usable or removable through the API.
//
//   api_lifecycle_torture [kills]
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <random>

#include "api/tabrinxapi.h"
#include "tests/support/api_path.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace TabrinxAPI;
using tabrinx::ChildProcess;

constexpr int kWorkers = 3;

int Expect(const char* what, int result, std::initializer_list<int> failures = {}) {
  for (const int allowed : failures) {
    if (result == allowed) return result;
  }
  if (result == kOk) return result;
  std::fprintf(stderr, "FAILED: %s gave 0x%X\n", what, result);
  _exit(EXIT_FAILURE);
}

// Nobody can take the table away while the Cartovault is open.
void Use(Cartovault& vault, const std::wstring& name) {
  EnumRows rows;
  Row row;
  const auto run = [&](const std::wstring& sql) {
    int result = kLockConflict;
    while (result == kLockConflict) result = vault.ExecuteSQL(sql, true, rows);
    return result;
  };
  Expect("a new table", run(L"CREATE TABLE " + name + L" (A INTEGER)"), {kTableExists});
  Expect("an insert", run(L"INSERT INTO " + name + L" VALUES (1)"));
  Expect("a search", run(L"SELECT A FROM " + name));
  Expect("the row", rows.Next(row));
}

[[noreturn]] void Work(const std::wstring& path) {
  std::minstd_rand random(getpid());
  for (;; usleep(random() % 3000)) {
    Cartovault vault;
    int result = kFailure;
    if (const unsigned action = random() % 4; action == 0) {
      result = Expect("creating", CreateCartovault(path, vault), {kFileExists});
    } else if (action == 1) {
      result = Expect("opening", OpenCartovault(path, vault),
                      {kFileNotFound, kPathNotFound, kSchemaLockConflict, kLockConflict});
    } else {
      Expect("deleting", DeleteCartovault(path),
             {kFileNotFound, kPathNotFound, kSchemaLockConflict, kLockConflict});
    }
    if (result == kOk) Use(vault, L"T" + std::to_wstring(getpid()));
  }
}

// While no worker lives.
void Verify(const fs::path& path, bool deleteFirst) {
  if (deleteFirst) {
    Expect("the last deletion", DeleteCartovault(tabrinx::ApiPath(path)),
           {kFileNotFound, kPathNotFound});
    Expect("the deleted folder", !fs::exists(path) || fs::is_empty(path) ? kOk : kFailure);
  }
  Cartovault vault;
  if (OpenCartovault(tabrinx::ApiPath(path), vault) != kOk) {
    Expect("the last creation", CreateCartovault(tabrinx::ApiPath(path), vault));
  }
  Use(vault, L"Last");
}

}  // namespace

int main(int argc, char** argv) {
  const int kills = argc > 1 ? std::atoi(argv[1]) : 45;
  const tabrinx::ScratchFolder folder;
  const fs::path path = folder.Narrow("torture.kvt");
  std::minstd_rand random(std::random_device{}());
  for (int killed = 0; killed < kills; killed += kWorkers) {
    std::optional<ChildProcess> workers[kWorkers];
    for (auto& worker : workers) worker.emplace([&]() -> int { Work(tabrinx::ApiPath(path)); });
    for (auto& worker : workers) {
      usleep(random() % 80000);
      Expect("a worker", worker->Kill() == ChildProcess::kKilled ? kOk : kFailure);
    }
    Verify(path, /*deleteFirst=*/random() % 2 == 0);
  }
  std::printf("%d kills\n", kills);
}
