#include <gmock/gmock.h>

#include <climits>
#include <cmath>
#include <random>

#include "tests/api/shape_samples.h"

namespace TabrinxAPI {
namespace {

using testing::ElementsAre;

template <class Buffer, class T>
ptrdiff_t OffsetOf(const Buffer& shape, int (Buffer::*get)(T*&) const) {
  T* pointer = nullptr;
  if ((shape.*get)(pointer) != kOk) return -1;
  return reinterpret_cast<const std::uint8_t*>(pointer) - shape.buffer;
}

int WordAt(const ShapeBuffer& shape, int offset) {
  return *reinterpret_cast<const int*>(shape.buffer + offset);
}

TEST(ShapeBuffers, PointsAndMultipointsLieAsDocumented) {
  using P = PointShapeBuffer;
  P point;
  ASSERT_EQ(point.Setup(kShapePointZM), kOk);
  EXPECT_THAT((std::vector{OffsetOf(point, &P::GetPoint), OffsetOf(point, &P::GetZ),
                           OffsetOf(point, &P::GetM), OffsetOf(point, &P::GetID)}),
              ElementsAre(4, 20, 28, -1));
  EXPECT_EQ(point.usedSize, 36u);
  ASSERT_EQ(point.Setup(kShapeGeneralPoint | kShapeHasZs | kShapeHasIDs), kOk);
  EXPECT_EQ(OffsetOf(point, &P::GetID), 28);
  EXPECT_EQ(point.usedSize, 32u);

  using M = MultiPointShapeBuffer;
  M points;
  ASSERT_EQ(points.Setup(kShapeMultipointZM | kShapeHasIDs, 3), kOk);
  EXPECT_THAT((std::vector{OffsetOf(points, &M::GetExtent), OffsetOf(points, &M::GetPoints),
                           OffsetOf(points, &M::GetZExtent), OffsetOf(points, &M::GetZs),
                           OffsetOf(points, &M::GetMExtent), OffsetOf(points, &M::GetMs),
                           OffsetOf(points, &M::GetIDs)}),
              ElementsAre(4, 40, 88, 104, 128, 144, 168));
  EXPECT_EQ(points.usedSize, 180u);
  EXPECT_EQ(WordAt(points, 36), 3);
}

TEST(ShapeBuffers, AMultipatchHasItsCountWordsWithOrWithoutTheBlocks) {
  using M = MultiPatchShapeBuffer;
  M patch;
  ASSERT_EQ(patch.Setup(kShapeMultiPatch, 1, 3), kOk);
  EXPECT_EQ(patch.usedSize, 160u);
  EXPECT_EQ(OffsetOf(patch, &M::GetMs), -1);
  for (int offset = 140; offset < 160; offset += 4) EXPECT_EQ(WordAt(patch, offset), 0);

  ASSERT_EQ(patch.Setup(kShapeMultiPatchM | kShapeHasIDs | kShapeHasNormals | kShapeHasTextures |
                            kShapeHasMaterials,
                        1, 3, 5, 2, 4, 9),
            kOk);
  EXPECT_THAT((std::vector{OffsetOf(patch, &M::GetParts), OffsetOf(patch, &M::GetPartDescriptors),
                           OffsetOf(patch, &M::GetPoints), OffsetOf(patch, &M::GetZs),
                           OffsetOf(patch, &M::GetMs), OffsetOf(patch, &M::GetIDs),
                           OffsetOf(patch, &M::GetNormals)}),
              ElementsAre(44, 48, 52, 116, 160, 188, 204));
  EXPECT_THAT((std::vector{WordAt(patch, 140), WordAt(patch, 184), WordAt(patch, 200)}),
              ElementsAre(3, 3, 3));
  int count = 0, word = 0;
  int* offsets = nullptr;
  float* coordinates = nullptr;
  unsigned char* materials = nullptr;
  ASSERT_EQ(patch.GetTextures(count, word, offsets, coordinates), kOk);
  EXPECT_TRUE(count == 5 && word == 2);
  EXPECT_EQ(static_cast<void*>(offsets), patch.buffer + 248);
  EXPECT_EQ(static_cast<void*>(coordinates), patch.buffer + 252);
  ASSERT_EQ(patch.GetMaterials(count, word, offsets, materials), kOk);
  EXPECT_TRUE(count == 4 && word == 0);
  EXPECT_EQ(static_cast<void*>(offsets), patch.buffer + 300);
  EXPECT_EQ(materials, patch.buffer + 320);
  EXPECT_EQ(patch.usedSize, 329u);
}

TEST(ShapeBuffers, ATypeTellsWhichBlocksItHas) {
  const auto blocksOf = [](ShapeType type) {
    using S = ShapeBuffer;
    const std::pair<char, bool (*)(ShapeType)> questions[] = {
        {'z', S::HasZs},      {'m', S::HasMs},       {'c', S::HasCurves},   {'i', S::HasIDs},
        {'n', S::HasNormals}, {'t', S::HasTextures}, {'a', S::HasMaterials}};
    std::string letters;
    for (const auto& [letter, has] : questions) {
      if (has(type)) letters += letter;
    }
    return letters;
  };
  EXPECT_EQ(blocksOf(kShapePolyline), "");
  EXPECT_EQ(blocksOf(kShapePointZM), "zm");
  EXPECT_EQ(blocksOf(kShapeGeneralPolyline | kShapeHasMs | kShapeHasCurves), "mc");
  EXPECT_EQ(blocksOf(kShapeMultiPatch | kShapeHasIDs | kShapeHasTextures), "zit");
  EXPECT_EQ(blocksOf(kShapeMultiPatch | kShapeHasNormals | kShapeHasTextures), "znt");
  EXPECT_EQ(blocksOf(kShapeMultiPatch | kShapeHasMaterials), "za");
}

TEST(ShapeBuffers, PackingKeepsTheIdsAndCanBeRepeated) {
  MultiPartShapeBuffer line;
  ASSERT_EQ(line.Setup(kShapeGeneralPolyline | kShapeHasCurves | kShapeHasIDs, 1, 3, 2), kOk);
  EXPECT_EQ(line.usedSize, 216u);
  int* ids = nullptr;
  ASSERT_EQ(line.GetIDs(ids), kOk);
  ids[0] = 7, ids[1] = 8, ids[2] = 9;
  unsigned char* curves = nullptr;
  ASSERT_EQ(line.GetCurves(curves), kOk);
  EXPECT_EQ(curves, line.buffer + 100);
  curves[4] = kCurveCircularArc;
  curves[28 + 4] = kCurveBezier;
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(line.PackCurves(), kOk);
    EXPECT_EQ(line.usedSize, 180u);
    ASSERT_EQ(line.GetIDs(ids), kOk);
    EXPECT_THAT(std::vector(ids, ids + 3), ElementsAre(7, 8, 9));
  }

