/*
 * Feeds chunks of the older format to its decoders and checks values, nulls and error texts. The
 * fixture holds one table and one field. DecoderOf writes the method into that field and creates a
 * fresh decoder, so a test has to set type, shape type or encoding before it decodes. The layout
 * of a chunk belongs to its method, and most tests therefore build it in a local function whose
 * arguments switch between a good chunk and a broken one.
 */
#include <gmock/gmock.h>

#include "tests/cdfutilitylib/decoders/test_chunk.h"
#include "tests/support/test_columns.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

using enum StringEncoding;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char16_t kWords[] = u"{D3B0716B-A9EB-4AC1-84ED-2F13F459CCE0}";
constexpr char16_t kWordsWithRepeats[] = u"{F247BC09-278F-4D3B-A46E-87781219948E}";
constexpr char16_t kSymbols[] = u"{8DF92473-4CD6-4BB5-BE23-9B2B08ED8DBF}";
constexpr char16_t kBlobs[] = u"{EE15BFD1-B078-48C0-B990-240F3B80D603}";
constexpr char16_t kShapes32[] = u"{0F5BEE0B-7929-4836-AE31-688FE185842C}";
constexpr char16_t kShapes64[] = u"{7E606015-EC12-4097-BDD6-AACA7AB65561}";
constexpr char16_t kPoints32[] = u"{B987C269-FDEF-4B90-85C8-8EDC59F711B9}";
constexpr char16_t kPoints64[] = u"{13E66F4A-9927-43C1-ACCE-C729231A4698}";

class Older : public testing::Test {
 protected:
  Older() {
    m_table.version = kVersion9x0;
    m_table.stringEncoding = kLittleEndian16;
    // Shapes below follow from these numbers: x is 100 + 0.5 * code, y is 200 + 0.5 * code and Z
    // is 0.25 * code - 10.
    m_table.xyResolution = 0.5;
    m_table.xOrigin = 100;
    m_table.yOrigin = 200;
    m_table.zResolution = 0.25;
    m_table.zOrigin = -10;
  }

  std::unique_ptr<ICDFDecompressor> DecoderOf(std::u16string_view method) {
    // The method stays in m_field after the call. The field's type keeps its default in all tests
    // but the one for GUIDs, so it is the method that selects the decoder.
    m_field.method = GuidFromText(method).value();
    return CreateDecompressor(m_table, m_field);
  }

  template <class T, class Values = std::vector<T>>
  Nullables<T> Decoded(std::u16string_view method, const TestChunk& chunk, int32_t count) {
    return ValuesOf<T, Values>(DecodeAndDamage(*DecoderOf(method), chunk, count));
  }
  auto DecodedTexts(std::u16string_view method, const TestChunk& chunk, int32_t count) {
    return Decoded<std::u16string, Texts>(method, chunk, count);
  }
  auto DecodedShapes(std::u16string_view method, const TestChunk& chunk, int32_t count) {
    return Decoded<ByteList, Shapes>(method, chunk, count);
  }

  TableInfo m_table;
  field_info_t m_field;
};

TestChunk Chunk() { return TestChunk::Opened(); }

// Each chunk stops right after the part that says there are no values. Reading the results as
// int32_t is fine for all methods, because no value is ever looked at.
TEST_F(Older, EachMethodHasItsFormForNullsAlone) {
  const std::pair<const char16_t*, TestChunk> cases[] = {
      {u"{A5B23CCE-37FD-4338-A8EB-819B301EE4F1}", Chunk().Bits("1")},
      {u"{F9D26385-96E4-46EA-8847-D2032C7F9354}", Chunk().Bits("1")},
      {kWords, Chunk().Bits("0").Var(2).Var(0).Var(0)},
      {kBlobs, Chunk().Field(0, 32)},
      {kShapes32, Chunk().Bits("1 1")},
      {kPoints64, Chunk().Bits("1 1")},
  };
  for (const auto& [method, chunk] : cases) {
    EXPECT_THAT(Decoded<int32_t>(method, chunk, 2), ElementsAre(kNull, kNull));
  }
  // A method that is not known still yields a decoder, which reports null even for an empty chunk.
  EXPECT_TRUE(DecodeChunk(*DecoderOf(u"{00000000-0000-0000-0000-000000000001}"), {}, 1).IsNull(0));
}

