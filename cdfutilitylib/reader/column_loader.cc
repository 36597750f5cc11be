/*
 * Reads one chunk from the table's file and turns it into a shared, constant Column. LoadColumn
 * wraps DecodeColumn, which chooses a decoder by table header and field, reads the bytes, decodes
 * them, and checks the result against the field before it passes on. One budget goes along from
 * the raw bytes to the finished column. Nothing is kept between calls.
 */
#include "cdfutilitylib/reader/column_loader.h"

#include <type_traits>
#include <utility>

#include "cdfutilitylib/decoders/decompressor.h"
#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"
#include "system/planar/shape_type.h"

namespace tabrinx::cdf {
namespace {

template <class... Kinds>
bool IsOneOf(const Column& column) {
  return (std::holds_alternative<Kinds>(column.values) || ...);
}

// The older format chooses a decoder without regard to the field's type.
bool CanStandFor(const Column& column, const field_info_t& field) {
  using enum CdfFieldType;
  switch (field.type) {
    case kString:
      return IsOneOf<Texts>(column);
    case kGeometry:
      return IsOneOf<Shapes>(column);
    case kDateTime:
      return IsOneOf<std::vector<datetime_t>>(column);
    case kGuid:
    case kGlobalId:
      return IsOneOf<std::vector<GUID>>(column);
    case kBlob:
      return IsOneOf<std::vector<BlobLocation>, InlineBlobs>(column);
    case kRaster:
      return IsOneOf<std::vector<int32_t>, Texts, InlineBlobs>(column);
    default:
      // Numbers are not told apart by width here: a kInt16 field whose decoder gives doubles
      // passes. A kUnknown field does not get this far, as DecodeColumn returns before.
      return IsOneOf<std::vector<int32_t>, std::vector<int64_t>, std::vector<double>>(column);
  }
}

void CheckShapeTypes(const Column& column, const Shapes& shapes, const field_info_t& field) {
  const GeometryType type = ShapeTypeToGeometryType(field.shapeType);
  for (int32_t record = 0; record < column.recordCount; ++record) {
    if (column.IsNull(record)) continue;
    if (ShapeTypeToGeometryType(ByteReader(shapes.At(record)).Read<uint32_t>()) != type) {
      ThrowError("a shape is of another type than its field");
    }
  }
}

Column DecodeColumn(const TableDriver& table, int32_t block, int32_t position, SizeBudget& budget) {
  const field_info_t& field = table.Fields()[position];
  const int32_t recordCount = table.Blocks()[block].recordCount;
  const std::unique_ptr<ICDFDecompressor> decoder = CreateDecompressor(table.Header(), field);
  if (recordCount == 0 || field.type == CdfFieldType::kUnknown || !decoder->ReadsChunk()) {
    return {recordCount, AllNull(), {}};
  }

  const ChunkLocation location = table.ChunkOf(block, position);
  // Asked for before the read, so that a chunk size beyond the budget is refused before its bytes
  // take memory.
  budget.Take(location.size, 1);
  std::vector<uint8_t> chunk;
  table.ReadAt(location.position, location.size, &chunk);
  Column column = decoder->Decode(chunk, recordCount, budget);
  if (!IsOneOf<AllNull>(column) && !CanStandFor(column, field)) {
    ThrowError("the values are of another type than their field");
  }
  // The decoder counts from the end of the chunk. With a chunk of 200 bytes at 1000, offset 5
  // becomes 1205.
  if (auto* blobs = std::get_if<std::vector<BlobLocation>>(&column.values)) {
    for (BlobLocation& blob : *blobs) blob.offset += location.position + location.size;
  }
  if (const auto* shapes = std::get_if<Shapes>(&column.values)) {
    CheckShapeTypes(column, *shapes, field);
  }
  return column;
}

}  // namespace

std::shared_ptr<const Column> LoadColumn(const TableDriver& table, int32_t block, int32_t field,
                                         SizeBudget& budget) {
  try {
    Column column = DecodeColumn(table, block, field, budget);
    // Measured before the move, which would leave little to measure.
    const size_t size = ByteSizeOf(column);
    return budget.Share(std::move(column), size);
  } catch (const ReadError&) {
    // Must stay a ReadError: BlockCache::Decode drops the entry for one, but keeps the text of
    // another Error as the column's lasting failure.
    throw;
  } catch (const Error& error) {
    ThrowError("field " + ToUtf8(table.Fields()[field].name) + ", block " + std::to_string(block) +
               ": " + error.what());
  }
}

size_t ByteSizeOf(const Column& column) {
  const auto sizeOf = [](const auto& values) { return HeapSizeOf(values); };
  return sizeof(Column) + HeapSizeOf(column.nulls) + std::visit(sizeOf, column.values);
}

}  // namespace tabrinx::cdf
