/*
 * Chooses the encoder for a field and frames the writing of a chunk. CreateCompressor handles the
 * types that depend on the table, the field or `exact`, or that have an encoder of their own, and
 * leaves the rest to CreateScalarCompressor. That function and CreateIndexCompressor share one
 * switch over numbers and texts, but differ in what they return for a type it does not know.
 */
#include "cdfutilitylib/encoders/compressor.h"

#include "cdfutilitylib/encoders/blob_compressor.h"
#include "cdfutilitylib/encoders/chunk_parts.h"
#include "cdfutilitylib/encoders/datetime_compressor.h"
#include "cdfutilitylib/encoders/double_compressor.h"
#include "cdfutilitylib/encoders/integer_compressor.h"
#include "cdfutilitylib/encoders/shapes/shape_compressor.h"
#include "cdfutilitylib/encoders/text_compressor.h"

namespace tabrinx::cdf {
namespace {

// For a field without data: the chunk is the marker alone.
class NullCompressor final : public ICDFCompressor {
 public:
  CdfFieldType GetFieldType() const override { return CdfFieldType::kUnknown; }

 private:
  // The column is not looked at, so values in it are dropped without an error.
  void WriteChunk(const Column&, CdfWrtBitStream* writer) override {
    writer->WriteUint32(kChunkMarker);
  }
};

// The encoders of numbers and texts have both interfaces. Null for other types.
template <typename Interface>
std::unique_ptr<Interface> CreateForNumberOrText(CdfFieldType type) {
  // Each encoder made here converts to either interface, so chunks and index pages use the same
  // class for a type.
  switch (type) {
    case CdfFieldType::kInt16:
    case CdfFieldType::kInt32:
    case CdfFieldType::kObjectId:
      return std::make_unique<IntegerCompressor<int32_t>>();
    case CdfFieldType::kInt64:
      return std::make_unique<IntegerCompressor<int64_t>>();
    case CdfFieldType::kFloat:
    case CdfFieldType::kDouble:
      // CreateCompressor deals with these two types itself, so this choice applies to direct calls
      // of CreateScalarCompressor and to indexes.
      return std::make_unique<CdfDoubleCompressor>(/*lossless=*/false);
    case CdfFieldType::kString:
      return std::make_unique<BWTCompressor>();
    default:
      return nullptr;
  }
}

template <typename T>
std::unique_ptr<ICDFCompressor> CreateForShapes(const TableInfo& table, const field_info_t& field,
                                                bool exact) {
  return std::make_unique<CDFPolylineCompressor<T>>(ShapeTypeToGeometryType(field.shapeType),
                                                    table.xyResolution, table.zResolution, exact);
}

}  // namespace

// Whatever the writer held before is lost, so the caller must take one chunk out before it
// compresses the next. Without the Flush, GetBuffer would not show the chunk. If WriteChunk
// throws, the Flush is skipped.
void ICDFCompressor::Compress(const Column& column, CdfWrtBitStream* writer) {
  writer->Reset();
  WriteChunk(column, writer);
  writer->Flush();
}

std::unique_ptr<ICDFCompressor> CreateCompressor(const TableInfo& table, const field_info_t& field,
                                                 bool exact) {
  switch (field.type) {
    case CdfFieldType::kFloat:
    case CdfFieldType::kDouble:
      // Either the caller's wish or a high enough precision of the field makes the encoding
      // lossless.
      return std::make_unique<CdfDoubleCompressor>(
          exact || field.parameter1 >= CdfDoubleCompressor::kLosslessPrecision);
    case CdfFieldType::kGeometry:
      // The width of the coordinates is a template argument, so the flag of the field has to pick
      // between two instances here.
      return field.hasWideCoordinates ? CreateForShapes<int64_t>(table, field, exact)
                                      : CreateForShapes<int32_t>(table, field, exact);
    case CdfFieldType::kDateTime:
      return std::make_unique<DatetimeCompressor>();
    // These identifiers are encoded as texts, so their columns must hold texts too.
    case CdfFieldType::kGuid:
    case CdfFieldType::kGlobalId:
      return std::make_unique<BWTCompressor>();
    case CdfFieldType::kBlob:
      // The chunk gets only the lengths, and the caller has to add the bytes. Rasters stored as
      // blobs differ in this: their chunk includes the bytes.
      return std::make_unique<BlobCompressor>(/*inlineBytes=*/false);
    case CdfFieldType::kRaster:
      return std::make_unique<RasterCompressor>(field.rasterStorageKind);
    default:
      return CreateScalarCompressor(field.type);
  }
}

std::unique_ptr<ICDFCompressor> CreateScalarCompressor(CdfFieldType type) {
  std::unique_ptr<ICDFCompressor> compressor = CreateForNumberOrText<ICDFCompressor>(type);
  // The result is never null: a type without an encoder gets one that writes the marker alone.
  if (compressor == nullptr) return std::make_unique<NullCompressor>();
  return compressor;
}

std::unique_ptr<ICDFIndexCompressor> CreateIndexCompressor(CdfFieldType type) {
  if (type == CdfFieldType::kDateTime) type = CdfFieldType::kInt64;
  if (type == CdfFieldType::kGlobalId) type = CdfFieldType::kString;
  return CreateForNumberOrText<ICDFIndexCompressor>(type);
}

}  // namespace tabrinx::cdf
