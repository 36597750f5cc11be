/*
 * Walks the entries of an index file whose keys lie in a range, and finds its first and last key.
 * The state is a path of pages and slots from the root to a leaf: SetRange seeks the low bound,
 * and Next hands out records up to the end slot of the leaf, then moves the path to the next leaf.
 * Pages are decoded and checked as they are loaded, and checked against their parent at each step
 * down. The root is kept apart from the small cache that holds the others.
 */
#include "cdfutilitylib/index/cursor.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/index/page.h"
#include "cdfutilitylib/index/page_9x0.h"

namespace tabrinx::cdf {
namespace {

constexpr size_t kCachedPages = 16;
// Beside those of the present path.
constexpr size_t kMaxCachedBytes = kMaxDecodedPageSize;

// How many entries lie before the key or, `withEqual`, not after it.
size_t CountBefore(const IndexEntries& entries, const Key& key, bool withEqual) {
  // A binary search, which needs the order that LoadPage has checked. Among keys 3, 5, 5, 8 the
  // key 5 gives 1, or 3 with `withEqual`.
  const auto slots = std::views::iota(size_t{0}, entries.Count());
  const auto isBefore = [&](size_t slot) {
    const int order = entries.Compare(slot, key);
    return order < 0 || (withEqual && order == 0);
  };
  return std::ranges::partition_point(slots, isBefore) - slots.begin();
}

// Pages hold 16-bit integers and floats in a wider form.
void NarrowKeys(CdfFieldType type, KeyColumn* column) {
  if (type == CdfFieldType::kInt16) {
    for (int32_t& key : std::get<std::vector<int32_t>>(*column)) key = static_cast<int16_t>(key);
  } else if (type == CdfFieldType::kFloat) {
    for (double& key : std::get<std::vector<double>>(*column)) key = static_cast<float>(key);
  }
}

}  // namespace

IndexCursor::IndexCursor(TextView path, IndexLayout layout, int32_t recordCount,
                         std::shared_ptr<PageAlloc> memory)
    : m_layout(std::move(layout)),
      m_recordCount(recordCount),
      m_file(path),
      m_memory(std::move(memory)) {
  CheckLayout(m_layout);
  if (!m_file.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting)) {
    ThrowError("an index file cannot be opened");
  }
}

const IndexPage& IndexCursor::Root() {
  if (m_root == nullptr) m_root = LoadRoot();
  return *m_root;
}

std::vector<uint8_t> IndexCursor::ReadPage(uint32_t number) {
  std::vector<uint8_t> bytes(kIndexPageSize);
  // The number is widened before it is multiplied, so that the offset cannot wrap at 32 bits.
  if (!m_file.ReadAt(int64_t{number} * int64_t{kIndexPageSize}, bytes.data(), bytes.size())) {
    ThrowError("an index page cannot be read");
  }
  return bytes;
}

IndexCursor::PagePtr IndexCursor::LoadRoot() {
  // Page 0 is the root itself in the current form; in the older one it leads to a directory page,
  // which names the root.
  const std::vector<uint8_t> firstPage = ReadPage(0);
  if (IsEmptyIndex(firstPage)) return std::make_shared<IndexPage>(m_layout);
  if (!m_layout.format9x0) return LoadPage(0);
  return LoadPage(ReadRootNumber9x0(ReadPage(ReadDirectoryNumber9x0(firstPage))));
}

IndexCursor::PagePtr IndexCursor::LoadPage(uint32_t number) {
  const std::vector<uint8_t> bytes = ReadPage(number);
  SizeBudget budget(m_memory, kMaxDecodedPageSize);
  IndexPage page = m_layout.format9x0 ? DecodePage9x0(bytes, m_layout, budget)
                                      : DecodePage(bytes, m_layout, budget);
  page.number = number;
  for (size_t field = 0; field < m_layout.keyTypes.size(); ++field) {
    NarrowKeys(m_layout.keyTypes[field], &page.entries.keys[field]);
  }

  if (page.level > kMaxIndexLevel) ThrowError("an index has too many levels");
  // Checked after the narrowing, which can change the order: 40000 as a 16-bit integer becomes
  // -25536.
  if (!page.entries.AreInOrder()) ThrowError("the keys of an index page are out of order");
  for (const int32_t record : page.entries.records) {
    if (record < 0 || record >= m_recordCount) ThrowError("an index names a record not there");
  }
  // Taken before the move below, which may leave the page without its contents.
  const size_t size = page.ByteSize();
  return budget.Share(std::move(page), size);
}

