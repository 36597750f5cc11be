/*
 * Drives shapes and envelopes through their interfaces and compares what comes back with records
 * whose coordinates are known. Sample builds such a record for a shape type, Holding imports it
 * into a new object, and Exported, ExtentOf and IsEmpty read the object's state again. These
 * helpers check result codes with EXPECT, so a failing call marks the test but lets it run on. In
 * the extents, NaN stands for a z or m bound that has no value.
 */
#include <gtest/gtest.h>

#include "system/geometry/envelope.h"
#include "system/geometry/geometry_environment.h"
#include "system/references/unknown_coordinate_system.h"
#include "system/result_codes.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

using Bytes = std::vector<uint8_t>;

// With kImportAttach the shape goes on reading the caller's buffer, so `bytes` must outlive it.
// The default copies, which is what lets callers pass a temporary.
InterfacePtr<IQARVShape2> Holding(GeometryType type, const Bytes& bytes, uint32_t flags = 0) {
  const InterfacePtr<IQARVShape2> shape = CreateGeometry(type);
  const uint32_t size = bytes.size();
  EXPECT_EQ(shape->ImportShapeEx(flags, &size, bytes.data()), S_OK);
  return shape;
}

Bytes Exported(const InterfacePtr<IQARVShape2>& shape) {
  uint32_t size = 0;
  EXPECT_EQ(shape->GetShapeSize(&size), S_OK);
  // The spare byte gives even an empty shape a real buffer to export into, since data() of an
  // empty vector may be null. The resize below drops it again.
  Bytes bytes(size + 1);
  EXPECT_EQ(shape->ExportShapeEx(0xC09, &size, bytes.data()), S_OK);
  bytes.resize(size);
  return bytes;
}

bool IsEmpty(const InterfacePtr<IGeometry>& geometry) {
  VARIANT_BOOL empty;
  const HRESULT result = geometry->IsEmpty(&empty);
  // S_FALSE is a success code, so SUCCEEDED cannot tell the two answers apart; code and flag have
  // to agree.
  EXPECT_EQ(result, empty ? S_OK : S_FALSE);
  return empty;
}

ShapeExtent ExtentOf(const InterfacePtr<IGeometry>& geometry) {
  InterfacePtr<IEnvelope> made;
  EXPECT_EQ(geometry->GetEnvelope(&made), S_OK);
  const InterfacePtr<IEnvelope2> envelope = made;
  ShapeExtent extent;
  envelope->QueryWKSCoords(&extent.xy);
  envelope->QueryZRange(&extent.z.min, &extent.z.max);
  envelope->QueryMRange(&extent.m.min, &extent.m.max);
  return extent;
}

// The points are out of order in x, y, z and m, so an extent taken from just the first and last
// point would be wrong. The bounds are x 1 to 3, y 2 to 4, z 5 to 6 and m 7 to 8, and the parts
// hold two points and one.
TestShape Sample(uint32_t type) {
  if (ShapeTypeToGeometryType(type) == GeometryType::kPoint) {
    return {.type = type, .points = {{1, 2}}, .zs = {5}, .ms = {7}};
  }
  return {.type = type,
          .points = {{3, 2}, {1, 4}, {2, 3}},
          .partStarts = {0, 2},
          .zs = {6, 5, 5.5},
          .ms = {7.5, 8, 7}};
}

TEST(Geometry, FactoryMakesEmptyObjectsOfTheKnownTypes) {
  const InterfacePtr<IGeometryFactory> factory = MakeObject<GeometryEnvironment>();
  // Indexed by type code. Zero marks a code the factory has to refuse, so 1 to 5 and 9 are made
  // while 0, 6, 7, 8 and 10 give E_INVALIDARG.
  constexpr int kDimensionOfType[] = {0, 1, 1, 2, 4, 4, 0, 0, 0, 4, 0};
  for (int code = 0; code <= 10; ++code) {
    InterfacePtr<IGeometry> geometry;
    const HRESULT result = factory->CreateGeometryByType(GeometryType{code}, &geometry);
    ASSERT_EQ(result, kDimensionOfType[code] ? S_OK : E_INVALIDARG) << code;
    if (FAILED(result)) continue;
    GeometryType type;
    GeometryDimension dimension;
    geometry->GetGeometryType(&type);
    geometry->GetDimension(&dimension);
    EXPECT_EQ(type, GeometryType{code});
    EXPECT_EQ(dimension, GeometryDimension{kDimensionOfType[code]});
    EXPECT_TRUE(IsEmpty(geometry));
    EXPECT_TRUE(ExtentOf(geometry).xy.IsEmpty());
    EXPECT_EQ(InterfacePtr<IEnvelope>(geometry) != nullptr, type == GeometryType::kEnvelope);
    EXPECT_EQ(geometry->Project(nullptr), E_NOTIMPL);
  }
}

