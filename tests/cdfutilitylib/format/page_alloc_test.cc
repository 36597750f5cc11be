/*
 * Checks how memory passes from a PageAlloc to the arenas and budgets on top of it, mostly by
 * watching ClaimedBytes. An arena cuts pieces from the pages it claims, FreeAll hands those pages
 * back for further use, and FreeUnusedPages lowers the claim for the ones lying idle. A SizeBudget
 * draws on the same total, so its scratch, counted bytes and shared values compete for one limit.
 */
#include "cdfutilitylib/format/page_alloc.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "cdfutilitylib/format/size_budget.h"

namespace tabrinx::cdf {
namespace {

using testing::ElementsAre;

constexpr uint32_t kPage = PageAlloc::kDefaultPageSize;
constexpr size_t kUsable = 4080;  // of a page, to an arena

TEST(PageAllocTest, AnArenaCarvesPiecesOfEightBytesOutOfPages) {
  PageAlloc pages;
  MemAllocator arena(&pages);
  auto* first = static_cast<std::byte*>(arena.Alloc(1));
  EXPECT_EQ(static_cast<std::byte*>(arena.Alloc(8)) - first, 8);
  EXPECT_EQ(static_cast<std::byte*>(arena.Alloc(9)) - first, 16);
  EXPECT_EQ(static_cast<std::byte*>(arena.Alloc(1)) - first, 32);
  EXPECT_EQ(pages.ClaimedBytes(), kPage);

  // Exactly one page, and one byte more than any page has.
  std::memset(arena.Alloc(kUsable), 1, kUsable);
  EXPECT_EQ(pages.ClaimedBytes(), 2 * kPage);
  std::memset(arena.Alloc(kUsable + 1), 2, kUsable + 1);
  EXPECT_EQ(pages.ClaimedBytes(), 3 * kPage);
  // FreeAll counts the two pages; the oversized piece had memory of its own, which is given up at
  // once.
  EXPECT_EQ(arena.FreeAll(), 2u);
  EXPECT_EQ(pages.ClaimedBytes(), 2 * kPage);
}

TEST(PageAllocTest, FreedPagesAreUsedAgainTheLastFreedFirst) {
  PageAlloc pages;
  MemAllocator arena(&pages);
  std::vector<void*> taken;
  // A piece begins 8 bytes into its page, so this is the address AllocPage will return.
  for (int i = 0; i < 3; ++i) taken.push_back(static_cast<std::byte*>(arena.Alloc(kUsable)) - 8);
  EXPECT_EQ(arena.FreeAll(), 3u);
  // The arena frees its newest page first, and so its first page last.
  void* const again[] = {pages.AllocPage(), pages.AllocPage(), pages.AllocPage()};
  EXPECT_THAT(again, ElementsAre(taken[0], taken[1], taken[2]));
  EXPECT_EQ(pages.ClaimedBytes(), 3 * kPage);

  pages.FreePage(again[1]);
  pages.FreeUnusedPages();
  EXPECT_EQ(pages.ClaimedBytes(), 2 * kPage);
  pages.ReleaseAll();
  pages.FreeUnusedPages();
  EXPECT_EQ(pages.ClaimedBytes(), 0u);
}

TEST(PageAllocTest, AnArenaCanBeItsOwnSource) {
  PageAlloc small(256);
  MemAllocator arena;
  void* const piece = arena.Alloc(100);
  arena.FreeAll();
  EXPECT_EQ(arena.Alloc(100), piece);
  EXPECT_EQ(arena.SetPageSource(&small), 240u);
  EXPECT_NE(arena.Alloc(240), nullptr);
  EXPECT_EQ(small.ClaimedBytes(), 256u);
}

TEST(PageAllocTest, TheBudgetHoldsForPagesBlocksAndColumnsTogether) {
  const auto memory = std::make_shared<PageAlloc>(kPage, 1 << 20);
  std::shared_ptr<const int> outcome;
  {
    SizeBudget budget(memory);
    budget.MakeScratch<uint8_t>(500'000);
    budget.Take(400'000, 1);
    // 500'000 + 400'000 + 200'000 exceeds 1 << 20 = 1'048'576. The scratch still counts although
    // its result was dropped, or the sum would fit.
    EXPECT_THROW(budget.MakeScratch<uint8_t>(200'000), Error);
    EXPECT_TRUE(budget.WasRefused());
    EXPECT_THROW(budget.Take(200'000, 1), Error);
    outcome = budget.Share(7, 300'000);
  }
  // The shared value keeps its 300'000 bytes after the budget has gone, until outcome is reset.
  EXPECT_EQ(memory->ClaimedBytes(), 300'000u);
  SizeBudget limited(memory, 1000);
  EXPECT_THROW(limited.Take(1001, 1), Error);
  // The product is 2^65, which would wrap to 0 in 64 bits and slip under the limit.
  EXPECT_THROW(limited.Take(uint64_t{1} << 62, 8), Error);
  EXPECT_FALSE(limited.WasRefused()) << "No other memory would help.";
  outcome.reset();
  EXPECT_EQ(memory->ClaimedBytes(), 0u);
}

}  // namespace
}  // namespace tabrinx::cdf