IndexCursor::PagePtr IndexCursor::GetPage(uint32_t number) {
  for (const PagePtr& page : m_cache) {
    if (page->number == number) return page;
  }
  PagePtr loaded = LoadPage(number);
  m_cache.push_back(loaded);  // Can throw, and what is not in the cache must not count.
  m_cachedBytes += loaded->ByteSize();
  // The oldest page goes first, even if it was just used. The new page itself may be dropped, but
  // `loaded` and the path hold their own references. An empty cache counts 0 bytes, which ends the
  // loop.
  while (m_cache.size() > kCachedPages || m_cachedBytes > kMaxCachedBytes) {
    m_cachedBytes -= m_cache.front()->ByteSize();
    m_cache.pop_front();
  }
  return loaded;
}

// The page to which the end of the path leads. Since each level is one lower, no descent loops.
IndexCursor::PagePtr IndexCursor::GetChild() {
  const auto& [parent, slot] = m_path.back();
  const IndexEntries& above = parent->entries;
  PagePtr child = GetPage(static_cast<uint32_t>(above.children[slot]));
  const IndexEntries& below = child->entries;
  if (below.Count() == 0) ThrowError("an index page is empty");
  if (child->level + 1 != parent->level) ThrowError("an index page is of the wrong level");

  // The parent repeats the first key of each child. The last key may equal the parent's next one,
  // because equal keys can run on into the next page.
  const bool beginsRight = above.Compare(slot, below.KeyAt(0)) == 0;
  const bool endsRight =
      slot + 1 == above.Count() || above.Compare(slot + 1, below.KeyAt(below.Count() - 1)) >= 0;
  if (!beginsRight || !endsRight) ThrowError("an index page does not fit its parent");
  return child;
}

// Ends on the first entry within the bound, or after the last one of the leaf before that.
void IndexCursor::Seek(const KeyBound& low) {
  m_path.clear();
  Root();
  for (PagePtr page = m_root;; page = GetChild()) {
    // With an inclusive bound, equal entries are not counted as before it, so the search stops at
    // the first of them.
    const size_t before = CountBefore(page->entries, low.key, !low.inclusive);
    if (page->level == 0) {
      m_path.push_back({page, before});
      return;
    }
    // One slot back, because the child before may end with keys that are within the bound. For
    // parent keys 10, 20, 30 and an inclusive bound of 20, `before` is 1 and the way leads through
    // the child of 10.
    m_path.push_back({page, before > 0 ? before - 1 : 0});
  }
}

void IndexCursor::FindEndInLeaf() {
  const auto& [leaf, slot] = m_path.back();
  m_endSlot = CountBefore(leaf->entries, m_high.key, m_high.inclusive);
  // Pages that are reached by many ways could otherwise make a walk as good as endless.
  if (m_endSlot > slot) m_entriesSeen += static_cast<int64_t>(m_endSlot - slot);
  if (m_entriesSeen > m_recordCount) ThrowError("an index has more entries than its table");
}

bool IndexCursor::NextLeaf() {
  // Climbs until a page has another slot, then goes down along the first slots to a leaf. An empty
  // path means that the level is at its end.
  do {
    m_path.pop_back();
    if (m_path.empty()) return false;
  } while (++m_path.back().slot == m_path.back().page->entries.Count());
  while (m_path.back().page->level > 0) m_path.push_back({GetChild(), 0});
  return true;
}

void IndexCursor::SetRange(const KeyBound& low, KeyBound high) {
  // Set again only at the end, so that Next returns false if the search throws halfway.
  m_walking = false;
  m_high = std::move(high);
  m_entriesSeen = 0;
  Seek(low);
  FindEndInLeaf();
  m_walking = true;
}

bool IndexCursor::Next(int32_t* record) {
  while (m_walking) {
    auto& [leaf, slot] = m_path.back();
    if (slot < m_endSlot) {
      *record = leaf->entries.records[slot++];
      return true;
    }
    // Should the next leaf be damaged, the path is left half made.
    m_walking = false;
    // An end slot inside the leaf means that the next entry is beyond the high bound. Only when
    // the whole leaf is within it can the next leaf have more.
    if (m_endSlot < leaf->entries.Count() || !NextLeaf()) break;
    FindEndInLeaf();
    m_walking = true;
  }
  return false;
}

std::optional<Key> IndexCursor::FirstKey() {
  // The search below replaces the path, so a walk under way ends here and needs a new SetRange.
  m_walking = false;
  if (Root().entries.Count() == 0) return std::nullopt;
  // The root has this key too, but the way down checks it.
  Seek({});
  return m_path.back().page->entries.KeyAt(0);
}

std::optional<Key> IndexCursor::LastKey() {
  m_walking = false;
  if (Root().entries.Count() == 0) return std::nullopt;
  // Relies on an empty key being equal to every entry: as equal ones then count as before the
  // bound, each level takes its last slot.
  Seek({.key = {}, .inclusive = false});
  const IndexEntries& entries = m_path.back().page->entries;
  return entries.KeyAt(entries.Count() - 1);
}

}  // namespace tabrinx::cdf
