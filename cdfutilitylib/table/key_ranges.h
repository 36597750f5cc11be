// From a condition to the keys that an index must be asked for. Keys are ordered otherwise than SQL
// compares, so the ranges take in every row that the row filter would pass, and some more.
#pragma once

#include <optional>
#include <vector>

#include "cdfutilitylib/index/keys.h"
#include "storage/btree/index_condition.h"

namespace tabrinx {

// Of one key field. Both ends are included; a missing one is open.
struct KeyRange {
  bool IsSingleValue() const { return low && low == high; }

  std::optional<cdf::KeyValue> low;
  std::optional<cdf::KeyValue> high;
};

// Nothing when no search can be made. Where one can, no row with a NULL meets the condition.
std::optional<std::vector<KeyRange>> KeyRangesOf(const IndexCondition& condition,
                                                 cdf::CdfFieldType type);

}  // namespace tabrinx