  ASSERT_EQ(line.Setup(kShapePolyline, 2, 5), kOk);
  EXPECT_EQ(line.PackCurves(), kNothing);
  EXPECT_EQ(line.usedSize, 132u);
  EXPECT_EQ(OffsetOf(line, &MultiPartShapeBuffer::GetPoints), 52);
}

// The number of points, and the places of the blocks that all classes but the points have.
template <class Buffer>
std::vector<ptrdiff_t> BlocksSeenBy(const Bytes& bytes) {
  Buffer shape;
  Fill(shape, bytes);
  int count = -1;
  shape.GetNumPoints(count);
  return {count,
          OffsetOf(shape, &Buffer::GetExtent),
          OffsetOf(shape, &Buffer::GetPoints),
          OffsetOf(shape, &Buffer::GetZs),
          OffsetOf(shape, &Buffer::GetMs),
          OffsetOf(shape, &Buffer::GetIDs)};
}

TEST(ShapeBuffers, EveryClassReadsAShapeByItsOwnLayout) {
  for (const ShapeType type : AllShapeTypes()) {
    SCOPED_TRACE(type);
    const Bytes bytes = BytesOf(*SampleShape(type));
    const GeometryType kind = ShapeBuffer::GetGeometryType(type);
    PointShapeBuffer point;
    Fill(point, bytes);
    EXPECT_EQ(OffsetOf(point, &PointShapeBuffer::GetPoint), kind == kGeometryPoint ? 4 : -1);

    const std::vector<ptrdiff_t> blocks = BlocksSeenBy<MultiPointShapeBuffer>(bytes);
    EXPECT_EQ(BlocksSeenBy<MultiPartShapeBuffer>(bytes), blocks);
    EXPECT_EQ(BlocksSeenBy<MultiPatchShapeBuffer>(bytes), blocks);
    if (kind == kGeometryPoint) {
      EXPECT_THAT(blocks, ElementsAre(0, -1, -1, -1, -1, -1));
    }

    MultiPartShapeBuffer line;
    Fill(line, bytes);
    int parts = -1;
    const bool hasParts = kind != kGeometryPoint && kind != kGeometryMultipoint;
    EXPECT_EQ(line.GetNumParts(parts), hasParts ? kOk : kNothing);
    EXPECT_EQ(parts, hasParts ? 2 : 0);
  }
}

TEST(ShapeBuffers, ARefusedSetupChangesNothing) {
  MultiPatchShapeBuffer patch;
  ASSERT_EQ(patch.Setup(kShapeMultiPatch, 1, 3), kOk);
  const Bytes before = BytesOf(patch);
  const ShapeType all = kShapeMultiPatch | kShapeHasTextures | kShapeHasMaterials;
  EXPECT_EQ(patch.Setup(kShapePolygon, 1, 3), kWrongGeometryType);
  EXPECT_EQ(patch.Setup(all, -1, 3), kInvalidArgument);
  EXPECT_EQ(patch.Setup(all, 1, 3, -2, -2), kInvalidArgument);
  EXPECT_EQ(patch.Setup(all, 1, 1 << 29), kOutOfMemory);
  EXPECT_EQ(patch.Setup(all, INT_MAX, INT_MAX, INT_MAX, INT_MAX), kOutOfMemory);
  EXPECT_EQ(patch.Setup(all, 1, 3, 0, 0, 1, UINT32_MAX), kOutOfMemory);
  EXPECT_EQ(BytesOf(patch), before);
}

TEST(ShapeBuffers, TheExtentPassesOverNaN) {
  const auto line = PolyShape(kShapePolylineM, {{{NAN, 5}, {3, -2}, {1, NAN}, {2, 9}}});
  double* values = nullptr;
  line->GetMs(values);
  for (int i = 0; i < 4; ++i) Put(values, i, i == 3 ? NAN : 6 - i);
  ASSERT_EQ(line->CalculateExtent(), kOk);
  line->GetExtent(values);
  EXPECT_THAT((std::vector{At(values, 0), At(values, 1), At(values, 2), At(values, 3)}),
              ElementsAre(1, -2, 3, 9));
  line->GetMExtent(values);
  EXPECT_TRUE(At(values, 0) == 4 && At(values, 1) == 6);

  MultiPointShapeBuffer none;
  ShapeType type = kShapePoint;
  EXPECT_TRUE(none.GetShapeType(type) == kNothing && type == kShapeNull);
  EXPECT_EQ(none.CalculateExtent(), kNothing);
  ASSERT_EQ(none.Setup(kShapeMultipoint, 0), kOk);
  ASSERT_EQ(none.CalculateExtent(), kOk);
  none.GetExtent(values);
  EXPECT_TRUE(std::isnan(At(values, 0)));
}

// Whatever an accessor hands out must lie within the shape, with as many elements as are promised.
template <class Buffer>
class BoundsCheck {
 public:
  explicit BoundsCheck(const Bytes& bytes) { Fill(shape, bytes); }

