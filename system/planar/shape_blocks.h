// Where the blocks of a whole shape buffer lie, and the two mends that need to know it. The layout
// is in docs/formats/geometry.md.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "system/planar/shape_layout.h"

namespace tabrinx {

// The sizes in bytes of one normal of a multipatch, and of all its texture coordinates. A product
// that would overflow gives more than any buffer holds.
inline constexpr uint64_t kNormalSize = 3 * sizeof(float);
constexpr uint64_t TextureCoordinatesSize(uint32_t count, uint32_t dimension) {
  return std::min<uint64_t>(uint64_t{count} * dimension, UINT32_MAX) * sizeof(float);
}

// In the order in which they lie.
enum class ShapeBlock {
  kBox,
  kPartCount,
  kPointCount,
  kPartStarts,
  kPartDescriptors,
  kPoints,
  kZs,  // Begins with their range, except in a point.
  kMs,  // Begins with their range, except in a point.
  kCurveCount,
  kCurves,
  kIds,
  kNormals,
  kTextures,   // count, dimension, part offsets, coordinates
  kMaterials,  // count, compression type, offsets, bytes
};

// The places of the blocks of one shape buffer that nobody has checked. A value; it does not refer
// to the bytes.
class ShapeBlocks {
 public:
  // Reads `shape` with the layout of `type`, whatever its basic type says, as far as the block
  // `last`. Takes constant time unless it has to walk the curves.
  static ShapeBlocks Find(std::span<const uint8_t> shape, GeometryType type,
                          ShapeBlock last = ShapeBlock::kMaterials);

  // Whether the shape has the block, and it lies wholly within the bytes.
  bool Has(ShapeBlock block) const { return Offset(block) != 0; }
  uint32_t Offset(ShapeBlock block) const { return m_offsets[static_cast<size_t>(block)]; }
  // Whether that holds for each block that the shape type promises, as far as they were looked for.
  bool AllFit() const { return m_allFit; }

  uint32_t PartCount() const { return m_partCount; }
  uint32_t PointCount() const { return m_pointCount; }
  // The unused bytes of a polyline or polygon: they lie after the curves and before the ids.
  uint32_t GapSize() const { return m_gapSize; }

 private:
  class Walk;

  std::array<uint32_t, static_cast<size_t>(ShapeBlock::kMaterials) + 1> m_offsets = {};
  uint32_t m_partCount = 0;
  uint32_t m_pointCount = 0;
  uint32_t m_gapSize = 0;
  bool m_allFit = false;
};

// The counts from which the length of a new shape buffer follows.
struct ShapeCounts {
  uint32_t parts = 0;
  uint32_t points = 0;
  uint32_t curves = 0;
  uint32_t textureCoordinates = 0;
  uint32_t textureDimension = 0;
  uint32_t materials = 0;
  uint32_t materialBytes = 0;
};

// With room for curve records of the largest kind. It may not fit 32 bits.
uint64_t NewShapeSize(uint32_t shapeType, const ShapeCounts& counts);
// Writes the shape type and the counts into that many bytes, and zeroes the rest.
void WriteNewShape(uint32_t shapeType, const ShapeCounts& counts, std::span<uint8_t> shape);

enum class ExtentsToWrite {
  kAll,
  // For a shape on its way into a table. Curves may bulge out of their points, so an extent of a
  // shape with curves stays if it holds all values. The box around nothing but empty points stays
  // as well, as a compact blob cannot hold it without numbers.
  kForStorage
};
// Sets the box and the Z and M ranges from the values that are not NaN. `blocks` are those of
// `shape`; they fit, and reach to kMs.
void WriteShapeExtent(std::span<uint8_t> shape, const ShapeBlocks& blocks, ExtentsToWrite which);
// Closes the gap and returns the new length. `blocks` are those of `shape`; they fit, reach to
// kIds, and no longer hold afterwards.
uint32_t PackShape(std::span<uint8_t> shape, const ShapeBlocks& blocks);

}  // namespace tabrinx
