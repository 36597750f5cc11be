// What an entry of a definition file consists of, for each kind and record type. Both formats read,
// write and check their entries by these tables.

#pragma once

#include <span>
#include <type_traits>

#include "coordsys/database/backend.h"

namespace tabrinx {

enum class Notation { kText, kXml };

// The bits of kx_db::format_options.
inline constexpr uint32_t KX_FF_MACRO = 1;
inline constexpr uint32_t KX_FF_MULTI_LINE = 2;
inline constexpr uint32_t KX_FF_NO_KIND_WORD = 4;
inline constexpr uint32_t KX_FF_SINGLE_FILES = 8;
// Given to a writer for one record: a number that 16 digits would change gets all that it has.
inline constexpr uint32_t KX_FF_ALL_DIGITS = 16;

enum class FieldType {
  // Codes.
  kOwnCode,        // of the entry's kind
  kOldCode,        // the same, but never written as a macro name
  kDescribedCode,  // of the kind that the entry names further on
  kPart,           // of one of `kinds`
  kOptionalPart,   // the same, or 0
  kUnit,           // a part for which the other kind of unit has an error of its own
  kListed,         // a projection or a method that the library has
  // Other 32-bit values.
  kKindWord,
  kInteger,
  kStatus,
  kFlag,
  // Doubles.
  kNumber,
  kPositive,
  kLongitude,
  kFlattening,  // written as its inverse
  // Texts.
  kName,       // cut when too long
  kDataset,    // likewise; in a text file it stands among the parameters
  kWholeText,  // refused when too long
  kWideText,   // UTF-16 in the record; cut when too long
};

struct EntryField {
  const char* attribute;  // its name in XML
  FieldType type;
  size_t offset;  // in a kx_dbrec
  size_t size;    // bytes
  uint32_t kinds = KX_TYPE_NONE;
  int error = KX_ERR_NONE;  // for a value that is refused

  bool IsNumber() const { return type >= FieldType::kNumber && type <= FieldType::kFlattening; }
  bool IsText() const { return type >= FieldType::kName; }

  // The value, or the first character of a text.
  template <class T, class Record>
  auto* In(Record& record) const {
    constexpr bool kConst = std::is_const_v<Record>;
    auto* bytes = reinterpret_cast<std::conditional_t<kConst, const char, char>*>(&record);
    return reinterpret_cast<std::conditional_t<kConst, const T, T>*>(bytes + offset);
  }
};

struct EntryLayout {
  uint32_t kind;
  uint32_t type;
  std::span<const EntryField> fields;  // in the order in which they are written
  size_t requiredFields;               // in a text file; the others stand all or not at all
};

// The kinds that files can hold, in the order of loading and writing.
inline constexpr uint32_t kFlatFileKinds[] = {
    KX_TYPE_GEOGCS,   KX_TYPE_PROJCS,   KX_TYPE_VERTCS,   KX_TYPE_GEOXYZCS, KX_TYPE_HVCOORDSYS,
    KX_TYPE_DATUM,    KX_TYPE_VDATUM,   KX_TYPE_GEOGTRAN, KX_TYPE_VERTTRAN, KX_TYPE_ANGUNIT,
    KX_TYPE_LINUNIT,  KX_TYPE_TIMEUNIT, KX_TYPE_AREAUNIT, KX_TYPE_PRIMEM,   KX_TYPE_SPHEROID,
    KX_TYPE_METADATA, KX_TYPE_AREAINFO};

// `kind` is one of those above.
EntryLayout LayoutOf(uint32_t kind, uint32_t type, Notation notation);

// The parameter slots of a record; empty when its entries have none.
std::span<kx_parameter_entry> ParametersOf(const EntryLayout& layout, kx_dbrec& record);
std::span<const kx_parameter_entry> ParametersOf(const EntryLayout& layout, const kx_dbrec& record);

}  // namespace tabrinx
