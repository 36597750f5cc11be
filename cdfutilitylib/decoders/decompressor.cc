/*
 * Chooses the decoder for a field. The table's format decides between two factories, and in the
 * current format the field's type then decides the class. Where a factory has no decoder to offer,
 * its null pointer is replaced by a decoder of nulls, so callers get an object to call in either
 * case.
 */
#include "cdfutilitylib/decoders/decompressor.h"

#include "cdfutilitylib/decoders/blobs.h"
#include "cdfutilitylib/decoders/datetimes.h"
#include "cdfutilitylib/decoders/doubles.h"
#include "cdfutilitylib/decoders/geometry/shapes.h"
#include "cdfutilitylib/decoders/guids.h"
#include "cdfutilitylib/decoders/integers.h"
#include "cdfutilitylib/decoders/older/methods.h"
#include "cdfutilitylib/decoders/rasters.h"
#include "cdfutilitylib/decoders/strings.h"

namespace tabrinx::cdf {
namespace {

class NullDecompressor final : public ICDFDecompressor {
 public:
  // Sets the record count and leaves the rest of the column as constructed, which is the all-null
  // state that the other decoders start from as well.
  Column Decode(std::span<const uint8_t>, int32_t recordCount, SizeBudget&) override {
    Column column;
    column.recordCount = recordCount;
    return column;
  }
  bool ReadsChunk() const override { return false; }
};

// Returns nullptr for a type without a case; CreateDecompressor deals with that.
std::unique_ptr<ICDFDecompressor> CreateCurrentDecompressor(const TableInfo& table,
                                                            const field_info_t& field) {
  switch (field.type) {
    case CdfFieldType::kInt16:
    case CdfFieldType::kInt32:
    case CdfFieldType::kObjectId:
      return std::make_unique<NL32Decompressor>();
    case CdfFieldType::kInt64:
      return std::make_unique<NL64Decompressor>();
    // Both widths come out as a column of double, so a reader of a float field must expect
    // doubles.
    case CdfFieldType::kFloat:
    case CdfFieldType::kDouble:
      return std::make_unique<DblDecompressor>();
    case CdfFieldType::kString:
      return std::make_unique<BWTDecompressor>();
    // The only case that needs the table besides the field.
    case CdfFieldType::kGeometry:
      return CreateGeometryDecompressor(table, field);
    case CdfFieldType::kDateTime:
      return std::make_unique<DatetimeDecompressor>();
    case CdfFieldType::kGuid:
    case CdfFieldType::kGlobalId:
      return std::make_unique<GuidDecompressor>();
    case CdfFieldType::kBlob:
      return std::make_unique<BlobDecompressor>(/*isInline=*/false);
    case CdfFieldType::kRaster:
      // The type alone does not settle how a raster is stored, so the field's storage kind picks
      // the decoder.
      return CreateRasterDecompressor(field.rasterStorageKind);
    default:
      return nullptr;
  }
}

}  // namespace

std::unique_ptr<ICDFDecompressor> CreateDecompressor(const TableInfo& table,
                                                     const field_info_t& field) {
  std::unique_ptr<ICDFDecompressor> decoder = IsCurrentFormat(table)
                                                  ? CreateCurrentDecompressor(table, field)
                                                  : CreateDecompressor9x0(table, field);
  // Catches a nullptr from either format's factory, so an unknown type yields nulls and not a
  // failure.
  if (decoder == nullptr) return std::make_unique<NullDecompressor>();
  return decoder;
}

}  // namespace tabrinx::cdf
