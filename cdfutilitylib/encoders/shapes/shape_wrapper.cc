/*
 * Parses one shape record into spans over the caller's bytes. The type word comes first, then
 * either a lone point or the parts and points, and then the optional blocks, whose presence
 * depends on flags in the type. One reader passes through all the steps and remembers a failure,
 * so most reads are not checked singly and the constructor tests it once at the end. Blocks must
 * be read in the order in which they lie in the record, as each begins where the one before it
 * ends.
 */
#include "cdfutilitylib/encoders/shapes/shape_wrapper.h"

#include <optional>

#include "cdfutilitylib/format/error.h"
#include "system/planar/shape_blocks.h"

namespace tabrinx::cdf {
namespace {

constexpr char kBadRecord[] =
    "a shape record is cut short or its parts or curves do not fit its points";

// The count word of one of the blocks of a multipatch. A record may end before the count words of
// blocks that it lacks.
uint32_t ReadBlockCount(bool hasBlock, ByteReader& reader) {
  if (hasBlock) return reader.Read<uint32_t>();
  // A count word that is there although the type lacks the block is stepped over, whatever it
  // says.
  if (reader.Remaining() != 0) reader.Skip(kShapeWordSize);
  return 0;
}

}  // namespace

uint64_t ShapeWrapper::PatchTail::ByteSize() const {
  // The three counts are there even if they are 0. Textures add a word for their dimension,
  // materials one for their compression. Two normals of three floats and nothing else give 12 + 24
  // = 36 bytes.
  const uint64_t wordCount = 3 + (textureCount != 0 ? 1 : 0) + (materialCount != 0 ? 1 : 0);
  return wordCount * kShapeWordSize + normals.size() + texturePartStarts.size() +
         textureCoordinates.size() + materialOffsets.size() + materialBytes.size();
}

ShapeWrapper::ShapeWrapper(std::span<const uint8_t> record) {
  if (record.empty()) return;
  ByteReader reader(record);
  const uint32_t shapeType = reader.Read<uint32_t>();
  m_type = ShapeTypeToGeometryType(shapeType);
  if (m_type == GeometryType::kPoint) {
    m_point = {reader.Read<double>(), reader.Read<double>()};
    // A point has no count of its own, so an empty one is known by its coordinates.
    m_pointCount = m_point.IsEmpty() ? 0 : 1;
  } else if (!IsNull()) {
    const std::optional<ShapeParts> parts = ShapeParts::Of(record, m_type);
    if (!parts) ThrowError(kBadRecord);
    // The shape keeps its type but no parts, and the rest of its record is neither read nor
    // checked.
    if (parts->PointCount() == 0 || parts->Point(0).IsEmpty()) return;
    m_parts = *parts;
    m_pointCount = parts->PointCount();
    // Goes on behind the points, where the optional blocks begin.
    reader = ByteReader(parts->Rest());
  }
  if (!IsEmpty()) ReadBlocks(shapeType, reader);
  if (!reader.Ok()) ThrowError(kBadRecord);
}

void ShapeWrapper::ReadBlocks(uint32_t shapeType, ByteReader& reader) {
  const bool isPatch = m_type == GeometryType::kMultiPatch;
  const bool isLines = m_type == GeometryType::kPolyline || m_type == GeometryType::kPolygon;
  // The flag counts only for lines and polygons and is ignored for other types.
  const bool hasCurves = isLines && (shapeType & kShapeHasCurves) != 0;
  const bool hasM = ShapeTypeHasM(shapeType);
  const bool hasIds = (shapeType & kShapeHasIDs) != 0;
  const auto readValues = [&] {
    // Except in a point, a range precedes the values and is not kept.
    if (m_type != GeometryType::kPoint) reader.Skip(kShapeRangeSize);
    return reader.ReadBytes(m_pointCount * sizeof(double));
  };

  if (ShapeTypeHasZ(shapeType)) m_zs = readValues();
  // In a multipatch, M and ids have count words. They are read only to get past them, and the
  // number of points sets the size of the block.
  if (isPatch) ReadBlockCount(hasM, reader);
  if (hasM) m_ms = readValues();
  if (hasCurves) ReadCurves(reader);
  if (isPatch) ReadBlockCount(hasIds, reader);
  if (hasIds) m_ids = reader.ReadBytes(m_pointCount * kShapeWordSize);
  if (isPatch) ReadTail(shapeType, reader);
}

void ShapeWrapper::ReadCurves(ByteReader& reader) {
  const uint32_t count = reader.Read<uint32_t>();
  // Stopping at the first failure keeps a huge count in a short record from filling memory with
  // curves.
  while (m_curves.size() < count && reader.Ok()) {
    Curve& curve = m_curves.emplace_back();
    curve.startIndex = reader.Read<uint32_t>();
    curve.type = reader.Read<uint32_t>();
    curve.data = reader.ReadBytes(CurveDataSize(curve.type));
    // A curve ends at the point after its start, so with 4 points it may start at 0, 1 or 2. The
    // subtraction cannot wrap, as blocks are read only for shapes with points.
    if (curve.startIndex >= m_pointCount - 1) reader.Fail();
  }
}

void ShapeWrapper::ReadTail(uint32_t shapeType, ByteReader& reader) {
  m_tail.normalCount = ReadBlockCount((shapeType & kShapeHasNormals) != 0, reader);
  m_tail.normals = reader.ReadBytes(m_tail.normalCount * kNormalSize);

  m_tail.textureCount = ReadBlockCount((shapeType & kShapeHasTextures) != 0, reader);
  if (m_tail.textureCount != 0) {
    m_tail.textureDimension = reader.Read<uint32_t>();
    m_tail.texturePartStarts = reader.ReadBytes(PartCount() * kShapeWordSize);
    m_tail.textureCoordinates =
        reader.ReadBytes(TextureCoordinatesSize(m_tail.textureCount, m_tail.textureDimension));
  }

  m_tail.materialCount = ReadBlockCount((shapeType & kShapeHasMaterials) != 0, reader);
  if (m_tail.materialCount != 0) {
    m_tail.materialCompression = reader.Read<uint32_t>();
    // The 64-bit 1 keeps the largest possible count from wrapping to 0.
    m_tail.materialOffsets = reader.ReadBytes((m_tail.materialCount + 1ULL) * kShapeWordSize);
    // The last offset can be taken only from a complete block. The constructor reports the
    // failure.
    if (!reader.Ok()) return;
    // The last offset is also the total size: offsets 0, 10 and 25 describe two materials in 25
    // bytes.
    const uint8_t* lastOffset = m_tail.materialOffsets.last(kShapeWordSize).data();
    m_tail.materialBytes = reader.ReadBytes(LoadLittleEndian<uint32_t>(lastOffset));
  }
}

}  // namespace tabrinx::cdf
