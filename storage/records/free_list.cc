// The free-space file, "<base name>.freelist": pages of 4096 bytes, then a header.
//
//   page     0  u32  number of entries
//            4  i32  next page of the same chain, or -1
//            8       entries, smallest first: i32 block size, position in offset-width bytes
//
//   header   0  u32  version, 1
//            4  i32  first page of the chain of empty pages, or -1
//            8       42 size categories: i32 first page of its chain or -1, i32 number of blocks

#include "storage/records/free_list.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <set>

#include "platform/little_endian.h"
#include "storage/records/subfile_mode.h"

namespace tabrinx {
namespace {

constexpr uint32_t kVersion = 1;
constexpr int64_t kPageSize = 4096;
constexpr size_t kPageHeaderSize = 8;
constexpr size_t kHeaderSize = 8 + 8 * FreeList::kCategoryCount;
constexpr size_t kMaxCachedPages = 64;

// Category i holds the sizes from entry i up to, not including, entry i + 1.
constexpr auto kCategorySizes = [] {
  std::array<int64_t, FreeList::kCategoryCount + 1> sizes = {8, 16};
  for (size_t i = 2; i < sizes.size(); ++i) {
    sizes[i] = std::min<int64_t>(sizes[i - 1] + sizes[i - 2], std::numeric_limits<int32_t>::max());
  }
  return sizes;
}();

// A block may exceed a request by this share of its category's width and still count as a good fit.
constexpr int64_t kGoodFitDivisor = 16;

int CategoryOf(int32_t size) {
  const auto above = std::upper_bound(kCategorySizes.begin() + 1, kCategorySizes.end() - 1, size);
  return static_cast<int>(above - kCategorySizes.begin()) - 1;
}

size_t MaxEntries(int32_t offsetWidth) {
  return (kPageSize - kPageHeaderSize) / (sizeof(int32_t) + offsetWidth);
}

auto FirstSmallerThan(std::vector<FreeBlock>& blocks, int32_t size) {
  return std::ranges::upper_bound(blocks, size, std::greater(), &FreeBlock::size);
}

}  // namespace

void FreeList::FreePage::Insert(FreeBlock block) {
  blocks.insert(FirstSmallerThan(blocks, block.size), block);
  dirty = true;
}

std::optional<FreeBlock> FreeList::FreePage::Take(int32_t minSize, int32_t maxSize) {
  const auto tooSmall = FirstSmallerThan(blocks, minSize);
  if (tooSmall == blocks.begin()) return std::nullopt;
  const auto place = std::prev(tooSmall);
  if (place->size > maxSize) return std::nullopt;
  const FreeBlock block = *place;
  blocks.erase(place);
  dirty = true;
  return block;
}

Path FreeList::PathFor(const Path& dataFilePath) {
  Path path = dataFilePath;
  path.SetExtension(u"freelist");
  return path;
}

// Emptying is what counts: deleting can be refused for a moment by a holder that is being killed.
// It has to be on the disk, or a power cut could bring the list back when its space has rows.
int32_t FreeList::Discard(const Path& dataFilePath) {
  File file(PathFor(dataFilePath));
  if (file.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting,
                /*deleteOnClose=*/true)) {
    if (file.SetLength(0)) file.Flush();
  }
  return file.GetErrorCode() == kFileNotFound ? kFileOk : file.GetErrorCode();
}

FreeList::FreeList(const Path& dataFilePath, int32_t offsetWidth, int dataFile)
    : m_dataFilePath(dataFilePath),
      m_file(PathFor(dataFilePath)),
      m_offsetWidth(offsetWidth),
      m_dataFile(dataFile) {
  if (m_file.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting)) {
    ReadHeader();
  } else if (m_file.GetErrorCode() != kFileNotFound) {
    m_state = State::kUnavailable;
  }
}

bool FreeList::Close() {
  if (m_state == State::kSound && m_changed) {
    WritePages();
    WriteHeader();
  }
  m_file.Close();
  return m_state != State::kDamaged || Discard(m_dataFilePath) == kFileOk;
}

