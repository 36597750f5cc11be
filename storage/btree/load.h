#pragma once

#include <cstdint>

#include "storage/btree/page_file.h"
#include "system/files/external_sort.h"

namespace tabrinx {

// Collects (key, object id) pairs in any order and writes them as a tree, bottom up: the leaves
// from node 2 on, then each level above them, with every node but the last of a level full.
class MTLoader final : private SortFunction<ExternalSort::SortElement> {
 public:
  explicit MTLoader(const MTKeyFormat& format) : m_format(format) {}

  HRESULT Init();
  HRESULT Add(MTKeyView key, uint32_t objectId);
  // `pages` is a file that was just created.
  HRESULT WriteTree(MTPageFile& pages);

 private:
  int32_t Compare(const ExternalSort::SortElement& a, const ExternalSort::SortElement& b) override;
  HRESULT AppendNextPair(MTNode& leaf);

  const MTKeyFormat m_format;
  ExternalSort m_sorter;
  uint64_t m_pairCount = 0;
};

}  // namespace tabrinx
