// The encoders of the current format, and the functions that choose one for a field. An encoder is
// owned by whoever asked for it and serves one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <variant>

#include "cdfutilitylib/encoders/bit_writer.h"
#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

// Turns the columns of one field into chunks.
class ICDFCompressor {
 public:
  virtual ~ICDFCompressor() = default;

  // Makes the flushed chunk all that `writer` holds. The column is all null, or of the kind that
  // the field's decoder gives; only blobs always come with their bytes, as InlineBlobs. Throws
  // Error for another kind, and for a value that the format cannot hold.
  void Compress(const Column& column, CdfWrtBitStream* writer);

  // The widest type whose decoder reads the chunks.
  virtual CdfFieldType GetFieldType() const = 0;

 private:
  virtual void WriteChunk(const Column& column, CdfWrtBitStream* writer) = 0;
};

// One column of an index page; keys are never null. 16-bit integers come as 32 bits, dates as 64
// bits, floats as doubles and GlobalIDs as texts.
using KeyValues = std::variant<std::span<const int32_t>, std::span<const int64_t>,
                               std::span<const double>, std::span<const std::u16string_view>>;

// Writes one column of index pages. Each call stands alone, and `keys` must be of the kind that
// the encoder was made for. Both throw Error for keys that the format cannot hold.
class ICDFIndexCompressor {
 public:
  virtual ~ICDFIndexCompressor() = default;

  // No less than EncodeColumn writes from a byte boundary. From elsewhere, a column of doubles or
  // texts can take up to 7 bits more than this, because it aligns its values.
  virtual uint64_t EstimateColumnBits(const KeyValues& keys) = 0;

  // Appends to what `writer` holds, and does not flush.
  virtual void EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) = 0;
};

// Without `exact`, doubles may be rounded in their last bits, and coordinates are rounded to the
// table's resolutions. A type that is not known gets an encoder that stores nothing.
std::unique_ptr<ICDFCompressor> CreateCompressor(const TableInfo& table, const field_info_t& field,
                                                 bool exact);

// For numbers and texts only, and not exact. Any other type gets an encoder that stores nothing.
std::unique_ptr<ICDFCompressor> CreateScalarCompressor(CdfFieldType type);

// Null for a type that cannot be a key.
std::unique_ptr<ICDFIndexCompressor> CreateIndexCompressor(CdfFieldType type);

}  // namespace tabrinx::cdf