TEST_F(Older, IntegersHaveTheirRunsByTheMethod) {
  const auto plain = [](bool wide) {
    return Chunk().Header(0, wide).Align().Values(0, {9, kNull});
  };
  EXPECT_THAT(Decoded<int32_t>(u"{C682F4E4-5B79-421F-A3CC-1CA9632D5044}", plain(false), 2),
              ElementsAre(9, kNull));
  EXPECT_THAT(Decoded<int64_t>(u"{9710052E-4565-493D-BDCB-5273C15C0C4C}", plain(true), 2),
              ElementsAre(9, kNull));
  const auto runs = [](bool wide) {
    // The header of the run numbers comes first although each run number follows its value. A run
    // number counts repetitions: 0 leaves the null alone, and 3 makes four nines.
    TestChunk chunk = Chunk().Header(1, wide).Header(0, wide).Align();
    return chunk.Values(0, {kNull}).Values(1, {0}).Values(0, {9}).Values(1, {3});
  };
  EXPECT_THAT(Decoded<int32_t>(u"{0EA100F5-6463-4C5C-A2A7-006C6CF187EA}", runs(false), 5),
              ElementsAre(kNull, 9, 9, 9, 9));
  EXPECT_THAT(Decoded<int64_t>(u"{CF0843E2-572B-4934-98EF-365150272882}", runs(true), 5),
              ElementsAre(kNull, 9, 9, 9, 9));
}

TEST_F(Older, DoublesHaveAnExponentEach) {
  constexpr char16_t kDoubles[] = u"{A5B23CCE-37FD-4338-A8EB-819B301EE4F1}";
  TestChunk decimal = Chunk().Bits("0").Field(3, 4).Header(0, true).Header(1).Align();
  // The null has no exponent, so the exponent 3 belongs to the second 12345.
  decimal.Values(0, {12345}).Values(1, {-2}).Values(0, {kNull, 12345}).Values(1, {3});
  EXPECT_THAT(Decoded<double>(kDoubles, decimal, 3),
              ElementsAre(12345 * (1 / 100.0), kNull, 12345000));
  TestChunk raw = Chunk().Bits("0").Field(15, 4).Header(0, true).Header(1).Align();
  // Mode 15 reads the raw parts of a double: fraction 0 and biased exponent 0x3FF are 1.
  EXPECT_THAT(Decoded<double>(kDoubles, raw.Values(0, {0}).Values(1, {0x3FF}), 1), ElementsAre(1));
}

TEST_F(Older, SymbolsComeInFourEncodings) {
  const struct {
    StringEncoding encoding;
    int atomSize;
    uint32_t first, second;
    std::u16string text;
  } cases[] = {
      {kLittleEndian16, 2, 0x41, 0x42, u"AB"},
      {kBigEndian16, 2, 0x4100, 0xAC20, u"A€"},
      {kLittleEndian32, 4, 0x110000, 0x1F600, u"\uFFFD😀"},
      {kBigEndian32, 4, 0x41000000, 0x00F60100, u"A😀"},
  };
  for (const auto& [encoding, atomSize, first, second, text] : cases) {
    const int width = 8 * atomSize;
    TestChunk chunk = Chunk().Bits("1").Var(atomSize).Var(2).Bits("1 1 1").Header(0);
    chunk.Var(3).Var(width).Bits("10 11").Field(first, width).Field(second, width).Field(0, width);
    // The numbers {1, 1} are two nulls followed by two texts. The codes are 0 and 10 for the two
    // characters and 11 for the terminator, so the second text is empty.
    chunk.Align().Values(0, {1, 1}).Bits("0 10 11  11");
    m_table.stringEncoding = encoding;
    EXPECT_THAT(DecodedTexts(kSymbols, chunk, 4), ElementsAre(kNull, kNull, text, u""));
    // The runs cover four values, so asking for three leaves a repetition over.
    EXPECT_EQ(ErrorOf(*DecoderOf(kSymbols), chunk, 3), "Extra repeats in BitCompressorStream");
    // The other encoding has units of the other size, which must be noticed before any symbol is
    // turned into text.
    m_table.stringEncoding = atomSize == 2 ? kBigEndian32 : kBigEndian16;
    EXPECT_EQ(ErrorOf(*DecoderOf(kSymbols), chunk, 4), "incorrect atomSize value");
  }
}

