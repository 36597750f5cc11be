/*
 * Checks the exact bits that a bit stream packs: fields of a given width, whole words in both byte
 * orders and numbers in continued groups. Expected values are strings of 0 and 1 in writing order,
 * or the flushed bytes. A writer is used again within a test, either going on after a flush or
 * emptied by Reset.
 */
#include "cdfutilitylib/encoders/bit_writer.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/cdfutilitylib/encoders/written_bits.h"

namespace tabrinx::cdf {
namespace {

TEST(BitWriter, PacksFromTheLowestBitAndGoesOnAfterAFlush) {
  CdfWrtBitStream writer;
  EXPECT_EQ(FlushedBytes(writer), Bytes{});
  writer.WriteBits(5, 3);
  writer.WriteBits(1, 1);
  EXPECT_EQ(FlushedBytes(writer), Bytes{0x0D});
  // The flush has not aligned the stream: these zeros start at bit 4, fill the first byte and two
  // more, and the next field starts at bit 24.
  writer.WriteBits(0, 20);
  writer.WriteBits(0xABCD, 16);
  EXPECT_EQ(FlushedBytes(writer), (Bytes{0x0D, 0, 0, 0xCD, 0xAB}));
  EXPECT_EQ(writer.GetBitPosition(), 40u);
}

TEST(BitWriter, WritesWordsInBothByteOrders) {
  CdfWrtBitStream writer;
  writer.WriteUint32(258);
  writer.WriteUint32BE(258);
  EXPECT_EQ(FlushedBytes(writer), (Bytes{2, 1, 0, 0, 0, 0, 1, 2}));
  writer.Reset();
  writer.WriteUint64(0x0807060504030201);
  writer.WriteUint64BE(0x0807060504030201);
  EXPECT_EQ(FlushedBytes(writer), (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 8, 7, 6, 5, 4, 3, 2, 1}));
}

TEST(BitWriter, WritesNumbersInGroups) {
  CdfWrtBitStream writer;
  for (const uint64_t value : {0, 31, 32}) writer.WriteVarUint(value);
  writer.WriteVluint7(127);
  writer.WriteVluint7(300);
  // WriteVarUint puts five value bits in a group, lowest first, then a bit that says whether
  // another group follows, so 31 takes one group and 32 takes two. WriteVluint7 has seven: 300 is
  // 44 with that bit set, then 2.
  EXPECT_EQ(WrittenBits(writer), Bits("000000 111110 000001 100000 11111110 00110101 01000000"));
  writer.Reset();
  writer.WriteVarUint(UINT64_MAX);
  // Twelve full groups hold 60 of the 64 bits; the last one has the other four.
  EXPECT_EQ(WrittenBits(writer), std::string(12 * 6, '1') + "111100");
}

TEST(BitWriter, FieldsOfAnyWidthDropTheBitsAboveThemAndGrowTheBuffer) {
  std::mt19937_64 random(1);
  CdfWrtBitStream writer;
  std::string expected;
  for (int i = 0; i < 3000; ++i) {
    const uint64_t value = random();
    const int width = static_cast<int>(random() % 65);
    writer.WriteBits64(value, width);
    expected += Field(value, width);
    if (i % 7 == 0) {
      writer.AlignToByte();
      expected = Bits(expected + "|");
    }
  }
  EXPECT_EQ(WrittenBits(writer), expected);
}

}  // namespace
}  // namespace tabrinx::cdf
