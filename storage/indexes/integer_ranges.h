#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "storage/btree/index_condition.h"

namespace tabrinx {

// Both ends are included, and `low` is not above `high`.
struct IntegerRange {
  int32_t low;
  int32_t high;
};

// Exactly the 32-bit integers for which the row filter finds `condition` true, whatever numbers it
// compares with. Nothing for relations other than =, <, <=, >, >=, BETWEEN and IN.
std::optional<std::vector<IntegerRange>> IntegerRangesOf(const IndexCondition& condition);

}  // namespace tabrinx