TEST_F(Older, FrequentWordsAreSpelledWithShorterOnes) {
  // Each member can spoil one spot of the dictionary while the defaults make a valid one, so that
  // an error can be traced to a single change.
  struct Form {
    int atomCount = 5, rankOfLast = 0, tableSize = 4, terminator = 0;
    const char* spelling = "01 11";
  };
  // The codes 00 to 11 are "ab", "a", the terminator and "b".
  const auto chunkOf = [](const Form& form, bool hasRepeats = false) {
    TestChunk chunk = Chunk();
    if (hasRepeats) chunk.Header(0);
    chunk.Bits("1").Var(2).Var(form.atomCount).Bits("0").Var(4).Var(2).Bits("00 11 11");
    // These ranks are the places in the word list for the codes 00 to 11. The list below has "b",
    // "a", the terminator and "ab" at places 0 to 3.
    chunk.Field(3, 2).Field(1, 2).Field(2, 2).Field(form.rankOfLast, 2);
    chunk.Var(form.tableSize).Var(2).Var(5).Bits("10").Field('b', 16).Bits("0").Field('a', 16);
    // "ab" is the only word that is not a single character. The spelling 01 11 names "a" and "b",
    // both of which stand before it.
    chunk.Bits("0").Field(form.terminator, 16).Bits("10").Bits(form.spelling).Align();
    // The first bit says that the value is not null, and 00 00 11 10 is "ab", "ab", "b" and the
    // end. That makes 5 characters, exactly the default atomCount, and so 3 is too small.
    if (!hasRepeats) return chunk.Bits("0  00 00 11 10");
    // The bits 0010 mark the third of four values as null. The repeat 1 after "aba" fills the
    // first two places, and the null has no repeat.
    return chunk.Bits("0010  00 01 10").Values(0, {1}).Bits("11 10").Values(0, {0});
  };
  EXPECT_THAT(DecodedTexts(kWords, chunkOf({}), 1), ElementsAre(u"ababb"));
  EXPECT_THAT(DecodedTexts(kWordsWithRepeats, chunkOf({}, true), 4),
              ElementsAre(u"aba", u"aba", kNull, u"b"));

  const auto errorOf = [&](const Form& form) {
    return ErrorOf(*DecoderOf(kWords), chunkOf(form), 1);
  };
  EXPECT_THAT(errorOf({.atomCount = 3}), HasSubstr("pass their size"));
  // Rank 1 is already taken by the code 01.
  EXPECT_THAT(errorOf({.rankOfLast = 1}), HasSubstr("rank"));
  EXPECT_EQ(errorOf({.tableSize = 3}), "incorrect strTableSize");
  EXPECT_EQ(errorOf({.terminator = 'c'}), "nullTerminator not found");
  // Code 00 is the word that is being spelled, and a word may only use those listed before it.
  EXPECT_THAT(errorOf({.spelling = "00 11"}), HasSubstr("not known yet"));
}

TEST_F(Older, GuidsAndGlobalIdsNeedNoBracesOrDashes) {
  const std::string symbols("1aB-{}\0", 7);
  // The two texts have 38 + 32 = 70 characters. The 7 symbols take only 7 bits each, although the
  // atom size is 2.
  TestChunk chunk = Chunk().Bits("0").Var(2).Var(70).Var(7).Var(7).Bits("10 10 10 10 10 11");
  for (const char symbol : symbols) chunk.Field(symbol, 7);
  chunk.Align();
  for (const std::string text :
       {"{1111111a-111B-11a1-11B1-1a111111111B}", "1111111a111B11a111B11a111111111B"}) {
    // The code of a symbol is as many ones as its index, then a zero. Field(63, n) writes the n
    // ones, so "B" with index 2 is 110. The last symbol, the terminator, is six ones without a
    // zero.
    for (const char c : text) chunk.Field(63, symbols.find(c)).Bits("0");
    chunk.Bits("111111");
  }
  const GUID guid = GuidConstant(u"{1111111A-111B-11A1-11B1-1A111111111B}");
  for (const CdfFieldType type : {CdfFieldType::kGuid, CdfFieldType::kGlobalId}) {
    m_field.type = type;
    EXPECT_THAT(Decoded<GUID>(kSymbols, chunk, 2), ElementsAre(guid, guid));
  }
}

