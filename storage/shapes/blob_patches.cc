// The blob of a multipatch, in the terms of storage/shapes/blob_fields.h.
//
//   U32 shape type
//   U32 point count                      0 ends the blob
//   U32 length of the shape buffer that was encoded
//   U32 part count
//   envelope, part sizes
//   U32 descriptor of each part
//   points
//   S64 deltas of Z                      without the marks for NaN
//   [M array], [ids]
//   [normals: S32 deltas of x, y and z for each point; v is stored as floor(128 v + 0.5) + 128]
//   [textures: U32 count t, U32 dimension d, U32 size of each part but the last,
//              t * d floats unchanged]
//   [materials: U32 count m; unless that is 0: U32 compression type, U32 first offset,
//               U32 size of each material, the bytes up to the last offset unchanged]
//
// In the shape buffer each optional block follows a count word, which is there without the block
// too.

#include <algorithm>
#include <cmath>

#include "storage/shapes/blob_fields.h"
#include "system/planar/shape_blocks.h"

namespace tabrinx::geometryblob {
namespace {

constexpr int kNormalSteps = 128;
constexpr int kNormalComponents = 3;
// Far beyond a unit vector, and small enough for every difference to fit 32 bits.
constexpr float kStoredNormalLimit = 0x1p29f;

constexpr uint64_t kCountWords = 5;  // Of M values, ids, normals, textures and materials.
// No blob decodes to more than this many times its length, plus the empty shape.
constexpr uint64_t kMaxExpansion = 16;

void EncodeZValues(Encoder& out, uint32_t count) {
  out.source.Skip(kShapeRangeSize);
  int64_t previous = 0;
  for (uint32_t i = 0; i < count && out.source.Ok(); ++i) {
    out.PutDelta(out.QuantizeDown(out.source.Read<double>(), out.z), &previous);
  }
}

void EncodeNormals(Encoder& out, uint32_t count) {
  int64_t previous[kNormalComponents] = {};
  for (uint32_t i = 0; i < count && out.source.Ok(); ++i) {
    for (int64_t& component : previous) {
      const float steps = std::floor(out.source.Read<float>() * kNormalSteps + 0.5f);
      if (!(std::abs(steps) < kStoredNormalLimit)) return out.Fail();
      out.PutDelta(static_cast<int64_t>(steps) + kNormalSteps, &component);
    }
  }
}

// Writes the steps from `first` through `count` further offsets, and returns the last offset.
uint32_t EncodeOffsets(Encoder& out, uint32_t first, uint32_t count) {
  uint32_t previous = first;
  for (uint32_t i = 0; i < count && out.source.Ok(); ++i) {
    const uint32_t offset = out.source.Read<uint32_t>();
    if (offset < previous) out.Fail();
    out.PutUnsigned(offset - previous);
    previous = offset;
  }
  return previous;
}

void EncodeTextures(Encoder& out, uint32_t partCount) {
  const uint32_t count = out.CopyWord();
  const uint32_t dimension = out.CopyWord();
  if (out.source.Read<uint32_t>() != 0) out.Fail();
  EncodeOffsets(out, 0, partCount - 1);
  out.CopyBytes(TextureCoordinatesSize(count, dimension));
}

void EncodeMaterials(Encoder& out) {
  const uint32_t count = out.CopyWord();
  if (count == 0) return;
  out.CopyWord();
  out.CopyBytes(EncodeOffsets(out, out.CopyWord(), count));
}

void DecodeNormals(Decoder& in, uint32_t count) {
  int64_t stored[kNormalComponents] = {};
  for (uint32_t i = 0; i < count && in.Ok(); ++i) {
    for (int64_t& component : stored) {
      component += in.GetSigned32();
      in.Put<float>(static_cast<float>(component - kNormalSteps) / kNormalSteps);
    }
  }
}

void DecodeTextures(Decoder& in, uint32_t partCount) {
  const uint32_t count = in.CopyWord();
  const uint32_t dimension = in.CopyWord();
  in.CopyOffsets(partCount, 0);
  in.CopyBytes(TextureCoordinatesSize(count, dimension));
}

void DecodeMaterials(Decoder& in) {
  const uint64_t count = in.CopyWord();
  if (count == 0) return;
  in.CopyWord();
  in.CopyBytes(in.CopyOffsets(count + 1, in.GetUnsigned32()));
}

}  // namespace

void EncodeMultiPatch(Encoder& out) {
  const size_t shapeSize = out.source.Remaining();
  const std::optional<ShapeParts> parts = out.BeginMultiPointShape(GeometryType::kMultiPatch);
  if (!parts) return;
  const uint32_t shapeType = parts->ShapeType();
  const uint32_t pointCount = parts->PointCount();
  out.PutUnsigned(shapeSize);
  out.PutUnsigned(parts->PartCount());
  out.PutEnvelope(parts->Box());
  out.PutPartSizes(*parts);
  for (uint32_t i = 0; i < parts->PartCount(); ++i) out.PutUnsigned(parts->PartDescriptor(i));
  out.PutPoints(*parts, EmptyPoints::kRefused);
  EncodeZValues(out, pointCount);

  const auto skipCountWord = [&] { out.source.Skip(kShapeWordSize); };
  skipCountWord();
  if (ShapeTypeHasM(shapeType)) out.CopyValueArray(pointCount, out.m);
  skipCountWord();
  if (shapeType & kShapeHasIDs) out.CopyIds(pointCount);
  skipCountWord();
  if (shapeType & kShapeHasNormals) EncodeNormals(out, pointCount);
  if (shapeType & kShapeHasTextures) {
    EncodeTextures(out, parts->PartCount());
  } else {
    skipCountWord();
  }
  if (shapeType & kShapeHasMaterials) {
    EncodeMaterials(out);
  } else {
    skipCountWord();
  }
}

uint64_t MultiPatchShapeSize(const BlobHead& head, size_t blobSize) {
  const uint64_t emptySize = (3 + kCountWords) * kShapeWordSize + kShapeBoxSize +
                             kShapeRangeSize * (ShapeTypeHasM(head.shapeType) ? 2 : 1);
  if (head.pointCount == 0) return emptySize;
  // A damaged size must not make the caller allocate gigabytes.
  return std::min<uint64_t>(head.shapeSize, emptySize + blobSize * kMaxExpansion);
}

void DecodeMultiPatch(Decoder& in, const BlobHead& head) {
  const uint32_t pointCount = head.pointCount;
  in.PutHead(head, GeometryType::kMultiPatch);
  for (uint32_t i = 0; i < head.partCount && in.Ok(); ++i) in.CopyWord();
  in.CopyPoints(pointCount, EmptyPoints::kRefused);
  in.CopyValues(pointCount, in.z, /*withMarks=*/false);

  const auto putCountWord = [&](bool hasBlock) {
    in.Put<uint32_t>(hasBlock ? pointCount : 0);
    return hasBlock;
  };
  if (putCountWord(ShapeTypeHasM(head.shapeType))) {
    in.CopyValues(pointCount, in.m, /*withMarks=*/true);
  }
  if (putCountWord(head.shapeType & kShapeHasIDs)) in.CopyIds(pointCount);
  if (putCountWord(head.shapeType & kShapeHasNormals)) DecodeNormals(in, pointCount);
  if (pointCount != 0 && (head.shapeType & kShapeHasTextures)) {
    DecodeTextures(in, head.partCount);
  } else {
    in.Put<uint32_t>(0);
  }
  if (pointCount != 0 && (head.shapeType & kShapeHasMaterials)) {
    DecodeMaterials(in);
  } else {
    in.Put<uint32_t>(0);
  }
}

}  // namespace tabrinx::geometryblob
