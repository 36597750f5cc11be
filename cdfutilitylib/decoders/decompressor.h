#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

// Turns the chunks of one field into columns. Nothing but allocated room carries over from one
// chunk to the next. Owned by whoever asked for it; one thread at a time.
class ICDFDecompressor {
 public:
  virtual ~ICDFDecompressor() = default;

  // `recordCount` is the block's, from 1 to kMaxRecordsInBlock. Throws Error for a damaged chunk,
  // and when the budget is not enough.
  virtual Column Decode(std::span<const uint8_t> chunk, int32_t recordCount,
                        SizeBudget& budget) = 0;
  // False when Decode does not look at the chunk, which then need not exist.
  virtual bool ReadsChunk() const { return true; }
};

// The decoder of a field, in either format; it keeps no reference to the arguments. A type or
// method that is not known gets one that answers null for every record.
std::unique_ptr<ICDFDecompressor> CreateDecompressor(const TableInfo& table,
                                                     const field_info_t& field);

}  // namespace tabrinx::cdf