TEST_F(Older, BlobsAreUntouchedByTheStringEncoding) {
  m_table.stringEncoding = kBigEndian16;
  // The count 1 is followed by one word, and its value has no influence on the blobs.
  const auto opened = [] { return Chunk().Field(1, 32).Field(0xDEADBEEF, 32); };
  TestChunk plain = opened().Bits("1 0").Var(4).Bits("0").Align();
  // Without symbols a length of 0 is the null, while the coded form below marks it in the bits 010
  // and stores no length for it.
  plain.Var8(3).Field(0x010001, 24).Var8(0).Var8(1).Field(0, 8);
  TestChunk coded = opened().Bits("1 1").Var(4).Bits("0").Var(2).Var(1).Bits("11 0 1").Align();
  coded.Bits("010").Align().Var8(3).Bits("1 0 1").Align().Var8(1).Bits("0");
  for (const TestChunk& chunk : {plain, coded}) {
    EXPECT_THAT((Decoded<ByteList, InlineBlobs>(kBlobs, chunk, 3)),
                ElementsAre(ByteList{1, 0, 1}, kNull, ByteList{0}));
  }

  // A single symbol of zero bits takes nothing from the input, so the length 2^30 would never run
  // out of data. It has to be refused for its size.
  TestChunk endless = opened().Bits("0 1").Var(UINT32_MAX).Var(1).Var(0).Align().Var8(1 << 30);
  EXPECT_THAT(ErrorOf(*DecoderOf(kBlobs), endless, 1), HasSubstr("too many bytes"));
}

enum Stream { kXY, kZ, kM, kMExponent, kIds, kParts, kSizes, kPartTypes };

TEST_F(Older, PointsAreSummedUnlessAbsolute) {
  const auto chunkOf = [](bool wide, bool absolute) {
    TestChunk chunk = Chunk().Bits("10 10 1 1").Field(absolute, 1);
    chunk.Field(10, wide ? 64 : 32).Field(-10, wide ? 64 : 32).Bits("0").Header(kXY, wide);
    chunk.Header(kZ, true).Bits("0").Field(0, 4).Header(kM, true).Header(kMExponent).Header(kIds);
    // The y of the third point is null, which makes the whole point null. Its x of 50 must not
    // enter the running sum, yet it still uses up a Z, an M and an id.
    chunk.Align().Bits("0111 1000 0111 0000").Values(kXY, {2, 4, 50, kNull, 2, 2});
    chunk.Values(kZ, {4, 0, kNull}).Values(kM, {15}).Values(kMExponent, {-1});
    return chunk.Values(kM, {kNull, 2}).Values(kMExponent, {2}).Values(kIds, {1, 2, 3});
  };
  // The base is (10, -10), so the first point has the codes (12, -6), or (106, 197). The last one
  // adds (2, 2) to that for (107, 198). If the codes are absolute, it adds them to the base
  // instead, (12, -8), or (106, 196).
  const auto endingAt = [](double x, double y) {
    return ElementsAre(TestShape{0xD0000034, {{106, 197}}, {}, {-9}, {1.5}, {1}}.Bytes(), kNull,
                       kNull, TestShape{0xD0000034, {{x, y}}, {}, {NaNDouble}, {200}, {3}}.Bytes());
  };
  EXPECT_THAT(DecodedShapes(kPoints32, chunkOf(false, false), 4), endingAt(107, 198));
  EXPECT_THAT(DecodedShapes(kPoints64, chunkOf(true, true), 4), endingAt(106, 196));
  EXPECT_EQ(ErrorOf(*DecoderOf(kPoints32), Chunk().Bits("0 11"), 1),
            "zRleFlag currently not supported");
}

TEST_F(Older, EachShapeHasWhatItsMarksSay) {
  m_field.shapeType = kShapePolylineZM;
  TestChunk chunk = Chunk().Bits("10 10 1 1 0 0 00 0").Field(0, 64).Field(0, 64).Var(99).Var(99);
  // The last bit says that all M are null. There is neither a header nor a code for them, and a
  // shape marked as having M gets NaN for each point.
  chunk.Bits("0").Header(kXY, true).Header(kParts).Header(kSizes).Header(kZ, true).Bits("1");
  chunk.Header(kIds).Align().Bits("0100 1000 0111 0011");
  chunk.Values(kParts, {2}).Values(kSizes, {2, 1}).Values(kXY, {2, 2, 2, 0, 0, 2});
  // The size 0 makes this shape null. It is marked as having Z, M and ids but takes none of them.
  chunk.Values(kParts, {5}).Values(kSizes, {0});
  // The sums go on from (4, 4), where the first shape ended: (0, 0) is (100, 200), and one step
  // more is (100.5, 200.5).
  chunk.Values(kParts, {1}).Values(kSizes, {2}).Values(kXY, {-4, -4, 1, 1});
  chunk.Values(kZ, {40, 44, kNull}).Values(kIds, {8, 9});
  const TestShape first{
      kShapePolylineZ, {{101, 201}, {102, 201}, {102, 202}}, {0, 2}, {0, 1, NaNDouble}};
  const TestShape last{0x50000032, {{100, 200}, {100.5, 200.5}}, {0},
                       {},         {NaNDouble, NaNDouble},       {8, 9}};
  EXPECT_THAT(DecodedShapes(kShapes64, chunk, 4),
              ElementsAre(first.Bytes(), kNull, kNull, last.Bytes()));
}

