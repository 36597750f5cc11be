/*
 * Builds geometry chunks and checks the exact bytes of the decoded shapes or the text of the
 * error. The helpers follow the layout: Headers writes everything up to the mask of optional
 * values, Plain goes on to the first record of a block with only x and y, and Counts opens a
 * record. The streams are addressed by number, and their values have to be written in the order in
 * which the decoder asks for them. The parameter runs each test once with narrow and once with
 * wide codes.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "tests/cdfutilitylib/decoders/test_chunk.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Headers walks from kFirst to kCurves by number, so this part of the order is the order of the
// headers in the chunk.
enum Stream {
  kFirst,
  kSecond,
  kCellX,
  kCellY,
  kRepeat,
  kParameter,
  kParameterBits,
  kRecords,
  kParts,
  kPoints,
  kCurves,
  kResiduals,
  kCorrections,
  kZ,
  kZBits,
  kM,
  kMBits,
  kIds,
  kCounts,
  kPartTypes,
  kOffsets,
};

// Every case runs with codes of 32 and of 64 bits. X and y have the step 0.5, Z has 0.25.
class Geometry : public testing::TestWithParam<bool> {
 protected:
  std::unique_ptr<ICDFDecompressor> DecoderOf(uint32_t shapeType) {
    TableInfo table;
    table.xyResolution = 0.5;
    table.zResolution = 0.25;
    // M does not use this step: the code 1500 is expected as 1.5 further down, which is a fixed
    // step of 0.001.
    table.mResolution = 7;
    field_info_t field;
    field.type = CdfFieldType::kGeometry;
    field.shapeType = shapeType;
    field.hasWideCoordinates = GetParam();
    return CreateDecompressor(table, field);
  }

  Nullables<ByteList> Decoded(uint32_t shapeType, const TestChunk& chunk, int32_t count) {
    return ValuesOf<ByteList, Shapes>(DecodeAndDamage(*DecoderOf(shapeType), chunk, count));
  }

  // Up to the modifier mask.
  TestChunk Headers(bool hasResiduals = false, bool isExact = false) {
    TestChunk chunk = TestChunk::Opened().Field(hasResiduals, 1).Field(isExact, 1).Bits("0");
    for (int stream = kFirst; stream <= kCurves; ++stream) chunk.Header(stream, GetParam());
    if (hasResiduals) chunk.Header(kResiduals, GetParam());
    if (isExact) chunk.Header(kCorrections, GetParam());
    return chunk;
  }

  // Up to the first record, of a block that has nothing but x and y.
  TestChunk Plain(uint32_t points, int records) {
    return Headers().Bits("0000").Align().Field(points, 32).Values(kRecords, {records});
  }

  // Returning the same chunk lets the caller go on with the record. The chunk must be a named
  // variable, as a temporary would not bind.
  static TestChunk& Counts(TestChunk& chunk, int parts, int points, int curves = 0) {
    return chunk.Values(kParts, {parts}).Values(kPoints, {points}).Values(kCurves, {curves});
  }
};

INSTANTIATE_TEST_SUITE_P(Wide, Geometry, testing::Bool());

TEST_P(Geometry, ShapesWithoutPointsAreNull) {
  EXPECT_THAT(Decoded(kShapePolygon, TestChunk::Opened().Bits("001 0"), 2),
              ElementsAre(kNull, kNull));
  // This form states its own number of records, 2, and so asking for 3 is an error. The shorter
  // form above states none and fits any count.
  const TestChunk empty = TestChunk::Opened().Bits("001 1").Align().Field(2, 32).Bits("10");
  EXPECT_THAT(Decoded(kShapePolygon, empty, 2), ElementsAre(kNull, kNull));
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapePolygon), empty, 3), HasSubstr("record count"));
}

TEST_P(Geometry, PartsFollowEachOtherAcrossRecords) {
  TestChunk chunk = Plain(9, 3);
  // Only the first part has its size stored, 5 of the 6 points, and the last part gets the
  // remaining one. The points are (1, 2) and then 2 to the right, (3, 2).
  Counts(chunk, 2, 6).Values(kPoints, {5}).Values(kFirst, {2, 4}).Values(kSecond, {4, 0});
  // From here on a cell is relative to the direction of the last step. After a step to the right,
  // (0, 2) goes up by 1 to (3, 3). After that step upwards, (0, 4) goes left by 2 to (1, 3).
  chunk.Values(kCellX, {0}).Values(kCellY, {2});  // a left turn
  chunk.Values(kCellX, {0}).Values(kCellY, {4});  // another
  // A null code means that the point equals an earlier one, named by kRepeat. These numbers add up
  // over the block, 0, 4, 2, 1, and index its distinct points. The ring's closing point is no new
  // entry, so index 4 is (6, 7), followed by (3, 3) and (3, 2).
  chunk.Values(kCellX, {kNull}).Values(kRepeat, {0});
  chunk.Values(kFirst, {10, 10});  // a part of one point
  // A record without points becomes a null but still counts as a record.
  Counts(chunk, 0, 0);
  Counts(chunk, 1, 3).Values(kFirst, {kNull}).Values(kRepeat, {4});
  chunk.Values(kSecond, {kNull}).Values(kRepeat, {-2});
  chunk.Values(kCellX, {kNull}).Values(kRepeat, {-1});

  const TestShape first{kShapePolyline, {{1, 2}, {3, 2}, {3, 3}, {1, 3}, {1, 2}, {6, 7}}, {0, 5}};
  const TestShape last{kShapePolyline, {{6, 7}, {3, 3}, {3, 2}}, {0}};
  EXPECT_THAT(Decoded(kShapePolyline, chunk, 3), ElementsAre(first.Bytes(), kNull, last.Bytes()));
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapePolyline), chunk, 2), HasSubstr("record count"));
}

TEST_P(Geometry, ABitChoosesOnlyBetweenTwoCandidates) {
  // Turned by 45 degrees, the cell (0, 0) holds (0, 0) and (0, 1), and (1, 1) holds only (0, 2).
  const auto chunkOf = [&](int cell, const char* bit) {
    TestChunk chunk = Plain(4, 2);
    // The points (0, 0) and (1, 1) set the 45 degree direction in which the cell of the third one
    // is laid. The candidates of a cell are offsets in steps of 0.5, so (0, 1) leads from (1, 1)
    // to (1, 1.5).
    Counts(chunk, 0, 3).Values(kFirst, {0, 0}).Values(kSecond, {2, 2});
    chunk.Values(kCellX, {cell}).Values(kCellY, {cell}).Bits(bit);
    // The second shape would come out wrong if the bit were read where there is no choice, or left
    // unread where there is one. Its start is relative to the first point of the shape before, (0,
    // 0), not to its last.
    return Counts(chunk, 0, 1).Values(kFirst, {9, 9});
  };
  const auto endingAt = [](double x, double y) {
    return ElementsAre(TestShape{kShapeMultipoint, {{0, 0}, {1, 1}, {x, y}}}.Bytes(),
                       TestShape{kShapeMultipoint, {{4.5, 4.5}}}.Bytes());
  };
  EXPECT_THAT(Decoded(kShapeMultipoint, chunkOf(0, "0"), 2), endingAt(1, 1));
  EXPECT_THAT(Decoded(kShapeMultipoint, chunkOf(0, "1"), 2), endingAt(1, 1.5));
  EXPECT_THAT(Decoded(kShapeMultipoint, chunkOf(1, ""), 2), endingAt(1, 2));
}

TEST_P(Geometry, ResidualsAndCorrectionsMakeValuesExact) {
  TestChunk chunk = Headers(true, true).Bits("1110");
  for (const Stream stream : {kZ, kZBits, kM, kMBits}) chunk.Header(stream, true);
  // The coarse step for x and y is 10.1. An x of 1 is 10.1, nearest to step 20 of 0.5, and the
  // residual 1 makes it step 21, or 10.5. A y of 2 is 20.2, step 40, and the residual -1 makes it
  // 19.5.
  chunk.Header(kIds, GetParam()).Align().Double(10.1).Field(3, 32);
  // Residuals and corrections add up from point to point, and a correction moves the value by that
  // many neighbouring doubles. The nines belong to the second point, which repeats the first, and
  // must not enter the sums: the third has the residuals 1 + 0 = 1 and -1 + 2 = 1 and the
  // corrections -1 and 1.
  chunk.Values(kResiduals, {1, -1, 9, 9, 0, 2}).Values(kCorrections, {0, 1, 9, 9, -1, 0});
  chunk.Values(kRecords, {3});
  Counts(chunk, 0, 1).Values(kZ, {6}).Values(kZBits, {1}).Values(kM, {1500}).Values(kMBits, {0});
  chunk.Values(kIds, {-7}).Values(kFirst, {1, 2});
  // The null M becomes a NaN, while the null id leaves the ids out of the shape altogether, which
  // also changes its type.
  Counts(chunk, 0, 1).Values(kZ, {0}).Values(kZBits, {0}).Values(kM, {kNull}).Values(kMBits, {0});
  chunk.Values(kIds, {kNull}).Values(kFirst, {kNull}).Values(kRepeat, {0});
  Counts(chunk, 1, 1).Values(kZ, {-4}).Values(kZBits, {0}).Values(kM, {0}).Values(kMBits, {0});
  chunk.Values(kIds, {kNull}).Values(kFirst, {1, 0});

  const WKSPoint first(10.5, std::nextafter(19.5, 20));
  const WKSPoint third(std::nextafter(20.5, 20), first.y + 1);
  const uint32_t withIds = kShapeGeneralPoint | kShapeHasZs | kShapeHasMs | kShapeHasIDs;
  EXPECT_THAT(
      Decoded(kShapePointZM, chunk, 3),
      ElementsAre(TestShape{withIds, {first}, {}, {std::nextafter(1.5, 2)}, {1.5}, {-7}}.Bytes(),
                  TestShape{kShapePointZM, {first}, {}, {0}, {NaNDouble}}.Bytes(),
                  TestShape{kShapePointZM, {third}, {}, {-1}, {0}}.Bytes()));
}

TEST_P(Geometry, CurvesWidenTheBoxAndComeBeforeTheIds) {
  const auto chunkOf = [&](int start, int bytes) {
    TestChunk chunk = Headers().Bits("1010").Header(kZ, true).Header(kIds, GetParam()).Align();
    chunk.Field(2, 32).Values(kRecords, {1});
    // The 28 bytes are the size of the curves as they appear in the result: start and type with 4
    // bytes each, two doubles and the closing word.
    Counts(chunk, 1, 2, 1).Values(kCurves, {bytes, start, kCircularArcSegment});
    chunk.Values(kParameter, {4}).Values(kParameterBits, {0});
    // The extra bits move a parameter by neighbouring doubles too. From 0, one step leads to the
    // smallest positive double, whose bits are just 1.
    chunk.Values(kParameter, {0}).Values(kParameterBits, {1}).Values(kCurves, {0x100});
    chunk.Values(kZ, {kNull, 8}).Values(kIds, {5, 6});
    return chunk.Values(kFirst, {0, 0}).Values(kSecond, {8, 0});
  };
  // The arc reaches up to y = 2 although both end points lie at y = 0, so the box ends at (4, 2).
  // The range of Z is 2 to 2, because the NaN is left out of it.
  TestChunk record = TestChunk().Field(0xB0000033, 32).Double(0).Double(0).Double(4).Double(2);
  record.Field(1, 32).Field(2, 32).Field(0, 32).Double(0).Double(0).Double(4).Double(0);
  record.Double(2).Double(2).Double(NaNDouble).Double(2);
  record.Field(1, 32).Field(0, 32).Field(1, 32).Double(2).Field(1, 64).Field(0x100, 32);
  record.Field(5, 32).Field(6, 32);
  EXPECT_THAT(Decoded(kShapePolygonZ, chunkOf(0, 28), 1), ElementsAre(record.Bytes()));
  // With two points a curve can only start at point 0, since it ends at the point after its start.
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapePolygonZ), chunkOf(1, 28), 1), HasSubstr("outside"));
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapePolygonZ), chunkOf(0, 27), 1), HasSubstr("their size"));
}

TEST_P(Geometry, AMultiPatchAlwaysHasItsCountWords) {
  const auto chunkOf = [&](int tailSize) {
    TestChunk chunk = Headers().Bits("1001");
    for (const Stream stream : {kCounts, kPartTypes, kOffsets}) chunk.Header(stream, GetParam());
    chunk.Header(kZ, true).Align().Field(2, 32).Values(kRecords, {3});
    // This record states 12 bytes of extras but has no points, so it is null and nothing more of
    // it is read.
    Counts(chunk, 0, 0).Values(kCounts, {12});
    // The 54 bytes are 4 + 12 for one normal of three floats, 12 + 8 for three words and two
    // floats of texture, and 8 + 8 + 2 for two words, two offsets and two bytes.
    Counts(chunk, 1, 1).Values(kCounts, {tailSize}).Values(kPartTypes, {0});
    chunk.Values(kCounts, {1}).Field(0, 64).Field(std::bit_cast<uint32_t>(1.0f), 32);
    chunk.Values(kCounts, {1, 2, 0}).Field(std::bit_cast<uint32_t>(0.5f), 64);
    chunk.Values(kCounts, {1, 1}).Values(kOffsets, {0, 2}).Field(200, 8).Field(237, 8);
    chunk.Values(kZ, {4}).Values(kFirst, {2, 2});
    // A size of 0 is also accepted. The three counts are still stored here, all of them 0.
    Counts(chunk, 1, 1).Values(kCounts, {0}).Values(kPartTypes, {0}).Values(kCounts, {0, 0, 0});
    return chunk.Values(kZ, {8}).Values(kFirst, {2, 2});
  };
  const TestShape full{0x8D000036, {{1, 1}}, {0}, {1}, {}, {}, {}, {0, 0, 1}, {0.5, 0}, {0, 2}};
  const TestShape bare{0x80000036, {{2, 2}}, {0}, {2}};
  EXPECT_THAT(Decoded(kShapeMultiPatch, chunkOf(54), 3),
              ElementsAre(kNull, full.Bytes(), bare.Bytes()));
  EXPECT_THAT(ErrorOf(*DecoderOf(kShapeMultiPatch), chunkOf(41), 3), HasSubstr("its size"));
}

TEST_P(Geometry, CountsAndIndexesAreChecked) {
  const auto errorOf = [&](uint32_t blockPoints, int parts, int points, auto&& rest) {
    TestChunk chunk = Plain(blockPoints, 1);
    rest(Counts(chunk, parts, points));
    return ErrorOf(*DecoderOf(kShapePolyline), chunk, 1);
  };
  const auto nothing = [](TestChunk&) {};
  EXPECT_THAT(errorOf(1, 1, 2, nothing), HasSubstr("than their block"));
  EXPECT_THAT(errorOf(2, 0, 2, nothing), HasSubstr("no parts"));
  EXPECT_THAT(errorOf(2, 1, -2, nothing), HasSubstr("out of range"));
  // With 16 bytes for x and y, 2^30 points take 2^34 bytes. The block agrees with the count here,
  // so only the size can stop it. Likewise 2^30 parts of 4 bytes take 2^32.
  EXPECT_THAT(errorOf(1 << 30, 1, 1 << 30, nothing), HasSubstr("too many bytes"));
  EXPECT_THAT(errorOf(2, 1 << 30, 2, nothing), HasSubstr("too many bytes"));
  // The first of two parts claims 3 points while the shape has only 2.
  EXPECT_THAT(errorOf(2, 2, 2, [](TestChunk& c) { c.Values(kPoints, {3}); }),
              HasSubstr("than the shape"));
  // The very first point cannot repeat an earlier one.
  EXPECT_THAT(errorOf(2, 1, 2, [](TestChunk& c) { c.Values(kFirst, {kNull}); }),
              HasSubstr("does not exist"));
}

}  // namespace
}  // namespace tabrinx::cdf
