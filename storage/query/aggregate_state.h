#pragma once

#include <cstdint>

#include "sql/functions.h"
#include "system/objects/variant.h"

namespace tabrinx {

// What one aggregate function has seen of one group. There are very many of these, so the function
// is not kept here: every call must name the same one.
class AggregateState {
 public:
  // NULL is ignored.
  void Accumulate(SqlFunctionId function, const Variant& value);
  // For COUNT(*), which looks at no value.
  void CountRows(int32_t rows) { m_count += rows; }

  // A date or a text for the MIN or MAX of those, else a double; NULL for too few values.
  void GetResult(SqlFunctionId function, Variant& result) const;

 private:
  void KeepExtreme(const Variant& value, bool wantsMaximum);

  int32_t m_count = 0;
  double m_sum = 0;
  // Around the running mean: unlike a sum of squares this loses nothing to cancellation.
  double m_mean = 0;
  double m_squaredDeviations = 0;
  Variant m_extreme;
};

}  // namespace tabrinx
