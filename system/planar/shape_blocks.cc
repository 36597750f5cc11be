/*
 * Finds where the blocks of a shape buffer begin, and uses those places to create, finish and pack
 * such buffers. ShapeBlocks::Find sends a Walk through the blocks in layout order and notes an
 * offset only if the reader is still within the bytes. Offset 0 stands for an absent block, which
 * works because the shape type occupies the start. A new buffer is sized by NewShapeSize and given
 * its counts by WriteNewShape; once the values are in, WriteShapeExtent derives the ranges and
 * PackShape drops unused curve space. Both of these rely on offsets that the caller found for the
 * same bytes.
 */
#include "system/planar/shape_blocks.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace tabrinx {
namespace {

using enum ShapeBlock;

// Of a multipatch's M values, ids, normals, textures and materials.
constexpr uint64_t kPatchCountWords = 5;

bool IsPoly(GeometryType type) {
  return type == GeometryType::kPolyline || type == GeometryType::kPolygon;
}

// The range of `count` doubles that lie `stride` bytes apart.
ValueRange RangeOf(const uint8_t* first, uint32_t count, size_t stride) {
  ValueRange range;
  for (uint32_t i = 0; i < count; ++i) {
    const double value = LoadLittleEndian<double>(first + i * stride);
    // A NaN value fails the comparison, while a range that is still NaN takes whatever comes. The
    // values NaN, 3, 1 thus end as 1 to 3, and nothing but NaN leaves NaN.
    if (value < range.min || std::isnan(range.min)) range.min = value;
    if (value > range.max || std::isnan(range.max)) range.max = value;
  }
  return range;
}

// A range in a shape buffer, and that of the values for which it stands.
struct StoredRange {
  // False without any values.
  bool HoldsValues() const {
    return LoadLittleEndian<double>(min) <= values.min &&
           LoadLittleEndian<double>(max) >= values.max;
  }
  // Const only for the struct: the pointers lead into the shape buffer, which this changes.
  void Write() const {
    StoreLittleEndian<double>(min, values.min);
    StoreLittleEndian<double>(max, values.max);
  }

  uint8_t* min;
  uint8_t* max;
  ValueRange values;
};

}  // namespace

// Goes through the blocks in their order and notes each that fits. Counts are taken as unsigned, so
// a negative one runs past the end like any that is too large.
class ShapeBlocks::Walk {
 public:
  Walk(std::span<const uint8_t> shape, ShapeBlock last, ShapeBlocks& blocks)
      : m_size(shape.size()), m_reader(shape), m_last(last), m_blocks(blocks) {}

  void Run(GeometryType type) {
    // Supplies the flags for optional blocks, while the order of the blocks follows `type`.
    m_shapeType = m_reader.Read<uint32_t>();
    if (type == GeometryType::kPoint) {
      ThroughPoint();
    } else if (type == GeometryType::kMultipoint || IsPoly(type)) {
      ThroughPoints(type);
      if (ShapeTypeHasZ(m_shapeType)) Take(kZs, ShapeValuesSize(PointCount()));
      if (ShapeTypeHasM(m_shapeType)) Take(kMs, ShapeValuesSize(PointCount()));
      IsPoly(type) ? ThroughCurvesAndIds() : TakeIds();
    } else if (type == GeometryType::kMultiPatch) {
      ThroughPoints(type);
      ThroughPatchBlocks();
    } else {
      m_reader.Fail();
    }
    // Speaks only for the blocks up to `m_last`, as the reader went no further.
    m_blocks.m_allFit = m_reader.Ok();
  }

 private:
  uint64_t PointCount() const { return m_blocks.m_pointCount; }
  uint32_t Position() const { return static_cast<uint32_t>(m_size - m_reader.Remaining()); }

