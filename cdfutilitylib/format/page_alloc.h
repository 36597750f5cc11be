// Where the memory of a compressed table's decoding comes from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>

namespace tabrinx::cdf {

// Gives out pages of one size, keeps those that come back for the next one who asks, and counts all
// that is held through it against a budget. An open table has one; its columns share it, so that it
// can outlive the table. Any thread may use it at any time: the one that decodes ahead does.
class PageAlloc {
 public:
  static constexpr uint32_t kDefaultPageSize = 4096;
  static constexpr uint64_t kNoBudget = std::numeric_limits<uint64_t>::max();

  explicit PageAlloc(uint32_t pageSize = kDefaultPageSize, uint64_t budget = kNoBudget)
      : m_pageSize(pageSize), m_budget(budget) {}
  PageAlloc(const PageAlloc&) = delete;
  PageAlloc& operator=(const PageAlloc&) = delete;
  virtual ~PageAlloc() { PageAlloc::FreeAllPages(); }

  // UsablePageSize() bytes, aligned to 8. Null when there is no memory, or the budget is used up.
  virtual void* AllocPage();
  virtual void FreePage(void* page);
  // Frees every page in use. Their memory stays here.
  virtual void ReleaseAll();
  // Gives all memory back.
  virtual void FreeAllPages();
  // Gives the memory of the free pages back.
  virtual void FreeUnusedPages();
  virtual uint32_t UsablePageSize() const { return m_pageSize - kHeaderSize; }

  // Counts memory that the caller gets elsewhere. False, and nothing is counted, when that would
  // pass the budget.
  bool Claim(uint64_t bytes);
  void Return(uint64_t bytes);
  uint64_t ClaimedBytes() const;

 protected:
  // What a page has in front of its usable bytes.
  static constexpr uint32_t kHeaderSize = 8;

 private:
  // Stands before the usable bytes. It is longer than the header that the page size allows for, so
  // a page takes a few bytes more than its size.
  struct Links {
    Links* next;
    Links* previous;
  };
  // A ring through its own links.
  struct List {
    List() { Clear(); }
    void Clear() { ends = {&ends, &ends}; }
    void Append(Links* page);
    bool IsEmpty() const { return ends.next == &ends; }

    Links ends;
  };

  static void Unlink(Links* page);
  bool ClaimLocked(uint64_t bytes);
  void FreeMemory(List* pages);

  const uint32_t m_pageSize;
  const uint64_t m_budget;

  mutable std::mutex m_mutex;  // for all below
  uint64_t m_claimed = 0;
  List m_free;
  List m_inUse;
};

// An arena: gives out pieces of pages, and takes all of them back at once. A piece that no page can
// hold is a block of its own, which the page source counts. One thread at a time.
class MemAllocator final : public PageAlloc {
 public:
  // Without a source the arena is its own.
  explicit MemAllocator(PageAlloc* source = nullptr) { SetPageSource(source); }
  ~MemAllocator() override { FreeAll(); }

  // Not initialised, and aligned to 8. Null when there is no memory or no budget left.
  void* Alloc(size_t size);
  // Returns the number of pages that it has given back.
  size_t FreeAll();
  // Frees all first. Returns how much of a page pieces can use.
  uint32_t SetPageSource(PageAlloc* source);

 private:
  // The first bytes of each page and of each large block.
  struct Chain {
    Chain* previous;
  };

  void* AllocBlock(size_t size);

  PageAlloc* m_source = nullptr;
  Chain* m_pages = nullptr;
  Chain* m_blocks = nullptr;
  uint64_t m_blockBytes = 0;
  std::byte* m_next = nullptr;
  size_t m_bytesLeft = 0;
  uint32_t m_usablePageSize = 0;
};

}  // namespace tabrinx::cdf
