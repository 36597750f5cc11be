// Chunks of shapes, spelled out value by value. No decoder takes part.

#include <gtest/gtest.h>

#include <bit>
#include <map>

#include "cdfutilitylib/format/error.h"
#include "tests/cdfutilitylib/encoders/written_bits.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

using std::nullopt;

// With a resolution of 1 a coordinate is its own number of grid steps, so expected values can be
// read off the points.
struct Settings {
  bool exact = false;
  bool wide = true;
  double resolution = 1;
};

// The M resolution keeps its default. The test with curves shows its effect: 1.2345 becomes 1234
// steps.
std::string Chunk(uint32_t shapeType, const Nullable<Bytes>& shapes, Settings settings = {}) {
  TableInfo table;
  table.xyResolution = settings.resolution;
  table.zResolution = 1;
  field_info_t field;
  field.type = CdfFieldType::kGeometry;
  field.shapeType = shapeType;
  field.hasWideCoordinates = settings.wide;
  return ChunkBits(*CreateCompressor(table, field, settings.exact), ShapeColumn(shapes));
}

std::string Chunk(const TestShape& shape, Settings settings = {}) {
  return Chunk(shape.type, {shape.Bytes()}, settings);
}

// The streams, in the order of their headers.
enum Source {
  kFirst,
  kSecond,
  kAlong,
  kAcross,
  kRepeat,
  kCurveCode,
  kCurveFix,
  kShapes,
  kParts,
  kPoints,
  kCurves,
  kResidual,
  kFix,
  kPatch,
  kPartType,
  kMaterial,
  kZ,
  kZFix,
  kM,
  kMFix,
  kId,
  kRawBit,
};

// Values taken from one stream before the chunk turns to another.
struct Turn {
  Source source;
  Nullable<int64_t> values;
};

// The chunk with these values in this order. `fixed` is what stands between headers and values.
std::string Expected(std::string flags, std::string mask, std::string fixed,
                     const std::vector<Turn>& turns) {
  std::map<int, Nullable<int64_t>> lists;
  // These streams have a header even if no value uses them, so their lists must exist.
  for (int source = kFirst; source <= kCurves; ++source) lists[source];
  for (const auto& [source, values] : turns) {
    lists[source].insert(lists[source].end(), values.begin(), values.end());
  }
  // Raw bits stay in `turns` but are no stream and have no header.
  lists.erase(kRawBit);

  std::map<int, Stream> streams;
  std::string headers;
  std::string modifierHeaders;
  for (auto& [source, list] : lists) {
    const bool hasNullCode = source <= kAlong || source == kZ || source == kM;
    if (hasNullCode && std::ranges::count(list, std::optional<int64_t>()) == 0) {
      // These streams reserve a code for null. Counting one extra null puts it in the tree; it is
      // not written, since values are taken from `turns`.
      list.push_back(nullopt);
    }
    streams[source] = StreamOf(list);
    (source < kPatch ? headers : modifierHeaders) += streams[source].header;
  }

  // The headers of Z, M, identifiers and multipatch data follow the mask that says which of them
  // exist.
  std::string bits = kMarker + flags + headers + mask + modifierHeaders + "|" + fixed;
  std::map<int, size_t> next;
  for (const auto& [source, values] : turns) {
    for (const std::optional<int64_t>& value : values) {
      // A stream hands out its values in order, however the turns interleave them.
      bits += source == kRawBit ? Field(*value, 1) : streams[source].values[next[source]++];
    }
  }
  return Bits(bits + "|");
}

Turn Raw(std::span<const uint8_t> bytes) {
  Turn turn = {kRawBit, {}};
  for (const char bit : BitsOf(bytes)) turn.values.push_back(bit - '0');
  return turn;
}

// A correction is the difference of two doubles read as integers, so that adding it to the bits of
// the rounded value restores the original exactly.
int64_t Fix(double from, double to) {
  return std::bit_cast<int64_t>(to) - std::bit_cast<int64_t>(from);
}

// Its coordinates are left at their defaults, and the chunks below count no point in it.
const Bytes kEmptyPoint = TestShape{kShapePoint, {WKSPoint()}}.Bytes();

