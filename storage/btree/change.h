#pragma once

#include <array>
#include <cstdint>

#include "storage/btree/page_file.h"

namespace tabrinx {

// One insertion or deletion in a file whose changes have begun, with the path from the root to the
// leaf that it works on. After a failure the cached pages are no tree any more.
class MTChange {
 public:
  MTChange(MTPageFile& pages, const MTKeyFormat& format) : m_pages(pages), m_format(format) {}

  // S_FALSE when the entry was there already.
  HRESULT Insert(MTKeyView key, uint32_t objectId);
  // S_FALSE when there was no such entry.
  HRESULT Delete(MTKeyView key, uint32_t objectId);

 private:
  struct Step {
    MTNode node;
    // The entry in a leaf. Otherwise the child that the path takes, and so the key that is its
    // separator; the key count only for the last child of the last node of a level.
    uint32_t position = 0;
  };

  // S_OK when the pair is present, S_FALSE when the path leads to where it belongs.
  HRESULT Locate(MTKeyView key, uint32_t objectId);
  HRESULT ChooseChild(uint32_t level, MTKeyView key, uint32_t objectId);
  HRESULT GetHighObjectId(uint32_t index, uint32_t level, uint32_t* objectId);

  HRESULT InsertAtLevel(uint32_t level, MTKeyView key, uint32_t value);
  HRESULT SplitRoot(MTKeyView key, uint32_t value);
  HRESULT SplitInThree(uint32_t level, MTNode& brother, MTKeyView key, uint32_t value);

  HRESULT DeleteAtLevel(uint32_t level);
  HRESULT RefillFromBrother(uint32_t level);
  HRESULT DropLastNode(uint32_t level);
  HRESULT CollapseRoot();

  // Gives the node of `level`, which has a right brother, `key` as its separator.
  HRESULT UpdateParentKey(uint32_t level, MTKeyView key);
  // Moves the path from the last node of `level` to its left neighbour; `last` gets the former.
  HRESULT StepLeft(uint32_t level, MTNode* last);
  HRESULT ReadBrother(uint32_t level, MTNode* brother);
  // Whether the node is among the first `levels` of the path, as only in a damaged file.
  bool IsOnPath(uint32_t index, uint32_t levels) const;

  HRESULT AllocateNode(MTNode* node);
  void FreeNode(MTNode& node);

  uint32_t LeafLevel() const { return m_pages.GetHeader().numLevels - 1; }

  MTPageFile& m_pages;
  const MTKeyFormat& m_format;
  std::array<Step, MTPageFile::kMaxLevels> m_path;
};

}  // namespace tabrinx
