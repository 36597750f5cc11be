// What the sharing rules add to opening a file. Every lock and every table opening pays it.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include "system/files/file.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

// With the argument 1, the file is also created and deleted each time, as lock files are.
void OpenAndCloseWithSharing(benchmark::State& state) {
  const ScratchFolder folder;
  File file(folder.Wide("file"));
  for (auto _ : state) {
    if (!file.Open(FileAccess::kReadWrite, FileShare::kRead, FileDisposition::kOpenAlways,
                   /*deleteOnClose=*/state.range(0) != 0)) {
      state.SkipWithError("cannot open");
    }
    file.Close();
  }
}
BENCHMARK(OpenAndCloseWithSharing)->Arg(0)->Arg(1);

void OpenAndCloseBare(benchmark::State& state) {
  const ScratchFolder folder;
  const std::string name = folder.Narrow("file");
  for (auto _ : state) {
    close(open(name.c_str(), O_RDWR | O_CREAT, 0666));
    if (state.range(0) != 0) unlink(name.c_str());
  }
}
BENCHMARK(OpenAndCloseBare)->Arg(0)->Arg(1);

}  // namespace
}  // namespace tabrinx
