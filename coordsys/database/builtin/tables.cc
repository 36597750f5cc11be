/*
 * Finds rows by text through sorted indexes of row numbers, and finds the tables of a kind. A miss
 * gives null, 0 or a set of empty tables.
 */
#include "coordsys/database/builtin/tables.h"

#include "coordsys/runtime/names.h"

namespace tabrinx {
namespace {

// The row whose text equals `text`, searched through an index in the order of `compare`.
const BuiltinRow* FindText(std::span<const BuiltinRow> rows, std::span<const uint16_t> index,
                           BuiltinText BuiltinRow::*column, const char* text,
                           int (*compare)(const char*, const char*)) {
  // A binary search, so `compare` must be the order in which the index was sorted.
  const auto found = std::ranges::partition_point(
      index, [&](uint16_t row) { return compare(rows[row].*column, text) < 0; });
  if (found == index.end() || compare(rows[*found].*column, text) != 0) return nullptr;
  return &rows[*found];
}

}  // namespace

std::span<const BuiltinNumber> BuiltinRow::numbers() const {
  // All rows share one array, of which each has a slice.
  return kBuiltinNumbers.subspan(firstNumber, numberCount);
}

const BuiltinRow* BuiltinKind::FindName(const char* name) const {
  return FindText(rows, rowsByName, &BuiltinRow::name, name, kx_name_compare);
}

int BuiltinKind::CodeOfMacro(const char* macro) const {
  const BuiltinRow* row =
      FindText(rows, rowsByMacro, &BuiltinRow::macro, macro, kx_keyword_compare);
  if (row != nullptr) return row->code;
  // Alternates are unsorted, so they are tried one by one after the main names.
  for (const BuiltinMacro& alternate : alternateMacros) {
    if (kx_keyword_compare(alternate.name, macro) == 0) return alternate.code;
  }
  return 0;
}

const BuiltinKind& BuiltinTablesOf(uint32_t kind) {
  static constexpr BuiltinKind kNothing;
  // Compares for equality, so a union of kinds gets the empty tables.
  const auto found = std::ranges::find(kBuiltinKinds, kind, &BuiltinKind::kind);
  return found != kBuiltinKinds.end() ? *found : kNothing;
}

}  // namespace tabrinx
