// The constant tables that data/generator writes, and the searches over them. Only the built-in
// database, the synonyms and the snapping read them; everybody else asks the factory.

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "coordsys/database/builtin/text.h"
#include "coordsys/database/synonyms.h"
#include "coordsys/objects/builtin_units.h"
#include "coordsys/runtime/kinds.h"

namespace tabrinx {

// A parameter, or with code 0 a plain value: axis and flattening, a longitude, a factor.
struct BuiltinNumber {
  int32_t slot;
  int32_t code;
  double value;
};

// One object. A method, projection or parameter has only its names here; the rest is in its list.
struct BuiltinRow {
  int32_t code;
  BuiltinText name;
  BuiltinText macro;
  BuiltinText dataset;     // of a transformation by a grid file
  BuiltinText definition;  // the WKT of a system with a part that has no row; else empty
  int32_t parts[4];        // codes of the objects that it is made of, in the order of its record
  uint32_t firstNumber;
  uint32_t numberCount;

  std::span<const BuiltinNumber> numbers() const;
};

struct BuiltinChange {
  int32_t code;
  int32_t newCode;
};

struct BuiltinStatus {
  int32_t code;
  uint32_t status;
};

struct BuiltinAuthority {
  int32_t code;
  BuiltinText name;
  BuiltinText version;
};

struct BuiltinUsage {
  int32_t code;
  int32_t areaCode;
  double accuracy;
};

struct BuiltinMacro {
  int32_t code;
  BuiltinText name;
};

struct BuiltinArea {
  int32_t code;
  BuiltinText name;
  double west, south, east, north;
};

struct BuiltinFolder {
  uint32_t kind;
  int32_t code;
  BuiltinText folder;
};

// All that is built in of one kind. Tables of rows that begin with a code ascend by it; the
// tables of uint16_t are indexes that give another order.
struct BuiltinKind {
  uint32_t kind = KX_TYPE_NONE;
  std::span<const BuiltinRow> rows;
  std::span<const uint16_t> rowsByName;   // by kx_name_compare
  std::span<const uint16_t> rowsByMacro;  // by kx_keyword_compare
  std::span<const kx_unit_row> units;
  std::span<const BuiltinChange> codeChanges;
  std::span<const BuiltinStatus> statuses;
  std::span<const BuiltinAuthority> authorities;  // where the code's range tells another
  std::span<const BuiltinUsage> usages;
  std::span<const BuiltinMacro> alternateMacros;  // in no order
  std::span<const kx_synonym_entry> synonyms;
  std::span<const uint16_t> synonymsByCanonical;  // mistakes last among equals

  const BuiltinRow* FindName(const char* name) const;
  // Also finds alternates; 0 when there is none.
  int CodeOfMacro(const char* macro) const;
};

extern const std::span<const BuiltinNumber> kBuiltinNumbers;
extern const std::span<const BuiltinKind> kBuiltinKinds;
extern const std::span<const BuiltinArea> kBuiltinAreas;
extern const std::span<const BuiltinFolder> kBuiltinFolders;

// The tables of exactly that kind; they are empty when nothing of it is built in.
const BuiltinKind& BuiltinTablesOf(uint32_t kind);

template <typename Row>
const Row* FindCode(std::span<const Row> rows, int code) {
  const auto found = std::ranges::lower_bound(rows, code, {}, &Row::code);
  return found != rows.end() && found->code == code ? &*found : nullptr;
}

}  // namespace tabrinx
