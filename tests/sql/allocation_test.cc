// Evaluation allocates nothing per row. This program counts by replacing operator new.

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "tests/sql/sample_row.h"

namespace {
size_t allocationCount = 0;
}

// Not inlined, or the compiler takes free() for the wrong partner of new.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  ++allocationCount;
  return std::malloc(size);
}
// Goes through the form above, so that a request is counted once whichever form is called.
[[gnu::noinline]] void* operator new(size_t size) {
  if (void* block = operator new(size, std::nothrow)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace tabrinx {
namespace {

TEST(SqlEvaluate, AllocatesNothingAfterTheFirstRow) {
  SampleRow row;
  // The text has to live on the heap, so a copy of it made during evaluation would show in the
  // count.
  row[u"s"].SetText(u"a text too long for any small-string buffer");
  for (const char* condition :
       {"i + d > 5 AND s LIKE '%long%' AND i IN (1, 2, 3) AND s NOT IN ('x', 'y', ns)",
        "UPPER(s) || LOWER(s) <> CONCAT(TRIM(BOTH 'a' FROM s), SUBSTRING(s, 2, 30))",
        "CASE WHEN n IS NULL THEN COALESCE(ns, s) END = s AND CAST(dt AS CHAR(9)) = '5/6/2010'",
        "g IN ('{abcdef01-0000-0000-0000-00000000000f}') AND g >= LOWER(g)"}) {
    const auto where = row.Prepare(condition);
    // The vector allocates too, so it is filled before the count is taken.
    const std::vector<const VARIANT*> values = row.ValuesFor(*where->columnRefs);
    // The first evaluation may still allocate, for instance to grow buffers that later rows reuse.
    // The count starts after it, and the second run over the same row must leave it as it is.
    ASSERT_EQ(where->Test(values), S_OK) << condition;
    const size_t before = allocationCount;
    where->Test(values);
    EXPECT_EQ(allocationCount, before) << condition;
  }
}

}  // namespace
}  // namespace tabrinx
