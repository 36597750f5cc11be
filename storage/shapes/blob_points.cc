// The blobs of points and multipoints, in the terms of storage/shapes/blob_fields.h.
//
//   point        U32 shape type
//                U64 x, y, [z], [m]      0 for NaN, else q + 1
//                [S32 id]
//
//   multipoint   U32 shape type
//                U32 point count         0 ends the blob
//                envelope, points, [Z array], [M array], [ids]

#include <cmath>

#include "storage/shapes/blob_fields.h"

namespace tabrinx::geometryblob {
namespace {

// Unlike the Z and M arrays of larger shapes, a point's Z and M fail when they lie 1.5 steps or
// more below the origin. With origin 0 and scale 1000, 2.5 is stored as trunc(2500.5) + 1 = 2501.
void CopyOrdinate(Encoder& out, const Axis& axis) {
  const double value = out.source.Read<double>();
  out.PutUnsigned(std::isnan(value) ? 0 : out.QuantizeUnsigned(value, axis) + 1);
}

// A failed read also counts as 0 and gives NaN, so only Ok tells it from a missing ordinate.
double GetOrdinate(Decoder& in, const Axis& axis) {
  const uint64_t stored = in.GetUnsigned64();
  return stored == 0 ? NaNDouble : axis.Decode(static_cast<int64_t>(stored - 1));
}

}  // namespace

void EncodePoint(Encoder& out) {
  const uint32_t shapeType = out.CopyWord();
  CopyOrdinate(out, out.x);
  CopyOrdinate(out, out.y);
  if (ShapeTypeHasZ(shapeType)) CopyOrdinate(out, out.z);
  if (ShapeTypeHasM(shapeType)) CopyOrdinate(out, out.m);
  if (shapeType & kShapeHasIDs) out.CopyIds(1);
}

// Has to match what DecodePoint writes, whose Put calls fail when the room runs out. With Z and an
// id that is 4 + 16 + 8 + 4 = 32 bytes.
uint64_t PointShapeSize(uint32_t shapeType) {
  return kShapeWordSize + kShapePointSize +
         (ShapeTypeHasZ(shapeType) + ShapeTypeHasM(shapeType)) * sizeof(double) +
         (shapeType & kShapeHasIDs ? kShapeWordSize : 0);
}

// The braces matter: they fix the evaluation from left to right, so x is read from the blob before
// y.
WKSPoint GetPointXY(Decoder& in) { return {GetOrdinate(in, in.x), GetOrdinate(in, in.y)}; }

void DecodePoint(Decoder& in, uint32_t shapeType) {
  const WKSPoint point = GetPointXY(in);
  in.Put<uint32_t>(shapeType);
  in.Put<double>(point.x);
  in.Put<double>(point.y);
  if (ShapeTypeHasZ(shapeType)) in.Put<double>(GetOrdinate(in, in.z));
  if (ShapeTypeHasM(shapeType)) in.Put<double>(GetOrdinate(in, in.m));
  if (shapeType & kShapeHasIDs) in.CopyIds(1);
}

void EncodeMultipoint(Encoder& out) {
  const std::optional<ShapeParts> parts = out.BeginMultiPointShape(GeometryType::kMultipoint);
  if (!parts) return;
  out.PutEnvelope(parts->Box());
  out.PutPoints(*parts, EmptyPoints::kAllowed);
  out.CopyValueArrays(*parts);
  if (parts->ShapeType() & kShapeHasIDs) out.CopyIds(parts->PointCount());
}

uint64_t MultipointShapeSize(const BlobHead& head) {
  return 2 * kShapeWordSize + kShapeBoxSize + PointBlocksSize(head);
}

// An empty multipoint takes the same path: with 0 points nothing more is read from the blob, and
// the Z and M blocks shrink to a range of NaN.
void DecodeMultipoint(Decoder& in, const BlobHead& head) {
  in.PutHead(head, GeometryType::kMultipoint);
  in.CopyPoints(head.pointCount, EmptyPoints::kAllowed);
  in.CopyValueArrays(head);
  if (head.shapeType & kShapeHasIDs) in.CopyIds(head.pointCount);
}

}  // namespace tabrinx::geometryblob
