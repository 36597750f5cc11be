#include "storage/standard/number_sieve.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/little_endian.h"
#include "storage/btree/index_condition.h"

namespace tabrinx {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

// Not a date: the order of early ones is not that of their numbers.
bool IsNumber(qarvFieldType type) {
  return type == qarvFieldTypeSmallInteger || type == qarvFieldTypeInteger ||
         type == qarvFieldTypeSingle || type == qarvFieldTypeDouble;
}

double LoadAsDouble(const uint8_t* bytes, qarvFieldType type) {
  switch (type) {
    case qarvFieldTypeSmallInteger:
      return LoadLittleEndian<int16_t>(bytes);
    case qarvFieldTypeInteger:
      return LoadLittleEndian<int32_t>(bytes);
    case qarvFieldTypeSingle:
      return LoadLittleEndian<float>(bytes);
    default:
      return LoadLittleEndian<double>(bytes);
  }
}

bool IsFiniteNumber(const Variant& value) {
  return value.vt == VT_R8 && std::isfinite(value.dblVal);
}

// Twice as far as a number can be from `bound` and still count as equal to it.
double Margin(double bound, double tolerance) { return 2 * tolerance * (std::abs(bound) + 1); }

}  // namespace

NumberSieve::NumberSieve(const TableSchema& schema, SqlNodeWhere* where) {
  if (where == nullptr || where->IsFullyResolved()) return;
  SqlSubClauseEnumerator& clauses = where->GetSubClauseEnumerator();
  clauses.Reset();
  while (const SqlSubClause* clause = clauses.Next()) {
    if (!clause->IsIndexable() || clause->HasFunction() || clause->IsResolved()) continue;
    const int32_t field = schema.fields->Find(clause->GetColumnName());
    if (field == kNoField || !IsNumber(schema.fields->At(field)->Type())) continue;

    const SqlSearchOperator relation = clause->GetSearchOperator();
    const bool hasLow = relation & (SEARCH_EQ | SEARCH_BETWEEN | kLowerBoundRelations);
    const bool hasHigh = relation & (SEARCH_EQ | SEARCH_BETWEEN | kUpperBoundRelations);
    if (!hasLow && !hasHigh) continue;
    const std::vector<Variant> values = clause->GetSearchValues();
    if (values.empty() || !std::ranges::all_of(values, IsFiniteNumber)) continue;
    const double low = values.front().dblVal;
    const double high = values.back().dblVal;
    m_bounds.push_back({field, hasLow ? low - Margin(low, clause->GetTolerance()) : -kInfinity,
                        hasHigh ? high + Margin(high, clause->GetTolerance()) : kInfinity});
  }
}

// NULL and NaN are left to the evaluator.
bool NumberSieve::Drops(const RowLayout& layout, std::span<const uint8_t> mainRecord) const {
  for (const auto& [field, low, high] : m_bounds) {
    const uint8_t* bytes = layout.FindFixedValue(mainRecord, field);
    if (bytes == nullptr) continue;
    const double value = LoadAsDouble(bytes, layout.Locator(field).type);
    if (value < low || value > high) return true;
  }
  return false;
}

}  // namespace tabrinx
