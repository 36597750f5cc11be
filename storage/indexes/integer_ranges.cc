#include "storage/indexes/integer_ranges.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "system/planar/tolerance.h"

namespace tabrinx {

std::optional<std::vector<IntegerRange>> IntegerRangesOf(const IndexCondition& condition) {
  constexpr double kLowest = std::numeric_limits<int32_t>::min();
  constexpr double kHighest = std::numeric_limits<int32_t>::max();
  constexpr int32_t kRangeRelations =
      SEARCH_EQ | SEARCH_IN | SEARCH_BETWEEN | kLowerBoundRelations | kUpperBoundRelations;
  const SqlSearchOperator relation = condition.relation;
  if ((relation & kRangeRelations) == 0) return std::nullopt;

  std::vector<IntegerRange> ranges;
  std::vector<double> numbers;
  for (const Variant& value : condition.values) {
    if (value.IsNull()) return ranges;
    if (value.vt == VT_BSTR || std::isnan(value.ToDouble())) return std::nullopt;
    const double number = value.ToDouble();
    const double nearest = std::round(number);
    numbers.push_back(DoubleEqualsWithTolerance(nearest, number, condition.tolerance) ? nearest
                                                                                      : number);
  }

  const auto add = [&](double low, double high) {
    low = std::max(low, kLowest);
    high = std::min(high, kHighest);
    if (low <= high) ranges.push_back({static_cast<int32_t>(low), static_cast<int32_t>(high)});
  };
  if (relation == SEARCH_EQ || relation == SEARCH_IN) {
    for (const double number : numbers) add(std::ceil(number), std::floor(number));
    return ranges;
  }
  double low = kLowest;
  double high = kHighest;
  if (relation & SEARCH_GT) low = std::floor(numbers.front()) + 1;
  if (relation & (SEARCH_GE | SEARCH_BETWEEN)) low = std::ceil(numbers.front());
  if (relation & SEARCH_LT) high = std::ceil(numbers.back()) - 1;
  if (relation & (SEARCH_LE | SEARCH_BETWEEN)) high = std::floor(numbers.back());
  add(low, high);
  return ranges;
}

}  // namespace tabrinx
