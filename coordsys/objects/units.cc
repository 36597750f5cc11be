/*
 * Makes units of measure and gives access to their names, factors and reference codes. The public
 * constructors lead to NewUnit, and so does Read, which takes a unit from WKT; the factor is
 * vetted there before an object is allocated. The accessors first pass their object through
 * ObjectAs<T>, so one of another type ends in a fallback instead of being misread. The kind
 * structs feed the class entries, while UnitFamily<T> serves callers, and both work on the one
 * layout of kx_measure.
 */
#include "coordsys/objects/units.h"

#include "coordsys/objects/builtin_units.h"
#include "coordsys/objects/object_kind.h"
#include "coordsys/runtime/utf_text.h"

namespace tabrinx {
namespace {

// NaN passes: callers use it for a factor that they do not know.
bool IsRefusedFactor(double factor) { return factor <= 0 || kx_is_infinite(factor); }

// Fill a display field, and tell whether the text had to be cut.
template <int Size>
bool CutInto(char16_t (&field)[Size], const char* text) {
  kx_utf8_to_wcs_n(field, text, Size);
  // One place in the field belongs to the terminator, so a text as long as the field already
  // counts as cut: with Size 4, three units fit and four do not.
  return kx_utf8_length(text) >= Size;
}
template <int Size>
bool CutInto(char16_t (&field)[Size], const char16_t* text) {
  kx_wcs_copy_n(field, text, Size);
  return kx_wcs_length(text) >= Size;
}

// What the warning about a cut text names.
const char* Culprit(const char* text, const char*) { return text; }
// A wide text cannot be handed on as a narrow string, so the name of the unit stands in for it.
const char* Culprit(const char16_t*, const char* unitName) { return unitName; }

template <class Char>
kx_measure* NewUnit(uint32_t kind, const char* name, const Char* display, const Char* plural,
                    const Char* abbreviation, double factor, kx_err* err) {
  // The size of Char tells the narrow from the wide entry point, so that messages carry the
  // matching function name.
  const Constructor<kx_measure> constructor(
      name, err, sizeof(Char) == 1 ? "new_errext" : "new_errext_w", kind);
  // Comes before classification and allocation, so a zero, negative or infinite factor reaches
  // neither and leaves nothing to free. NaN gets through because NaN <= 0 is false.
  if (IsRefusedFactor(factor)) return constructor.Refuse(KX_ERR_ARG_FACTOR, factor);
  // Only a generic unit is classified. The call can replace both the factor and the kind, so it
  // must come before Allocate, which takes the kind, and before the factor is stored.
  if (kind == KX_TYPE_UNIT) factor = kx_unit_classify(factor, constructor.name(), &kind);
  kx_measure* unit = constructor.Allocate(kind);
  if (!unit) return nullptr;

  // A null text leaves its field as Allocate made it. A cut text raises a warning only; the unit
  // is still completed and returned.
  const auto fill = [&](auto& field, const Char* text) {
    if (text && CutInto(field, text)) {
      constructor.Warning(KX_ERR_ARG_NAME_TOO_LONG, Culprit(text, constructor.name()));
    }
  };
  fill(unit->display, display);
  fill(unit->plural, plural);
  fill(unit->abbreviation, abbreviation);
  unit->factor = factor;
  return unit;
}

template <int Size>
char16_t* CopyField(const kx_measure* unit, char16_t (kx_measure::*field)[Size], char16_t* buffer) {
  // No limit is passed here: the caller's buffer must have room for as many units as the field.
  kx_wcs_copy(buffer, unit ? unit->*field : nullptr);
  return buffer;
}
template <int Size>
char* CopyField(const kx_measure* unit, char16_t (kx_measure::*field)[Size], char* buffer) {
  // Size limits the output in bytes, while the field counts UTF-16 units. A euro sign is one unit
  // but three bytes, so text outside ASCII can be cut here though it fitted the field.
  kx_wcs_to_utf8_n(buffer, unit ? unit->*field : nullptr, Size);
  return buffer;
}

template <uint32_t Kind>
struct MeasureKind : KindOf<kx_measure> {
  static constexpr uint32_t kKind = Kind;
  static constexpr int kMinimumTokens = 3;

