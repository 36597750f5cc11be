// From the values of decoded columns to those of the engine. No value is ever cut: one that its
// field's type cannot hold throws Error.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "cdfutilitylib/reader/record_set.h"
#include "system/objects/variant.h"

namespace tabrinx::cdf {

// Nothing for a day that does not exist, or that lies outside the range of the other form.
std::optional<double> ConvertDateTimeToDate(datetime_t time);
// Rounded to the nearest millisecond.
std::optional<datetime_t> ConvertDateToDateTime(double date);

// For a cell of a number field that is not null.
int64_t IntegerOf(const Cell& cell);
// For a cell of a number field that is not null.
double DoubleOf(const Cell& cell);

// The value as conditions and expressions see it: a shape or a blob is just the number 1, a raster
// its id or reference. A 64-bit integer comes as VT_I4. Reuses the memory that `value` holds.
void ConvertValue(const field_info_t& field, const Cell& cell, Variant& value);

// The bytes of a blob that is not null, as a view of the cell or of `buffer`. The current format
// stores a blob as a uint32 size and a zlib stream, or as a 0 and the bytes themselves.
std::span<const uint8_t> ReadBlob(const TableDriver& table, const Cell& cell,
                                  std::vector<uint8_t>* scratch, std::vector<uint8_t>* buffer);
// Those of an inline raster, which both formats store like that.
std::span<const uint8_t> ReadRaster(const Cell& cell, std::vector<uint8_t>* buffer);

}  // namespace tabrinx::cdf
