// In the older format a field names its way of compression by a GUID.
#pragma once

#include <memory>

#include "cdfutilitylib/decoders/decompressor.h"

namespace tabrinx::cdf {

// Null for a method that is not known.
std::unique_ptr<ICDFDecompressor> CreateDecompressor9x0(const TableInfo& table,
                                                        const field_info_t& field);

}  // namespace tabrinx::cdf
