// An index is searched while memory runs out. This program makes operator new fail.

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <optional>
#include <utility>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/index/cursor.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_columns.h"

namespace {

size_t g_failingSize = 0;
int g_failures = 0;

}  // namespace

// Not inlined, or the compiler would take free() for the wrong partner of new.
[[gnu::noinline]] void* operator new(size_t size) {
  const bool fails = size == g_failingSize;
  g_failures += fails;
  if (void* block = fails ? nullptr : std::malloc(size)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace tabrinx::cdf {
namespace {

int CountEntries(IndexCursor& cursor) {
  int count = 0;
  cursor.SetRange({}, {});
  for (int32_t record; cursor.Next(&record);) ++count;
  return count;
}

TEST(IndexCursorMemory, PagesThatCouldNotBeKeptDoNotCount) {
  constexpr int32_t kOnPage = 65535;
  constexpr int32_t kRecords = 20 * kOnPage;  // more pages than a cursor keeps
  Nullable<int32_t> keys;
  for (int32_t record = 0; record < kRecords; ++record) keys.push_back(record / kOnPage);
  std::optional<KeyBlock> block = KeyBlock{0, {std::make_shared<Column>(ColumnOf(keys))}};
  const ScratchFolder folder;
  const IndexLayout layout{{CdfFieldType::kInt32}};
  BuildIndex(folder.Wide("index"), layout, u"", [&] { return std::exchange(block, std::nullopt); });

  IndexCursor cursor(folder.Wide("index"), layout, kRecords);
  ASSERT_EQ(CountEntries(cursor), kRecords);
  // What a std::deque asks for when it grows. A page takes half a megabyte, so these would be far
  // more than a cursor keeps.
  constexpr size_t kDequeNode = 512;
  constexpr int kAttempts = 500;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    g_failingSize = kDequeNode;
    EXPECT_THROW(CountEntries(cursor), std::bad_alloc);
    g_failingSize = 0;
  }
  EXPECT_EQ(g_failures, kAttempts);
  EXPECT_EQ(CountEntries(cursor), kRecords);
}

}  // namespace
}  // namespace tabrinx::cdf
