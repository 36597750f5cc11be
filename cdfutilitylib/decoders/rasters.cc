/*
 * Chooses the decoder for a raster column by its storage kind. Texts and inline blobs go to
 * decoders that are declared elsewhere; the one defined here sets up a stream of integers from the
 * header and decodes all identifiers in one call.
 */
#include "cdfutilitylib/decoders/rasters.h"

#include "cdfutilitylib/decoders/blobs.h"
#include "cdfutilitylib/decoders/integers.h"
#include "cdfutilitylib/decoders/strings.h"

namespace tabrinx::cdf {
namespace {

constexpr uint32_t kStoredAsText = 0;

class RasterDecompressor final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) override {
    const bool isAllNull = bits.ReadBit();
    if (isAllNull) return;
    bits.Skip(2);
    m_identifiers.Init(bits);
    bits.AlignToByte();
    ReadPlainIntegers(m_identifiers, column);
  }

  ValueStream<int32_t> m_identifiers;
};

}  // namespace

std::unique_ptr<ICDFDecompressor> CreateRasterDecompressor(uint32_t storageKind) {
  if (storageKind == kStoredAsText) return std::make_unique<BWTDecompressor>();
  if (storageKind == kRasterIsInline) return std::make_unique<BlobDecompressor>(/*isInline=*/true);
  // There is no test for a third kind: whatever is neither of the two above is read as
  // identifiers.
  return std::make_unique<RasterDecompressor>();
}

}  // namespace tabrinx::cdf
