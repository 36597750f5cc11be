/*
 * Checks Huffman trees built from symbol counts: the size that Build returns, the written tree and
 * the codes. A written tree has the number of leaves, the symbol width, the shape with two bits
 * for an inner node, breadth first, and the symbols in leaf order. Codes are asked for after
 * Build, which may be called again on the same tree.
 */
#include "cdfutilitylib/encoders/huffman_builder.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "cdfutilitylib/format/error.h"
#include "tests/cdfutilitylib/encoders/written_bits.h"

namespace tabrinx::cdf {
namespace {

using Counts = std::vector<uint32_t>;

std::string TreeBits(const HuffTree& tree) {
  CdfWrtBitStream writer;
  tree.Write(&writer);
  return WrittenBits(writer);
}

std::string CodeOf(const HuffTree& tree, int symbol) {
  const HuffmanCode code = tree.Codes()[symbol];
  return Field(code.bits, code.length);
}

TEST(HuffmanBuilder, ASoleSymbolTakesNoBits) {
  HuffTree tree;
  // Three bits hold the symbol 5. The 16 are the two groups of six bits before it and four flag
  // bits of a stream header, which the tree itself does not write.
  EXPECT_EQ(tree.Build(Counts{0, 0, 0, 0, 0, 9}), 3u + 16);
  EXPECT_EQ(CodeOf(tree, 5), "");
  EXPECT_EQ(TreeBits(tree), Bits("100000 110000 101"));
}

TEST(HuffmanBuilder, ALeafGoesBeforeAnInnerNodeOfItsWeight) {
  HuffTree tree;
  // Four symbols of two bits, the fixed 16, six bits of shape, and 4*1 + 2*2 + 1*3 + 1*3 = 14 bits
  // of codes.
  EXPECT_EQ(tree.Build(Counts{1, 1, 2, 4}), 4u * 2 + 16 + 6 + 14);
  // At both ties, 2 against 1 + 1 and 4 against 2 + 2, the leaf is on branch 1 and the inner node
  // on branch 0.
  EXPECT_EQ(TreeBits(tree), Bits("001000 010000  01 01 11  11 01 10 00"));
  EXPECT_EQ(CodeOf(tree, 3), "1");
  EXPECT_EQ(CodeOf(tree, 2), "01");
  EXPECT_EQ(CodeOf(tree, 1), "000");
  EXPECT_EQ(CodeOf(tree, 0), "001");
  EXPECT_EQ(tree.LeafIndex(3), 0);
  EXPECT_EQ(tree.LeafIndex(0), 3);
}

TEST(HuffmanBuilder, TheWrittenShapeReadBreadthFirstGivesTheCodes) {
  constexpr int kSymbols = 30;
  constexpr int kLeafWidth = 5;
  std::mt19937 random(2);
  HuffTree tree;
  for (uint32_t spread = 1; spread < 200; ++spread) {
    Counts counts(kSymbols);
    // Counts start at 1 because a symbol that does not occur would have no leaf. A small spread
    // gives many ties, a large one uneven trees.
    for (uint32_t& count : counts) count = 1 + random() % spread;
    tree.Build(counts);

    const std::string bits = TreeBits(tree);
    // Skips the number of leaves and the symbol width, one group of six bits each.
    size_t position = 12;
    std::vector<std::string> leafCodes;
    // Nodes leave the queue in the order in which their branch bits were written, so new inner
    // nodes must go to its end.
    for (std::deque<std::string> inner = {""}; !inner.empty(); inner.pop_front()) {
      for (const char branch : {'0', '1'}) {
        const std::string code = inner.front() + branch;
        bits.at(position++) == '1' ? leafCodes.push_back(code) : inner.push_back(code);
      }
    }
    ASSERT_EQ(leafCodes.size(), counts.size());
    for (int symbol = 0; symbol < kSymbols; ++symbol) {
      const int leaf = tree.LeafIndex(symbol);
      EXPECT_EQ(bits.substr(position + leaf * kLeafWidth, kLeafWidth), Field(symbol, kLeafWidth));
      EXPECT_EQ(CodeOf(tree, symbol), leafCodes[leaf]);
    }
  }
}

TEST(HuffmanBuilder, RefusesCodesOfMoreThan24Bits) {
  Counts counts;
  // Powers of two give the deepest tree, a chain: 25 symbols put the lightest at depth 24, and one
  // more at 25. Build accepts that; asking for the codes throws.
  for (int i = 0; i < 25; ++i) counts.push_back(1u << i);
  HuffTree tree;
  tree.Build(counts);
  EXPECT_EQ(tree.Codes()[0].length, 24);
  counts.push_back(1u << 25);
  tree.Build(counts);
  EXPECT_THROW(tree.Codes(), Error);
}

}  // namespace
}  // namespace tabrinx::cdf