TEST(ShapeChunk, WithoutPointsHasABitForEachShape) {
  // The second flag says exact and the third that there are no points. Four zero bytes are a null
  // shape, so the last bit is 0 and no list of shapes follows.
  EXPECT_EQ(Chunk(kShapePoint, {nullopt, Bytes{0, 0, 0, 0}}, {.exact = true}),
            Bits(kMarker + "0 1 1  0|"));
  // The shape count is followed by one bit per shape. An empty point is kept apart from null, but
  // a record of no bytes is stored as null.
  EXPECT_EQ(Chunk(kShapePoint, {nullopt, kEmptyPoint, Bytes{}}),
            Bits(kMarker + "0 0 1  1|" + Field(3, 32) + "010|"));
  EXPECT_EQ(Chunk({kShapeMultiPatch}), Bits(kMarker + "0 0 1  1|" + Field(1, 32) + "1|"));
}

// clang-format off
TEST(ShapeChunk, PointsAfterNullAndEmptyShapesAreKept) {
  const Bytes a = TestShape{kShapePoint, {{10.2, -20}}}.Bytes();
  const Bytes b = TestShape{kShapePointZ, {{13, -19}}, {}, {2.5}}.Bytes();
  // Null and empty shapes both have three zero counts here. The mask announces Z because one point
  // has it, so the point without Z stores a null. A Z of 2.5 is rounded down to 2 steps, and the
  // second point is stored as its distance (3, 1) from the first.
  EXPECT_EQ(Chunk(kShapePoint, {nullopt, kEmptyPoint, a, b}),
            Expected("000", "1000", Field(2, 32),
                     {{kShapes, {4}},
                      {kParts, {0}}, {kPoints, {0}}, {kCurves, {0}},
                      {kParts, {0}}, {kPoints, {0}}, {kCurves, {0}},
                      {kParts, {0}}, {kPoints, {1}}, {kCurves, {0}}, {kZ, {nullopt}},
                      {kFirst, {10, -20}},
                      {kParts, {0}}, {kPoints, {1}}, {kCurves, {0}}, {kZ, {2}},
                      {kFirst, {3, 1}}}));
}

TEST(ShapeChunk, LaterPointsAreTurnedAndRepeatedOnesNumbered) {
  // A ring, a part of one point, and a part that goes back to the ring.
  const TestShape shape = {
      kShapePolygon, {{1, 1}, {1, 5}, {4, 5}, {1, 1}, {7, 1}, {4, 5}, {1, 5}}, {0, 4, 5}};
  // Part sizes 4 and 1 are stored; the last follows from the total of 7. After the direction (0,
  // 4), the step (3, 0) is 0 along and -3 across, as left counts as positive. A null announces a
  // repeated point, whose number is relative to the previous repeat: points 0, 2 and 1 give 0, 2
  // and -1.
  EXPECT_EQ(Chunk(shape),
            Expected("000", "0000", Field(7, 32),
                     {{kShapes, {1}}, {kParts, {3}}, {kPoints, {7}}, {kCurves, {0}},
                      {kPoints, {4, 1}},
                      {kFirst, {1, 1}}, {kSecond, {0, 4}}, {kAlong, {0}}, {kAcross, {-3}},
                      {kAlong, {nullopt}}, {kRepeat, {0}},
                      {kFirst, {6, 0}},
                      {kFirst, {nullopt}}, {kRepeat, {2}}, {kSecond, {nullopt}}, {kRepeat, {-1}}}));
}

TEST(ShapeChunk, ACellWithTwoGridPointsTakesABit) {
  // Turned by the direction (4, 3), the cell (0, 0) holds both the step (0, 0) and the step (0, 1).
  const TestShape shape = {kShapeMultipoint, {{0, 0}, {4, 3}, {4, 4}}};
  // The step (0, 1) is 0.6 along and 0.8 across the direction, so both fall into cell 0. The raw
  // bit 1 picks it over the step (0, 0).
  EXPECT_EQ(Chunk(shape),
            Expected("000", "0000", Field(3, 32),
                     {{kShapes, {1}}, {kParts, {0}}, {kPoints, {3}}, {kCurves, {0}},
                      {kFirst, {0, 0}}, {kSecond, {4, 3}},
                      {kAlong, {0}}, {kAcross, {0}}, {kRawBit, {1}}}));
}