  // Each of these passes over a block, or the rest of one that began at `offset`.
  void Finish(ShapeBlock block, uint32_t offset, uint64_t size) {
    // Blocks are taken in the order of the enum, so those after this one are beyond `m_last` too,
    // and it does no harm that the reader stays where it is.
    if (block > m_last) return;
    m_reader.Skip(size);
    if (m_reader.Ok()) m_blocks.m_offsets[static_cast<size_t>(block)] = offset;
  }
  void Take(ShapeBlock block, uint64_t size) { Finish(block, Position(), size); }
  uint32_t TakeCount(ShapeBlock block) {
    // Reads through a copy of the reader, so that Take() still finds the count ahead and notes its
    // offset.
    const uint32_t count = ByteReader(m_reader).Read<uint32_t>();
    Take(block, kShapeWordSize);
    return count;
  }
  void TakeIds() {
    if (m_shapeType & kShapeHasIDs) Take(kIds, PointCount() * kShapeWordSize);
  }

  void ThroughPoint() {
    m_blocks.m_pointCount = 1;
    Take(kPoints, kShapePointSize);
    // A single point has the bare value, without the range that precedes the values of other
    // types.
    if (ShapeTypeHasZ(m_shapeType)) Take(kZs, sizeof(double));
    if (ShapeTypeHasM(m_shapeType)) Take(kMs, sizeof(double));
    TakeIds();
  }

  void ThroughPoints(GeometryType type) {
    const bool hasParts = type != GeometryType::kMultipoint;
    Take(kBox, kShapeBoxSize);
    if (hasParts) m_blocks.m_partCount = TakeCount(kPartCount);
    // The counts must be known before the blocks behind them, whose sizes follow from them.
    m_blocks.m_pointCount = TakeCount(kPointCount);
    const uint64_t partWordsSize = m_blocks.m_partCount * kShapeWordSize;
    if (hasParts) Take(kPartStarts, partWordsSize);
    if (type == GeometryType::kMultiPatch) Take(kPartDescriptors, partWordsSize);
    Take(kPoints, PointCount() * kShapePointSize);
  }

  void ThroughCurvesAndIds() {
    if (m_shapeType & kShapeHasCurves) {
      const uint32_t count = TakeCount(kCurveCount);
      // Saves the walk over the records, the one step whose time grows with the shape.
      if (m_last < kCurves) return;
      const uint32_t offset = Position();
      // A record is an index word, a type word and data whose size depends on the type, so the end
      // is found only by going through them. Stopping at the first failure keeps a huge count from
      // looping on past the end of the bytes.
      for (uint32_t i = 0; i < count && m_reader.Ok(); ++i) {
        m_reader.Skip(kShapeWordSize);
        m_reader.Skip(CurveDataSize(m_reader.Read<uint32_t>()));
      }
      // The size is 0 because the reader has already passed the records; this only notes where
      // they began.
      Finish(kCurves, offset, 0);
    }
    if (m_last < kIds || !(m_shapeType & (kShapeHasCurves | kShapeHasIDs))) return;
    // The ids stand at the very end, so that they can be written before the curves are packed.
    const uint64_t idsSize = m_shapeType & kShapeHasIDs ? PointCount() * kShapeWordSize : 0;
    // With 100 bytes left and ids for 10 points, 40 bytes are ids and 60 are gap. If fewer bytes
    // are left than the ids need, the gap stays 0 and TakeIds() fails.
    if (m_reader.Remaining() > idsSize) m_blocks.m_gapSize = m_reader.Remaining() - idsSize;
    m_reader.Skip(m_blocks.m_gapSize);
    TakeIds();
  }

  void ThroughPatchBlocks() {
    const auto takeCounted = [&](ShapeBlock block, bool isPresent, uint64_t size) {
      if (block > m_last) return;
      // The count word is there even when the block is not. It lies before the noted offset, which
      // is why WriteNewShape reaches it at word -1.
      m_reader.Skip(kShapeWordSize);
      if (isPresent) Take(block, size);
    };
    Take(kZs, ShapeValuesSize(PointCount()));
    takeCounted(kMs, ShapeTypeHasM(m_shapeType), ShapeValuesSize(PointCount()));
    takeCounted(kIds, m_shapeType & kShapeHasIDs, PointCount() * kShapeWordSize);
    takeCounted(kNormals, m_shapeType & kShapeHasNormals, PointCount() * kNormalSize);
    // Tested here because ThroughTextures reads ahead before it gets to Finish().
    if (m_last >= kTextures) ThroughTextures();
    if (m_last >= kMaterials) ThroughMaterials();
  }

