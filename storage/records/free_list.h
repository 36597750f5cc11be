#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

// A deleted record of a data file; the size includes its record header.
struct FreeBlock {
  int64_t position = 0;
  int32_t size = 0;
  // For those that a FreeSpace holds back: the data file says already that it is free.
  bool isMarked = false;
};

// Remembers the deleted records of a data file by size, so that their space can be used again.
// free_list.cc has the layout of its file.
//
// Losing the list wastes space and nothing else, so no trouble with it fails a change of a row: a
// damaged list offers no more blocks and is deleted. A TableSubfile makes one object for each run
// of changes, under the write lock; the file is up to date only after Close().
class FreeList {
 public:
  static constexpr int kCategoryCount = 42;

  static Path PathFor(const Path& dataFilePath);
  // Does away with the list of a data file. Returns a FileError.
  static int32_t Discard(const Path& dataFilePath);

  // Opens the file if there is one. A new one gets the rights of `dataFile`, the descriptor.
  FreeList(const Path& dataFilePath, int32_t offsetWidth, int dataFile = -1);
  // False when a list that cannot be trusted is left on the disk.
  bool Close();

  bool HasChanged() const { return m_changed; }
  // False for one that cannot be read, which seems empty here and need not be.
  bool IsSound() const { return m_state == State::kSound; }
  // Such a list is left alone.
  bool IsOfNewerFormat() const { return m_state == State::kNewerFormat; }
  // For the caller who finds that the data file contradicts the list.
  void MarkDamaged() { m_state = State::kDamaged; }

  // Blocks under 8 bytes are not worth listing and are dropped.
  void AddFreeBlock(FreeBlock block);
  // Takes a whole block of at least `size` bytes off the list, preferring a close fit.
  std::optional<FreeBlock> FindFreeBlock(int32_t size);
  int64_t GetBlockCount() const;
  // All blocks together are no longer than this, and more than half as long.
  double GetMaxSize() const;
  // Empties the list.
  std::vector<FreeBlock> TakeAll();
  void Clear();

 private:
  static constexpr int32_t kNoPage = -1;
  static constexpr int32_t kAnySize = INT32_MAX;

  enum class State { kSound, kUnavailable, kNewerFormat, kDamaged };

  struct Category {
    int32_t firstPage = kNoPage;
    uint32_t blockCount = 0;
  };

  struct FreePage {
    void Insert(FreeBlock block);
    // Removes the smallest block whose size is in the range.
    std::optional<FreeBlock> Take(int32_t minSize, int32_t maxSize);

    int32_t next = kNoPage;
    // The file's order reversed: largest first, and the newest last among equals. Blocks of one
    // size then come and go at the end, and move no others.
    std::vector<FreeBlock> blocks;
    bool dirty = false;
  };

  bool IsLinkToPage(int32_t link) const { return link >= kNoPage && link < m_pageCount; }
  void ReadHeader();
  void WriteHeader();
  FreePage* GetPage(int32_t index);
  void WritePages();
  bool PrepareForUse();
  FreePage* PushPage(int32_t* firstPage);
  void ReleaseIfEmpty(FreePage* page, int32_t* link);
  std::optional<FreeBlock> TakeFromCategory(Category& category, int32_t size, int64_t goodFit);

  Path m_dataFilePath;
  File m_file;
  int32_t m_offsetWidth;
  int m_dataFile;
  State m_state = State::kSound;
  bool m_changed = false;
  int32_t m_pageCount = 0;
  int32_t m_freePageHead = kNoPage;
  std::array<Category, kCategoryCount> m_categories;
  std::map<int32_t, FreePage> m_pages;
};

}  // namespace tabrinx
