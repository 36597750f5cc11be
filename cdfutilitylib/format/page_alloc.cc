/*
 * Provides memory in two layers under a byte budget. PageAlloc keeps its pages on a free and an
 * in-use list, guarded by m_mutex, and reuses a free page before it claims more. MemAllocator cuts
 * small pieces from such pages and gives larger requests a block of their own; FreeAll hands
 * everything back at once. SetPageSource decides whose pages and budget it draws on.
 */
#include "cdfutilitylib/format/page_alloc.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace tabrinx::cdf {

// The list is a ring closed by `ends`, so the first and last page are no special case, and Unlink
// need not know the list.
void PageAlloc::List::Append(Links* page) {
  *page = {&ends, ends.previous};
  ends.previous->next = page;
  ends.previous = page;
}

void PageAlloc::Unlink(Links* page) {
  page->previous->next = page->next;
  page->next->previous = page->previous;
}

void* PageAlloc::AllocPage() {
  const std::lock_guard lock(m_mutex);
  Links* page = m_free.ends.previous;
  if (!m_free.IsEmpty()) {
    Unlink(page);
  } else {
    // Pages on the free list are still claimed, so only a new one counts against the budget.
    if (!ClaimLocked(m_pageSize)) return nullptr;
    page = static_cast<Links*>(std::malloc(sizeof(Links) + UsablePageSize()));
    if (page == nullptr) {
      m_claimed -= m_pageSize;
      return nullptr;
    }
  }
  m_inUse.Append(page);
  return page + 1;
}

void PageAlloc::FreePage(void* page) {
  const std::lock_guard lock(m_mutex);
  Links* links = static_cast<Links*>(page) - 1;
  Unlink(links);
  m_free.Append(links);
}

void PageAlloc::ReleaseAll() {
  const std::lock_guard lock(m_mutex);
  while (!m_inUse.IsEmpty()) {
    Links* page = m_inUse.ends.next;
    Unlink(page);
    m_free.Append(page);
  }
}

void PageAlloc::FreeAllPages() {
  const std::lock_guard lock(m_mutex);
  FreeMemory(&m_free);
  FreeMemory(&m_inUse);
}

void PageAlloc::FreeUnusedPages() {
  const std::lock_guard lock(m_mutex);
  FreeMemory(&m_free);
}

void PageAlloc::FreeMemory(List* pages) {
  for (Links* page = pages->ends.next; page != &pages->ends;) {
    // The link has to be read before the page that holds it is freed.
    std::free(std::exchange(page, page->next));
    m_claimed -= m_pageSize;
  }
  pages->Clear();
}

bool PageAlloc::Claim(uint64_t bytes) {
  const std::lock_guard lock(m_mutex);
  return ClaimLocked(bytes);
}

// The caller must hold m_mutex. The test is a difference because a sum could wrap for a huge
// request: with 90 of 100 claimed, 10 more pass and 11 do not.
bool PageAlloc::ClaimLocked(uint64_t bytes) {
  if (bytes > m_budget - m_claimed) return false;
  m_claimed += bytes;
  return true;
}

void PageAlloc::Return(uint64_t bytes) {
  const std::lock_guard lock(m_mutex);
  m_claimed -= bytes;
}

uint64_t PageAlloc::ClaimedBytes() const {
  const std::lock_guard lock(m_mutex);
  return m_claimed;
}

void* MemAllocator::Alloc(size_t size) {
  constexpr size_t kAlignment = 8;
  if (size > SIZE_MAX - 2 * kAlignment) return nullptr;
  // Rounds up to a multiple of 8 and counts 0 as 1: 0 gives 8, and 9 gives 16. The check above
  // keeps this sum from wrapping.
  size = (std::max<size_t>(size, 1) + kAlignment - 1) / kAlignment * kAlignment;
  if (size > m_usablePageSize) return AllocBlock(size);
  // A piece lies within one page, so what is left of the present page is given up.
  if (size > m_bytesLeft) {
    auto* page = static_cast<Chain*>(m_source->AllocPage());
    if (page == nullptr) return nullptr;
    page->previous = std::exchange(m_pages, page);
    m_next = reinterpret_cast<std::byte*>(page + 1);
    m_bytesLeft = m_usablePageSize;
  }
  m_bytesLeft -= size;
  return std::exchange(m_next, m_next + size);
}

void* MemAllocator::AllocBlock(size_t size) {
  size += sizeof(Chain);
  if (!m_source->Claim(size)) return nullptr;
  auto* block = static_cast<Chain*>(std::malloc(size));
  if (block == nullptr) {
    m_source->Return(size);
    return nullptr;
  }
  m_blockBytes += size;
  block->previous = std::exchange(m_blocks, block);
  return block + 1;
}

size_t MemAllocator::FreeAll() {
  while (m_blocks != nullptr) std::free(std::exchange(m_blocks, m_blocks->previous));
  m_source->Return(std::exchange(m_blockBytes, 0));
  size_t pageCount = 0;
  for (; m_pages != nullptr; ++pageCount) {
    m_source->FreePage(std::exchange(m_pages, m_pages->previous));
  }
  // Makes the next Alloc fetch a page instead of going on at the old m_next, whose page is no
  // longer held.
  m_bytesLeft = 0;
  return pageCount;
}

uint32_t MemAllocator::SetPageSource(PageAlloc* source) {
  // Pages and blocks must go back to the source they were claimed from, so this comes before the
  // switch.
  if (m_source != nullptr) FreeAll();
  m_source = source != nullptr ? source : this;
  m_usablePageSize = m_source->UsablePageSize() - sizeof(Chain);
  return m_usablePageSize;
}

}  // namespace tabrinx::cdf
