#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/cdfutilitylib/by_hand/decoded.h"

namespace tabrinx::cdf::by_hand {
namespace {

using testing::ElementsAre;
using Type = CdfFieldType;

Source Field(Type type, std::u16string_view method) {
  Source source;
  source.table.version = 0x0901;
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

TEST(OlderFormatByHand, Dates) {
  Stream seconds = {64};
  Assembler chunk = Assembler::Chunk();
  chunk.Flags("0 10").Header(seconds).Align().Put(seconds, {60}).Bits(5, 10);
  EXPECT_THAT(Field(Type::kDateTime, u"{F9D26385-96E4-46EA-8847-D2032C7F9354}")
                  .Decode<std::vector<datetime_t>>(chunk, 1),
              ElementsAre(datetime_t(60005)));
}

TEST(OlderFormatByHand, WidePointsEachFromTheBase) {
  Stream xy = {64, 0};
  Assembler chunk = Assembler::Chunk();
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

  chunk.Put(partCounts, {2}).Put(partSizes, {2, 1}).Put(xy, {2, 2, 2, 0, 0, 2});
  // Two curves in a row share a point, and their points leave the running sums alone.
  chunk.Put(partCounts, {1}).Put(partSizes, {5}).Var(2).Each({1, 4}, 3);
  chunk.Bits(1, 2).Doubles({102, 202, 104, 202}).Doubles({103, 202}).Words({0x20});
  chunk.Bits(2, 2).Doubles({107, 202}).Doubles({105, 202, 106, 202}).Put(xy, {-2, 0, 14, 0});
  chunk.Put(partCounts, {3}).Put(partSizes, {0});
  chunk.Put(partCounts, {1}).Put(partSizes, {1}).Put(xy, {0, 2});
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