void FreeList::ReadHeader() {
  int64_t size = 0;
  const bool known = m_file.GetSize(&size);
  if (known && size == 0) return;
  const int64_t pageCount = size / kPageSize;
  std::array<uint8_t, kHeaderSize> bytes;
  if (!known || pageCount > std::numeric_limits<int32_t>::max() ||
      !m_file.ReadAt(pageCount * kPageSize, bytes.data(), bytes.size())) {
    return MarkDamaged();
  }
  ByteReader reader(bytes);
  if (reader.Read<uint32_t>() > kVersion) m_state = State::kNewerFormat;
  m_pageCount = static_cast<int32_t>(pageCount);
  m_freePageHead = reader.Read<int32_t>();
  bool makesSense = IsLinkToPage(m_freePageHead);
  std::set<int32_t> firstPages;
  for (Category& category : m_categories) {
    category.firstPage = reader.Read<int32_t>();
    category.blockCount = reader.Read<uint32_t>();
    const bool isShared =
        category.firstPage != kNoPage && !firstPages.insert(category.firstPage).second;
    makesSense = makesSense && IsLinkToPage(category.firstPage) && !isShared;
  }
  // Before a table is closed nobody waits for this file, so after a power cut a page can lie where
  // the header belongs. That must not pass for a newer format, which would keep the table from
  // being changed.
  if (!makesSense) MarkDamaged();
}

void FreeList::WriteHeader() {
  std::vector<uint8_t> bytes;
  bytes.reserve(kHeaderSize);
  ByteWriter writer(&bytes);
  writer.Write<uint32_t>(kVersion);
  writer.Write<int32_t>(m_freePageHead);
  for (const Category& category : m_categories) {
    writer.Write<int32_t>(category.firstPage);
    writer.Write<uint32_t>(category.blockCount);
  }
  if (!m_file.WriteAt(m_pageCount * kPageSize, bytes)) MarkDamaged();
}

// Null, with the list marked as damaged, for a page that is not there or makes no sense.
FreeList::FreePage* FreeList::GetPage(int32_t index) {
  if (const auto cached = m_pages.find(index); cached != m_pages.end()) return &cached->second;

  std::array<uint8_t, kPageSize> bytes = {};
  const bool found = index >= 0 && index < m_pageCount &&
                     m_file.ReadAt(index * kPageSize, bytes.data(), bytes.size());
  ByteReader reader(bytes);
  const uint32_t count = reader.Read<uint32_t>();
  FreePage page;
  page.next = reader.Read<int32_t>();
  if (found && count <= MaxEntries(m_offsetWidth) && page.next != index) {
    page.blocks.resize(count);
    for (FreeBlock& block : page.blocks) {
      block.size = reader.Read<int32_t>();
      block.position = LoadOffset(reader.ReadBytes(m_offsetWidth).data(), m_offsetWidth);
    }
    if (std::ranges::is_sorted(page.blocks, {}, &FreeBlock::size)) {
      std::ranges::reverse(page.blocks);
      return &(m_pages[index] = std::move(page));
    }
  }
  MarkDamaged();
  return nullptr;
}

// Also empties the cache, so no page may be in use.
void FreeList::WritePages() {
  if (!m_file.IsOpen()) m_file.OpenCompanion(m_dataFile);
  std::vector<uint8_t> bytes;
  bytes.reserve(kPageSize);
  for (const auto& [index, page] : m_pages) {
    if (!page.dirty) continue;
    bytes.clear();
    ByteWriter writer(&bytes);
    writer.Write<uint32_t>(static_cast<uint32_t>(page.blocks.size()));
    writer.Write<int32_t>(page.next);
    for (auto block = page.blocks.rbegin(); block != page.blocks.rend(); ++block) {
      writer.Write<int32_t>(block->size);
      StoreOffset(writer.Extend(m_offsetWidth), m_offsetWidth, block->position);
    }
    bytes.resize(kPageSize);
    if (!m_file.WriteAt(index * kPageSize, bytes)) MarkDamaged();
  }
  m_pages.clear();
}

bool FreeList::PrepareForUse() {
  if (m_state == State::kSound && m_pages.size() > kMaxCachedPages) WritePages();
  return m_state == State::kSound;
}

// Puts an empty page, a released one if there is any, at the front of a chain.
FreeList::FreePage* FreeList::PushPage(int32_t* firstPage) {
  const bool isNew = m_freePageHead == kNoPage;
  const int32_t index = isNew ? m_pageCount++ : m_freePageHead;
  FreePage* page = isNew ? &m_pages[index] : GetPage(index);
  if (page == nullptr || !page->blocks.empty()) {
    MarkDamaged();
    return nullptr;
  }
  m_freePageHead = page->next;
  page->next = *firstPage;
  // Even if there is no memory for its first block: unwritten, it would lead to page 0.
  page->dirty = true;
  *firstPage = index;
  return page;
}

