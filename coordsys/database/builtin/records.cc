/*
 * Copies rows of the constant tables into the caller's record, choosing the fields by kind and
 * converting displayed texts from UTF-8 to wide characters. FillObject is the longest path: it
 * copies the texts, lets FillValues set the numbers and part codes, and adds the authority. The
 * functions write only what their sort of record uses and rely on a zeroed record for the rest.
 * Those that can fail test their row before the first write, so -1 means that the record is
 * untouched.
 */
#include "coordsys/database/builtin/records.h"

#include <cstring>

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/text_util.h"
#include "coordsys/runtime/utf_text.h"

namespace tabrinx {
namespace {

// Splits the areas by owner: 99999 is credited to EPSG, 100000 to the library's own authority.
constexpr int kFirstOwnAreaCode = 100000;

void SetAuthority(kx_dbrec* record, const char* name, const char* version) {
  kx_str_copy_n(record->authority_name, name, KX_NAME_MAX);
  kx_str_copy_n(record->authority_version, version, KX_VERSION_MAX);
}

void FillParameters(kx_parameter_entries& entries, const BuiltinRow& row) {
  // Each number brings its own slot, so the parameters may have gaps, and slots that no number
  // names keep their zeros. The tables must keep every slot within the array, as it is used
  // directly as the index.
  for (const BuiltinNumber& number : row.numbers()) {
    entries[number.slot] = {number.code, number.value};
  }
}

// Does not write the unit's code; FillValues has set it by then.
void FillUnit(kx_unit_values& values, const kx_unit_row& unit) {
  values.factor = unit.factor;
  kx_utf8_to_wcs_n(values.display, unit.display, KX_NAME_MAX);
  kx_utf8_to_wcs_n(values.plural, unit.plural, KX_NAME_MAX);
  kx_utf8_to_wcs_n(values.abbreviation, unit.abbreviation, KX_ABBREVIATION_MAX);
  values.refcode = unit.refcode;
}

void FillValues(kx_dbrec* record, const BuiltinKind& tables, const BuiltinRow& row) {
  auto& values = record->values;
  const auto& parts = row.parts;
  // Set ahead of the switch for the kinds that reach the default: FillUnit leaves the code alone,
  // and a row without a unit entry gets nothing more than this.
  values.code = row.code;
  switch (tables.kind) {
    case KX_TYPE_GEOGCS:
      // Here and in the cases below, the parts are passed on by position, so their order in the
      // tables and in the record's structure must change together.
      values.geogcs = {row.code, parts[0], parts[1], parts[2]};
      break;
    case KX_TYPE_PROJCS:
      values.projcs = {row.code, parts[0], parts[1], parts[2], {}};
      FillParameters(values.projcs.parameters, row);
      break;
    case KX_TYPE_GEOXYZCS:
      values.geoxyzcs = {row.code, parts[0], parts[1]};
      break;
    case KX_TYPE_VERTCS:
      values.vertcs = {row.code, parts[0], parts[1], {}};
      FillParameters(values.vertcs.parameters, row);
      break;
    case KX_TYPE_HVCOORDSYS:
      values.hvcoordsys = {row.code, parts[0], parts[1]};
      break;
    case KX_TYPE_DATUM:
      values.datum = {row.code, parts[0]};
      break;
    case KX_TYPE_GEOGTRAN:
      // The empty braces clear the dataset and the parameters, so both have to be filled after
      // this assignment. The other cases with parameters follow the same order.
      values.geogtran = {row.code, parts[0], parts[1], parts[2], {}, {}};
      kx_str_copy_n(values.geogtran.dataset, row.dataset, KX_NAME_MAX);
      FillParameters(values.geogtran.parameters, row);
      break;
    case KX_TYPE_VERTTRAN:
      values.verttran = {row.code, parts[0], parts[1], parts[2], parts[3], {}, {}};
      kx_str_copy_n(values.verttran.dataset, row.dataset, KX_NAME_MAX);
      FillParameters(values.verttran.parameters, row);
      break;
    case KX_TYPE_PRIMEM:
      values.primem = {row.code, row.numbers()[0].value};
      break;
    case KX_TYPE_SPHEROID:
      // The axis comes first and the flattening second, and a spheroid's row must have both.
      values.spheroid = {row.code, row.numbers()[0].value, row.numbers()[1].value};
      break;
    default:
      if (const kx_unit_row* unit = FindCode(tables.units, row.code)) FillUnit(values.unit, *unit);
  }
}

// "GCS_WGS_1984" is described as "WGS 1984".
void Describe(std::span<char16_t> text, uint32_t kind, const char* name) {
  // Only these two kinds lose the text up to the first underscore, so "D_WGS_1984" gives "WGS
  // 1984" too; other kinds keep their whole name.
  if (kind == KX_TYPE_GEOGCS || kind == KX_TYPE_DATUM) name = std::strchr(name, '_') + 1;
  const int length = kx_utf8_to_wcs_n(text.data(), name, static_cast<int>(text.size()));
  // Stops at the converted length, so nothing beyond the text just written is touched.
  std::ranges::replace(text.first(length), u'_', u' ');
}

const char* TopFolder(uint32_t kind) {
  if (kind == KX_TYPE_GEOGCS) return "Geographic Coordinate Systems";
  // Whatever is neither geographic nor projected is filed as vertical, so folders for a further
  // kind would need a branch here.
  return kind == KX_TYPE_PROJCS ? "Projected Coordinate Systems" : "Vertical Coordinate Systems";
}

}  // namespace

void FillAuthority(kx_dbrec* record, const BuiltinKind& tables, int code) {
  // The kind's own table holds the exceptions and so goes before the code range. When neither
  // knows the code, the authority fields stay as they are.
  if (const BuiltinAuthority* authority = FindCode(tables.authorities, code)) {
    SetAuthority(record, authority->name, authority->version);
  } else if (const kx_code_range* range = kx_code_range_find(tables.kind, code)) {
    SetAuthority(record, range->authority_name, range->authority_version);
  }
}

int FillObject(kx_dbrec* record, const BuiltinKind& tables, const BuiltinRow* row) {
  // Methods, projections and parameters have rows only for their names.
  if (row == nullptr || kx_dbrec_kind_size(tables.kind) == 0) return -1;
  kx_str_copy_n(record->name, row->name, KX_NAME_MAX);
  kx_str_copy_n(record->definition, row->definition, KX_BUFFER_MAX);
  FillValues(record, tables, *row);
  FillAuthority(record, tables, row->code);
  record->status = KX_STATUS_CODE;
  return 0;
}

// Writes the two codes only; LookupChange adds the authority itself.
int FillChange(kx_dbrec* record, const BuiltinChange* row) {
  if (row == nullptr) return -1;
  record->values.change = {row->code, row->newCode};
  return 0;
}

int FillStatus(kx_dbrec* record, const BuiltinStatus* row) {
  if (row == nullptr) return -1;
  record->values.status = {row->code, row->status};
  return 0;
}

int FillSynonym(kx_dbrec* record, const kx_synonym_entry* row) {
  if (row == nullptr) return -1;
  kx_synonym_values& values = record->values.synonym;
  kx_str_copy_n(values.synonym, row->synonym, KX_NAME_MAX);
  kx_str_copy_n(values.canonical, row->canonical, KX_NAME_MAX);
  kx_str_copy_n(values.context, row->context, KX_VERSION_MAX);
  values.mistake = row->mistake;
  return 0;
}

int FillMetadata(kx_dbrec* record, uint32_t kind, const BuiltinUsage* row) {
  // The usage gives the area's code, and that must be found in turn, so a null row and an unknown
  // area both end in -1.
  const BuiltinArea* area = row != nullptr ? FindCode(kBuiltinAreas, row->areaCode) : nullptr;
  if (area == nullptr) return -1;
  kx_str_copy_n(record->name, area->name, KX_NAME_MAX);
  // The limits are in degrees, and the factor that turns them into radians goes with them.
  const kx_extent extent = {area->west, area->south, area->east, area->north, 0, kRadiansPerDegree};
  // The code and kind are those of the object described, while the record's name and authority are
  // those of the area.
  record->values.metadata = {row->code, kind, area->code, extent, row->accuracy};
  if (area->code < kFirstOwnAreaCode) {
    SetAuthority(record, KX_AUTHORITY_EPSG, KX_AUTHORITY_EPSG_VERSION);
  } else {
    SetAuthority(record, KX_AUTHORITY_OWN, KX_AUTHORITY_OWN_VERSION);
  }
  record->status = KX_STATUS_CODE;
  return 0;
}

int FillAreaInfo(kx_dbrec* record, const BuiltinFolder* row) {
  // A folder row has no name to display, so the system's own row must be found as well; without it
  // the entry gives -1.
  const BuiltinRow* system = row ? FindCode(BuiltinTablesOf(row->kind).rows, row->code) : nullptr;
  if (system == nullptr) return -1;
  kx_areainfo_values& values = record->values.areainfo;
  values.code = row->code;
  values.kind = row->kind;
  Describe(values.display, row->kind, system->name);
  char folder[KX_PATH_MAX];
  // A projected system in the folder "Europe" gets "Projected Coordinate Systems/Europe".
  kx_snprintf(folder, sizeof folder, "%s/%s", TopFolder(row->kind), row->folder.c_str());
  kx_utf8_to_wcs_n(values.folder, folder, KX_MESSAGE_MAX);
  record->status = KX_STATUS_CODE;
  return 0;
}

// The kind is passed in because a row does not tell its own.
int FillDescription(kx_dbrec* record, uint32_t kind, const BuiltinRow* row) {
  if (row == nullptr) return -1;
  kx_description_values& values = record->values.description;
  values.code = row->code;
  values.kind = kind;
  Describe(values.text, kind, row->name);
  record->status = KX_STATUS_CODE;
  return 0;
}

int FillMacro(kx_dbrec* record, uint32_t kind, int code, const char* macro) {
  // Null arrives here when a code has no macro, which makes the lookup a miss.
  if (macro == nullptr) return -1;
  kx_str_copy_n(record->name, macro, KX_NAME_MAX);
  record->values.described = {code, kind};
  return 0;
}

}  // namespace tabrinx
