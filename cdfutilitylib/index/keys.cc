/*
 * Decides which field types can be keys, how their values are held, and how two keys compare. A
 * single switch from type to column serves both the check of a layout and the making of columns,
 * so the two cannot disagree. Comparisons of an entry with a searched key and of neighbouring
 * entries go through the same function on single values, field by field, until one field differs.
 * Searching and checking a page thus follow one order.
 */
#include "cdfutilitylib/index/keys.h"

#include <cassert>
#include <cmath>
#include <limits>
#include <optional>
#include <string_view>
#include <type_traits>

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

// Holds every int64_t and every double.
using Exact = long double;
// An int64_t needs 63 digits and a double 53. Where long double is no wider than double the build
// stops here, rather than let large integers compare wrongly.
static_assert(std::numeric_limits<Exact>::digits >= 64);

std::optional<KeyColumn> ColumnForType(CdfFieldType type) {
  switch (type) {
    case CdfFieldType::kInt16:
    case CdfFieldType::kInt32:
    case CdfFieldType::kObjectId:
      return std::vector<int32_t>();
    case CdfFieldType::kInt64:
    case CdfFieldType::kDateTime:
      return std::vector<int64_t>();
    case CdfFieldType::kFloat:
    case CdfFieldType::kDouble:
      return std::vector<double>();
    case CdfFieldType::kString:
    case CdfFieldType::kGlobalId:
      return Texts();
    default:
      return std::nullopt;
  }
}

template <class Number>
auto ValueAt(const std::vector<Number>& numbers, size_t entry) {
  // Widens int32_t to int64_t, the type that a KeyValue has for integers, and leaves double as it
  // is. Braces allow no narrowing.
  return std::common_type_t<Number, int64_t>{numbers[entry]};
}
std::u16string_view ValueAt(const Texts& texts, size_t entry) { return texts.TextAt(entry); }

template <class A, class B>
int CompareValues(const A& a, const B& b) {
  // std::visit needs code for each pairing of types, so a text against a number must compile and
  // can fail only when it is met.
  if constexpr (std::is_arithmetic_v<A> != std::is_arithmetic_v<B>) {
    ThrowError("a text and a number have no order");
  } else if constexpr (!std::is_arithmetic_v<A>) {
    // Repeats share their units, and a page can hold very many of a very long text.
    return a.data() == b.data() && a.size() == b.size() ? 0 : a.compare(b);
  } else {
    using Common = std::conditional_t<std::is_same_v<A, B>, A, Exact>;
    // An integer and a double meet as Exact: 9007199254740993 is greater than 9007199254740992.0,
    // though as doubles both would be equal.
    if (static_cast<Common>(a) < static_cast<Common>(b)) return -1;
    if (static_cast<Common>(a) > static_cast<Common>(b)) return 1;
    // Reached for equal values and for NaN, which is neither less nor greater. NaN against 5 gives
    // 1, and two NaNs give 0.
    return int{std::isnan(a)} - int{std::isnan(b)};
  }
}

// Copies the units, so the key does not depend on the column it was read from.
KeyValue ToKeyValue(std::u16string_view text) { return std::u16string(text); }
KeyValue ToKeyValue(int64_t number) { return number; }
KeyValue ToKeyValue(double number) { return number; }

}  // namespace

bool IsKeyType(CdfFieldType type) { return ColumnForType(type).has_value(); }

void CheckLayout(const IndexLayout& layout) {
  if (layout.keyTypes.empty()) ThrowError("an index has no key field");
  if (layout.keyTypes.size() > (layout.format9x0 ? kMaxKeyFields9x0 : kMaxKeyFields)) {
    ThrowError("an index has too many key fields");
  }
  for (const CdfFieldType type : layout.keyTypes) {
    if (!IsKeyType(type)) ThrowError("a field of this type cannot be a key");
  }
}

// For a type that cannot be a key this throws std::bad_optional_access, not Error, so CheckLayout
// belongs before it.
KeyColumn MakeKeyColumn(CdfFieldType type) { return ColumnForType(type).value(); }

IndexEntries::IndexEntries(const IndexLayout& layout) {
  for (const CdfFieldType type : layout.keyTypes) keys.push_back(MakeKeyColumn(type));
}

Key IndexEntries::KeyAt(size_t entry) const {
  Key key;
  for (const KeyColumn& column : keys) {
    key.push_back(
        std::visit([&](const auto& values) { return ToKeyValue(ValueAt(values, entry)); }, column));
  }
  return key;
}

int IndexEntries::Compare(size_t entry, std::span<const KeyValue> key) const {
  assert(key.size() <= keys.size());
  const auto compare = [entry](const auto& values, const auto& value) {
    return CompareValues(ValueAt(values, entry), value);
  };
  // Only the fields that the key has are compared: the key {5} gives 0 for the entry (5, 9), and
  // an empty key gives 0 for any entry.
  for (size_t field = 0; field < key.size(); ++field) {
    if (const int order = std::visit(compare, keys[field], key[field]); order != 0) return order;
  }
  return 0;
}

bool IndexEntries::AreInOrder() const {
  for (size_t entry = 1; entry < Count(); ++entry) {
    const auto compare = [entry](const auto& values) {
      return CompareValues(ValueAt(values, entry - 1), ValueAt(values, entry));
    };
    for (const KeyColumn& column : keys) {
      const int order = std::visit(compare, column);
      if (order > 0) return false;
      // An earlier field that rises settles the pair, and later fields may fall: (1, 9) before (2,
      // 3) is in order. Entries equal in all fields pass as well.
      if (order < 0) break;
    }
  }
  return true;
}

size_t IndexEntries::ByteSize() const {
  size_t size = HeapSizeOf(records) + HeapSizeOf(children);
  for (const KeyColumn& column : keys) {
    size += std::visit([](const auto& values) { return HeapSizeOf(values); }, column);
  }
  return size;
}

}  // namespace tabrinx::cdf
