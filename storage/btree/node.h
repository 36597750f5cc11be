// One page of a B-tree index file (4096 bytes). With m = (4096 - 12) / (key size + 4):
//
//   0            u32       right brother on the same level, 0 for the last node of a level
//   4            u32       number of entries n, at most m
//   8            u32       left index: the child left of key 0, or 0 in a leaf
//   12           m * u32   value i: an object id in a leaf, else the child right of key i
//   12 + 4 * m   m keys
//
// Unused values, keys and the rest of the page are zero.
//
// Leaf entries ascend by key, then object id. In an internal node key i is the highest key below
// child i, where child 0 is the left index and child i + 1 is value i. The last child has no key:
// it is child 0 of the right brother once more, and really belongs to the node only in the last
// node of a level. A free node is empty and names the next free node as its brother.

#pragma once

#include <cassert>
#include <cstdint>
#include <utility>
#include <vector>

#include "platform/little_endian.h"
#include "storage/btree/key.h"

namespace tabrinx {

struct MTNodeLayout {
  static constexpr uint32_t kNextOffset = 0;
  static constexpr uint32_t kCountOffset = 4;
  static constexpr uint32_t kLinkOffset = 8;
  static constexpr uint32_t kValueOffset = 12;
  static constexpr uint32_t kValueSize = 4;

  MTNodeLayout(uint32_t nodeSize, uint32_t keySize)
      : nodeSize(nodeSize),
        keySize(keySize),
        maxKeys((nodeSize - kValueOffset) / (keySize + kValueSize)),
        minKeys(maxKeys / 2),
        keyOffset(kValueOffset + kValueSize * maxKeys) {}

  uint32_t nodeSize;
  uint32_t keySize;
  uint32_t maxKeys;
  uint32_t minKeys;
  uint32_t keyOffset;
};

// A page in the cache of an MTPageFile.
struct MTPage {
  std::vector<uint8_t> bytes;
  uint32_t index = 0;
  uint32_t users = 0;
  bool changed = false;
  bool recentlyUsed = false;
};

// A view of a cached page that keeps it in the cache. It must be gone before its MTPageFile is
// closed or refreshed. Positions and counts are the caller's to keep within the node; only
// assertions check them, as no sanitizer sees an overrun inside a page.
class MTNode {
 public:
  MTNode() = default;
  MTNode(MTPage* page, const MTNodeLayout* layout) : m_page(page), m_layout(layout) {
    ++page->users;
  }
  MTNode(MTNode&& other) noexcept { *this = std::move(other); }
  MTNode& operator=(MTNode&& other) noexcept {
    std::swap(m_page, other.m_page);
    std::swap(m_layout, other.m_layout);
    return *this;
  }
  ~MTNode() {
    if (m_page != nullptr) --m_page->users;
  }

  uint32_t GetNodeIndex() const { return m_page->index; }
  uint32_t GetNextNodeIndex() const { return Word(MTNodeLayout::kNextOffset); }
  uint32_t GetKeyCount() const { return Word(MTNodeLayout::kCountOffset); }
  uint32_t GetLeftIndex() const { return Child(0); }
  bool IsEmpty() const { return GetKeyCount() == 0; }
  bool IsFull() const { return GetKeyCount() == m_layout->maxKeys; }
  bool IsInternal() const { return GetLeftIndex() != 0; }
  bool IsLastNode() const { return GetNextNodeIndex() == 0; }
  bool Underflows() const { return GetKeyCount() < m_layout->minKeys && !IsLastNode(); }

  uint32_t Child(uint32_t position) const {
    assert(position <= GetKeyCount());
    return Word(MTNodeLayout::kLinkOffset + position * MTNodeLayout::kValueSize);
  }
  uint32_t Value(uint32_t position) const { return Child(position + 1); }
  MTKeyView Key(uint32_t position) const {
    assert(position < GetKeyCount());
    return {KeyBytes(position), m_layout->keySize};
  }
  MTKeyView LastKey() const { return Key(GetKeyCount() - 1); }

  // The first position from `low` on for which `isBefore(position)` is false, or the key count.
  template <class IsBefore>
  uint32_t PartitionPoint(IsBefore isBefore, uint32_t low = 0) const {
    for (uint32_t high = GetKeyCount(); low < high;) {
      const uint32_t middle = low + (high - low) / 2;
      if (isBefore(middle)) {
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    return low;
  }

  void SetNextNodeIndex(uint32_t index) { SetWord(MTNodeLayout::kNextOffset, index); }
  void SetLeftIndex(uint32_t index) { SetWord(MTNodeLayout::kLinkOffset, index); }
  void SetKey(uint32_t position, MTKeyView key);
  void Insert(uint32_t position, MTKeyView key, uint32_t value);
  void Append(MTKeyView key, uint32_t value) { Insert(GetKeyCount(), key, value); }
  void Remove(uint32_t position) { CloseGap(position, 1); }
  // Moves entries to or from the right brother until this node has `count` of them.
  void ShareWith(MTNode& brother, uint32_t count);
  // Repeats the last child of an internal node as its right brother's left index.
  void LinkTo(MTNode& brother) const;
  void CopyFrom(const MTNode& other);
  void Clear();

 private:
  uint32_t Word(uint32_t offset) const {
    return LoadLittleEndian<uint32_t>(m_page->bytes.data() + offset);
  }
  void SetWord(uint32_t offset, uint32_t value) {
    StoreLittleEndian<uint32_t>(m_page->bytes.data() + offset, value);
    m_page->changed = true;
  }
  uint8_t* ValueBytes(uint32_t position) const {
    return m_page->bytes.data() + MTNodeLayout::kValueOffset + position * MTNodeLayout::kValueSize;
  }
  uint8_t* KeyBytes(uint32_t position) const {
    return m_page->bytes.data() + m_layout->keyOffset + position * m_layout->keySize;
  }

  void OpenGap(uint32_t position, uint32_t count);
  void CloseGap(uint32_t position, uint32_t count);
  void CopyEntries(uint32_t position, const MTNode& source, uint32_t from, uint32_t count);
  void TakeEntries(uint32_t position, MTNode& source, uint32_t from, uint32_t count);

  MTPage* m_page = nullptr;
  const MTNodeLayout* m_layout = nullptr;
};

}  // namespace tabrinx