  // A table gives back nothing but the count 0 for the textures of a patch without points, and for
  // no materials. Such a shape is whole, though it lacks the block.
  void ThroughTextures() {
    const uint32_t offset = Position();
    const uint32_t count = m_reader.Read<uint32_t>();
    const bool isBare = count == 0 && PointCount() == 0 && m_reader.Remaining() == kShapeWordSize;
    if (!(m_shapeType & kShapeHasTextures) || isBare) return;
    const uint32_t dimension = m_reader.Read<uint32_t>();
    m_reader.Skip(m_blocks.m_partCount * kShapeWordSize);
    // The block is noted from its count word on, though only the coordinates are still to be
    // passed over.
    Finish(kTextures, offset, TextureCoordinatesSize(count, dimension));
  }

  void ThroughMaterials() {
    const uint32_t offset = Position();
    const uint32_t count = m_reader.Read<uint32_t>();
    const bool isBare = count == 0 && m_reader.Remaining() == 0;
    if (!(m_shapeType & kShapeHasMaterials) || isBare) return;
    // Passes the compression type and `count` offsets. One more offset follows, the end of the
    // last material, which is also the number of material bytes.
    m_reader.Skip(kShapeWordSize + count * kShapeWordSize);
    const uint32_t lastOffset = m_reader.Read<uint32_t>();
    Finish(kMaterials, offset, lastOffset);
  }

  const size_t m_size;
  ByteReader m_reader;
  const ShapeBlock m_last;
  ShapeBlocks& m_blocks;
  uint32_t m_shapeType = 0;
};

ShapeBlocks ShapeBlocks::Find(std::span<const uint8_t> shape, GeometryType type, ShapeBlock last) {
  ShapeBlocks blocks;
  Walk(shape, last, blocks).Run(type);
  return blocks;
}

// The sum must match what Walk passes over. With words of 4 bytes, points of 16 and a box of 32, a
// plain polygon of one part and 5 points takes 4 + 80 + 32 + 4 + 4 + 4 = 128 bytes.
uint64_t NewShapeSize(uint32_t shapeType, const ShapeCounts& counts) {
  const GeometryType type = ShapeTypeToGeometryType(shapeType);
  const bool isPoint = type == GeometryType::kPoint;
  const uint64_t points = isPoint ? 1 : counts.points;
  const uint64_t valuesSize = isPoint ? sizeof(double) : ShapeValuesSize(points);
  const uint64_t partWordsSize = counts.parts * kShapeWordSize;

  uint64_t size = kShapeWordSize + points * kShapePointSize;
  if (ShapeTypeHasZ(shapeType)) size += valuesSize;
  if (ShapeTypeHasM(shapeType)) size += valuesSize;
  if (shapeType & kShapeHasIDs) size += points * kShapeWordSize;
  if (isPoint) return size;
  size += kShapeBoxSize + kShapeWordSize;
  if (type == GeometryType::kMultipoint) return size;
  size += kShapeWordSize + partWordsSize;
  if (IsPoly(type)) {
    // The kinds of the curves are not known yet, so each gets the largest record. What they leave
    // unused becomes the gap that PackShape closes.
    const uint64_t curvesSize = kShapeWordSize + uint64_t{counts.curves} * kMaxCurveRecordSize;
    return shapeType & kShapeHasCurves ? size + curvesSize : size;
  }
  // The second run of part words is for the descriptors. The five count words are needed even when
  // their blocks are absent.
  size += partWordsSize + kPatchCountWords * kShapeWordSize;
  if (shapeType & kShapeHasNormals) size += points * kNormalSize;
  if (shapeType & kShapeHasTextures) {
    // The texture count is among the five words, so only the dimension, the part offsets and the
    // coordinates are added.
    size += kShapeWordSize + partWordsSize +
            TextureCoordinatesSize(counts.textureCoordinates, counts.textureDimension);
  }
  if (shapeType & kShapeHasMaterials) {
    // The two words are the compression type and the extra offset that ends the last material.
    size += 2 * kShapeWordSize + counts.materials * kShapeWordSize + counts.materialBytes;
  }
  return size;
}