  template <class T>
  void Within(const T* first, int64_t count) const {
    const ptrdiff_t offset = reinterpret_cast<const std::uint8_t*>(first) - shape.buffer;
    EXPECT_TRUE(count >= 0 && offset >= 0 && offset + count * sizeof(T) <= shape.usedSize);
  }
  template <class T>
  void Block(int (Buffer::*get)(T*&) const, int64_t count) const {
    T* first = nullptr;
    if ((shape.*get)(first) == kOk) return Within(first, count);
    EXPECT_EQ(first, nullptr);
  }
  void PointBlocks() {
    shape.GetNumPoints(points);
    Block(&Buffer::GetExtent, 4);
    Block(&Buffer::GetPoints, points);
    Block(&Buffer::GetZs, points);
    Block(&Buffer::GetMs, points);
    Block(&Buffer::GetIDs, points);
    const Bytes before = BytesOf(shape);
    EXPECT_TRUE(shape.CalculateExtent() == kOk || BytesOf(shape) == before);
  }
  void PartBlocks() {
    PointBlocks();
    shape.GetNumParts(parts);
    Block(&Buffer::GetParts, parts);
  }

  Buffer shape;
  int points = 0;
  int parts = 0;
};

void CheckBoundsInEveryClass(const Bytes& bytes) {
  const BoundsCheck<PointShapeBuffer> point(bytes);
  point.Block(&PointShapeBuffer::GetPoint, 1);
  point.Block(&PointShapeBuffer::GetZ, 1);
  point.Block(&PointShapeBuffer::GetM, 1);
  point.Block(&PointShapeBuffer::GetID, 1);

  BoundsCheck<MultiPointShapeBuffer>(bytes).PointBlocks();

  int count = 0, word = 0;
  BoundsCheck<MultiPartShapeBuffer> line(bytes);
  line.PartBlocks();
  line.shape.GetNumCurves(count);
  line.Block(&MultiPartShapeBuffer::GetCurves, int64_t{8} * count);
  line.shape.PackCurves();
  EXPECT_LE(line.shape.usedSize, bytes.size());

  BoundsCheck<MultiPatchShapeBuffer> patch(bytes);
  patch.PartBlocks();
  patch.Block(&MultiPatchShapeBuffer::GetPartDescriptors, patch.parts);
  patch.Block(&MultiPatchShapeBuffer::GetNormals, int64_t{3} * patch.points);
  int* offsets = nullptr;
  float* coordinates = nullptr;
  unsigned char* materials = nullptr;
  if (patch.shape.GetTextures(count, word, offsets, coordinates) == kOk) {
    patch.Within(coordinates, int64_t{count} * word);
  }
  if (patch.shape.GetMaterials(count, word, offsets, materials) == kOk) {
    patch.Within(materials, offsets[count]);
  }
}

TEST(ShapeBuffers, AccessorsStayWithinADamagedShape) {
  std::mt19937 random(1);
  for (const ShapeType type : AllShapeTypes()) {
    const Bytes whole = BytesOf(*SampleShape(type));
    for (size_t size = 0; size <= whole.size(); ++size) {
      CheckBoundsInEveryClass({whole.begin(), whole.begin() + size});
      Bytes damaged = whole;
      damaged[size % whole.size()] = random();
      CheckBoundsInEveryClass(damaged);
      ASSERT_FALSE(HasFailure()) << std::hex << type << " at " << size;
    }
  }

  const auto overstated = PolyShape(kShapePolygon, {Ring(0, 0, 1, 1)});
  ++overstated->usedSize;
  EXPECT_EQ(OffsetOf(*overstated, &MultiPartShapeBuffer::GetPoints), -1);
}

}  // namespace
}  // namespace TabrinxAPI
