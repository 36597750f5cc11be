/*
 * Checks the stream of integers on which the chunks are built. Values are added, Analyze picks the
 * cheapest form, and the header and then the values are written. The form stores values less a
 * base, or differences from the previous value, as Huffman-coded categories with extra bits.
 */
#include "cdfutilitylib/encoders/stream_encoder.h"

#include <gtest/gtest.h>

#include "tests/cdfutilitylib/encoders/written_bits.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {
namespace {

using std::nullopt;

// The cost that Analyze returns, the bits without padding, and the same stream as whole bytes.
struct Written {
  uint64_t cost;
  std::string bits;
  Bytes bytes;
};

template <typename T>
Written Write(const Nullable<T>& values) {
  StreamEncoder<T> stream;
  for (const std::optional<T>& value : values) value ? stream.Add(*value) : stream.AddNull();
  // Analyze needs all values and must come before the header, which describes the form it chose.
  const uint64_t cost = stream.Analyze();
  CdfWrtBitStream writer;
  stream.WriteHeader(&writer);
  stream.EncodeRemainingValues(&writer);
  return {cost, WrittenBits(writer), FlushedBytes(writer)};
}

TEST(StreamEncoder, Categories) {
  // A category is four times the position of the top bit, plus 2 for a negative value, plus the
  // lowest bit. A negative value takes the top bit of its complement, so INT32_MIN gives 4 * 30 +
  // 2.
  const std::pair<int32_t, int> cases[] = {{0, 0}, {1, 1}, {-2, 2},          {-1, 3},
                                           {2, 4}, {4, 8}, {INT32_MAX, 121}, {INT32_MIN, 122}};
  for (const auto& [value, category] : cases) EXPECT_EQ(ValueCategory(value), category) << value;
  EXPECT_EQ(ValueCategory<int64_t>(INT64_MIN + 1), 251);
}

TEST(StreamEncoder, TakesDifferencesWhereTheyAreCheapest) {
  // The differences are 5, 1, 1, 1: 26 bits of header, a one-bit code for each and one extra bit
  // for the 5.
  const Written written = Write<int32_t>({5, 6, 7, 8});
  EXPECT_EQ(written.cost, 31u);
  EXPECT_EQ(written.bits.size(), 31u);
  EXPECT_EQ(written.bytes, (Bytes{0x20, 0x10, 0x47, 0x06}));
}

TEST(StreamEncoder, TakesTheMeanAsBaseWhereThatIsCheapest) {
  const Written equal = Write<int32_t>({9, 9, 9});
  // The cost leaves out the six bits that hold the base 9, so the stream is longer than its cost.
  EXPECT_EQ(equal.cost, 17u);
  EXPECT_EQ(equal.bits.size(), 23u);
  EXPECT_EQ(equal.bytes, (Bytes{0x4C, 0x04, 0x01}));

  // The base is -5 and the rests are 0, 0 and -1. Written as an unsigned 32-bit number, the base
  // takes seven groups, 42 of the 67 bits.
  const Written negative = Write<int32_t>({-5, -5, -6});
  EXPECT_EQ(negative.bits.size(), 67u);
  EXPECT_EQ(negative.bytes, (Bytes{0xDC, 0xFF, 0xFF, 0xFF, 0xFF, 0x81, 0x20, 0xCC, 0x04}));
}

TEST(StreamEncoder, EqualCostsGoToTheValuesThemselves) {
  EXPECT_EQ(Write<int32_t>({1}).bits, Bits("0 0 1 000000 0  100000 100000 1"));
}

TEST(StreamEncoder, NullsHaveTheLastCategoryAndDoNotMoveThePreviousValue) {
  // The differences are all 1; the null is the lighter, second leaf.
  EXPECT_EQ(Write<int32_t>({1, 2, nullopt, 3}).bits,
            Bits("0 1 100000 0 0  010000 111000 11 1000000 1111111  0 0 1 0"));
  EXPECT_EQ(Write<int32_t>({nullopt, nullopt}).bits, Bits(NullStream(7)));
  EXPECT_EQ(Write<int64_t>({nullopt}).bits, Bits(NullStream(8)));
}

TEST(StreamEncoder, NoValuesHaveTheHeaderOfOneZero) {
  // A sole symbol takes no bits, so the header is the whole stream in both cases.
  EXPECT_EQ(Write<int32_t>({}).bits, Write<int32_t>({0}).bits);
}

TEST(StreamEncoder, ExtraBitsOfWideValuesFollowTheirCode) {
  // Categories 160 and 162; a negative value stores the bits of its complement.
  constexpr int64_t kValue = (int64_t{1} << 40) + 6;
  EXPECT_EQ(Write<int64_t>({kValue, -kValue}).bits,
            Bits("0 0 1 000000 0  010000 000100 11" + Field(162, 8) + Field(160, 8) +  //
                 "1" + Field(3, 39) + "0" + Field(2, 39)));
}

}  // namespace
}  // namespace tabrinx::cdf
