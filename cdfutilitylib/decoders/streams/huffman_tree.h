// The codes are not canonical: a stream carries the shape of its tree. For n leaves that is
//
//   2 bits   for each of the n - 1 inner nodes, breadth first from the root: the left child, then
//            the right; 1 makes it the next leaf, 0 the next inner node
//
// In a code, 0 leads left and 1 right. A single leaf has no shape, and its code has no bits.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/streams/bit_reader.h"

namespace tabrinx::cdf {

// Reads a tree and finds its leaves by their codes.
class HuffTreeReader {
 public:
  static constexpr unsigned kMaxCodeLength = 32;

  struct Match {
    uint32_t leaf;
    unsigned codeLength;
  };

  // Replaces the tree by one of at least one leaf. Throws Error when the bits describe none.
  void ReadTree(CdfRdBitStream& bits, uint32_t leafCount);

  // The leaf whose code `lookAhead` begins with.
  Match Find(uint64_t lookAhead) const {
    Link link = m_table[lookAhead & m_tableMask];
    while (!link.isLeaf) [[unlikely]] {
        link = m_nodes[link.index].children[lookAhead >> link.depth & 1];
      }
    return {link.index, link.depth};
  }

  uint32_t ReadLeaf(CdfRdBitStream& bits) const {
    const Match match = Find(bits.Peek());
    bits.Skip(match.codeLength);
    return match.leaf;
  }

 private:
  // Leads to a leaf or to an inner node.
  struct Link {
    uint32_t index = 0;
    uint8_t depth = 0;
    bool isLeaf = true;
  };
  struct Node {
    std::array<Link, 2> children;
    uint8_t depth = 0;
  };

  unsigned ReadShape(CdfRdBitStream& bits, uint32_t leafCount);
  void FillTable(Link link, uint32_t code, unsigned tableBits);

  std::vector<Node> m_nodes;
  // Where the first bits of a code lead. The few longer codes go on through m_nodes.
  std::vector<Link> m_table;
  uint64_t m_tableMask = 0;
};

}  // namespace tabrinx::cdf