TEST_F(Older, CurvesBringTheirEndPoints) {
  m_field.shapeType = kShapePolyline;
  const auto chunkOf = [](int secondStart) {
    TestChunk chunk = Chunk().Bits("0 0 0 0 1").Var(3).Bits("0 00 1").Field(0, 64).Var(0);
    chunk.Bits("0").Header(kXY).Header(kSizes).Align().Bits("1");
    // Five points with two curves in a row. The arc brings the points 1 and 2, the second curve
    // only its end, point 3, and the stream supplies the first and the last.
    chunk.Values(kSizes, {5}).Var(2).Field(kCircularArcSegment, 3).Field(2, 3);
    chunk.Field(1, 2).Double(1).Double(0).Double(-1).Double(0).Double(0).Double(0).Field(0, 32);
    return chunk.Field(secondStart, 2).Double(7).Double(8).Values(kXY, {2, 2, 2, 2});
  };
  // The arc from (1, 0) to (-1, 0) around (0, 0) passes through (0, -1). This widens the box to y
  // = -1, which none of the points has.
  TestChunk record = TestChunk().Field(0x20000032, 32).Double(-1).Double(-1).Double(102);
  record.Double(202).Field(1, 32).Field(5, 32).Field(0, 32);
  for (const double value : {101, 201, 1, 0, -1, 0, 7, 8, 102, 202}) record.Double(value);
  record.Field(2, 32).Field(1, 32).Field(1, 32).Double(0).Double(0).Field(0, 32);
  record.Field(2, 32).Field(2, 32);
  EXPECT_THAT(DecodedShapes(kShapes32, chunkOf(2), 1), ElementsAre(record.Bytes()));
  // The second curve would start at point 0, before the first one at point 1.
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapes32), chunkOf(0), 1), HasSubstr("out of order"));
}

TEST_F(Older, TheMarkOfAMultiPatchHoldsForTheRestOfItsChunkOnly) {
  m_field.shapeType = kShapePolygonZ;
  const auto chunkOf = [](int normals) {
    TestChunk chunk = Chunk().Bits("0 10 0 0 0 1 00 1").Field(0, 64).Var(0).Bits("0").Header(kXY);
    // The second mark of each pair is the one for a multipatch. The third shape does not set it
    // and still becomes one, because the second shape did.
    chunk.Header(kSizes).Header(kZ, true).Header(kPartTypes).Align().Bits("10 11 10");
    chunk.Values(kSizes, {1}).Values(kXY, {0, 0});
    // The 24 bytes are the count of normals, three floats for the one normal and two more counts
    // of 0. With two normals the floats alone would need 24 bytes, so nothing is left for the
    // counts.
    chunk.Values(kPartTypes, {0}).Field(24, 32).Values(kSizes, {1});
    chunk.Field(normals, 32).Field(0, 64).Field(std::bit_cast<uint32_t>(1.0f), 32).Field(0, 64);
    return chunk.Values(kXY, {0, 0}).Values(kSizes, {1}).Values(kXY, {0, 0}).Values(kZ, {0, 4, 8});
  };
  // The decoder is used again and again here, and the first shape stays a polygon.
  EXPECT_THAT(
      DecodedShapes(kShapes32, chunkOf(1), 3),
      ElementsAre(TestShape{kShapePolygonZ, {{100, 200}}, {0}, {-10}}.Bytes(),
                  TestShape{0x88000036, {{100, 200}}, {0}, {-9}, {}, {}, {}, {0, 0, 1}}.Bytes(),
                  TestShape{0x80000036, {{100, 200}}, {0}, {-8}}.Bytes()));
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapes32), chunkOf(2), 3), HasSubstr("cut short"));
}

}  // namespace
}  // namespace tabrinx::cdf