  static bool Equal(const kx_measure& a, const kx_measure& b) {
    // The display texts and the reference code take no part: two units with the same name and
    // factor are equal even if their plurals differ.
    return kx_double_eq(a.factor, b.factor) && SameName(a.name, b.name);
  }

  static void WriteValues(const kx_measure& unit, WktWriter& out) {
    out.Number(unit.factor);
    // The three texts are told apart by position alone, so they are written together or not at
    // all, even when one is empty.
    if (!out.HasOption(KX_OPT_UNIT_STRINGS)) return;
    out.Text(unit.display);
    out.Text(unit.plural);
    out.Text(unit.abbreviation);
  }

  static kx_object* Read(WktClause& clause) {
    std::optional<double> factor = clause.Number(KX_ERR_WKT_MISSING_FACTOR);
    if (!factor) return nullptr;
    // Checked before snapping, so that the error is the one for WKT and shows the factor as it was
    // read. NewUnit applies the same test again to the snapped value.
    if (IsRefusedFactor(*factor)) return clause.Refuse(KX_ERR_WKT_FACTOR, *factor);
    // Kind is a template constant, so at most one of these two lines acts. A generic unit is not
    // snapped here; NewUnit classifies it instead.
    if (Kind == KX_TYPE_ANGUNIT) factor = kx_unit_factor_snap_ang(*factor, clause.nameAsRead());
    if (Kind == KX_TYPE_LINUNIT) factor = kx_unit_factor_snap_lin(*factor, clause.nameAsRead());
    // A text that ReadRest does not fill in stays null, which NewUnit takes as not given.
    const char* texts[3] = {};
    if (!clause.ReadRest(texts)) return nullptr;
    const auto [display, plural, abbreviation] = texts;
    return NewUnit(Kind, clause.name(), display, plural, abbreviation, *factor, clause.err());
  }
};

// Angular and linear units are written with this keyword too. When this kind reads such a clause,
// the dimension has to be found again by the classification in NewUnit.
struct UnitKind : MeasureKind<KX_TYPE_UNIT> {
  static constexpr const char* kKeyword = "unit";
};
struct AngunitKind : MeasureKind<KX_TYPE_ANGUNIT> {
  static constexpr const char* kKeyword = "angunit";
  static constexpr const char* kOtherKeyword = UnitKind::kKeyword;
  static constexpr const char* kWrittenKeyword = UnitKind::kKeyword;
};
struct LinunitKind : MeasureKind<KX_TYPE_LINUNIT> {
  static constexpr const char* kKeyword = "linunit";
  static constexpr const char* kOtherKeyword = UnitKind::kKeyword;
  static constexpr const char* kWrittenKeyword = UnitKind::kKeyword;
};
struct AreaunitKind : MeasureKind<KX_TYPE_AREAUNIT> {
  static constexpr const char* kKeyword = "areaunit";
};
struct TimeunitKind : MeasureKind<KX_TYPE_TIMEUNIT> {
  static constexpr const char* kKeyword = "timeunit";
};

}  // namespace

constexpr kx_class_entry kUnitClass = ClassOf<UnitKind>();
constexpr kx_class_entry kAngunitClass = ClassOf<AngunitKind>();
constexpr kx_class_entry kLinunitClass = ClassOf<LinunitKind>();
constexpr kx_class_entry kAreaunitClass = ClassOf<AreaunitKind>();
constexpr kx_class_entry kTimeunitClass = ClassOf<TimeunitKind>();

template <class T>
T* UnitFamily<T>::NewErrExt(const char* name, const char* display, const char* plural,
                            const char* abbreviation, double factor, kx_err* err) {
  // The cast fits whatever kind NewUnit settled on, because the kinds add no fields. A unit made
  // as kx_unit may come back classified as angular or linear.
  return static_cast<T*>(NewUnit(T::kKind, name, display, plural, abbreviation, factor, err));
}

template <class T>
T* UnitFamily<T>::NewErrExtW(const char* name, const char16_t* display, const char16_t* plural,
                             const char16_t* abbreviation, double factor, kx_err* err) {
  return static_cast<T*>(NewUnit(T::kKind, name, display, plural, abbreviation, factor, err));
}

template <class T>
T* UnitFamily<T>::NewExt(const char* name, const char* display, const char* plural,
                         const char* abbreviation, double factor) {
  return NewErrExt(name, display, plural, abbreviation, factor, nullptr);
}

template <class T>
T* UnitFamily<T>::NewExtW(const char* name, const char16_t* display, const char16_t* plural,
                          const char16_t* abbreviation, double factor) {
  return NewErrExtW(name, display, plural, abbreviation, factor, nullptr);
}

template <class T>
T* UnitFamily<T>::NewErr(const char* name, double factor, kx_err* err) {
  // Null texts pass through NewUnit without touching the fields and without a warning.
  return NewErrExt(name, nullptr, nullptr, nullptr, factor, err);
}

template <class T>
T* UnitFamily<T>::New(const char* name, double factor) {
  return NewErr(name, factor, nullptr);
}

template <class T>
char* UnitFamily<T>::Display(const kx_object* unit, char* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::display, buffer);
}