TEST(ShapeChunk, ACoarseGridIsStoredWithResidualsAndCorrections) {
  const auto point = [](double both) { return TestShape{kShapePoint, {WKSPoint(both)}}.Bytes(); };
  // A power of two keeps the coordinates exact in doubles, which is why the corrections are all 0.
  const double resolution = 1.0 / 1024;
  const double shift = 3 * resolution;
  std::vector<Turn> turns = {
      {kResidual, {3, 3, 0, 0, 0, 0}}, {kFix, {0, 0, 0, 0, 0, 0}}, {kShapes, {3}}};
  for (const int64_t steps : {2, 1, 2}) {
    turns.insert(turns.end(),
                 {{kParts, {0}}, {kPoints, {1}}, {kCurves, {0}}, {kFirst, {steps, steps}}});
  }
  // The gaps 0.5 and 1 give a coarse step of 0.5, stored as a double before the point count. 1 is
  // 2 such steps, and the next points are 1 and 2 steps further.
  EXPECT_EQ(Chunk(kShapePoint, {point(1 + shift), point(1.5 + shift), point(2.5 + shift)},
                  {.exact = true, .resolution = resolution}),
            Expected("110", "0000", Field(std::bit_cast<uint64_t>(0.5), 64) + Field(3, 32), turns));
}

TEST(ShapeChunk, CurvesComeBeforeZMAndIds) {
  Bytes shape = TestShape{.type = kShapeGeneralPolyline | kShapeHasZs | kShapeHasMs,
                          .points = {{0, 0}, {2.25, 0}},
                          .partStarts = {0},
                          .zs = {-2.5, NAN},
                          .ms = {1.2345, -1.2345}}.Bytes();
  // The type is the first word, lowest byte first, so its high flags are in byte 3.
  shape[3] |= (kShapeHasCurves | kShapeHasIDs) >> 24;
  ByteWriter out(&shape);
  // Two curves: the first has start 0, type 1, two doubles and the word 0x86, which makes 28
  // bytes; the second has start 0 and type 3, which makes 8. The words -4 and 9 are the
  // identifiers.
  for (const uint32_t word : {2, 0, 1}) out.Write<uint32_t>(word);
  for (const double parameter : {1.125, 7.0}) out.Write<double>(parameter);
  for (const int32_t word : {0x86, 0, 3, -4, 9}) out.Write<int32_t>(word);

  // The size 4 + 28 + 8 includes the word with the number of curves. A NaN becomes a null Z with
  // correction 0, and the half in -2.5 goes down to -3.
  EXPECT_EQ(Chunk(kShapePolyline, {shape}, {.exact = true}),
            Expected("010", "1110", Field(2, 32),
                     {{kFix, {0, 0, Fix(2, 2.25), 0}},
                      {kShapes, {1}}, {kParts, {1}}, {kPoints, {2}}, {kCurves, {2, 4 + 28 + 8}},
                      {kCurves, {0, 1}}, {kCurveCode, {1}}, {kCurveFix, {Fix(1, 1.125)}},
                      {kCurveCode, {7}}, {kCurveFix, {0}}, {kCurves, {0x86}},
                      {kCurves, {0, 3}},
                      {kZ, {-3, nullopt}}, {kZFix, {Fix(-3, -2.5), 0}},
                      {kM, {1234, -1234}}, {kMFix, {Fix(1.234, 1.2345), Fix(-1.234, -1.2345)}},
                      {kId, {-4, 9}},
                      {kFirst, {0, 0}}, {kSecond, {2, 0}}}));
}