TEST(Geometry, ReadsTheExtentOfEveryShapeType) {
  for (uint32_t type = 0; type <= kShapeBasicTypeMask; ++type) {
    const GeometryType kind = ShapeTypeToGeometryType(type);
    if (kind == GeometryType::kNull) continue;
    SCOPED_TRACE(type);
    const ShapeExtent extent = ExtentOf(Holding(kind, Sample(type).Bytes()));
    const bool point = kind == GeometryType::kPoint;
    EXPECT_EQ(extent.xy, point ? WKSEnvelope(1, 2, 1, 2) : WKSEnvelope(1, 2, 3, 4));
    // A point has equal bounds, while the larger sample spans exactly 1 in both z and m: 5 to 6
    // and 7 to 8. A range the type does not carry must be NaN at both ends.
    const auto expectRange = [&](const ValueRange& range, bool present, double min) {
      EXPECT_TRUE(present ? range.min == min && range.max == (point ? min : min + 1)
                          : std::isnan(range.min) && std::isnan(range.max));
    };
    const auto among = [&](std::initializer_list<uint32_t> types) {
      return std::ranges::count(types, type) != 0;
    };
    // Types 11, 13, 15, 18 and 31 stand in both lists and so carry z and m together; a type in
    // neither must report NaN for both.
    expectRange(extent.z, among({9, 10, 11, 13, 15, 18, 19, 20, 31, 32, 54}), 5);
    expectRange(extent.m, among({11, 13, 15, 18, 21, 23, 25, 28, 31}), 7);
  }
}

TEST(Geometry, WhatAShortOrLyingRecordLacksIsNaN) {
  Bytes bytes = Sample(kShapePolylineZM).Bytes();
  // The box ends at byte 36, after a 4-byte type and four doubles, so 35 bytes cut its last double
  // short and no part of the box may be used.
  EXPECT_TRUE(ReadPolyShapeExtent(std::span(bytes).first(35)).xy.IsEmpty());
  // Header 44, two part starts 8, three points 48, then one double: the record stops between the
  // least and the greatest z. The z minimum is still read, and everything after it is NaN.
  const ShapeExtent cut = ReadPolyShapeExtent(std::span(bytes).first(44 + 8 + 48 + 8));
  EXPECT_EQ(cut.z.min, 5);
  EXPECT_TRUE(std::isnan(cut.z.max) && std::isnan(cut.m.min));

  // In 32 bits, 16 times this count would be that of the real one.
  StoreLittleEndian<uint32_t>(bytes.data() + 40, 0x10000003);
  // The box lies before the count and stays readable. The z range lies behind the points, and 16 *
  // 0x10000003 is over 4 billion bytes, far past the end of this record.
  const ShapeExtent lying = ReadPolyShapeExtent(bytes);
  EXPECT_EQ(lying.xy, WKSEnvelope(1, 2, 3, 4));
  EXPECT_TRUE(std::isnan(lying.z.min));
}

TEST(Geometry, CopiesOrAttachesAndForgetsAttachedBytesWhenEmptied) {
  Bytes bytes = Sample(kShapePolygon).Bytes();
  const Bytes before = bytes;
  const auto copied = Holding(GeometryType::kPolygon, bytes);
  const auto attached = Holding(GeometryType::kPolygon, bytes, kImportAttach);
  const InterfacePtr<IQARVShape2> clone = CloneObject(attached.Get());
  // Changes the caller's buffer once all three shapes exist. Only the attached one may show it;
  // the clone, though made from the attached shape, must have bytes of its own.
  bytes.back() ^= 1;
  EXPECT_EQ(Exported(copied), before);
  EXPECT_EQ(Exported(clone), before);
  EXPECT_EQ(Exported(attached), bytes);
  EXPECT_FALSE(IsEmpty(clone));

  InterfacePtr<IGeometry>(attached)->SetEmpty();
  EXPECT_TRUE(IsEmpty(attached));
  EXPECT_EQ(Exported(attached), Bytes());

  const uint32_t tail = before.size() - 4;
  // The source lies inside the buffer that this import replaces, so the old bytes must stay intact
  // until they have been taken over.
  ASSERT_EQ(copied->ImportShape(&tail, copied->GetShapeBytes().data() + 4), S_OK);
  EXPECT_EQ(Exported(copied), Bytes(before.begin() + 4, before.end()));
}

TEST(Geometry, ExportChecksRoomAndFlags) {
  const Bytes bytes = Sample(kShapeMultiPatch).Bytes();
  const auto patch = Holding(GeometryType::kMultiPatch, bytes);
  Bytes small(bytes.size() - 1);
  uint32_t size = 0;
  // One byte too few: the call fails, still reports the size needed, and leaves the buffer with
  // its zeros instead of a partial record.
  EXPECT_EQ(patch->ExportShapeInto(small, &size), E_FAIL);
  EXPECT_EQ(size, bytes.size());
  EXPECT_EQ(small, Bytes(small.size()));

  EXPECT_EQ(patch->GetShapeSizeEx(0x1000, &size), E_INVALIDARG);
  EXPECT_EQ(patch->GetShapeSizeForModifiers(kShapeHasMs, &size), E_INVALIDARG);
  EXPECT_EQ(patch->GetShapeSizeForModifiers(kShapeHasZs, &size), S_OK);
  EXPECT_EQ(ExportFlagsFromModifiers(0xC0000000, GeometryType::kPoint), 0x3C2u);
  EXPECT_EQ(ExportFlagsFromModifiers(0, GeometryType::kPolygon), 0x3F4u);
}