template <class T>
char* UnitFamily<T>::Plural(const kx_object* unit, char* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::plural, buffer);
}

template <class T>
char* UnitFamily<T>::Abbreviation(const kx_object* unit, char* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::abbreviation, buffer);
}

template <class T>
char16_t* UnitFamily<T>::DisplayW(const kx_object* unit, char16_t* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::display, buffer);
}

template <class T>
char16_t* UnitFamily<T>::PluralW(const kx_object* unit, char16_t* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::plural, buffer);
}

template <class T>
char16_t* UnitFamily<T>::AbbreviationW(const kx_object* unit, char16_t* buffer) {
  return CopyField(ObjectAs<T>(unit), &kx_measure::abbreviation, buffer);
}

template <class T>
double UnitFamily<T>::Factor(const kx_object* object) {
  const T* unit = ObjectAs<T>(object);
  return unit ? unit->factor : 1.0;
}

template <class T>
double UnitFamily<T>::Conversion(const kx_object* from, const kx_object* to) {
  // Both objects are checked first, since Factor() answers 1.0 for a foreign one and the quotient
  // would look valid. From kilometres to feet it is 1000 / 0.3048, about 3280.84.
  return ObjectAs<T>(from) && ObjectAs<T>(to) ? Factor(from) / Factor(to) : kx_nan();
}

template <class T>
const kx_unit_row* UnitFamily<T>::BuiltinRow(int code) {
  return kx_unit_builtin_row(T::kKind, code);
}

template <class T>
double UnitFamily<T>::FactorByCode(int code) {
  const kx_unit_row* row = BuiltinRow(code);
  return row ? row->factor : kx_nan();
}

template <class T>
double UnitFamily<T>::ConversionByCode(int fromCode, int toCode) {
  // An unknown code needs no check: its NaN carries through the division.
  return FactorByCode(fromCode) / FactorByCode(toCode);
}

template <class T>
int UnitFamily<T>::Refcode(const kx_object* unit) {
  // Relies on GetNames accepting null buffers.
  return GetNames(unit, nullptr, nullptr, nullptr);
}

template <class T>
void UnitFamily<T>::SetNames(kx_object* object, int refcode, const char16_t* display,
                             const char16_t* plural, const char16_t* abbreviation) {
  T* unit = ObjectAs<T>(object);
  if (!unit) return;
  // Set even when the three texts are null, so a call can change the code alone. There is no
  // kx_err here, so texts are cut without a warning.
  unit->refcode = refcode;
  if (display) CutInto(unit->display, display);
  if (plural) CutInto(unit->plural, plural);
  if (abbreviation) CutInto(unit->abbreviation, abbreviation);
}

template <class T>
int UnitFamily<T>::GetNames(const kx_object* object, char16_t* display, char16_t* plural,
                            char16_t* abbreviation) {
  const T* unit = ObjectAs<T>(object);
  // The buffers stay untouched in this case. The 0 alone does not tell it from a unit without a
  // reference code.
  if (!unit) return 0;
  DisplayW(unit, display);
  PluralW(unit, plural);
  AbbreviationW(unit, abbreviation);
  return unit->refcode;
}

// The member templates are defined in this source file, so other sources can link only to the
// instances listed here. A new unit kind needs its own line.
template struct UnitFamily<kx_unit>;
template struct UnitFamily<kx_angunit>;
template struct UnitFamily<kx_linunit>;
template struct UnitFamily<kx_areaunit>;
template struct UnitFamily<kx_timeunit>;

}  // namespace tabrinx
