// A Huffman tree as it is written. The codes are not canonical: the shape of the tree gives them.
//
//   6-bit groups     number of leaves
//   6-bit groups     leaf width w
//   2 bits each      inner nodes, breadth first: is the left child a leaf? is the right child?
//   w bits each      the symbols of the leaves, breadth first
//
// A code is the branches from the root, 0 for left. The code of a sole leaf has no bits.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "cdfutilitylib/encoders/bit_writer.h"

namespace tabrinx::cdf {

struct HuffmanCode {
  uint32_t bits = 0;  // the branch at the root is bit 0
  int length = 0;
};

// Builds the best code for a histogram. Part of a stream encoder, and used by its thread.
class HuffTree {
 public:
  static constexpr int kMaxCodeLength = 24;

  // `counts` has an entry for each symbol, and not only zeros. Returns the bits that the counted
  // symbols will take, plus an estimate for the tree.
  uint64_t Build(std::span<const uint32_t> counts);

  // By symbol. Throws Error if one would be longer than kMaxCodeLength.
  std::vector<HuffmanCode> Codes() const;

  void Write(CdfWrtBitStream* writer) const;

  // The place of a counted symbol among the written leaves.
  int LeafIndex(int symbol) const;

 private:
  struct Node {
    uint64_t weight = 0;
    int symbol = 0;  // of a leaf
    int left = 0;    // of an inner node
    int right = 0;
  };

  bool IsLeaf(int node) const { return node < m_leafCount; }
  int Root() const { return static_cast<int>(m_nodes.size()) - 1; }

  // The leaves and then the inner nodes, both lightest first.
  std::vector<Node> m_nodes;
  int m_leafCount = 0;
  int m_leafWidth = 0;
  size_t m_alphabetSize = 0;
};

}  // namespace tabrinx::cdf
