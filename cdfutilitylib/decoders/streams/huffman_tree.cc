/*
 * Rebuilds a code tree from its shape bits and spreads its upper levels over a lookup table.
 * ReadTree runs ReadShape first, because the longest code sets the table size and FillTable walks
 * m_nodes. Find then settles codes of up to kMaxTableBits in one step and follows m_nodes for
 * longer ones.
 */
#include "cdfutilitylib/decoders/streams/huffman_tree.h"

#include <algorithm>
#include <cassert>

namespace tabrinx::cdf {
namespace {

// A geometry chunk reads from a dozen trees in turn, and their tables should share the cache.
constexpr unsigned kMaxTableBits = 10;

}  // namespace

void HuffTreeReader::ReadTree(CdfRdBitStream& bits, uint32_t leafCount) {
  assert(leafCount >= 1);
  const unsigned longestCode = leafCount > 1 ? ReadShape(bits, leafCount) : 0;
  const unsigned tableBits = std::min(longestCode, kMaxTableBits);
  m_table.resize(size_t{1} << tableBits);
  m_tableMask = m_table.size() - 1;
  // A single leaf fills a table of one entry with depth 0, so Find never looks at m_nodes, which
  // may still hold an earlier tree.
  FillTable({.isLeaf = leafCount == 1}, 0, tableBits);
}

// Returns the length of the longest code.
unsigned HuffTreeReader::ReadShape(CdfRdBitStream& bits, uint32_t leafCount) {
  const uint32_t nodeCount = leafCount - 1;
  bits.Require(uint64_t{2} * nodeCount);
  m_nodes.assign(nodeCount, {});

  uint32_t nextLeaf = 0;
  uint32_t nextNode = 1;
  for (uint32_t i = 0; i < nodeCount; ++i) {
    // No earlier node leads to node i. With 3 leaves and the root bits 1 1, nextNode is still 1
    // when i reaches 1.
    if (i == nextNode) ThrowError("a code tree has too few leaves");
    const auto depth = static_cast<uint8_t>(m_nodes[i].depth + 1);
    if (depth > kMaxCodeLength) ThrowError("a code tree is too deep");
    for (Link& child : m_nodes[i].children) {
      if (bits.ReadBit()) {
        child = {nextLeaf++, depth, true};
        continue;
      }
      if (nextNode == nodeCount) ThrowError("a code tree has too many leaves");
      m_nodes[nextNode].depth = depth;
      child = {nextNode++, depth, false};
    }
  }
  // Nodes are stored breadth first, so the last one is among the deepest and its children end the
  // longest codes.
  return m_nodes.back().depth + 1;
}

void HuffTreeReader::FillTable(Link link, uint32_t code, unsigned tableBits) {
  const uint32_t nextBit = uint32_t{1} << link.depth;
  if (link.isLeaf || link.depth == tableBits) {
    // The first bit of a code is the lowest, so its entries differ only from bit link.depth up.
    // With 3 table bits, the code 1 of depth 2 fills entries 1 and 5.
    for (size_t i = code; i < m_table.size(); i += nextBit) m_table[i] = link;
    return;
  }
  FillTable(m_nodes[link.index].children[0], code, tableBits);
  FillTable(m_nodes[link.index].children[1], code | nextBit, tableBits);
}

}  // namespace tabrinx::cdf