TEST(Geometry, AssignsAndComparesByContent) {
  const InterfacePtr<IClone> point = Holding(GeometryType::kPoint, Sample(kShapePoint).Bytes());
  const InterfacePtr<IClone> other = Holding(GeometryType::kPoint, Sample(kShapePointZ).Bytes());
  const Bytes many = Sample(kShapeMultipoint).Bytes();
  const InterfacePtr<IClone> multipoint = Holding(GeometryType::kMultipoint, many);
  VARIANT_BOOL equal;
  // Both points lie at (1, 2), so equality has to look beyond x and y. A different kind of
  // geometry is merely unequal here, but an error for Assign.
  EXPECT_EQ(point->IsEqual(other, &equal), S_FALSE);
  EXPECT_EQ(point->IsEqual(multipoint, &equal), S_FALSE);
  EXPECT_EQ(point->Assign(multipoint), kErrGeometryTypeMismatch);
  EXPECT_EQ(point->Assign(other), S_OK);
  EXPECT_EQ(point->IsEqual(other, &equal), S_OK);
  // Identity means the same object, so equal content after Assign is not enough.
  EXPECT_EQ(point->IsIdentical(other, &equal), S_FALSE);

  const InterfacePtr<IClone> target = CreateGeometry(GeometryType::kMultipoint);
  EXPECT_EQ(target->Assign(multipoint), S_OK);
  // Assigning an object to itself must not drop the record before copying it; the export below
  // would then differ.
  EXPECT_EQ(target->Assign(target), S_OK);
  EXPECT_EQ(Exported(target), many);
}

TEST(Envelope, EmptyOneHasNoSides) {
  const InterfacePtr<IEnvelope> envelope = MakeObject<QARV::Envelope>();
  double value = 1;
  EXPECT_EQ(envelope->SetWidth(3), kErrValueNotSet);
  // A failing getter still writes its output: the width becomes 0 and the side NaN, and neither
  // keeps the 1 set above.
  EXPECT_EQ(envelope->GetWidth(&value), kErrValueNotSet);
  EXPECT_EQ(value, 0);
  EXPECT_EQ(envelope->GetYMax(&value), kErrValueNotSet);
  EXPECT_TRUE(std::isnan(value));
  // The y values come in falling order, so YMax is 20 only if the corners are sorted.
  envelope->PutCoords(10, 20, 0, 5);
  EXPECT_EQ(envelope->GetYMax(&value), S_OK);
  EXPECT_EQ(value, 20);
}

TEST(Envelope, KeepsRangesThroughIntersectionAndCloneButNotAssignment) {
  const auto envelope = MakeObject<QARV::Envelope>();
  const auto other = MakeObject<QARV::Envelope>();
  const InterfacePtr<ISpatialReference> reference = MakeObject<UnknownCoordinateSystem>();
  envelope->PutSpatialReference(reference);
  envelope->PutCoords(0, 0, 10, 10);
  // Also given in reverse, hence the minimum of 2 expected below. `other` has no z range, yet
  // intersecting with it must leave this one in place.
  envelope->SetZRange(5, 2);
  other->PutCoords(5, 5, 20, 20);
  envelope->Intersect(other);
  // Source and target are the same object, so clearing the target first would lose the
  // coordinates.
  envelope->QueryEnvelope(envelope);
  const ShapeExtent cloned = ExtentOf(CloneObject(envelope.Get()));
  EXPECT_EQ(cloned.xy, WKSEnvelope(5, 5, 10, 10));
  EXPECT_EQ(cloned.z.min, 2);

  // Unlike a clone, this hands on the box and the very same spatial reference object, but not the
  // z range.
  envelope->QueryEnvelope(other);
  InterfacePtr<ISpatialReference> handedOn;
  other->GetSpatialReference(&handedOn);
  EXPECT_EQ(handedOn.Get(), reference.Get());
  EXPECT_EQ(ExtentOf(other).xy, cloned.xy);
  EXPECT_TRUE(std::isnan(ExtentOf(other).z.min));

  other->SetEmpty();
  // Intersecting with an empty envelope empties this one and, unlike the overlap above, takes its
  // z range away too.
  envelope->Intersect(other);
  EXPECT_TRUE(IsEmpty(envelope));
  EXPECT_TRUE(std::isnan(ExtentOf(envelope).z.min));
}

}  // namespace
}  // namespace tabrinx
