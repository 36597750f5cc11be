/*
 * Assembles chunks of the older format field by field and compares what decodes from them with
 * values written out literally. A test declares its streams, writes flags and stream headers,
 * aligns, and then writes codes through the same streams, so the order of the calls is itself the
 * layout under test. Field and ShapeField supply the table and field settings, and the method text
 * passed to them has to match the layout of the chunk. Expected shapes are put together by a
 * second Assembler as bare words and doubles.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>

#include "tests/cdfutilitylib/by_hand/decoded.h"

namespace tabrinx::cdf::by_hand {
namespace {

using testing::ElementsAre;
using Type = CdfFieldType;

// These origins and steps fix the coordinate arithmetic of the shape tests: x is 100 + 0.5 * code,
// y is 200 + 0.5 * code and Z is 0.25 * code - 1. Changing one of them changes the expected
// points. The method has to be a GUID text that parses, since its value is taken at once.
Source Field(Type type, std::u16string_view method,
             StringEncoding encoding = StringEncoding::kLittleEndian16) {
  Source source;
  source.table.version = 0x0901;
  source.table.stringEncoding = encoding;
  source.table.xyResolution = 0.5;
  source.table.xOrigin = 100;
  source.table.yOrigin = 200;
  source.table.zResolution = 0.25;
  source.table.zOrigin = -1;
  source.field.type = type;
  source.field.method = GuidFromText(method).value();
  return source;
}

Source ShapeField(uint32_t shapeType, std::u16string_view method) {
  Source source = Field(Type::kGeometry, method);
  source.field.shapeType = shapeType;
  return source;
}

template <class Int>
void ExpectIntegers(Type type, std::u16string_view plainMethod, std::u16string_view runMethod) {
  constexpr int kWidth = 8 * sizeof(Int);
  // This is 2^29 or 2^61, so the codes have to span nearly the whole width of Int.
  constexpr Int kLarge = Int{1} << (kWidth - 3);
  Stream values = {kWidth, -9};
  Assembler plain = Assembler::Chunk();
  plain.Header(values).Align().Put(values, {kLarge, kNull, -9});
  EXPECT_THAT(Field(type, plainMethod).Decode<std::vector<Int>>(plain, 3),
              ElementsAre(kLarge, kNull, -9));

  // The headers come in the other order than the codes.
  Stream runValues = {kWidth}, runs = {kWidth, kLarge};
  Assembler grouped = Assembler::Chunk();
  grouped.Header(runs).Header(runValues).Align();
  // A run number counts the repetitions after the first value: the null with 0 fills one place and
  // -kLarge with 1 fills two, which makes the three values asked for. Each run number directly
  // follows the value it belongs to.
  grouped.Put(runValues, {kNull}).Put(runs, {0}).Put(runValues, {-kLarge}).Put(runs, {1});
  EXPECT_THAT(Field(type, runMethod).Decode<std::vector<Int>>(grouped, 3),
              ElementsAre(kNull, -kLarge, -kLarge));
}

TEST(OlderFormatByHand, IntegersOfBothWidthsPlainAndInRuns) {
  ExpectIntegers<int32_t>(Type::kInt32, u"{C682F4E4-5B79-421F-A3CC-1CA9632D5044}",
                          u"{0EA100F5-6463-4C5C-A2A7-006C6CF187EA}");
  ExpectIntegers<int64_t>(Type::kInt64, u"{9710052E-4565-493D-BDCB-5273C15C0C4C}",
                          u"{CF0843E2-572B-4934-98EF-365150272882}");
}

TEST(OlderFormatByHand, DoublesWithAnExponentEach) {
  const auto decode = [](int mode, int64_t mantissa, int exponent) {
    Stream mantissas = {64}, exponents;
    Assembler chunk = Assembler::Chunk();
    chunk.Flags("0").Bits(mode, 4).Header(mantissas).Header(exponents).Align();
    // A null mantissa is not followed by an exponent, so the single exponent belongs to the second
    // value.
    chunk.Put(mantissas, {kNull, mantissa}).Put(exponents, {exponent});
    return Field(Type::kDouble, u"{A5B23CCE-37FD-4338-A8EB-819B301EE4F1}")
        .Decode<std::vector<double>>(chunk, 2);
  };
  // The mantissa is multiplied by the double nearest to 0.1, and 3 * 0.1 is not the double nearest
  // to 0.3. The comparison is exact, so decoding by 3 / 10 would fail here.
  EXPECT_THAT(decode(14, 3, -1), ElementsAre(kNull, 0.30000000000000004));
  EXPECT_THAT(decode(0, -7, 5), ElementsAre(kNull, -700000));
  // In mode 15 the two codes are the raw parts of a double. 0xBFF is the sign bit 0x800 with the
  // biased exponent 0x3FF, and 2^50 of 2^52 is the fraction 0.25, hence -1.25.
  EXPECT_THAT(decode(15, int64_t{1} << 50, 0xBFF), ElementsAre(kNull, -1.25));
}

TEST(OlderFormatByHand, Dates) {
  Stream seconds = {64};
  Assembler chunk = Assembler::Chunk();
  // Whole seconds come from the stream and the milliseconds follow as 10 plain bits: 60 * 1000 + 5
  // = 60005.
  chunk.Flags("0 10").Header(seconds).Align().Put(seconds, {60}).Bits(5, 10);
  EXPECT_THAT(Field(Type::kDateTime, u"{F9D26385-96E4-46EA-8847-D2032C7F9354}")
                  .Decode<std::vector<datetime_t>>(chunk, 1),
              ElementsAre(datetime_t(60005)));
}

constexpr std::u16string_view kSymbolMethod = u"{8DF92473-4CD6-4BB5-BE23-9B2B08ED8DBF}";

TEST(OlderFormatByHand, SymbolsInEachEncodingWithRunsOfNulls) {
  // A symbol's value is its bytes read as a little-endian number, whatever the encoding.
  const struct {
    StringEncoding encoding;
    int atomSize;
    uint64_t a, other;
    std::u16string text;
  } cases[] = {{StringEncoding::kLittleEndian16, 2, 0x41, 0x20AC, u"A€A"},
               {StringEncoding::kBigEndian16, 2, 0x4100, 0xAC20, u"A€A"},
               {StringEncoding::kLittleEndian32, 4, 0x41, 0x1F600, u"A\U0001F600A"},
               {StringEncoding::kBigEndian32, 4, 0x41000000, 0xF60100, u"A\U0001F600A"}};
  for (const auto& [encoding, atomSize, a, other, text] : cases) {
    Stream runs;
    Assembler chunk = Assembler::Chunk();
    chunk.Flags("1").Var(atomSize).Var(3).Flags("1 1 1").Header(runs);
    // The comb gives the symbols the codes 0, 10 and 11 in the order listed: the letter a, the
    // terminating 0 and the other character.
    chunk.Var(3).Var(8 * atomSize).Comb(3).Each({a, 0, other}, 8 * atomSize).Align();
    // Runs of nulls and runs of texts take turns, each one longer than its number: {1, 1, 0} means
    // two nulls, two texts and one null. The bits then spell a, other, a, end for the first text
    // and just the end for the second, so an empty text stays distinct from a null.
    chunk.Put(runs, {1, 1, 0}).Flags("0 11 0 10  10");
    EXPECT_THAT(Field(Type::kString, kSymbolMethod, encoding).Decode<Texts>(chunk, 5),
                ElementsAre(kNull, kNull, text, u"", kNull));
  }
}

TEST(OlderFormatByHand, WordsSpelledWithTheirOwnCodes) {
  for (const bool withRepeats : {false, true}) {
    Stream repeats;
    Assembler chunk = Assembler::Chunk();
    if (withRepeats) chunk.Header(repeats);
    chunk.Flags("1").Var(2).Var(withRepeats ? 9 : 5).Flags("0");
    // The words "aba", "b", the end and "a" have the codes 0, 10, 110 and 111.
    chunk.Var(4).Var(2).Comb(4).Each({3, 2, 0, 1}, 2).Var(4).Var(2).Var(6);
    chunk.Flags("10").Bits(0, 16).Flags("0").Bits('a', 16).Flags("0").Bits('b', 16);
    // The last three codes spell "aba" out of the one-letter words "a", "b" and "a", which stand
    // earlier in the list.
    chunk.Flags("110  111 10 111").Align();
    if (withRepeats) {
      // The first four bits mark the nulls, here the third value only. The codes 0, 10 and 110
      // give "aba", "b" and the end, thus "abab". The repeat 1 after it fills the second place
      // too, and the null takes neither codes nor a repeat.
      chunk.Flags("0010  0 10 110").Put(repeats, {1}).Flags("111 110").Put(repeats, {0});
      EXPECT_THAT(
          Field(Type::kString, u"{F247BC09-278F-4D3B-A46E-87781219948E}").Decode<Texts>(chunk, 4),
          ElementsAre(u"abab", u"abab", kNull, u"a"));
    } else {
      chunk.Flags("010  0 10 110  111 110");
      EXPECT_THAT(
          Field(Type::kString, u"{D3B0716B-A9EB-4AC1-84ED-2F13F459CCE0}").Decode<Texts>(chunk, 3),
          ElementsAre(u"abab", kNull, u"a"));
    }
  }
}

TEST(OlderFormatByHand, GuidsWithAndWithoutTheirPunctuation) {
  // The explicit length keeps the terminating zero as the seventh symbol, which a view made from
  // the bare literal would drop.
  constexpr std::string_view kSymbols = {"0aB-{}\0", 7};
  Assembler chunk = Assembler::Chunk();
  // The 70 is the length of both texts together, 38 with punctuation and 32 without, and leaves
  // out their terminators.
  chunk.Flags("0").Var(2).Var(70).Var(7).Var(8).Comb(7).Raw(kSymbols).Align();
  for (const std::string_view text :
       {"{0000000a-00B0-0a00-B000-0000000000aB}", "0000000a00B00a00B0000000000000aB"}) {
    for (const char c : text) chunk.Leaf(kSymbols.find(c), 7);
    chunk.Leaf(6, 7);
  }
  const GUID guid = {0xA, 0xB0, 0xA00, {0xB0, 0, 0, 0, 0, 0, 0, 0xAB}};
  // Both field types have to read the same chunk to the same value.
  for (const Type type : {Type::kGuid, Type::kGlobalId}) {
    EXPECT_THAT(Field(type, kSymbolMethod).Decode<std::vector<GUID>>(chunk, 2),
                ElementsAre(guid, guid));
  }
}

TEST(OlderFormatByHand, BlobsPlainAndAsSymbolsAreNoText) {
  // The field claims big-endian text, yet the bytes must come out in the order in which they were
  // stored.
  const Source source =
      Field(Type::kBlob, u"{EE15BFD1-B078-48C0-B990-240F3B80D603}", StringEncoding::kBigEndian16);
  Assembler plain = Assembler::Chunk();
  // The leading word is followed by as many further words as it says, and their values reach no
  // blob. The 132 is the sum of the lengths 2, 0 and 130.
  plain.Words({2, 9, 9}).Flags("0 0").Var(132).Align();
  // In the plain form a length of 0 stands for the null.
  plain.Var(2, 8).Raw("xy").Var(0, 8).Var(130, 8).Raw(std::string(130, 'z'));
  EXPECT_THAT(source.Decode<InlineBlobs>(plain, 3),
              ElementsAre(Bytes{'x', 'y'}, kNull, Bytes(130, 'z')));

  Assembler coded = Assembler::Chunk();
  coded.Words({1, 9}).Flags("1 1").Var(4).Flags("0").Var(2).Var(8).Comb(2).Each({0, 0xFE}, 8);
  // Here the bits 010 mark the null, which then has no length of its own. Each blob is aligned,
  // gives its length and spends one bit per byte: 101 is FE 00 FE. A zero byte is data and does
  // not end the blob.
  coded.Align().Flags("010").Align().Var(3, 8).Flags("101").Align().Var(1, 8).Flags("0");
  EXPECT_THAT(source.Decode<InlineBlobs>(coded, 3),
              ElementsAre(Bytes{0xFE, 0, 0xFE}, kNull, Bytes{0}));
}

TEST(OlderFormatByHand, PointsAsRunningSumsWithZMAndIds) {
  Stream xy = {32, 0}, z = {64}, m = {64}, exponents, ids;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("1 0  1 0  1  1  0").Words({10, uint32_t(-20)}).Flags("0").Header(xy).Header(z);
  chunk.Flags("0").Bits(3, 4).Header(m).Header(exponents).Header(ids).Align();
  // Four marks belong to each shape, and the first one makes it null. The values then come kind by
  // kind, all x and y before all Z, with each M directly followed by its exponent.
  chunk.Flags("0111 1000 0111").Put(xy, {1, 2, 3, -4}).Put(z, {8, 2});
  chunk.Put(m, {15}).Put(exponents, {1}).Put(m, {-4}).Put(exponents, {0}).Put(ids, {7, 6});

  const auto point = [](std::initializer_list<double> values, uint64_t id) {
    return Assembler().Words({0xD0000034}).Doubles(values).Words({id}).Finish();
  };
  // The base is (10, -20). The first point has the codes (11, -18), which is (105.5, 191), and the
  // second adds (3, -4) to that: (14, -22) is (107, 189). The null between them leaves the sums
  // alone.
  EXPECT_THAT(ShapeField(1, u"{B987C269-FDEF-4B90-85C8-8EDC59F711B9}").Decode<Shapes>(chunk, 3),
              ElementsAre(point({105.5, 191, 1, 150}, 7), kNull, point({107, 189, -0.5, -4}, 6)));
}

TEST(OlderFormatByHand, ANullAmongTheMValuesIsNoNumber) {
  Stream xy = {32, 0}, m = {64}, exponents;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("0 0 1 0 0").Words({0, 0}).Flags("0").Header(xy);
  chunk.Flags("0").Bits(3, 4).Header(m).Header(exponents).Align();
  chunk.Flags("11").Put(xy, {0, 0, 0, 0}).Put(m, {15}).Put(exponents, {1}).Put(m, {kNull});

  // M is passed as bits because the expected NaN has to match bit for bit.
  const auto point = [](uint64_t bitsOfM) {
    return Assembler().Words({21}).Doubles({100, 200}).Bits(bitsOfM, 64).Finish();
  };
  constexpr uint64_t kNaN = 0x7FF8000000000001;
  EXPECT_THAT(ShapeField(1, u"{B987C269-FDEF-4B90-85C8-8EDC59F711B9}").Decode<Shapes>(chunk, 2),
              ElementsAre(point(std::bit_cast<uint64_t>(150.0)), point(kNaN)));
}

TEST(OlderFormatByHand, WidePointsEachFromTheBase) {
  Stream xy = {64, 0};
  Assembler chunk = Assembler::Chunk();
  // The words {0, 2, 4, 0} are two 64-bit numbers with the low half first, so the base is (2^33,
  // 4). Both points are offsets from it: x is 2^33 + 2 and then 2^33 + 4, where a running sum
  // would give 2^33 + 6.
  chunk.Flags("0 0 0 0 1").Words({0, 2, 4, 0}).Header(xy).Align().Put(xy, {2, 2, 4, -2});
  const auto point = [](double x, double y) {
    return Assembler().Words({1}).Doubles({x, y}).Finish();
  };
  EXPECT_THAT(ShapeField(1, u"{13E66F4A-9927-43C1-ACCE-C729231A4698}").Decode<Shapes>(chunk, 2),
              ElementsAre(point(0x1p32 + 101, 203), point(0x1p32 + 102, 201)));
}

TEST(OlderFormatByHand, LinesThatEachChooseTheirZMAndCurves) {
  Stream xy = {32, 0}, partCounts, partSizes, z = {64}, m = {64}, exponents;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("1 0  1 0  1  0  1").Var(3).Flags("0  11 0").Words({0, 0}).Var(40).Var(41);
  chunk.Flags("0").Header(xy).Header(partCounts).Header(partSizes).Header(z);
  chunk.Flags("0").Bits(15, 4).Header(m).Header(exponents).Align();
  chunk.Flags("0100 1000 0001 0000 0010");  // null, Z, M and curves

  // Two parts of 2 and 1 points. The sums run (2, 2), (4, 2), (4, 4), which is (101, 201), (102,
  // 201), (102, 202). They go on from (4, 4) in the next shape that has points.
  chunk.Put(partCounts, {2}).Put(partSizes, {2, 1}).Put(xy, {2, 2, 2, 0, 0, 2});
  // Two curves in a row share a point, and their points leave the running sums alone.
  chunk.Put(partCounts, {1}).Put(partSizes, {5}).Var(2).Each({1, 4}, 3);
  // The first curve starts at point 1 and brings both of its end points. The second starts at
  // point 2, where the first ends, and so brings only (107, 202). That settles three of the five
  // points, and the stream supplies the first and the last: 4 - 2 = 2 is x = 101, and 2 + 14 = 16
  // is x = 108.
  chunk.Bits(1, 2).Doubles({102, 202, 104, 202}).Doubles({103, 202}).Words({0x20});
  chunk.Bits(2, 2).Doubles({107, 202}).Doubles({105, 202, 106, 202}).Put(xy, {-2, 0, 14, 0});
  // A first part of size 0 makes the shape null, although three parts were announced, and no
  // further sizes are read.
  chunk.Put(partCounts, {3}).Put(partSizes, {0});
  chunk.Put(partCounts, {1}).Put(partSizes, {1}).Put(xy, {0, 2});
  // The three Z codes belong to the first shape. The one M belongs to the last: mode 15 with
  // mantissa 0 and exponent 0x400 is 2.
  chunk.Put(z, {8, 4, 12}).Put(m, {0}).Put(exponents, {0x400});

  Assembler withZ, curved, withM;
  withZ.Words({10}).Doubles({101, 201, 102, 202}).Words({2, 3, 0, 2});
  withZ.Doubles({101, 201, 102, 201, 102, 202}).Doubles({0, 2, 1, 0, 2});
  curved.Words({0x20000032}).Doubles({101, 202, 108, 202}).Words({1, 5, 0});
  curved.Doubles({101, 202, 102, 202, 104, 202, 107, 202, 108, 202}).Words({2});
  curved.Words({1, 1}).Doubles({103, 202}).Words({0x20, 2, 4}).Doubles({105, 202, 106, 202});
  withM.Words({23}).Doubles({108, 203, 108, 203}).Words({1, 1, 0}).Doubles({108, 203, 2, 2, 2});
  EXPECT_THAT(ShapeField(3, u"{0F5BEE0B-7929-4836-AE31-688FE185842C}").Decode<Shapes>(chunk, 5),
              ElementsAre(withZ.Finish(), kNull, curved.Finish(), kNull, withM.Finish()));
}

TEST(OlderFormatByHand, AWideMultipatchOfOnePartWithRawExtras) {
  Stream xy = {64, 0}, partSizes, z = {64}, ids, partTypes;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("0  1 0  0  1  0  1  00 1").Words({2, 0, 4, 0}).Var(0).Flags("0");
  chunk.Header(xy).Header(partSizes).Header(z).Header(ids).Header(partTypes).Align().Flags("111");
  // The extras take 27 bytes, six words and the three of "abc", and the result carries them over
  // unchanged. They are stored before the points but end up behind the ids.
  chunk.Put(partTypes, {5}).Words({27}).Put(partSizes, {2}).Words({0, 0, 1, 3, 0, 3}).Raw("abc");
  chunk.Put(xy, {0, 0, 2, 2}).Put(z, {4, 8}).Put(ids, {31, 30});

  Assembler patch;
  patch.Words({0x91000036}).Doubles({101, 202, 102, 203}).Words({1, 2, 0, 5});
  patch.Doubles({101, 202, 102, 203}).Doubles({0, 1, 0, 1}).Words({0, 2, 31, 30});
  patch.Words({0, 0, 1, 3, 0, 3}).Raw("abc");
  EXPECT_THAT(ShapeField(32, u"{7E606015-EC12-4097-BDD6-AACA7AB65561}").Decode<Shapes>(chunk, 1),
              ElementsAre(patch.Finish()));
}

}  // namespace
}  // namespace tabrinx::cdf::by_hand
