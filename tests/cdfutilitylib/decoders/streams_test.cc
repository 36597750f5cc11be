/*
 * Tests the layers under the decoders: the bit reader, the Huffman tree that takes its shape and
 * codes from it, and the value stream that turns classes and extra bits into numbers. The bits are
 * mostly written out by hand, first bit first, so that the format is checked apart from the writer
 * in TestChunk. StreamValues must set up its stream again before the second reading.
 */
#include <gmock/gmock.h>

#include "cdfutilitylib/decoders/streams/value_stream.h"
#include "tests/cdfutilitylib/decoders/test_chunk.h"

namespace tabrinx::cdf {
namespace {

using testing::ElementsAre;

TEST(BitReader, ReadsLowBitsFirstUpToTheEndOfTheLastWord) {
  const ByteList bytes = {0x05, 0x00, 0x34, 0x12, 0xAB};
  CdfRdBitStream bits(bytes);
  EXPECT_EQ(bits.BytesConsumed(), 0);
  EXPECT_EQ(bits.ReadBits(3), 5);
  EXPECT_FALSE(bits.ReadBit());
  // Four bits are gone, so this takes the low 32 bits of 0xAB12340005 >> 4 = 0xAB1234000.
  EXPECT_EQ(bits.ReadBits(32), 0xB1234000);
  bits.AlignToByte();
  bits.AlignToByte();
  EXPECT_EQ(bits.BytesConsumed(), 5);
  EXPECT_NO_THROW(bits.CheckEnd());
  // Behind the 5 bytes, 24 zero bits fill up to 64. Asking for 25 fails without moving, so 24 can
  // still be read; CheckEnd then finds the position past the data.
  EXPECT_THROW(bits.ReadBits(25), Error);
  EXPECT_EQ(bits.ReadBits(24), 0);
  EXPECT_THROW(bits.ReadBit(), Error);
  EXPECT_THROW(bits.CheckEnd(), Error);
}

TEST(BitReader, ReadsNumbersInGroups) {
  TestChunk chunk;
  // A group has its value bits first and a bit for more on top. 0x21 is 1 with more to come and
  // 0x01 adds 1 << 5, together 33; the bytes 0xAC 0x02 are 44 + (2 << 7) = 300.
  chunk.Field(0x21, 6).Field(0x01, 6).Field(0x02AC, 16).Var(UINT64_MAX).Var(uint64_t{1} << 35);
  const ByteList bytes = chunk.Bytes();
  CdfRdBitStream bits(bytes);
  EXPECT_EQ(bits.ReadVarUint(), 33);
  EXPECT_EQ(bits.ReadVarUint8(), 300);
  EXPECT_EQ(bits.ReadVarUint64(), UINT64_MAX);
  EXPECT_THROW(bits.ReadVarUint(), Error);
  EXPECT_EQ(bits.ReadVarUint64(), uint64_t{1} << 35);
}

std::vector<uint32_t> Leaves(const std::string& shapeAndCodes, uint32_t leafCount, size_t count) {
  const ByteList bytes = TestChunk().Bits(shapeAndCodes).Bytes();
  CdfRdBitStream bits(bytes);
  HuffTreeReader tree;
  tree.ReadTree(bits, leafCount);
  std::vector<uint32_t> leaves(count);
  for (uint32_t& leaf : leaves) leaf = tree.ReadLeaf(bits);
  return leaves;
}

// Each inner node has a leaf on its left.
std::string LopsidedShape(int leafCount) {
  std::string shape;
  for (int i = 2; i < leafCount; ++i) shape += "10";
  return shape + "11";
}

TEST(HuffmanTree, NumbersLeavesBreadthFirst) {
  EXPECT_THAT(Leaves("", 1, 2), ElementsAre(0, 0));
  EXPECT_THAT(Leaves("11  1 0", 2, 2), ElementsAre(1, 0));
  EXPECT_THAT(Leaves("10 11  11 0 10", 3, 3), ElementsAre(2, 0, 1));
  // An inner node has a bit for each child, 1 for a leaf. The root 00 has the inner nodes 01 and
  // 11, which give the leaves 0, 1 and 2. The last 11 lies deepest and gives 3 and 4, at the codes
  // 000 and 001.
  EXPECT_THAT(Leaves("00 01 11 11  000 001 01 10 11", 5, 5), ElementsAre(3, 4, 0, 1, 2));
}

TEST(HuffmanTree, FindsCodesOfEveryLength) {
  for (uint32_t leaf = 0; leaf <= 32; ++leaf) {
    // Leaf n is n ones and a 0, except that leaf 32 has no 0 to end it. The 10 behind it must come
    // out as leaf 1, which shows that exactly the bits of the code were read.
    const std::string code = std::string(leaf, '1') + (leaf < 32 ? "0" : "");
    EXPECT_THAT(Leaves(LopsidedShape(33) + code + "10", 33, 2), ElementsAre(leaf, 1));
  }
}

TEST(HuffmanTree, RefusesWhatIsNoTree) {
  // In turn: the tree closes after two leaves, it needs more than three, it has a code of 33 bits,
  // and it claims far more leaves than its bits describe.
  EXPECT_THROW(Leaves("11 11", 3, 0), Error);
  EXPECT_THROW(Leaves("00 11", 3, 0), Error);
  EXPECT_THROW(Leaves(LopsidedShape(34), 34, 0), Error);
  EXPECT_THROW(Leaves("00", UINT32_MAX, 0), Error);
}

// Reads value by value and as a block, which must agree.
template <class Int>
Nullables<Int> StreamValues(const TestChunk& chunk, size_t count) {
  const ByteList bytes = chunk.Bytes();
  CdfRdBitStream bits(bytes);
  ValueStream<Int> stream;
  stream.Init(bits);
  std::vector<Int> block;
  ByteList nulls;
  stream.DecodeBlock(count, &block, &nulls);
  EXPECT_EQ(bits.BytesConsumed(), bytes.size());

  bits = CdfRdBitStream(bytes);
  stream.Init(bits);
  Nullables<Int> values(count);
  for (size_t i = 0; i < count; ++i) {
    // Compared for nulls as well, so both ways must leave the same filler in a null's place.
    EXPECT_EQ(stream.Next(), block[i]);
    EXPECT_EQ(stream.LastWasNull(), nulls[i]);
    if (!nulls[i]) values[i] = block[i];
  }
  return values;
}

TEST(ValueStream, DecodesLiteralBitsInBothWidths) {
  const struct {
    const char* bits;
    Nullables<int32_t> values;
  } cases[] = {
      // Base 5 and the one length code 8.
      {"0 0 1 101000 0 100000 001000 0001  0 1", {9, 11}},
      // Base 0 and the length codes 0 to 3.
      {"0 0 1 000000 0 001000 010000 00 11 11 00 10 01 11  00 01 10 11", {0, 1, -2, -1}},
      // Base 0 and the length codes 12 and 14.
      {"0 0 1 000000 0 010000 001000 11 0011 0111  0 11 1 11", {14, -16}},
      // The numbers 5, -2 and 0: summed, then on the base 100.
      {"0 0 0 0 110000 001000 10 11 1001 0100 0000  0 0 10 11", {5, 3, 3}},
      {"0 0 1 001001 110000 0 110000 001000 10 11 1001 0100 0000  0 0 10", {105, 98}},
      // No bits for any value.
      {"0 0 0 0 100000 000000", Nullables<int32_t>(100, 0)},
  };
  for (const auto& [bits, values] : cases) {
    EXPECT_EQ(StreamValues<int32_t>(TestChunk().Bits(bits), values.size()), values) << bits;
    EXPECT_EQ(StreamValues<int64_t>(TestChunk().Bits(bits), values.size()),
              Nullables<int64_t>(values.begin(), values.end()));
  }
}

TEST(ValueStream, ANullLeavesTheSumAsItIs) {
  // Without a base the values are running sums. The class 9 with the extra bit 0 is 5 and with 1
  // it is 7, so the null between them leaves 5 + 7 = 12.
  const char* bits = "0 1 100000 0 0 010000 111000 11 1001000 1111111  0 0 1 0 1";
  EXPECT_THAT(StreamValues<int32_t>(TestChunk().Bits(bits), 3), ElementsAre(5, kNull, 12));
}

TEST(ValueStream, ReachesTheEndsOfBothRangesAndWrapsAround) {
  EXPECT_THAT(
      StreamValues<int32_t>(TestChunk().Header(0).Values(0, {INT32_MIN, INT32_MAX, kNull}), 3),
      ElementsAre(INT32_MIN, INT32_MAX, kNull));
  // Each shift makes the value one bit shorter, and its complement has the same length with the
  // other sign.
  for (int shift = 0; shift < 63; ++shift) {
    const int64_t value = 0x5A3C96E1D2B4780F >> shift;
    TestChunk chunk;
    chunk.Header(0, true).Values(0, {value, ~value, INT64_MIN, kNull, INT64_MAX});
    EXPECT_THAT(StreamValues<int64_t>(chunk, 5),
                ElementsAre(value, ~value, INT64_MIN, kNull, INT64_MAX));
  }
  TestChunk wide;
  // The code 158 is 4 * 39 + 2, an even negative number with 39 high bits. 38 ones are written and
  // the leading one is implied; this is the complement of 2^40 - 1.
  wide.Bits("0 0 0 0").Var(1).Var(8).Field(158, 8).Field(~uint64_t{0}, 38);
  EXPECT_THAT(StreamValues<int64_t>(wide, 1), ElementsAre(-(int64_t{1} << 40)));
  TestChunk wrapping;
  wrapping.Bits("0 0 1").Var(INT32_MAX).Bits("0").Var(1).Var(1).Bits("1");
  EXPECT_THAT(StreamValues<int32_t>(wrapping, 1), ElementsAre(INT32_MIN));
}

TEST(ValueStream, RefusesDamagedHeaders) {
  for (const char* bits : {
           "1 0 0 0 100000 000000",                            // a reserved bit
           "0 0 0 1 100000 000000",                            // the other
           "0 0 0 0 010000 100100 11 000000000 100000000",     // length codes of 9 bits
           "0 0 0 0 010000 111000 11 0000000 1111111",         // an undeclared null class
           "0 1 000000 0 0 010000 111000 11 0000000 1000000",  // a null class of another code
           "0 1 010000 0 0 010000 111000 11 0000000 1000000",  // a null class that is not there
           "0 0 0 0 100000 111000 0011111",                    // numbers of 32 bits and a sign
       }) {
    // No value is asked for, so the header alone must be refused.
    EXPECT_THROW(StreamValues<int32_t>(TestChunk().Bits(bits), 0), Error) << bits;
  }
  // Only 32-bit streams may count one class as none, or give a lone null class any code.
  for (const char* bits : {"0 0 0 0 000000 000000", "0 1 000000 0 0 100000 000000"}) {
    EXPECT_NO_THROW(StreamValues<int32_t>(TestChunk().Bits(bits), 1));
    EXPECT_THROW(StreamValues<int64_t>(TestChunk().Bits(bits), 1), Error);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