TEST(ShapeChunk, MultipatchesHaveTheirTailSizeEvenWithoutPoints) {
  const TestShape shape = {
      .type = kShapeGeneralMultiPatch | kShapeHasNormals | kShapeHasTextures | kShapeHasMaterials,
      .points = {{5, 6}},
      .partStarts = {0},
      .zs = {7},
      .normals = {0, 0, 2},
      .textureCoordinates = {2, 0},
      .materialOffsets = {0, 2}};
  // 12 bytes is the size with no normals, textures or materials, and the null shape stores it too.
  // One normal adds 12, the texture data 16 and the material data 14. Floats and material bytes
  // are copied as raw bits, with 2.0f ending in 0x40.
  EXPECT_EQ(Chunk(shape.type, {shape.Bytes(), nullopt}),
            Expected("000", "1001", Field(1, 32),
                     {{kShapes, {2}}, {kParts, {1}}, {kPoints, {1}}, {kCurves, {0}},
                      {kPatch, {12 + 12 + 16 + 14}}, {kPartType, {0}},
                      {kPatch, {1}}, Raw(Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x40}),
                      {kPatch, {1, 2, 0}}, Raw(Bytes{0, 0, 0, 0x40, 0, 0, 0, 0}),
                      {kPatch, {1, 1}}, {kMaterial, {0, 2}}, Raw(Bytes{200, 237}),
                      {kZ, {7}}, {kFirst, {5, 6}},
                      {kParts, {0}}, {kPoints, {0}}, {kCurves, {0}}, {kPatch, {12}}}));
}

// clang-format on

TEST(ShapeChunk, RefusesWhatWouldNotComeBack) {
  const Settings narrow = {.wide = false};
  // 3e9 is beyond a signed 32-bit integer. The next line reaches the same limit at a third point,
  // which is stored relative to a direction.
  EXPECT_THROW(Chunk({kShapePoint, {{3e9, 0}}}, narrow), Error);
  EXPECT_THROW(Chunk({kShapeMultipoint, {{0, 0}, {1, 0}, {3e9, 0}}}, narrow), Error);
  // Even wide coordinates end at 2^63, about 9.2e18.
  EXPECT_THROW(Chunk({kShapePoint, {{1e19, 0}}}), Error);
  EXPECT_THROW(Chunk({kShapeMultipoint, {{0, 0}, {1, 0}, {NAN, 0}}}), Error);
  EXPECT_THROW(Chunk({kShapePointM, {{0, 0}}, {}, {}, {-1e39}}), Error);
  EXPECT_THROW(Chunk({kShapePoint, {{1, 1}}}, {.resolution = 0}), Error);
  // The parts must begin at point 0.
  EXPECT_THROW(Chunk({kShapePolyline, {{0, 0}, {1, 0}}, {1}}), Error);
  EXPECT_THROW(Chunk({.type = kShapeGeneralPolyline | kShapeHasCurves,
                      .points = {{0, 0}},
                      .partStarts = {0},
                      .curveTypes = {kBezierSegment}}),
               Error);
  EXPECT_THROW(Chunk(kShapePoint, {Bytes{1, 0, 0, 0, 0}}), Error);
  // The type of a record has to fit the type of its field.
  EXPECT_THROW(Chunk(kShapePolygon, {TestShape{kShapePoint, {{0, 0}}}.Bytes()}), Error);
}

TEST(ShapeChunk, RefusesEveryCutRecord) {
  const uint32_t blocks = kShapeHasZs | kShapeHasMs | kShapeHasIDs;
  const uint32_t tail = kShapeHasNormals | kShapeHasTextures | kShapeHasMaterials;
  // The type 0 is replaced in the loop, and the other members serve the optional blocks of all
  // three types.
  TestShape shape = {0,   {{1, 2}, {3, 4}},   {0},    {3, 4}, {4, 5}, {5, 6},
                     {5}, {0, 0, 1, 0, 1, 0}, {0, 1}, {0, 3}};
  for (const uint32_t type :
       {kShapeGeneralMultipoint | blocks, kShapeGeneralMultiPatch | blocks | tail,
        kShapeGeneralPolygon | blocks | kShapeHasCurves}) {
    shape.type = type;
    EXPECT_NO_THROW(Chunk(shape));
    Bytes record = shape.Bytes();
    // The first byte is dropped before the loop body runs, as the whole record is valid. It stops
    // before the empty record, which is a null shape and not an error.
    for (record.pop_back(); !record.empty(); record.pop_back()) {
      EXPECT_THROW(Chunk(type, {record}), Error) << record.size();
    }
  }
}

}  // namespace
}  // namespace tabrinx::cdf
