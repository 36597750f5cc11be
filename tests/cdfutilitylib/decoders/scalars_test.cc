/*
 * Tests the column decoders by field type, and distance coding and GUID parsing on their own.
 * Decoded makes a decoder, passes its chunk through DecodeAndDamage and unpacks the column;
 * expected failures go through ErrorOf. A chunk must list headers, bits and values in the order in
 * which the decoder reads them. For texts, WithTexts and DistancesOf form a slow encoder that the
 * decoder is checked against.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>

#include "cdfutilitylib/decoders/distance_coding.h"
#include "cdfutilitylib/decoders/doubles.h"
#include "cdfutilitylib/decoders/guids.h"
#include "cdfutilitylib/decoders/integers.h"
#include "tests/cdfutilitylib/decoders/test_chunk.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {
namespace {

using enum CdfFieldType;
using testing::ElementsAre;
using testing::HasSubstr;

// The kind matters for kRaster, where it picks the form of the column: 0 gives texts, 1 gives
// 32-bit integers and 2 gives blobs inside the chunk.
std::unique_ptr<ICDFDecompressor> DecoderOf(CdfFieldType type, uint32_t rasterStorageKind = 0) {
  field_info_t field;
  field.type = type;
  field.rasterStorageKind = rasterStorageKind;
  return CreateDecompressor(TableInfo(), field);
}

template <class T, class Values = std::vector<T>>
Nullables<T> Decoded(CdfFieldType type, const TestChunk& chunk, int32_t count, uint32_t kind = 0) {
  return ValuesOf<T, Values>(DecodeAndDamage(*DecoderOf(type, kind), chunk, count));
}

TestChunk Chunk() { return TestChunk::Opened(); }

TEST(Decoders, AnUnknownTypeIsNullWithoutReading) {
  for (const uint32_t type : {0, 12, 15, 18}) {
    const Column column = DecodeChunk(*DecoderOf(CdfFieldType{type}), {}, 2);
    EXPECT_THAT(ValuesOf<int32_t>(column), ElementsAre(kNull, kNull));
  }
}

// The first two cases list one null for two records, which is enough because a stream with a
// single class spends no bits on a value. The others have no value stream: flags or a zero count
// say it.
TEST(Decoders, EachHasItsFormForNullsAlone) {
  const std::pair<CdfFieldType, TestChunk> cases[] = {
      {kInt16, Chunk().Bits("0").Header(0).Values(0, {kNull})},
      {kFloat, Chunk().Var(127).Header(0, true).Values(0, {kNull})},
      {kString, Chunk().Var8(0)},
      {kGuid, Chunk().Var8(0)},
      {kDateTime, Chunk().Bits("1")},
      {kBlob, Chunk().Bits("1 1")},
      {kRaster, Chunk().Bits("1")},
  };
  for (const auto& [type, chunk] : cases) {
    // int32_t fits each type here, since ValuesOf skips null records before it looks at what the
    // column holds.
    EXPECT_THAT(Decoded<int32_t>(type, chunk, 2, 1), ElementsAre(kNull, kNull));
  }
}

TEST(Integers, PlainAndInRuns) {
  EXPECT_THAT(
      Decoded<int32_t>(kInt32, Chunk().Bits("0").Header(0).Align().Values(0, {5, kNull, -3}), 3),
      ElementsAre(5, kNull, -3));

  // Stream 0 has the values and stream 1 how often each is repeated after its first time: 7 with 2
  // makes three records, the null with 1 makes two and INT64_MIN with 0 makes one, six together.
  TestChunk runs = Chunk().Bits("1").Header(0, true).Header(1).Align();
  runs.Values(0, {7}).Values(1, {2}).Values(0, {kNull}).Values(1, {1});
  runs.Values(0, {INT64_MIN}).Values(1, {0});
  EXPECT_THAT(Decoded<int64_t>(kInt64, runs, 6), ElementsAre(7, 7, 7, kNull, kNull, INT64_MIN));
  EXPECT_THAT(ErrorOf(*DecoderOf(kInt64), runs, 4), HasSubstr("run passes"));
}

TEST(Integers, AStreamWithoutBitsMakesNoMoreThanABlock) {
  // A header without values gets the one class 0, whose zeros cost no bits. The size of the chunk
  // thus sets no bound on the records, and the decoder must refuse a count above the limit itself.
  const TestChunk zeros = Chunk().Bits("0").Header(0);
  EXPECT_EQ(ErrorOf(*DecoderOf(kObjectId), zeros, 1000), "");
  EXPECT_THAT(ErrorOf(*DecoderOf(kObjectId), zeros, kMaxRecordsInBlock + 1), HasSubstr("too many"));
}

TEST(Doubles, ScaledAndRaw) {
  const auto scaled = [](uint32_t decimals) {
    return Chunk().Var(decimals).Header(0, true).Align().Values(0, {12345, kNull, -1});
  };
  EXPECT_THAT(Decoded<double>(kDouble, scaled(0), 3), ElementsAre(12345, kNull, -1));
  // 0xFFFFFFFE is -2 as a signed number and scales like 2. The expected value multiplies by the
  // reciprocal, because ElementsAre compares exactly and a division could round differently.
  for (const uint32_t decimals : {2u, 0xFFFFFFFE}) {
    EXPECT_THAT(Decoded<double>(kDouble, scaled(decimals), 3),
                ElementsAre(12345 * (1 / 100.0), kNull, -0.01));
  }
  // 127 marks the raw form: stream 0 has the low 52 bits and stream 1 the 12 above them. 0xC00 is
  // the sign with the exponent 0x400, which with the mantissa bit 51 makes -(1.5 * 2) = -3. The
  // null takes nothing from stream 1.
  TestChunk raw = Chunk().Var(127).Header(0, true).Header(1).Align();
  raw.Values(0, {0}).Values(1, {0x3FF}).Values(0, {kNull, int64_t{1} << 51}).Values(1, {0xC00});
  EXPECT_THAT(Decoded<double>(kDouble, raw, 3), ElementsAre(1.0, kNull, -3.0));
}

// After the flag for nulls alone, a bit tells whether milliseconds follow the seconds, and a third
// whether they are a stream or plain fields of 10 bits. Nulls have no milliseconds in either.
TEST(Datetimes, MillisecondsInThreeForms) {
  const auto time = [](int64_t value) { return datetime_t(value); };
  TestChunk none = Chunk().Bits("0 0").Header(0, true).Align().Values(0, {-1, kNull});
  EXPECT_THAT(Decoded<datetime_t>(kDateTime, none, 2), ElementsAre(time(-1000), kNull));
  TestChunk raw = Chunk().Bits("0 1 0").Header(0, true).Align();
  raw.Values(0, {kNull, 1000000}).Field(999, 10);
  EXPECT_THAT(Decoded<datetime_t>(kDateTime, raw, 2), ElementsAre(kNull, time(1000000999)));
  TestChunk stream = Chunk().Bits("0 1 1").Header(0, true).Header(1).Align();
  stream.Values(0, {kNull, 5}).Values(1, {250}).Values(0, {0}).Values(1, {-1});
  EXPECT_THAT(Decoded<datetime_t>(kDateTime, stream, 3), ElementsAre(kNull, time(5250), time(-1)));
}

TEST(Blobs, LieOneAfterTheOther) {
  const auto lengths = [](const char* flags, int64_t last) {
    return Chunk().Bits(flags).Header(0).Align().Values(0, {3, kNull, 0, last});
  };
  // An offset is the sum of the lengths before it. The null and the empty blob add nothing to the
  // first 3, so the last two blobs both start there.
  const auto blobs = Decoded<BlobLocation>(kBlob, lengths("1 0 0", 5), 4);
  const auto at = [](int offset, int length) {
    return testing::Optional(testing::FieldsAre(offset, length));
  };
  EXPECT_THAT(blobs, ElementsAre(at(0, 3), testing::Eq(kNull), at(3, 0), at(3, 5)));
  EXPECT_THAT(ErrorOf(*DecoderOf(kBlob), lengths("0 0", 5), 4), HasSubstr("null length"));
  EXPECT_THAT(ErrorOf(*DecoderOf(kBlob), lengths("1 0 0", -5), 4), HasSubstr("negative"));
  EXPECT_THAT(ErrorOf(*DecoderOf(kBlob), lengths("1 0 1", 5), 4), HasSubstr("compression"));

  EXPECT_THAT(
      (Decoded<ByteList, InlineBlobs>(kRaster, lengths("1 0 0", 2).Field(0x0504030201, 40), 4, 2)),
      ElementsAre(ByteList{1, 2, 3}, kNull, ByteList{}, ByteList{4, 5}));
  EXPECT_EQ(ErrorOf(*DecoderOf(kRaster, 2), lengths("1 0 0", 1 << 28), 4), "end of buffer");
}

TEST(Rasters, AnIdentifierOfTheNullClassIsNull) {
  const TestChunk chunk = Chunk().Bits("0 1 0").Header(0).Align().Values(0, {4, kNull, 9});
  EXPECT_THAT(Decoded<int32_t>(kRaster, chunk, 3, 1), ElementsAre(4, kNull, 9));
}

std::vector<uint16_t> TextOf(std::vector<int32_t> alphabet, std::vector<int32_t> distances,
                             size_t length) {
  // The decoder fills the text it is given, so the length is set first. It returns how many
  // distances it used, which must be the whole list.
  std::vector<uint16_t> text(length);
  EXPECT_EQ(DecodeDistances(alphabet, distances, text), distances.size());
  return text;
}

TEST(DistanceCoding, RebuildsTheText) {
  // 0 and 0 put the first 1 and 2 at the positions 0 and 1. The 2 says that position 2 is the
  // first whose symbol does not come again. The last three belong to the ends of the runs.
  EXPECT_THAT(TextOf({1, 2}, {0, 0, 2, 0, 0, 0}, 4), ElementsAre(1, 2, 1, 2));
  EXPECT_THAT(TextOf({1, 2}, {0, 1, 3, 1, 0}, 5), ElementsAre(1, 1, 2, 2, 1));
  EXPECT_THAT(TextOf({0, 97, 98}, {2, 3, 1, 1, 0}, 5), ElementsAre(98, 98, 0, 0, 97));
  EXPECT_THAT(TextOf({7}, {}, 2), ElementsAre(7, 7));

  // In turn: a distance is missing, one leads past the end, one is negative, a symbol is listed
  // twice, and a symbol lies above 256, the mark of a null.
  EXPECT_THROW(TextOf({1, 2}, {0, 0, 2, 0, 0}, 4), Error);
  EXPECT_THROW(TextOf({1, 2}, {0, 0, 2, 0, 1, 0}, 4), Error);
  EXPECT_THROW(TextOf({1, 2}, {0, 0, 2, -1, 0, 0}, 4), Error);
  EXPECT_THROW(TextOf({1, 1}, {0, 0, 2, 0, 0, 0}, 4), Error);
  EXPECT_THROW(TextOf({1, 257}, {0, 0, 2, 0, 0, 0}, 4), Error);
}

// The distances by their definition: positions are counted one by one.
std::vector<int> DistancesOf(const std::vector<int>& text, const std::vector<int>& alphabet) {
  const int length = text.size();
  const auto next = [&](int symbol, int from) -> int {
    return std::find(text.begin() + from, text.end(), symbol) - text.begin();
  };
  std::vector<int> distances;
  std::vector<bool> taken(length);
  // Counts only positions that are not taken yet, so the distances depend on the order of the
  // calls, which has to be that of the decoder.
  const auto take = [&](int from, int position) {
    distances.push_back(std::count(taken.begin() + from, taken.begin() + position, false));
    taken[position] = true;
  };
  const auto toLastOccurrence = [&](int from) {
    int position = from;
    while (next(text[position], position + 1) < length) ++position;
    distances.push_back(position - from);
  };
  for (const int symbol : alphabet) take(0, next(symbol, 0));
  // Some symbol must stand at position 0. If no earlier one does, it is the last of the alphabet,
  // and its distance is left out.
  if (text[0] == alphabet.back()) distances.pop_back();
  toLastOccurrence(0);
  for (int end = 1; end < length; ++end) {
    if (text[end] == text[end - 1]) continue;
    const int again = next(text[end - 1], end);
    again < length ? take(end, again) : toLastOccurrence(end);
  }
  return distances;
}

// Appends a column of texts. Repeat counts are left to the caller, as the stream 2.
TestChunk WithTexts(TestChunk chunk, const Nullables<std::string>& values, bool repeats = false) {
  std::vector<int> text;
  for (const auto& value : values) {
    // 256 lies outside the bytes and marks a null; a 0 ends each value, null or not.
    if (!value) text.push_back(256);
    for (const uint8_t byte : value.value_or("")) text.push_back(byte);
    text.push_back(0);
  }
  std::vector<int> starts(text.size());
  std::iota(starts.begin(), starts.end(), 0);
  // The suffixes differ in length, so no two are equal and the order is unique. One that another
  // begins with comes first.
  std::ranges::sort(starts, [&](int a, int b) {
    return std::ranges::lexicographical_compare(std::span(text).subspan(a),
                                                std::span(text).subspan(b));
  });
  std::vector<int> transformed;
  // Each row gives the symbol before its suffix; the suffix that is the whole text wraps around to
  // the final 0.
  for (const int start : starts) transformed.push_back(start > 0 ? text[start - 1] : text.back());
  std::vector<int> alphabet = text;
  std::ranges::sort(alphabet);
  alphabet.erase(std::unique(alphabet.begin(), alphabet.end()), alphabet.end());
  const std::vector<int> distances = DistancesOf(transformed, alphabet);

  chunk.Var8(alphabet.size()).Var8(std::ranges::find(starts, 0) - starts.begin());
  chunk.Var8(text.size()).Var8(distances.size()).Header(0).Field(repeats, 1).Header(1);
  if (repeats) chunk.Header(2);
  chunk.Align();
  for (const int symbol : alphabet) chunk.Values(0, {symbol});
  for (const int distance : distances) chunk.Values(1, {distance});
  return chunk;
}

// A pointer to a function has no default arguments, which is why the calls pass the kind 0
// themselves.
const auto DecodedTexts = Decoded<std::u16string, Texts>;

TEST(Strings, FollowTheTransformFromItsPrimaryRow) {
  // The texts "ab" and "b" by hand: 97 98 0 98 0 becomes 98 98 0 0 97, with the whole text in row
  // 2.
  const auto chunkOf = [](uint32_t primaryRow, uint32_t length) {
    TestChunk chunk = Chunk().Var8(3).Var8(primaryRow).Var8(length).Var8(5);
    chunk.Header(0).Bits("0").Header(1).Align();
    return chunk.Values(0, {0, 97, 98}).Values(1, {2, 3, 1, 1, 0});
  };
  EXPECT_THAT(DecodedTexts(kString, chunkOf(2, 5), 2, 0), ElementsAre(u"ab", u"b"));
  EXPECT_THAT(DecodedTexts(kRaster, chunkOf(2, 5), 2, 0), ElementsAre(u"ab", u"b"));
  EXPECT_THAT(DecodedTexts(kString, Chunk().Var8(1), 2, 0), ElementsAre(u"", u""));

  const auto decoder = DecoderOf(kString);
  EXPECT_THAT(ErrorOf(*decoder, chunkOf(2, 5), 3), HasSubstr("too few values"));
  EXPECT_THAT(ErrorOf(*decoder, chunkOf(5, 5), 2), HasSubstr("do not agree"));
  EXPECT_THAT(ErrorOf(*decoder, chunkOf(2, 1 << 30), 2), HasSubstr("too many bytes"));
}

TEST(Strings, HaveNullsRepeatsAndAllOfUnicode) {
  TestChunk chunk = WithTexts(Chunk(), {"mississippi", kNull, "", "é😀", "a\xFFz"}, true);
  // A count is the number of repeats after the first: 3 + 2 + 1 + 1 + 1 = 8 records.
  chunk.Values(2, {2, 1, 0, 0, 0});
  EXPECT_THAT(DecodedTexts(kString, chunk, 8, 0),
              ElementsAre(u"mississippi", u"mississippi", u"mississippi", kNull, kNull, u"", u"é😀",
                          u"a\uFFFDz"));
  EXPECT_THAT(ErrorOf(*DecoderOf(kString), chunk, 2), HasSubstr("run passes"));
}

TEST(Decoders, ReadColumnsInTheMiddleOfAStream) {
  // Three leading bits put the first column off the byte boundary. The later columns need stream
  // numbers of their own, because a chunk gathers the classes of a stream from wherever its values
  // stand.
  TestChunk page = WithTexts(TestChunk().Bits("101"), {"one", "two"});
  page.Var(0).Header(3, true).Align().Values(3, {1, 20});
  page.Bits("0").Header(4).Align().Values(4, {300, 4}).Field(0x2A, 7);
  const ByteList bytes = page.Bytes();
  CdfRdBitStream bits(bytes);
  bits.Skip(3);
  EXPECT_THAT((ValuesOf<std::u16string, Texts>(DecodeFrom(BWTDecompressor(), bits, 2))),
              ElementsAre(u"one", u"two"));
  EXPECT_THAT(ValuesOf<double>(DecodeFrom(DblDecompressor(), bits, 2)), ElementsAre(1, 20));
  EXPECT_THAT(ValuesOf<int32_t>(DecodeFrom(NL32Decompressor(), bits, 2)), ElementsAre(300, 4));
  EXPECT_EQ(bits.ReadBits(7), 0x2A);
}

TEST(Guids, AreParsedFromTheirTexts) {
  const TestChunk chunk = WithTexts(Chunk(), {"{b286C06B-0879-11D2-AACA-00C04FA33C20}", kNull, ""});
  EXPECT_THAT(
      Decoded<GUID>(kGlobalId, chunk, 3),
      ElementsAre(GuidConstant(u"{B286C06B-0879-11D2-AACA-00C04FA33C20}"), kNull, GUID_NULL));
}

TEST(Guids, TheirTextMayHaveShortGroupsOnlyAtTheFront) {
  const GUID expected = {1, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};
  GUID guid;
  EXPECT_TRUE(ParseGuidText(u"{{1-2-3-0405-060708090a0B}", &guid));
  EXPECT_EQ(guid, expected);
  EXPECT_FALSE(ParseGuidText(u"{1-2-3-0405-060708090A0B", &guid));
  // A text that is refused leaves the earlier result as it was.
  EXPECT_EQ(guid, expected);
  for (const TextView text : {u"1-2-3-0405-060708090A0B}", u"{1-2-3-04-060708090A0B}",
                              u"{1-2-3-0405-060708090A0B} ", u"{1-22222-3-0405-060708090A0B}"}) {
    EXPECT_FALSE(ParseGuidText(text, &guid));
  }
}

}  // namespace
}  // namespace tabrinx::cdf
