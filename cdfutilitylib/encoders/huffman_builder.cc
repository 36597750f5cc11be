/*
 * Builds a Huffman tree from symbol counts, derives the codes from its shape and writes that
 * shape. Build must run first, because it fills the node array that the other methods read: leaves
 * in front, inner nodes behind them, the root last. Every inner node lies behind its children, so
 * a walk from the root down the indices meets parents before children.
 */
#include "cdfutilitylib/encoders/huffman_builder.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <utility>

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// What the leaf count and the leaf width are reckoned to take.
constexpr uint64_t kEstimatedHeaderBits = 16;

}  // namespace

uint64_t HuffTree::Build(std::span<const uint32_t> counts) {
  m_alphabetSize = counts.size();
  m_nodes.clear();
  for (size_t symbol = 0; symbol < counts.size(); ++symbol) {
    if (counts[symbol] != 0) m_nodes.push_back({counts[symbol], static_cast<int>(symbol)});
  }
  assert(!m_nodes.empty());
  m_leafCount = static_cast<int>(m_nodes.size());
  // Before the sort the last node still has the highest symbol, so its width fits them all. The 1
  // keeps the width from being 0 when the only symbol is 0.
  m_leafWidth = static_cast<int>(std::bit_width(static_cast<unsigned>(m_nodes.back().symbol) | 1));
  std::ranges::sort(m_nodes, {}, [](const Node& n) { return std::pair(n.weight, n.symbol); });

  // Leaves and inner nodes are each taken in their order, and the one taken later becomes the left
  // child. So both, read backwards, are in breadth-first order, which Write counts on.
  int nextLeaf = 0;
  int nextInner = m_leafCount;
  const auto takeLightest = [&] {
    if (nextLeaf == m_leafCount) return nextInner++;
    // An index past the root means that no merged node is waiting, so the next lightest must be a
    // leaf.
    if (nextInner > Root()) return nextLeaf++;
    return m_nodes[nextLeaf].weight <= m_nodes[nextInner].weight ? nextLeaf++ : nextInner++;
  };
  uint64_t cost = kEstimatedHeaderBits + m_leafCount * m_leafWidth + 2 * (m_leafCount - 1);
  for (int merge = 1; merge < m_leafCount; ++merge) {
    Node inner;
    inner.right = takeLightest();
    inner.left = takeLightest();
    inner.weight = m_nodes[inner.left].weight + m_nodes[inner.right].weight;
    m_nodes.push_back(inner);
    // Each merge puts the symbols below it one bit deeper, so the inner weights add up to the
    // length of all codes. Counts of 1, 2 and 4 merge to 3 and then 7: 10 bits, or 1*2 + 2*2 +
    // 4*1.
    cost += inner.weight;
  }
  return cost;
}

std::vector<HuffmanCode> HuffTree::Codes() const {
  std::vector<HuffmanCode> ofNodes(m_nodes.size());
  for (int node = Root(); !IsLeaf(node); --node) {
    const auto [bits, length] = ofNodes[node];
    // Only inner nodes come here, so a leaf may still have a code of exactly kMaxCodeLength bits.
    if (length == kMaxCodeLength) ThrowError("a Huffman code would be too long");
    ofNodes[m_nodes[node].left] = {bits, length + 1};
    ofNodes[m_nodes[node].right] = {bits | 1u << length, length + 1};
  }
  std::vector<HuffmanCode> codes(m_alphabetSize);
  for (int leaf = 0; leaf < m_leafCount; ++leaf) codes[m_nodes[leaf].symbol] = ofNodes[leaf];
  return codes;
}

void HuffTree::Write(CdfWrtBitStream* writer) const {
  writer->WriteVarUint(m_leafCount);
  writer->WriteVarUint(m_leafWidth);
  for (int node = Root(); node >= 0; --node) {
    if (IsLeaf(node)) {
      writer->WriteBits(m_nodes[node].symbol, m_leafWidth);
    } else {
      writer->WriteBit(IsLeaf(m_nodes[node].left));
      writer->WriteBit(IsLeaf(m_nodes[node].right));
    }
  }
}

int HuffTree::LeafIndex(int symbol) const {
  const std::span<const Node> leaves = std::span(m_nodes).first(m_leafCount);
  const auto leaf = std::ranges::find(leaves, symbol, &Node::symbol);
  assert(leaf != leaves.end());
  // Leaves are written from the back of the array, so the place counts from its end: of three
  // leaves, the lightest has place 2.
  return static_cast<int>(leaves.end() - leaf) - 1;
}

}  // namespace tabrinx::cdf
