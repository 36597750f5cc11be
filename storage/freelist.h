#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "system/files.h"
#include "system/paths.h"

namespace tabrinx {

// A deleted record of a data file; the size includes its record header.
struct FreeBlock {
  int64_t position = 0;
  int32_t size = 0;
};

// Remembers the deleted records of a data file by size, so that their space can be used again.
// freelist.cc has the layout of its file.
//
// The list is only a hint: losing it wastes space and nothing else. So it is kept in memory and
// open just for one run of changes, and any trouble with its file ends in deleting the file.
// Owned by a TableSubfile, which uses it under the write lock only.
class FreeList {
 public:
  static constexpr int kCategoryCount = 42;

  static Path PathFor(const Path& dataFilePath);

  // Starts a run of changes. False for a list in a newer format, which must be left alone.
  bool Open(const Path& dataFilePath, int32_t offsetWidth);
  // Writes the list. False when a list that is out of date may be left on the disk.
  bool Close();
  // Drops the list and its file; the run goes on with an empty one.
  void Discard();

  // Blocks under 8 bytes are not worth listing and are dropped.
  void AddFreeBlock(FreeBlock block);
  // Takes a whole block of at least `size` bytes off the list, preferring a close fit.
  std::optional<FreeBlock> FindFreeBlock(int32_t size);

 private:
  static constexpr int32_t kNoPage = -1;

  struct Category {
    int32_t firstPage = kNoPage;
    int32_t blockCount = 0;
  };
  struct FreePage {
    int32_t next = kNoPage;
    std::vector<FreeBlock> blocks;  // smallest first
    bool dirty = false;
  };

  bool ReadHeader();
  bool WriteHeader();
  FreePage* GetPage(int32_t index);
  bool WritePages();
  void Tidy();
  int32_t TakePage();
  void ReleasePage(int32_t* link);
  std::optional<FreeBlock> TakeFromCategory(int category, int32_t size);
  void Forget();

  File m_file;
  int32_t m_offsetWidth = 0;
  int32_t m_pageCount = 0;
  int32_t m_freePageHead = kNoPage;
  std::array<Category, kCategoryCount> m_categories;
  std::map<int32_t, FreePage> m_pages;
  bool m_changed = false;
  bool m_damaged = false;
  bool m_outOfDate = false;  // a discarded file could not be deleted
};

}  // namespace tabrinx
