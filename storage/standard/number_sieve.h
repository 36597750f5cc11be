#pragma once

#include <span>
#include <vector>

#include "storage/rows/row_format.h"

namespace tabrinx {

class SqlNodeWhere;

// Drops rows by their stored bytes, before they are copied and evaluated, where a condition needs a
// number column to be equal to, below or above a constant. Its bounds are wider than those of the
// evaluator, which has the last word on every row that stays. Owned by the cursor.
class NumberSieve {
 public:
  // `where` is resolved and typed; null drops nothing.
  NumberSieve(const TableSchema& schema, SqlNodeWhere* where);

  bool IsEmpty() const { return m_bounds.empty(); }
  // Never for a record that is damaged, or cut off before the values in question.
  bool Drops(const RowLayout& layout, std::span<const uint8_t> mainRecord) const;

 private:
  struct Bounds {
    int32_t field;
    double low;
    double high;
  };

  std::vector<Bounds> m_bounds;
};

}  // namespace tabrinx
