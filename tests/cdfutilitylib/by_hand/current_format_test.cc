/*
 * Decodes chunks that were assembled bit by bit and compares the records with values worked out by
 * hand, for integers, floating point numbers, dates, texts, identifiers, blobs, rasters and
 * shapes. A test writes the headers of its streams, then the values in the order in which the
 * decoder takes them, and Field supplies the column description whose Decode finishes the chunk.
 * Headers and class codes are resolved at that moment, so every Stream must still exist then. A
 * Stream also remembers its last value, so the order of Put calls on it matters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <map>
#include <numeric>

#include "tests/cdfutilitylib/by_hand/decoded.h"

namespace tabrinx::cdf::by_hand {
namespace {

using testing::ElementsAre;
using Type = CdfFieldType;

// `subtype` is a shape type or a raster's storage kind.
Source Field(Type type, uint32_t subtype = 0) {
  Source source;
  // One step of x or y is 0.25, so a stored 10 becomes 2.5. The m values further down come out as
  // thousandths, 1500 as 1.5, whatever the 7 says.
  source.table.xyResolution = 0.25;
  source.table.zResolution = 0.5;
  source.table.mResolution = 7;
  source.field.type = type;
  source.field.shapeType = source.field.rasterStorageKind = subtype;
  return source;
}

TEST(CurrentFormatByHand, LeavesOfALopsidedTreeAreNumberedLevelByLevel) {
  // The leaves are 1, 01, 000 and 001, and the most frequent class has the longest code.
  Assembler chunk = Assembler::Chunk();
  // Numbers have their lowest bit first, five bits and then a bit that tells whether more follow:
  // 010000 is 2. In the tree each node has a bit for either child, 1 for a leaf, so 01 01 11 gives
  // the leaves 1, 01, 000 and 001.
  chunk.Flags("0  0 1 100000 1 010000 0  001000 111000  01 01 11");  // null class 1, base 2
  // Class 3 is -1, 127 is null, and 14 is a negative even number whose half takes three bits, the
  // highest of them implied.
  chunk.Each({3, 127, 14, 0}, 7).Align();
  // 000 picks class 14, and 11 completes its half to 7. That makes -16, and with the base of 2 the
  // result is -14. The 1 gives -1 + 2 = 1.
  chunk.Flags("001 001 1 01 000 11 001");
  EXPECT_THAT(Field(Type::kInt32).Decode<std::vector<int32_t>>(chunk, 6),
              ElementsAre(2, 2, 1, kNull, -14, 2));
}

TEST(CurrentFormatByHand, RunsOfWideIntegersOnBothSidesOfAWord) {
  // A run holds the number of further records with the same value. Its base is 1, so 0 is stored
  // as -1 and 1 as 0.
  Stream values = {64}, runs = {32, 1};
  constexpr int64_t k31 = int64_t{1} << 31;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("1").Header(values).Header(runs).Align();
  // Each value is followed by its own run, so five pairs make six records. The null does not touch
  // the running sum: the next difference is taken from k31 + 5.
  for (const Value value : std::vector<Value>{k31 + 5, kNull, -k31 - 2, -3 * k31 - 1, k31 << 30}) {
    chunk.Put(values, {value}).Put(runs, {value ? 0 : 1});
  }
  EXPECT_THAT(Field(Type::kInt64).Decode<std::vector<int64_t>>(chunk, 6),
              ElementsAre(k31 + 5, kNull, kNull, -k31 - 2, -3 * k31 - 1, k31 << 30));
}

TEST(CurrentFormatByHand, DoublesAsDecimalsAndAsBits) {
  Stream decimals = {64};
  Assembler scaled = Assembler::Chunk();
  // The leading number is the power of ten in 32 bits, here -1.
  scaled.Var(0xFFFFFFFF).Header(decimals).Align().Put(decimals, {3, kNull, -7});
  // Multiplied by a tenth, which is not the same as divided by ten.
  EXPECT_THAT(Field(Type::kDouble).Decode<std::vector<double>>(scaled, 3),
              ElementsAre(0.30000000000000004, kNull, -0.7000000000000001));

  // The number 127 in place of a power of ten announces bits: one stream has the 52 bits of the
  // fraction, the other the sign and exponent.
  Stream fractions = {64, 0}, exponents;
  Assembler raw = Assembler::Chunk();
  raw.Var(127).Header(fractions).Header(exponents).Align();
  // 0xC00 is the sign with exponent 0x400, a factor of 2, and the highest fraction bit makes 1.5,
  // so the value is -3. The null that follows has no entry among the exponents.
  raw.Put(fractions, {int64_t{1} << 51}).Put(exponents, {0xC00});
  raw.Put(fractions, {kNull, 0}).Put(exponents, {0x3FF});
  EXPECT_THAT(Field(Type::kFloat).Decode<std::vector<double>>(raw, 3), ElementsAre(-3, kNull, 1));
}

TEST(CurrentFormatByHand, DatesInEachFractionMode) {
  for (const std::string_view mode : {"0", "10", "11"}) {
    Stream seconds = {64}, fractions;
    Assembler chunk = Assembler::Chunk();
    chunk.Flags("0").Flags(mode).Header(seconds);
    if (mode == "11") chunk.Header(fractions);
    chunk.Align();
    for (const Value second : std::vector<Value>{5'000'000'000, kNull, -2}) {
      chunk.Put(seconds, {second});
      // A null date has no fraction in either mode; writing one would shift everything after it.
      if (second && mode == "10") chunk.Bits(999, 10);
      if (second && mode == "11") chunk.Put(fractions, {999});
    }
    // The fraction counts milliseconds forward even before the epoch: -2 seconds and 999 give
    // -1001.
    const int64_t fraction = mode == "0" ? 0 : 999;
    EXPECT_THAT(
        Field(Type::kDateTime).Decode<std::vector<datetime_t>>(chunk, 3),
        ElementsAre(datetime_t(5'000'000'000'000 + fraction), kNull, datetime_t(-2000 + fraction)))
        << mode;
  }
}

TEST(CurrentFormatByHand, RepeatedTextsAlsoAsRasters) {
  TwoTexts texts;
  Assembler chunk = Assembler::Chunk();
  // The counts are additional repeats: "ab" stands once, "b" three times.
  texts.AppendTo(&chunk, {0, 2});
  for (const Type type : {Type::kString, Type::kRaster}) {
    EXPECT_THAT(Field(type).Decode<Texts>(chunk, 4), ElementsAre(u"ab", u"b", u"b", u"b"));
  }
}

// The distances of a transformed text, counted place by place.
std::vector<Value> DistancesOf(const std::vector<int>& text, std::vector<Value>* alphabet) {
  std::map<int, int> first, last;
  const int length = static_cast<int>(text.size());
  for (int i = 0; i < length; ++i) {
    first.emplace(text[i], i);
    last[text[i]] = i;
  }
  std::vector<bool> pending(length);
  // Marks a place as taken and counts the places from `from` up to it that are still free. Places
  // claimed earlier are skipped, which is how 97 in the TwoTexts example gets 3 although it stands
  // at place 4.
  const auto claim = [&](int from, int place) {
    pending[place] = true;
    return std::count(pending.begin() + from, pending.begin() + place, false);
  };
  std::vector<Value> distances;
  std::vector<int> ends;
  for (const auto& [symbol, place] : first) {
    alphabet->push_back(symbol);
    distances.push_back(claim(0, place));
    ends.push_back(last[symbol]);
  }
  // If the highest symbol stands at place 0, its distance is left out, since no other symbol
  // claimed that place.
  if (first.rbegin()->second == 0) distances.pop_back();
  std::ranges::sort(ends);
  distances.push_back(ends[0]);
  // Stops once all symbols but one have ended, because the rest of the text is then a single run.
  for (int end = 1, ended = 0; ended + 1 < std::ssize(ends); ++end) {
    if (text[end] == text[end - 1]) continue;
    // At the end of a run the symbol either occurs again, and the free places up to there are
    // counted, or it has ended, and the distance to the next last occurrence is stored.
    const int next = std::find(text.begin() + end, text.end(), text[end - 1]) - text.begin();
    distances.push_back(next < length ? claim(end, next) : ends[++ended] - end);
  }
  return distances;
}

TEST(CurrentFormatByHand, GuidsAfterANull) {
  // The first record is the one character 0x100, which is read as null. Each text ends with a
  // zero.
  const std::u16string text =
      std::u16string(u"\x100\0", 2) + u"{01020304-0506-0708-090A-0B0C0D0E0F10}" + u'\0';
  std::vector<size_t> suffixes(text.size());
  std::iota(suffixes.begin(), suffixes.end(), 0);
  // Row by row, the transformed text takes the character before each sorted suffix, and the last
  // character for the suffix that is the whole text.
  std::ranges::sort(suffixes, {}, [&](size_t start) { return text.substr(start); });
  std::vector<int> transformed;
  for (const size_t start : suffixes) transformed.push_back(start ? text[start - 1] : text.back());
  std::vector<Value> symbols;
  const std::vector<Value> gaps = DistancesOf(transformed, &symbols);
  const size_t primaryRow = std::ranges::find(suffixes, 0) - suffixes.begin();

  Stream alphabet, distances = {32, 0};
  Assembler chunk = Assembler::Chunk();
  // These four are numbers in groups of eight bits whose highest bit announces another group, so
  // each must stay below 128 to be written this way.
  chunk.Each({symbols.size(), primaryRow, text.size(), gaps.size()}, 8);
  chunk.Header(alphabet).Flags("0").Header(distances).Align();
  chunk.Put(alphabet, symbols).Put(distances, gaps);
  EXPECT_THAT(
      Field(Type::kGlobalId).Decode<std::vector<GUID>>(chunk, 2),
      ElementsAre(kNull, GUID{0x01020304, 0x0506, 0x0708, {9, 10, 11, 12, 13, 14, 15, 16}}));
}

TEST(CurrentFormatByHand, BlobLengthsAndInlineRasters) {
  // With a base, a null is read as that base, and yet takes no room.
  Stream lengths = {32, 2};
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("1 0 0").Header(lengths).Align().Put(lengths, {2, kNull, 0, 1});
  const auto places = Field(Type::kBlob).Decode<std::vector<BlobLocation>>(chunk, 4);
  const auto at = [](uint64_t offset, uint64_t length) {
    return testing::Optional(testing::FieldsAre(offset, length));
  };
  EXPECT_THAT(places, ElementsAre(at(0, 2), testing::IsFalse(), at(2, 0), at(2, 1)));

  // No Align here: the four lengths take 1 + 2 + 3 + 3 = 9 bits, and the bytes follow from the
  // very next bit.
  chunk.Raw("xyz");
  EXPECT_THAT(Field(Type::kRaster, 2).Decode<InlineBlobs>(chunk, 4),
              ElementsAre(Bytes{'x', 'y'}, kNull, Bytes{}, Bytes{'z'}));
}

TEST(CurrentFormatByHand, RasterIdentifiers) {
  Stream ids;
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("0 1 1").Header(ids).Align().Put(ids, {40, kNull, 41});
  EXPECT_THAT(Field(Type::kRaster, 1).Decode<std::vector<int32_t>>(chunk, 3),
              ElementsAre(40, kNull, 41));
}

class ShapesByHand : public testing::Test {
 protected:
  // The order is that of the headers in the chunk. The last two streams are optional, so
  // kResiduals is also the number of streams without them.
  enum {
    kFirst,
    kSecond,
    kCellX,
    kCellY,
    kRepeat,
    kCurveValue,
    kCurveBits,
    kRecords,
    kParts,
    kPoints,
    kCurves,
    kResiduals,
    kCorrections,
    kStreamCount
  };

  void Begin(bool withResidualsAndCorrections) {
    // With a base of 0 each value is stored as it is, not as a difference from the one before.
    m_streams.fill({64, 0});
    m_chunk.Flags(withResidualsAndCorrections ? "110" : "000");
    const int count = withResidualsAndCorrections ? kStreamCount : kResiduals;
    for (int i = 0; i < count; ++i) m_chunk.Header(m_streams[i]);
  }
  void Put(int stream, std::vector<Value> values) { m_chunk.Put(m_streams[stream], values); }
  void PutCounts(int parts, int points, int curves) {
    Put(kParts, {parts});
    Put(kPoints, {points});
    Put(kCurves, {curves});
  }

  std::array<Stream, kStreamCount> m_streams;
  Assembler m_chunk = Assembler::Chunk();
};

TEST_F(ShapesByHand, LinesThroughTurnedCellsWithRepeatsAndACurve) {
  Begin(false);
  // The word 9 equals the points of all three records, 7 + 0 + 2. In the two tests below it is
  // likewise their total.
  m_chunk.Flags("0000").Align().Words({9});
  Put(kRecords, {3});

  PutCounts(2, 7, 0);
  // The last part gets no count, as it takes what is left: 7 - 5 = 2 points.
  Put(kPoints, {5});
  Put(kFirst, {10, 20});
  Put(kSecond, {4, 0});
  Put(kCellX, {2});  // along the x axis, the cell is the step
  Put(kCellY, {3});
  Put(kCellX, {3});  // turned by (2, 3), this cell holds the steps (4, 1) and (4, 2)
  Put(kCellY, {-3});
  // Picks the second of the two steps, (4, 2), and so leads from (16, 23) to (20, 25).
  m_chunk.Flags("1");
  // A null in place of a cell or a first point calls for an earlier point by its index. Index 1 is
  // (14, 20); the next one is 1 + 2 = 3, which is (20, 25).
  Put(kCellX, {kNull});
  Put(kRepeat, {1});
  Put(kFirst, {kNull});
  Put(kRepeat, {2});  // added to the one before
  Put(kSecond, {0, 3});

  // A record without parts and points is a null shape.
  PutCounts(0, 0, 0);

  PutCounts(1, 2, 1);
  Put(kCurves, {28, 0, 1});  // a half circle, clockwise
  for (const int centre : {24, 25}) {
    Put(kCurveValue, {centre});
    Put(kCurveBits, {0});
  }
  Put(kCurves, {0});
  Put(kFirst, {0, 0});  // from the first point of the part before
  Put(kSecond, {8, 0});

  Assembler lines, arc;
  lines.Words({3}).Doubles({2.5, 5, 5, 7}).Words({2, 7, 0, 5});
  lines.Doubles({2.5, 5, 3.5, 5, 4, 5.75, 5, 6.25, 3.5, 5, 5, 6.25, 5, 7});
  // The box takes in the arc and not just its ends: around (6, 6.25) with radius 1 it reaches up
  // to 7.25.
  arc.Words({0x20000032}).Doubles({5, 6.25, 7, 7.25}).Words({1, 2, 0});
  arc.Doubles({5, 6.25, 7, 6.25}).Words({1, 0, 1}).Doubles({6, 6.25}).Words({0});
  EXPECT_THAT(Field(Type::kGeometry, 50).Decode<Shapes>(m_chunk, 3),
              ElementsAre(lines.Finish(), kNull, arc.Finish()));
}

TEST_F(ShapesByHand, ExactPointsOnAStepOfTheirOwnWithZMAndIds) {
  Begin(true);
  Stream z = {64}, zBits = {64}, m = {64}, mBits = {64}, ids = {64};
  m_chunk.Flags("1110").Header(z).Header(zBits).Header(m).Header(mBits).Header(ids).Align();
  m_chunk.Doubles({1.1}).Words({2});
  // In steps of 0.25, these move the first point from (3.25, -2.25) to (3.5, -2.5).
  Put(kResiduals, {1, -1, 0, 0});
  // The third one belongs to x of the second point and moves it to the next double above 4.5. The
  // streams of bits for z and m work alike, so -1 gives the double just below 2.5.
  Put(kCorrections, {0, 0, 1, 0});
  Put(kRecords, {2});

  PutCounts(0, 1, 0);
  m_chunk.Put(z, {5}).Put(zBits, {-1}).Put(m, {1500}).Put(mBits, {0}).Put(ids, {77});
  Put(kFirst, {3, -2});  // 3.3 and -2.2 snap to 3.25 and -2.25
  PutCounts(0, 1, 0);
  m_chunk.Put(z, {6}).Put(zBits, {0}).Put(m, {-250}).Put(mBits, {0}).Put(ids, {kNull});
  Put(kFirst, {1, 0});

  Assembler withId, withoutId;
  withId.Words({0xD0000034}).Doubles({3.5, -2.5, std::nextafter(2.5, 0), 1.5}).Words({77});
  withoutId.Words({11}).Doubles({std::nextafter(4.5, 5), -2.5, 3, -0.25});
  EXPECT_THAT(Field(Type::kGeometry, 52).Decode<Shapes>(m_chunk, 2),
              ElementsAre(withId.Finish(), withoutId.Finish()));
}

TEST_F(ShapesByHand, AMultipatchWithAllItsExtras) {
  Begin(false);
  Stream counts = {64}, partTypes = {64}, offsets = {64}, z = {64}, ids = {64};
  m_chunk.Flags("1011").Header(counts).Header(partTypes).Header(offsets).Header(z).Header(ids);
  m_chunk.Align().Words({2});
  Put(kRecords, {1});
  PutCounts(1, 2, 0);
  // The size in bytes of what the three lines below become in the shape: a count and three words
  // are 16, five words are 20, four words and two letters are 18.
  m_chunk.Put(counts, {16 + 20 + 18}).Put(partTypes, {6});
  m_chunk.Put(counts, {1}).Words({11, 12, 13});
  m_chunk.Put(counts, {1, 2, 0}).Words({21, 22});
  m_chunk.Put(counts, {1, 9}).Put(offsets, {0, 2}).Raw("mt");
  m_chunk.Put(z, {4, 2}).Put(ids, {8, 9});
  Put(kFirst, {4, 8});
  Put(kSecond, {4, 4});

  Assembler patch;
  patch.Words({0x9D000036}).Doubles({1, 2, 2, 3}).Words({1, 2, 0, 6}).Doubles({1, 2, 2, 3});
  // The z values arrive as 2 and 1; the shape has their range, lowest first, before the values
  // themselves.
  patch.Doubles({1, 2, 2, 1}).Words({0, 2, 8, 9});
  patch.Words({1, 11, 12, 13}).Words({1, 2, 0, 21, 22}).Words({1, 9, 0, 2}).Raw("mt");
  EXPECT_THAT(Field(Type::kGeometry, 54).Decode<Shapes>(m_chunk, 1), ElementsAre(patch.Finish()));
}

}  // namespace
}  // namespace tabrinx::cdf::by_hand
