// Units of angle, length, area and time:
//   UNIT["Degree",0.0174532925199433]   AREAUNIT["Hectare",10000.0]   TIMEUNIT["Second",1.0]
// Display string, plural and abbreviation may follow the factor. ANGUNIT and LINUNIT are read in
// place of UNIT, never written.
#pragma once

#include "coordsys/objects/family.h"

namespace tabrinx {

struct kx_unit_row;

// The one layout of all units. The kinds below add no field, because a generic unit of unknown
// dimension passes for an angular and for a linear one.
struct kx_measure : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_UNIT | KX_TYPE_AREAUNIT | KX_TYPE_TIMEUNIT;

  char16_t display[KX_NAME_MAX] = {};
  char16_t plural[KX_NAME_MAX] = {};
  char16_t abbreviation[KX_ABBREVIATION_MAX] = {};
  double factor = 1.0;  // radians, metres, square metres or seconds per unit
  int32_t refcode = 0;  // of a linear unit the code of its square, and the reverse; else 0
};

// Angular or linear. Its constructor decides which by name and factor from the built-in units; one
// that it does not know there keeps both kind bits.
struct kx_unit : kx_measure {
  static constexpr uint32_t kKind = KX_TYPE_UNIT;
};
struct kx_angunit : kx_unit {
  static constexpr uint32_t kKind = KX_TYPE_ANGUNIT;
};
struct kx_linunit : kx_unit {
  static constexpr uint32_t kKind = KX_TYPE_LINUNIT;
};
struct kx_areaunit : kx_measure {
  static constexpr uint32_t kKind = KX_TYPE_AREAUNIT;
};
struct kx_timeunit : kx_measure {
  static constexpr uint32_t kKind = KX_TYPE_TIMEUNIT;
};

// What units have beyond Family<T>.
template <class T>
struct UnitFamily {
  // The factor must be above 0. Texts that are too long are cut, with a warning.
  static T* NewErrExt(const char* name, const char* display, const char* plural,
                      const char* abbreviation, double factor, kx_err* err);
  static T* NewErrExtW(const char* name, const char16_t* display, const char16_t* plural,
                       const char16_t* abbreviation, double factor, kx_err* err);
  static T* NewExt(const char* name, const char* display, const char* plural,
                   const char* abbreviation, double factor);
  static T* NewExtW(const char* name, const char16_t* display, const char16_t* plural,
                    const char16_t* abbreviation, double factor);
  static T* NewErr(const char* name, double factor, kx_err* err);
  static T* New(const char* name, double factor);

  // Buffers of KX_NAME_MAX units, and of KX_ABBREVIATION_MAX for the abbreviation.
  static char* Display(const kx_object* unit, char* buffer);
  static char* Plural(const kx_object* unit, char* buffer);
  static char* Abbreviation(const kx_object* unit, char* buffer);
  static char16_t* DisplayW(const kx_object* unit, char16_t* buffer);
  static char16_t* PluralW(const kx_object* unit, char16_t* buffer);
  static char16_t* AbbreviationW(const kx_object* unit, char16_t* buffer);

  // 1.0 for what is no T.
  static double Factor(const kx_object* unit);
  // What a value in `from` is multiplied by to be in `to`; NaN unless both are a T.
  static double Conversion(const kx_object* from, const kx_object* to);

  // These know the built-in units only, not the databases: null or NaN for any other code.
  static const kx_unit_row* BuiltinRow(int code);
  static double FactorByCode(int code);
  static double ConversionByCode(int fromCode, int toCode);

  static int Refcode(const kx_object* unit);
  // A null text leaves its field as it is.
  static void SetNames(kx_object* unit, int refcode, const char16_t* display,
                       const char16_t* plural, const char16_t* abbreviation);
  // Fills the buffers that are not null and returns the reference code.
  static int GetNames(const kx_object* unit, char16_t* display, char16_t* plural,
                      char16_t* abbreviation);
};

#define KX_UNIT_MEMBER(kind, member, Member) \
  inline constexpr auto& kx_##kind##_##member = UnitFamily<kx_##kind>::Member

#define KX_UNIT_MEMBERS(kind)                          \
  KX_UNIT_MEMBER(kind, new, New);                      \
  KX_UNIT_MEMBER(kind, new_err, NewErr);               \
  KX_UNIT_MEMBER(kind, new_ext, NewExt);               \
  KX_UNIT_MEMBER(kind, new_ext_w, NewExtW);            \
  KX_UNIT_MEMBER(kind, new_errext, NewErrExt);         \
  KX_UNIT_MEMBER(kind, new_errext_w, NewErrExtW);      \
  KX_UNIT_MEMBER(kind, display, Display);              \
  KX_UNIT_MEMBER(kind, plural, Plural);                \
  KX_UNIT_MEMBER(kind, abbreviation, Abbreviation);    \
  KX_UNIT_MEMBER(kind, display_w, DisplayW);           \
  KX_UNIT_MEMBER(kind, plural_w, PluralW);             \
  KX_UNIT_MEMBER(kind, abbreviation_w, AbbreviationW); \
  KX_UNIT_MEMBER(kind, factor, Factor)

// The whole family of a unit of one dimension.
#define KX_UNIT_FAMILY(kind)                          \
  KX_FAMILY(kind);                                    \
  KX_UNIT_MEMBERS(kind);                              \
  KX_UNIT_MEMBER(kind, conversion, Conversion);       \
  KX_UNIT_MEMBER(kind, builtin_row, BuiltinRow);      \
  KX_UNIT_MEMBER(kind, factor_by_code, FactorByCode); \
  KX_UNIT_MEMBER(kind, conversion_by_code, ConversionByCode)

#define KX_REFCODE_MEMBERS(kind)             \
  KX_UNIT_MEMBER(kind, refcode, Refcode);    \
  KX_UNIT_MEMBER(kind, set_names, SetNames); \
  KX_UNIT_MEMBER(kind, get_names, GetNames)

KX_UNIT_FAMILY(angunit);
KX_UNIT_FAMILY(linunit);
KX_UNIT_FAMILY(areaunit);
KX_UNIT_FAMILY(timeunit);
KX_REFCODE_MEMBERS(linunit);
KX_REFCODE_MEMBERS(areaunit);

// kx_unit_code() is the look-up of coordsys/database/object_codes.h.
KX_FAMILY_WITH_CODE(unit, get_code);
KX_UNIT_MEMBERS(unit);

}  // namespace tabrinx