void WriteNewShape(uint32_t shapeType, const ShapeCounts& counts, std::span<uint8_t> shape) {
  const GeometryType type = ShapeTypeToGeometryType(shapeType);
  // Zeroes first, because the search in `write` reads counts that have not been written yet and
  // must find 0 there.
  std::ranges::fill(shape, 0);
  StoreLittleEndian<uint32_t>(shape.data(), shapeType);
  // Each count moves the blocks behind it, so each is looked for after those before were written.
  const auto write = [&](ShapeBlock block, ptrdiff_t wordInBlock, uint32_t count) {
    const ShapeBlocks blocks = ShapeBlocks::Find(shape, type, block);
    // A block that the shape type lacks has no offset, and its count word, if there is one, stays
    // 0.
    if (!blocks.Has(block)) return;
    uint8_t* start = shape.data() + blocks.Offset(block);
    StoreLittleEndian<uint32_t>(start + wordInBlock * static_cast<ptrdiff_t>(kShapeWordSize),
                                count);
  };
  if (type == GeometryType::kPoint) return;
  write(kPartCount, 0, counts.parts);
  write(kPointCount, 0, counts.points);
  if (shapeType & kShapeHasCurves) write(kCurveCount, 0, counts.curves);
  if (type != GeometryType::kMultiPatch) return;
  for (const ShapeBlock block : {kMs, kIds, kNormals}) write(block, -1, counts.points);
  // While the dimension is still 0 the coordinates take no bytes, so the block is found again for
  // the second word.
  write(kTextures, 0, counts.textureCoordinates);
  write(kTextures, 1, counts.textureDimension);
  write(kMaterials, 0, counts.materials);
}

void WriteShapeExtent(std::span<uint8_t> shape, const ShapeBlocks& blocks, ExtentsToWrite which) {
  // A single point has neither a box nor ranges, so nothing is to be written.
  if (!blocks.Has(kBox)) return;
  const bool isForStorage = which == ExtentsToWrite::kForStorage;
  const bool mayBeWider = isForStorage && blocks.Has(kCurveCount);
  const uint32_t count = blocks.PointCount();
  const auto axis = [&](size_t offset) {
    uint8_t* min = shape.data() + blocks.Offset(kBox) + offset;
    const uint8_t* first = shape.data() + blocks.Offset(kPoints) + offset;
    // The box holds both minima and then both maxima, so a maximum lies one point's size behind
    // its minimum.
    return StoredRange{min, min + kShapePointSize, RangeOf(first, count, kShapePointSize)};
  };
  const StoredRange x = axis(0);
  const StoredRange y = axis(sizeof(double));
  const bool hasOnlyEmptyPoints = count != 0 && std::isnan(x.values.min);
  // The box stays or is replaced as a whole: if y sticks out of it, x is written as well. The Z
  // and M ranges below are judged one by one.
  const bool staysAsGiven =
      (isForStorage && hasOnlyEmptyPoints) || (mayBeWider && x.HoldsValues() && y.HoldsValues());
  if (!staysAsGiven) {
    x.Write();
    y.Write();
  }
  for (const ShapeBlock block : {kZs, kMs}) {
    if (!blocks.Has(block)) continue;
    uint8_t* min = shape.data() + blocks.Offset(block);
    const StoredRange range{min, min + sizeof(double),
                            RangeOf(min + kShapeRangeSize, count, sizeof(double))};
    if (!mayBeWider || !range.HoldsValues()) range.Write();
  }
}

// With 200 bytes, a gap of 60 and ids at 160, the ids move to 100 and the new length is 140.
// Without ids, only the length shrinks.
uint32_t PackShape(std::span<uint8_t> shape, const ShapeBlocks& blocks) {
  if (blocks.Has(kIds) && blocks.GapSize() != 0) {
    const std::span<uint8_t> ids = shape.subspan(blocks.Offset(kIds));
    // The ids reach to the end of the buffer, and their old and new places overlap when the gap is
    // shorter than they are, hence memmove.
    std::memmove(ids.data() - blocks.GapSize(), ids.data(), ids.size());
  }
  return static_cast<uint32_t>(shape.size()) - blocks.GapSize();
}

}  // namespace tabrinx
