/*
 * Reads a shape buffer in two ways. ShapeParts::Of takes in the whole beginning, hands out a view
 * only when the lengths and part starts hold up, and points into the caller's bytes. The extent
 * readers instead pick out the box and the Z and M ranges, jump over the parts and points, and
 * turn whatever the buffer is too short for into NaN. Both walk forward with one ByteReader, so
 * the order of the reads is the layout.
 */
#include "system/planar/shape_layout.h"

namespace tabrinx {
namespace {

double ReadOrNaN(ByteReader& reader) {
  const double value = reader.Read<double>();
  return reader.Ok() ? value : NaNDouble;
}

// A braced list is evaluated from left to right, so the minimum is read before the maximum.
ValueRange ReadRange(ByteReader& reader) { return {ReadOrNaN(reader), ReadOrNaN(reader)}; }

WKSEnvelope ReadBox(ByteReader& reader) {
  WKSEnvelope box;
  for (double* side : {&box.xmin, &box.ymin, &box.xmax, &box.ymax}) *side = ReadOrNaN(reader);
  return box;
}

// A half-defined extent would pass for a real one in table extents and spatial indexes.
WKSEnvelope WholeOrEmpty(WKSEnvelope box) {
  // One unordered test covers two sides, since it holds when either is NaN.
  if (std::isunordered(box.xmin, box.ymin) || std::isunordered(box.xmax, box.ymax)) {
    return WKSEnvelope(NaNDouble);
  }
  return box.Normalize();
}

// Counts are taken as unsigned, so a negative one runs past the end like any that is too large.
ShapeExtent ReadBoxedShapeExtent(std::span<const uint8_t> shape, GeometryType type) {
  const bool patch = type == GeometryType::kMultiPatch;
  ByteReader reader(shape);
  const uint32_t shapeType = reader.Read<uint32_t>();
  ShapeExtent extent;
  extent.xy = WholeOrEmpty(ReadBox(reader));

  // The counts are widened to 64 bits so that the sizes computed from them cannot wrap around.
  const uint64_t partCount = type == GeometryType::kMultipoint ? 0 : reader.Read<uint32_t>();
  const uint64_t pointCount = reader.Read<uint32_t>();
  // A multipatch has a second word per part, its descriptor: 2 parts and 10 points skip 2 * 4 * 2
  // + 10 * 16 = 176 bytes, a polygon 168.
  reader.Skip(partCount * kShapeWordSize * (patch ? 2 : 1) + pointCount * kShapePointSize);
  if (patch || ShapeTypeHasZ(shapeType)) {
    extent.z = ReadRange(reader);
    reader.Skip(pointCount * sizeof(double));
  }
  if (patch) reader.Skip(kShapeWordSize);  // The count of M values.
  if (ShapeTypeHasM(shapeType)) extent.m = ReadRange(reader);
  return extent;
}

}  // namespace

std::optional<ShapeParts> ShapeParts::Of(std::span<const uint8_t> shape, GeometryType type) {
  const bool hasParts = type != GeometryType::kMultipoint;
  ByteReader reader(shape);
  ShapeParts parts;
  parts.m_shapeType = reader.Read<uint32_t>();
  parts.m_box = ReadBox(reader);
  if (hasParts) parts.m_partCount = reader.Read<uint32_t>();
  parts.m_pointCount = reader.Read<uint32_t>();
  parts.m_partStarts = reader.ReadBytes(parts.m_partCount * kShapeWordSize).data();
  if (type == GeometryType::kMultiPatch) {
    parts.m_partDescriptors = reader.ReadBytes(parts.m_partCount * kShapeWordSize).data();
  }
  parts.m_points = reader.ReadBytes(parts.m_pointCount * kShapePointSize).data();
  parts.m_rest = reader.Rest();

  // Ok() comes first because PartStart reads through the part pointer. With no parts PartStart(0)
  // is the point count, so such a shape passes only without points.
  if (!reader.Ok() || (hasParts && parts.PartStart(0) != 0)) return std::nullopt;
  // The last round compares with the point count: starts 0 and 4 pass with 10 points, 0 and 12 do
  // not. Equal starts, an empty part, are accepted.
  for (uint32_t part = 0; part < parts.m_partCount; ++part) {
    if (parts.PartStart(part) > parts.PartStart(part + 1)) return std::nullopt;
  }
  return parts;
}

ShapeExtent ReadPointShapeExtent(std::span<const uint8_t> shape) {
  ByteReader reader(shape);
  const uint32_t shapeType = reader.Read<uint32_t>();
  const double x = ReadOrNaN(reader);
  const double y = ReadOrNaN(reader);
  const double z = ShapeTypeHasZ(shapeType) ? ReadOrNaN(reader) : NaNDouble;
  const double m = ShapeTypeHasM(shapeType) ? ReadOrNaN(reader) : NaNDouble;
  // A single value is both ends of its range.
  return {WholeOrEmpty(WKSEnvelope(x, y)), {z, z}, {m, m}};
}

ShapeExtent ReadMultipointShapeExtent(std::span<const uint8_t> shape) {
  return ReadBoxedShapeExtent(shape, GeometryType::kMultipoint);
}

ShapeExtent ReadPolyShapeExtent(std::span<const uint8_t> shape) {
  // Polylines come here too; the shared reader tells apart only multipoints, multipatches and the
  // rest.
  return ReadBoxedShapeExtent(shape, GeometryType::kPolygon);
}

ShapeExtent ReadMultiPatchShapeExtent(std::span<const uint8_t> shape) {
  return ReadBoxedShapeExtent(shape, GeometryType::kMultiPatch);
}

ShapeExtent ReadShapeExtent(std::span<const uint8_t> shape, GeometryType type) {
  switch (type) {
    case GeometryType::kPoint:
      return ReadPointShapeExtent(shape);
    case GeometryType::kMultipoint:
      return ReadMultipointShapeExtent(shape);
    case GeometryType::kPolyline:
    case GeometryType::kPolygon:
      return ReadPolyShapeExtent(shape);
    case GeometryType::kMultiPatch:
      return ReadMultiPatchShapeExtent(shape);
    default:
      return {};
  }
}

}  // namespace tabrinx
