#pragma once

#include <cstdint>

#include "storage/btree/mt_index.h"
#include "storage/btree/page_file.h"

namespace tabrinx {

// Reads a node that must lie on `level` (0 is the root's) and, unless it is the root, hold entries.
// E_UNEXPECTED when it is anything else, which bounds every descent through a damaged file.
inline HRESULT ReadTreeNode(MTPageFile& pages, uint32_t index, uint32_t level, MTNode* node) {
  RETURN_IF_FAILED(pages.ReadNode(index, node));
  const bool isInternal = level + 1 < pages.GetHeader().numLevels;
  if (node->IsInternal() != isInternal) return E_UNEXPECTED;
  if (level == 0)
    return node->IsLastNode() && !(isInternal && node->IsEmpty()) ? S_OK : E_UNEXPECTED;
  return index == MTPageFile::kRootIndex || node->IsEmpty() ? E_UNEXPECTED : S_OK;
}

// A position among the leaf entries of an open file that does not change meanwhile.
class MTCursor {
 public:
  explicit MTCursor(MTPageFile& pages) : m_pages(pages) {}

  // Goes to the first entry for whose key `isBefore` is false.
  template <class IsBefore>
  HRESULT Seek(IsBefore isBefore) {
    uint32_t index = MTPageFile::kRootIndex;
    for (uint32_t level = 0; level < m_pages.GetHeader().numLevels; ++level) {
      RETURN_IF_FAILED(ReadTreeNode(m_pages, index, level, &m_node));
      m_position = m_node.PartitionPoint([&](uint32_t i) { return isBefore(m_node.Key(i)); });
      index = m_node.Child(m_position);
    }
    return S_OK;
  }

  HRESULT First() {
    return Seek([](MTKeyView) { return false; });
  }

  // Calls `visit(key, objectId)` for the entries from here on while `isWanted(key)` holds, and
  // stops at the first one for which it does not. That must never turn from false to true.
  // Also stops when `visit` answers kEnoughKeys.
  template <class IsWanted, class Visit>
  HRESULT VisitWhile(IsWanted isWanted, Visit visit) {
    for (uint32_t leaves = 0; leaves < m_pages.GetNodeCount(); ++leaves) {
      const uint32_t count = m_node.GetKeyCount();
      const bool wantsAll = m_position == count || isWanted(m_node.LastKey());
      for (; m_position < count; ++m_position) {
        if (!wantsAll && !isWanted(GetKey())) return S_OK;
        const HRESULT visited = visit(GetKey(), m_node.Value(m_position));
        if (FAILED(visited) || visited == kEnoughKeys) return visited;
      }
      if (m_node.IsLastNode()) return S_OK;
      m_position = 0;
      RETURN_IF_FAILED(ReadTreeNode(m_pages, m_node.GetNextNodeIndex(),
                                    m_pages.GetHeader().numLevels - 1, &m_node));
    }
    return E_UNEXPECTED;  // The chain of leaves is a ring.
  }

  bool AtEnd() const { return m_position == m_node.GetKeyCount(); }
  MTKeyView GetKey() const { return m_node.Key(m_position); }
  const MTNode& GetLeaf() const { return m_node; }

 private:
  MTPageFile& m_pages;
  MTNode m_node;
  uint32_t m_position = 0;
};

}  // namespace tabrinx