// Moves `page`, to which `link` points, to the chain of empty pages if it is empty.
void FreeList::ReleaseIfEmpty(FreePage* page, int32_t* link) {
  if (!page->blocks.empty()) return;
  const int32_t index = *link;
  *link = page->next;
  page->next = m_freePageHead;
  m_freePageHead = index;
}

void FreeList::AddFreeBlock(FreeBlock block) {
  if (block.size < kCategorySizes.front() || !PrepareForUse()) return;
  Category& category = m_categories[CategoryOf(block.size)];
  FreePage* page = category.firstPage == kNoPage ? nullptr : GetPage(category.firstPage);
  if (page == nullptr || page->blocks.size() == MaxEntries(m_offsetWidth)) {
    page = PushPage(&category.firstPage);
  }
  if (page == nullptr) return;
  page->Insert(block);
  ++category.blockCount;
  m_changed = true;
}

std::optional<FreeBlock> FreeList::FindFreeBlock(int32_t size) {
  if (!PrepareForUse()) return std::nullopt;
  const int own = CategoryOf(size);
  const int64_t slack = (kCategorySizes[own + 1] - kCategorySizes[own]) / kGoodFitDivisor;
  std::optional<FreeBlock> block = TakeFromCategory(m_categories[own], size, size + slack);
  if (!block) {
    const auto higher = std::find_if(m_categories.begin() + own + 1, m_categories.end(),
                                     [](const Category& c) { return c.firstPage != kNoPage; });
    if (higher != m_categories.end()) block = TakeFromCategory(*higher, size, kAnySize);
  }
  return m_state == State::kSound ? block : std::nullopt;
}

int64_t FreeList::GetBlockCount() const {
  int64_t count = 0;
  for (const Category& category : m_categories) count += category.blockCount;
  return count;
}

double FreeList::GetMaxSize() const {
  double size = 0;
  for (int i = 0; i < kCategoryCount; ++i) {
    size += static_cast<double>(m_categories[i].blockCount) * kCategorySizes[i + 1];
  }
  return size;
}

std::vector<FreeBlock> FreeList::TakeAll() {
  std::vector<FreeBlock> blocks;
  if (m_state != State::kSound) return blocks;
  int32_t pagesLeft = m_pageCount;
  for (const Category& category : m_categories) {
    for (int32_t index = category.firstPage; index != kNoPage;) {
      // More pages than there are: some lead to each other.
      const FreePage* page = pagesLeft-- > 0 ? GetPage(index) : nullptr;
      if (page == nullptr) {
        MarkDamaged();
        return {};
      }
      blocks.insert(blocks.end(), page->blocks.begin(), page->blocks.end());
      index = page->next;
    }
  }
  Clear();
  return blocks;
}

// Needs no memory: whoever holds the same blocks back could not let go of them again.
void FreeList::Clear() {
  m_pages.clear();
  m_categories = {};
  m_pageCount = 0;
  m_freePageHead = kNoPage;
  m_changed = true;
  if (m_file.IsOpen() && !m_file.SetLength(0)) MarkDamaged();
}

// Looks at the second page too when the first has no block from `size` up to `goodFit` bytes.
std::optional<FreeBlock> FreeList::TakeFromCategory(Category& category, int32_t size,
                                                    int64_t goodFit) {
  FreePage* first = category.firstPage == kNoPage ? nullptr : GetPage(category.firstPage);
  if (first == nullptr) return std::nullopt;
  std::optional<FreeBlock> block = first->Take(size, kAnySize);

  const bool lookFurther = first->next != kNoPage && (!block || block->size > goodFit);
  if (FreePage* second = lookFurther ? GetPage(first->next) : nullptr) {
    if (const auto better = second->Take(size, block ? block->size - 1 : kAnySize)) {
      if (block) second->Insert(*block);
      block = better;
      first->dirty = true;
      ReleaseIfEmpty(second, &first->next);
    }
  }
  if (block) {
    ReleaseIfEmpty(first, &category.firstPage);
    --category.blockCount;
    m_changed = true;
  }
  return block;
}

}  // namespace tabrinx
