// The blob of a polyline or polygon, in the terms of storage/shapes/blob_fields.h.
//
//   U32 shape type
//   U32 point count                      0 ends the blob
//   U32 part count
//   [U32 curve count]
//   envelope, part sizes, points, [Z array], [M array]
//   [for each curve: U32 start index, U32 curve type, the bytes of its type unchanged]
//   [ids]

#include "storage/shapes/blob_fields.h"

namespace tabrinx::geometryblob {
namespace {

// The blob has the count in its head, the shape buffer only behind the Z and M blocks.
uint32_t PeekCurveCount(const ShapeParts& parts) {
  ByteReader reader(parts.Rest());
  if (ShapeTypeHasZ(parts.ShapeType())) reader.Skip(ShapeValuesSize(parts.PointCount()));
  if (ShapeTypeHasM(parts.ShapeType())) reader.Skip(ShapeValuesSize(parts.PointCount()));
  return reader.Read<uint32_t>();
}

// The same for both directions.
template <class Coder>
void CopyCurve(Coder& coder) {
  coder.CopyWord();
  coder.CopyBytes(CurveDataSize(coder.CopyWord()));
}

}  // namespace

void EncodePolyline(Encoder& out) {
  const std::optional<ShapeParts> parts = out.BeginMultiPointShape(GeometryType::kPolyline);
  if (!parts) return;
  const bool hasCurves = parts->ShapeType() & kShapeHasCurves;
  out.PutUnsigned(parts->PartCount());
  if (hasCurves) out.PutUnsigned(PeekCurveCount(*parts));
  out.PutEnvelope(parts->Box());
  out.PutPartSizes(*parts);
  out.PutPoints(*parts, EmptyPoints::kRefused);
  out.CopyValueArrays(*parts);
  if (hasCurves) {
    const uint32_t curveCount = out.source.Read<uint32_t>();
    for (uint32_t i = 0; i < curveCount && out.source.Ok(); ++i) CopyCurve(out);
  }
  if (parts->ShapeType() & kShapeHasIDs) out.CopyIds(parts->PointCount());
}

uint64_t PolylineShapeSize(const BlobHead& head) {
  const uint64_t curvesSize = kShapeWordSize + uint64_t{head.curveCount} * kMaxCurveRecordSize;
  return 3 * kShapeWordSize + kShapeBoxSize + head.partCount * kShapeWordSize +
         PointBlocksSize(head) + (head.shapeType & kShapeHasCurves ? curvesSize : 0);
}

void DecodePolyline(Decoder& in, const BlobHead& head) {
  in.PutHead(head, GeometryType::kPolyline);
  in.CopyPoints(head.pointCount, EmptyPoints::kRefused);
  in.CopyValueArrays(head);
  if (head.shapeType & kShapeHasCurves) {
    in.Put<uint32_t>(head.curveCount);
    for (uint32_t i = 0; i < head.curveCount && in.Ok(); ++i) CopyCurve(in);
  }
  if (head.shapeType & kShapeHasIDs) in.CopyIds(head.pointCount);
}

}  // namespace tabrinx::geometryblob
