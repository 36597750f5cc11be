/*
 * Fills one record from the texts of one entry and checks the values against the entry's layout.
 * Read takes the fields in layout order, ReadParameter takes the parameters, and Finish applies
 * the rules that span several fields, so it comes last. A refused value does not stop the reading:
 * Refuse keeps the first error, and Finish answers by it. NoteLoss is a separate matter, called
 * for texts of which the record does not keep everything, and many of those are still accepted.
 */
#include "coordsys/database/flat_file/entry_reader.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>

#include "coordsys/database/flat_file/code_text.h"
#include "coordsys/objects/parameter.h"
#include "coordsys/objects/systems/projection.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/utf_text.h"
#include "coordsys/transformations/method_lists.h"

namespace tabrinx {
namespace {

using enum FieldType;

constexpr double kLargestLongitude = 180;

// For these the report of a code out of range names the number, for the others the text.
constexpr uint32_t kKindsReportedByNumber = KX_TYPE_GEOGCS | KX_TYPE_DATUM | KX_TYPE_GEOGTRAN |
                                            KX_TYPE_UNIT | KX_TYPE_TIMEUNIT | KX_TYPE_AREAUNIT;

bool IsListed(uint32_t kind, int code) {
  if (kind == KX_TYPE_PROJECTION) return kx_projlist_entry_from_code(code) != nullptr;
  if (kind == KX_TYPE_METHOD) return kx_methlist_entry_from_code(code) != nullptr;
  return kx_vtmethlist_entry_from_code(code) != nullptr;
}

// Whether the text is empty, or a finite number of that type with nothing behind it.
template <class Number>
bool IsOnlyA(const char* text) {
  text = kx_str_skip_space(text);
  if (*text == '\0') return true;
  // std::from_chars takes no leading plus, so one is skipped; "+-5" keeps its plus and fails.
  const bool plus = text[0] == '+' && text[1] != '-';
  Number value = 0;
  const auto [end, error] = std::from_chars(text + plus, text + std::strlen(text), value);
  // An overflow fails, such as "256" for a uint8_t, and so does a tail, as in "4326x".
  // std::from_chars also reads "inf" and "nan" as doubles, hence the test for a finite value.
  return error == std::errc() && std::isfinite(value) && *kx_str_skip_space(end) == '\0';
}

}  // namespace

// Only the first error is kept, whatever its severity, so a warning makes the entry fail too.
// Later ones still go to `m_err`. Without a location nothing is reported, but the error counts all
// the same.
void EntryReader::Refuse(int error, const char* argument, int severity) {
  if (m_firstError == KX_ERR_NONE) m_firstError = error;
  if (m_location == nullptr) return;
  kx_err_set_text(m_err, severity, KX_CATEGORY_ENTRY, error, m_location, argument);
}

void EntryReader::RefuseNumber(int error, int argument) {
  char text[KX_NUMBER_MAX];
  Refuse(error, kx_int_to_string(argument, text));
}

// Whatever is neither text nor number is written as an int32_t, so the member behind such a field
// has to be 32 bits wide.
void EntryReader::Read(const EntryField& field, const char* text) {
  if (field.IsText()) {
    ReadText(field, text);
  } else if (field.IsNumber()) {
    *field.In<double>(m_record) = ReadNumberField(field, text);
  } else {
    *field.In<int32_t>(m_record) = ReadInteger(field, text);
  }
}

int EntryReader::ReadCode(const char* text, uint32_t* kinds) {
  if (kx_isdigit(*kx_str_skip_space(text)) && !IsOnlyA<int32_t>(text)) NoteLoss();
  return kx_db_ff_code_from_text(kinds, text);
}

double EntryReader::ReadNumber(const char* text) {
  if (!IsOnlyA<double>(text)) NoteLoss();
  return kx_string_to_double(text);
}

int32_t EntryReader::ReadInteger(const EntryField& field, const char* text) {
  switch (field.type) {
    case kKindWord:
      return static_cast<int32_t>(ReadKindWord(field, text));
    case kInteger:
      if (!IsOnlyA<int32_t>(text)) NoteLoss();
      return kx_atoi(text);
    case kStatus: {
      const uint32_t status = kx_status_from_string(text);
      if (status == KX_STATUS_NONE) Refuse(field.error, text);
      if (kx_isdigit(*text) && !IsOnlyA<uint8_t>(text)) NoteLoss();
      return static_cast<int32_t>(status);
    }
    case kFlag:
      if (kx_name_compare_len1(text, "true") != 0 && kx_name_compare_len1(text, "false") != 0) {
        NoteLoss();
      }
      // Only the first letter decides: "t", "True" and "tx" all give 1.
      return kx_tolower(*text) == 't';
    default:
      return ReadCodeField(field, text);
  }
}

int32_t EntryReader::ReadCodeField(const EntryField& field, const char* text) {
  uint32_t kinds;
  const int code = ReadCode(text, &kinds);
  switch (field.type) {
    case kOwnCode:
    case kOldCode:
      if (kinds & m_layout.kind) break;
      if (m_layout.type == KX_RECORD_OBJECT && (m_layout.kind & kKindsReportedByNumber)) {
        RefuseNumber(KX_ERR_ENTRY_CODE_OUT_OF_RANGE, code);
      } else {
        Refuse(KX_ERR_ENTRY_CODE_OUT_OF_RANGE, text);
      }
      break;
    case kDescribedCode:
      // Kept for ReadKindWord, since the kind to check the code against comes later in the entry.
      m_describedCodeText = text;
      m_describedCodeKinds = kinds;
      break;
    case kListed:
      m_methodText = text;
      if (!IsListed(field.kinds, code)) Refuse(field.error, text);
      break;
    case kOptionalPart:
      m_optionalPartKinds = kinds;
      // A misspelt macro name must not pass for "none": that would be another definition.
      if (code == 0 && !kx_isalpha(*kx_str_skip_space(text))) {
        // "0" and an empty text mean none. "-5" does not start with a digit and so gives code 0 as
        // well, but it is noted as a loss.
        if (!IsOnlyA<int32_t>(text) || kx_atoi(text) != 0) NoteLoss();
        break;
      }
      // A code, or a name that was not found, is checked like a required part. An unknown name has
      // no kinds and is refused there.
      [[fallthrough]];
    default:
      if (field.type == kUnit && kinds == (KX_TYPE_UNIT & ~field.kinds)) {
        Refuse(KX_ERR_ENTRY_UNIT_TYPE, text);
      } else if (!(kinds & field.kinds)) {
        Refuse(field.error, text);
      }
  }
  return code;
}

uint32_t EntryReader::ReadKindWord(const EntryField& field, const char* text) {
  const uint32_t kind = kx_type_from_name(text);
  // KX_TYPE_ALL accepts any known word, even one for a union; another mask wants one single kind.
  const bool allowed = field.kinds == KX_TYPE_ALL
                           ? kind != KX_TYPE_NONE
                           : std::has_single_bit(kind) && (kind & field.kinds);
  if (!allowed) Refuse(field.error, text);
  // The check that ReadCodeField put off. An unknown word has no bits and fails here too, but
  // `field.error` came first and is the one kept.
  if (!(m_describedCodeKinds & kind)) Refuse(KX_ERR_ENTRY_CODE_OUT_OF_RANGE, m_describedCodeText);
  return kind;
}

double EntryReader::ReadNumberField(const EntryField& field, const char* text) {
  const double value = ReadNumber(text);
  switch (field.type) {
    case kPositive:
      if (value <= 0) Refuse(field.error, text);
      return value;
    case kLongitude:
      if (std::fabs(value) > kLargestLongitude) Refuse(field.error, text);
      return value;
    case kFlattening:
      // XML may give the flattening itself.
      if (m_notation == Notation::kText && value != 0 && value < 1) Refuse(field.error, text);
      // Above 1 the value is taken for the inverse: 250 is stored as 0.004. A value of 0 stays 0
      // and is never divided by.
      return value > 1 ? 1 / value : value;
    default:
      return value;
  }
}

void EntryReader::ReadText(const EntryField& field, const char* text) {
  // Neither writer has a way to write this character.
  if (std::strchr(text, m_notation == Notation::kText ? '"' : '\x7f')) NoteLoss();

  if (field.type == kWideText) {
    const int room = static_cast<int>(field.size / sizeof(char16_t));
    const int length = kx_utf8_to_wcs_n(field.In<char16_t>(m_record), text, room);
    if (length < kx_utf8_length(text) || !kx_str_is_utf8(text)) NoteLoss();
    return;
  }
  const int length = kx_str_copy_n(field.In<char>(m_record), text, static_cast<int>(field.size));
  if (text[length] != '\0') {
    NoteLoss();
    if (field.type == kWholeText) Refuse(KX_ERR_ENTRY_NAME_TOO_LONG, text);
  }
  // A name that is not ASCII is kept a second time as UTF-16, from which kx_factory_create_by_type
  // sets the object's display name. The whole text is widened, even if the copy above was cut.
  if (field.type == kName && !kx_str_is_ascii(text)) {
    const auto widen = kx_str_is_utf8(text) ? kx_utf8_to_wcs_n : kx_str_to_wcs_n;
    widen(m_record.display_name, text, KX_NAME_MAX);
  }
}

void EntryReader::ReadParameter(const char* codeText, const char* valueText) {
  uint32_t kinds;
  const int code = ReadCode(codeText, &kinds);
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
  const bool onlyTwoAreKnown = m_notation == Notation::kXml && m_layout.kind == KX_TYPE_VERTCS;
  if (row == nullptr && !onlyTwoAreKnown) return Refuse(KX_ERR_CODE_PARAMETER, codeText);
  if (row == nullptr || !(row->kinds & m_layout.kind)) {
    return Refuse(KX_ERR_ENTRY_PARAMETER_CODE, codeText);
  }

  const int duplicateError = (m_layout.kind & (KX_TYPE_PROJCS | KX_TYPE_VERTCS))
                                 ? KX_ERR_ENTRY_DUPLICATE_PARAMETER_CODE
                                 : KX_ERR_ENTRY_DUPLICATE_PARAMETER;
  // A dataset takes no slot here, so a second one is found by the flag alone. Its text goes to the
  // last row of the layout.
  if (code == KX_PAR_DATASET && m_notation == Notation::kText) {
    if (m_hasDataset) return Refuse(duplicateError, codeText);
    m_hasDataset = true;
    return ReadText(m_layout.fields.back(), valueText);
  }
  // The slot comes from the list of parameters, not from the order in the file. Code 0 marks a
  // free slot, so the record has to start out with zeros there; on a duplicate the first value
  // stays.
  kx_parameter_entry& slot = ParametersOf(m_layout, m_record)[row->slot];
  if (slot.code != 0) return Refuse(duplicateError, codeText);
  slot.code = code;
  slot.value = ReadNumber(valueText);
}

void EntryReader::CheckVerticalMethod() {
  const kx_verttran_values& values = m_record.values.verttran;
  const kx_vtmethlist_entry* method = kx_vtmethlist_entry_from_code(values.vtmethod);
  // ReadCodeField has already refused a method that is not in the list. KX_TYPE_NONE means that
  // the method asks for no coordinate system.
  if (method == nullptr || method->coordsys_type == KX_TYPE_NONE) return;
  if (values.geogcs == 0) {
    Refuse(KX_ERR_ENTRY_MISSING_COORDSYS);
  } else if (!(m_optionalPartKinds & method->coordsys_type)) {
    Refuse(KX_ERR_ENTRY_COORDSYS_TYPE, m_methodText);
  }
}

bool EntryReader::Finish() {
  // The layouts of change, status and synonym records name an object kind too; KX_TYPE_NONE keeps
  // them out of the checks below.
  const uint32_t kind = m_layout.type == KX_RECORD_OBJECT ? m_layout.kind : KX_TYPE_NONE;
  const auto& values = m_record.values;
  if (kind == KX_TYPE_VERTTRAN) CheckVerticalMethod();
  if (kind == KX_TYPE_HVCOORDSYS && !values.hvcoordsys.coordsys && !values.hvcoordsys.vertcs) {
    Refuse(KX_ERR_ENTRY_MISSING_COORDSYS_AND_VERTCS);
  }
  if (kind == KX_TYPE_VERTCS && m_notation == Notation::kText) {
    const auto require = [&](int slot, int error) {
      // Reported as a warning, yet the entry fails, as Refuse keeps it like any other error.
      if (values.vertcs.parameters[slot].code == 0) Refuse(error, nullptr, KX_SEVERITY_WARNING);
    };
    require(KX_SLOT_VERTICAL_SHIFT, KX_ERR_ENTRY_MISSING_VERTICAL_SHIFT);
    require(KX_SLOT_DIRECTION, KX_ERR_ENTRY_MISSING_DIRECTION);
  }
  return m_firstError == KX_ERR_NONE;
}

}  // namespace tabrinx
